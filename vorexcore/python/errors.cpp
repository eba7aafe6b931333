/*
 * Turns an exception that is set in the current thread state into text and a source position, and
 * hands both to the caller's report. The two reports start with take_exception, which leaves no
 * error pending for the Python calls after it. The helpers then read the exception object, and a
 * lookup that fails there is cleared and becomes a zero or an empty answer, so that an odd
 * exception can still be told. The game's source lines come from the session. All of it needs
 * Python's lock and a current thread state.
 */
#include "vorexcore/python/errors.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "vorexcore/python/debugging.h"
#include "vorexcore/python/origin.h"
#include "vorexcore/script/sources.h"
#include "vorexerror/text_lines.h"
#include "vorexerror/trim.h"

namespace vorex::python {
namespace {

/// The error may be that there was no room for another call, and telling it takes some.
class Headroom {
public:
    // The same number is added here and subtracted in the destructor, instead of an old value
    // being put back, so calls that begin or end in between stay counted.
    Headroom() { state->recursion_remaining += calls; }
    Headroom(const Headroom&) = delete;
    ~Headroom() { state->recursion_remaining -= calls; }

private:
    static constexpr int calls = 50;
    PyThreadState* const state = PyThreadState_Get();
};

/// Counted from 1; empty where the game has no such file or line.
std::string_view source_line(const Interpreter& interpreter, std::string_view file, std::int64_t line) {
    const std::string* const source = interpreter.session.find_text(std::string(file));
    if (!source) return {};
    const auto lines = lines_of(*source);
    // Zero, which number_in gives for a missing number, fails this test. Of a file with 3 lines, 1
    // to 3 find a line, and 4 finds the empty view.
    return line >= 1 && line <= std::ssize(lines) ? lines[static_cast<std::size_t>(line - 1)] : std::string_view();
}

std::int64_t number_in(PyObject* object, const char* name) {
    const Ref number = attribute(object, name);
    // A number too big for long long comes back as -1 with an exception set. That is cleared
    // below, and -1 then counts as no line and no column.
    const long long value = number && PyLong_Check(number.get()) ? PyLong_AsLongLong(number.get()) : 0;
    PyErr_Clear();
    return value;
}

/// Python quotes the line of a slip from a file of that name in the server's working directory, if there is one.
void quote_own_source(const Interpreter& interpreter, PyObject* error) {
    if (!PyErr_GivenExceptionMatches(error, PyExc_SyntaxError)) return;
    const Ref file = attribute(error, "filename");
    const auto name = text_of(file.get());
    if (!name || origin_of(*name) != Origin::game) return;
    const Ref line = make_text(source_line(interpreter, *name, number_in(error, "lineno")));
    if (!line || PyObject_SetAttrString(error, "text", line.get()) < 0) PyErr_Clear();
}

/// As Python would write it to its standard error.
std::string displayed(PyObject* error) {
    const Ref io(PyImport_ImportModule("_io"));
    const Ref buffer(io ? PyObject_CallMethod(io.get(), "StringIO", nullptr) : nullptr);
    Ref text;
    if (buffer) {
        // PySys_GetObject only lends its reference, and sys lets go of its own once the buffer
        // takes the place. So `before` must hold one until it is put back.
        const Ref before = Ref::share(PySys_GetObject("stderr")), traceback(PyException_GetTraceback(error));
        PySys_SetObject("stderr", buffer.get());
        PyErr_Display(nullptr, error, traceback.get());
        PySys_SetObject("stderr", before.get());
        const Ref written(PyObject_CallMethod(buffer.get(), "getvalue", nullptr));
        text = Ref(written ? PyUnicode_AsEncodedString(written.get(), "utf-8", "backslashreplace") : nullptr);
    }
    PyErr_Clear();
    // If any step above failed, the name of the class is still something to report.
    if (!text) return Py_TYPE(error)->tp_name;
    return {PyBytes_AS_STRING(text.get()), static_cast<std::size_t>(PyBytes_GET_SIZE(text.get()))};
}

/// A line of a traceback that names a call: `  File "main.py", line 3, in <module>`.
struct CallLine {
    std::string_view margin, file;
    std::int64_t line;
};
std::optional<CallLine> call_in(std::string_view text) {
    constexpr std::string_view before_file = "File \"", before_line = "\", line ";
    const std::size_t begin = text.find_first_not_of(" |");  // groups of exceptions have a bar in their margin
    if (begin == text.npos || !text.substr(begin).starts_with(before_file)) return {};
    // In the example above `begin` is 2, the file name runs from 8 to 15, and the number 3 stands
    // from 23 to 24.
    const std::size_t file = begin + before_file.size(), file_end = text.find(before_line, file);
    const std::size_t line = file_end + before_line.size(), line_end = text.find(", in ", file_end);
    // This covers both searches: if `", line ` isn't there, file_end is npos, and a search from
    // npos finds nothing either. The line that Python shows for a syntax error has no `, in `, so
    // it isn't taken for a call.
    if (line_end == text.npos) return {};
    return CallLine{text.substr(0, begin), text.substr(file, file_end - file),
                    parse_integer(text.substr(line, line_end - line)).value_or(0)};
}

/// Python can't read the game's files, so their lines are put in here. Calls of the prelude and the importer are left
/// out, and so is the middle of a recursion that Python hasn't shortened itself.
std::string traceback_of(const Interpreter& interpreter, PyObject* error) {
    constexpr std::size_t lines_at_each_end = 20;
    const std::string plain = displayed(error);
    std::vector<std::string> lines;
    for (const std::string_view line : lines_of(plain)) {
        const auto call = call_in(line);
        if (call && (origin_of(call->file) == Origin::prelude || origin_of(call->file) == Origin::importer)) continue;
        lines.emplace_back(line);
        // The margin is repeated with two more spaces, so the source stands below its call even
        // inside the bars of a group. Both stay one entry of `lines`, and the cut below can't part
        // them.
        if (const auto source = call ? trim(source_line(interpreter, call->file, call->line)) : ""; !source.empty())
            lines.back() += fmt::format("\n{}  {}", call->margin, source);
    }
    // Up to 60 entries stay whole. Of 100, the first 20 and the last 20 stay, and the gap says 60.
    if (lines.size() > 3 * lines_at_each_end) {
        const std::size_t left_out = lines.size() - 2 * lines_at_each_end;
        // erase answers the first entry of the kept tail, so the insertion lands between the two
        // halves.
        const auto gap = lines.erase(lines.begin() + lines_at_each_end, lines.end() - lines_at_each_end);
        lines.insert(gap, fmt::format("  [{} more lines]", left_out));
    }
    return std::string(trim(fmt::format("{}", fmt::join(lines, "\n"))));
}

SourcePosition innermost_game_line(PythonCaller& caller, PyObject* error) {
    SourcePosition place;
    const Ref first(PyException_GetTraceback(error));
    // A traceback runs from the outermost call to the innermost, so each later match replaces the
    // one before, and the last one counts.
    for (auto* entry = reinterpret_cast<PyTracebackObject*>(first.get()); entry; entry = entry->tb_next)
        if (origin_of(entry->tb_frame) == Origin::game)
            place = {caller.session.program.file_name(file_of(entry->tb_frame)),
                     static_cast<std::uint32_t>(std::max(entry->tb_lineno, 0))};
    return place.line ? place : caller.locate();
}

}  // namespace

// Fetching clears the error and gives three references to own. Normalizing makes sure that the
// value is an instance and not just a class with arguments. The traceback is stored in it, because
// the functions above read it from there. If no exception was set, the answer is empty.
Ref take_exception() {
    PyObject *kind = nullptr, *error = nullptr, *traceback = nullptr;
    PyErr_Fetch(&kind, &error, &traceback);
    PyErr_NormalizeException(&kind, &error, &traceback);
    if (error && traceback) PyException_SetTraceback(error, traceback);
    Py_XDECREF(kind);
    Py_XDECREF(traceback);
    return Ref(error);
}

std::string summary_of(PyObject* error) {
    const Ref name(PyType_GetName(Py_TYPE(error))), words(name ? PyObject_Str(error) : nullptr);
    const std::string_view text = text_of(words.get()).value_or("");
    // ValueError("bad") becomes `ValueError: bad`, and ValueError() just `ValueError`, without a
    // colon.
    return fmt::format("{}{}{}", text_of(name.get()).value_or(""), text.empty() ? "" : ": ", text);
}

void report_exception(PythonCaller& caller) {
    const Headroom headroom;
    const Ref error = take_exception();
    // Once the context is stopped, an exception of whatever class is dropped, not only VorexHalt.
    if (!error || caller.context.stopped() || PyErr_GivenExceptionMatches(error.get(), caller.interpreter.halt.get()))
        return;
    // Has to come before traceback_of, since Python prints the `text` attribute that is set here.
    quote_own_source(caller.interpreter, error.get());
    const SourcePosition place = innermost_game_line(caller, error.get());
    show_uncaught(caller, error.get(), place);
    caller.report(place, traceback_of(caller.interpreter, error.get()));
}

void report_syntax_error(PythonCaller& caller, const std::string& path) {
    const Ref error = take_exception();
    std::string text = summary_of(error.get());
    const std::int64_t line = number_in(error.get(), "lineno"), column = number_in(error.get(), "offset");
    // The caret is aligned to the right in a field as wide as the column: for column 5 it follows
    // four spaces and stands below the fifth character. Both lines have the same indent, so it
    // doesn't matter there.
    if (const auto source = source_line(caller.interpreter, path, line); !source.empty() && column > 0)
        text += fmt::format("\n    {}\n    {:>{}}", source, '^', column);
    const SourcePosition place{caller.session.program.file_name(path),
                               static_cast<std::uint32_t>(std::max<std::int64_t>(line, 1))};
    script::report_syntax_error(caller, place, text);
}

}  // namespace vorex::python
