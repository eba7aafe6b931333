/*
 * Runs small test programs on one shared engine and turns what comes of them into text that a test
 * can compare. outcome_of builds a SmallHost, which loads main.vorex through reader_of, and then
 * lets run drive the threads. The native functions find that host through host_of and append to
 * its printed text. Warnings, printed lines and a final error are joined at the end, where checked
 * also looks at the message behind each error.
 */
#include "tests/vorexbasic/small_host.h"

#include <algorithm>
#include <array>

#include "vorexbasic/value/cells.h"
#include "vorexerror/text_lines.h"

namespace vorex::basic2 {
namespace {

// The names here have to match those given to attach and attach_option in small_engine. The lines
// with /// are part of the source that the engine reads, and step-is-zero is the code that each()
// fails with.
constexpr std::string_view declarations = R"(FUNCTION Unattached()
TYPE NUMBER
END TYPE
FUNCTION print(values..., same_line = FALSE) ALLOW(Printing)
FUNCTION Printing.same_line(on = TRUE)
BIND PRINT print ALLOW(Printing)
FUNCTION len(value)
/// !step-is-zero: A step of 0 would never get anywhere!
/// !passes-on
FUNCTION each(source, step AS NUMBER = 1)
FUNCTION Counting.step(size AS NUMBER)
BLOCKBIND FOR each ALLOW(Counting)
FUNCTION place(id, x = NULL, hidden = NULL) ALLOW(Placing)
FUNCTION Placing.x(value)
FUNCTION Placing.hidden(on = TRUE)
FUNCTION ticks()
FUNCTION shelf(name = "all")
)";

// The cast is unchecked, so these functions may run only on threads whose host is a SmallHost.
SmallHost& host_of(HostCall& call) { return static_cast<SmallHost&>(*call.thread.host); }

void write(HostCall& call, std::span<const Value> values, std::string_view end) {
    std::string& printed = host_of(call).printed;
    // The address tells the first value from the rest, so 1 and 2 give "1 2" with no space in
    // front, and no values give just the end.
    for (const Value& value : values) printed += (&value == values.data() ? "" : " ") + value_to_text(value);
    printed += end;
}

Value print(HostCall& call) {
    write(call, array_of(call[0]).values(), call[1].is_true() ? "" : "\n");
    return {};
}

Value place(HostCall& call) {
    write(call, call.arguments, "\n");
    return {};
}

Value length(HostCall& call) {
    if (call[0].is(Kind::text)) return character_count(call[0]);
    if (call[0].is(Kind::map)) return map_of(call[0]).count();
    // What is left must be an array, and array_of below relies on refuse_argument not returning.
    if (!call[0].is(Kind::array)) call.refuse_argument(0, "an array, a map or a string");
    return array_of(call[0]).size;
}

Value each(HostCall& call) {
    if (call[1].integer() == 0) fail("step-is-zero");
    // A step of 1 hands the source back as it is, which lets FOR walk an array too. Other steps
    // read two integers from the source, so they are for number ranges.
    if (call[1].integer() == 1) return call[0];
    return new_iterator(call[0].first.integer, call[0].second.integer, call[1].integer());
}

Value put_on_shelf(HostCall& call) {
    // The assigned value comes first and the declared name after it, so the name is the key under
    // which the getter looks.
    map_of(host_of(call).shelf).set(call[1], call[0]);
    write(call, std::array{new_text("set"), call[1], call[0]}, "\n");
    return {};
}

/// Also checks that the error has words, and every value that they ask for.
std::string checked(const VorexError& error, const Messages& messages) {
    const Messages::Entry* entry = messages.find(error.code);
    if (!entry) return described(error) + " (which has no message)";
    ErrorValues blanks = error.params;
    // Emptied values cannot bring braces of their own into the text, so a brace that is left comes
    // from the message.
    for (ErrorValue& blank : blanks) blank.text.clear();
    const std::string text = fill_placeholders(entry->message, blanks);
    // Both searches agree when there is no brace or when the first one opens a literal {}. A
    // leftover {name} at 0 gives 0 against npos.
    const bool unfilled = text.find('{') != text.find("{}");
    return described(error) + (unfilled ? " (which leaves a gap in its message)" : "");
}

}  // namespace

const Engine& small_engine() {
    static const Engine engine = [] {
        Engine made;
        made.declare_host_source(declarations);
        made.attach("print", {print});
        made.attach("len", {length});
        made.attach("each", {each});
        made.attach("place", {place});
        made.attach("ticks", {[](HostCall&) { return Value(60); }});
        made.attach("shelf", {[](HostCall& call) { return map_of(host_of(call).shelf).get(call[0]); }}, {put_on_shelf});
        made.attach_option("printing.same_line", "same_line");
        made.attach_option("counting.step", "step");
        made.attach_option("placing.x", "x");
        made.attach_option("placing.hidden", "hidden");
        return made;
    }();
    return engine;
}

HostFiles reader_of(const Files& files) {
    // The reader holds a reference, so the files must outlive it.
    return [&files](const std::string& path) -> Result<std::string> {
        if (!files.contains(path)) return Failure{"no such file"};
        return files.at(path);
    };
}

std::string described(const VorexError& error) {
    std::string text =
        (error.file == "main.vorex" ? "" : error.file + ":") + std::to_string(error.line) + " " + error.code;
    ErrorValues values = error.params;
    std::ranges::sort(values, {}, &ErrorValue::name);
    for (const ErrorValue& value : values)
        text += (&value == values.data() ? " " : "; ") + value.name + "=" + value.text;
    return text;
}

// shelf and main are initialised from engine, so engine has to stay declared before them.
SmallHost::SmallHost(const Files& files, Folds folds)
    : engine(small_engine(), small_engine().load_program(reader_of(files), "main.vorex", folds)) {}

RunOutcome SmallHost::run(VmThread& thread) {
    while (true) {
        const RunOutcome outcome = vm_run(thread, *this);
        if (outcome != RunOutcome::Yielded && outcome != RunOutcome::Waiting) return outcome;
        // The newest first, since older ones may wait for it.
        for (std::size_t turn = started.size(); turn-- > 0;) {
            if (started[turn]->awaited.is(Kind::future) && !future_of(started[turn]->awaited).result()) continue;
            vm_run(*started[turn], *this);
        }
        // Removal waits until the round is over, since it shifts the indices.
        std::erase_if(started, [](const auto& other) { return other->finished; });
    }
}

std::string outcome_of(const Files& files, Folds folds) {
    try {
        SmallHost host(files, folds);
        const Basic2Program& program = host.engine.program();
        const RunOutcome outcome = host.run();
        std::string text;
        for (const VorexError& warning : program.warnings) text += "? " + checked(warning, *program.messages) + "\n";
        for (const std::string_view line : lines_of(host.printed)) text.append("> ").append(line).append("\n");
        if (outcome == RunOutcome::Failed) text += "! " + checked(host.main->error, *program.messages) + "\n";
        // The host is already destroyed here and its program's messages with it, so the built-in
        // ones are used.
        return text;
    } catch (const VorexError& error) { return "! " + checked(error, Messages::builtin()) + "\n"; }
}

}  // namespace vorex::basic2
