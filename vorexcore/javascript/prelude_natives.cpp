// What the prelude needs beside the helpers that all languages share. The game chooses their `this` and their values.
#include <fmt/format.h>
#include <js/Debug.h>

#include <algorithm>
#include <array>
#include <limits>

#include "vorexcore/builtins/fetch.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/javascript/errors.h"
#include "vorexcore/javascript/kept.h"
#include "vorexcore/javascript/natives.h"
#include "vorexcore/javascript/own_scripts.h"
#include "vorexcore/javascript/values.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/script/grids.h"
#include "vorexcore/script/invocation.h"
#include "vorexcore/value/array.h"
#include "vorexerror/log.h"
#include "vorexerror/text_lines.h"

namespace vorex::javascript {
namespace {

using script::Answer;
using script::Refusal;

/// One call of a native.
class NativeCall {
public:
    NativeCall(JavaScriptCaller& caller, const JS::CallArgs& given)
        : caller(caller), agenda(caller.engine.runner.agenda), intake(caller.session.dialect), given(given) {}

    GameValue value(unsigned place, script::Expected expected = {}) {
        return intake.failed() ? GameValue::unset() : to_game(caller.engine, given.get(place), expected, intake);
    }
    /// NaN for anything else.
    double number(unsigned place) const {
        return given.get(place).isNumber() ? given[place].toNumber() : std::numeric_limits<double>::quiet_NaN();
    }
    Agenda::Number item(unsigned place) const { return number(place) >= 1 ? to_i64(number(place)) : 0; }

    // The first argument must be one.
    Result<GameValue> grid() const {
        if (const Kept* const kept = first_kept(); kept && kept->value.kind() == Kind::ARRAY) return kept->value;
        return Failure{"this is not a vorex.Grid"};
    }
    Result<script::OwnShape*> shape() const {
        if (const Kept* const kept = first_kept(); kept && kept->shape) return kept->shape.get();
        return Failure{"this is not a vorex.Mutation"};
    }

    JavaScriptCaller& caller;
    Agenda& agenda;
    script::Intake intake;  // if it fails, the native's answer doesn't count

private:
    Kept* first_kept() const { return given.get(0).isObject() ? kept_in(&given[0].toObject()) : nullptr; }
    const JS::CallArgs& given;
};

template <Answer (*body)(NativeCall&)>
bool native(JSContext* js, unsigned count, JS::Value* values) {
    const JS::CallArgs given = JS::CallArgsFromVp(count, values);
    return guarded(js, [&](JavaScriptCaller& caller) {
        NativeCall call(caller, given);
        const Answer answer = body(call);
        if (caller.context.stopped()) return raise(caller.engine, {Refusal::halted});
        if (call.intake.failed()) return call.intake.refusal && raise(caller.engine, *call.intake.refusal);
        return to_javascript(caller.engine, answer, given.rval());
    });
}

Answer close_block(NativeCall& call) {
    call.caller.close_block(static_cast<std::size_t>(call.item(0)));
    return {};
}

/// Libraries warn now and then, and on the server PRINT would end the game. Answers no where it doesn't.
Answer write_to_log(NativeCall& call) {
    const Program& program = call.caller.session.program;
    if (!program.server_side) return GameValue(0);
    const GameValue text = call.value(0);
    if (call.intake.failed()) return {};
    std::string lines;
    for (const std::string_view line : lines_of(text.text()))
        lines += fmt::format("{}[{}] {}", lines.empty() ? "" : "\n",
                             program.slot ? fmt::format("Player {}", program.slot) : "Host",
                             log_text(line, line.size()));  // it may quote what a player has sent
    write_line(stderr, std::move(lines));
    return GameValue(1);
}

/// A value as the engine sees it.
Answer checked(NativeCall& call) { return call.value(0); }

// ---- players ----

/// `get` of the proxy for a record: its name and slot, the object beneath, and the key. Being native, it is called by
/// the game's own line, so that this is found at once.
bool read_field(JSContext* js, unsigned count, JS::Value* values) {
    static const script::Entry& read_record = *script::find_entry("read_record");
    const JS::CallArgs given = JS::CallArgsFromVp(count, values);
    return guarded(js, [&](JavaScriptCaller& caller) {
        JS::RootedObject object(js, &given[2].toObject());
        JS::RootedId key(js);
        if (!JS_ValueToId(js, given[3], &key)) return false;
        if (given[3].isString()) {
            NativeCall call(caller, given);
            const std::array arguments{call.value(0), call.value(1), call.value(3)};
            JS::RootedValue fields(js);
            if (!to_javascript(caller.engine, script::invoke(caller, read_record, arguments), &fields)) return false;
            const JS::RootedObject found(js, &fields.toObject());
            JS::Rooted<JS::IdVector> names(js, JS::IdVector(js));
            if (!JS_Enumerate(js, found, &names)) return false;
            if (!names.empty()) object = found, key = names[0];  // the only one, however it is spelled
        }
        return JS_GetPropertyById(js, object, key, given.rval());
    });
}

/// Of the innermost function of that file: where the running statement begins, what it has come to, and where the
/// function begins, each as a line and a column; and then where the function lies in the text.
constexpr std::string_view find_running_statement = R"js((function (game, file) {
  const watch = new Debugger(game);
  let frame = watch.getNewestFrame();
  while (frame && frame.script.url !== file) frame = frame.older;
  if (!frame) return [];
  const { script, offset } = frame, at = script.getOffsetMetadata(offset);
  const steps = script.getPossibleBreakpoints({ maxOffset: offset + 1 }).filter((each) => each.isStepStart);
  const begin = steps.pop() ?? { lineNumber: script.startLine, columnNumber: script.startColumn };
  watch.removeAllDebuggees();
  return [begin.lineNumber, begin.columnNumber, at.lineNumber, at.columnNumber,
    script.startLine, script.startColumn, script.sourceStart, script.sourceLength];
}))js";

/// The `Debugger` lives for this question alone, since code is slower while one looks on.
std::vector<GameValue> running_statement(JavaScriptCaller& caller, const std::string& file) {
    JSContext* const js = caller.engine.js;
    const Turns::Alone alone(caller.engine.runner.turns);
    const JS::RootedObject own(js, new_global(js));
    if (!own) return {};
    const JSAutoRealm realm(js, own);
    JS::RootedValueArray<2> arguments(js);
    arguments[0].setObject(*caller.engine.global);
    arguments[1].setString(JS_NewStringCopyN(js, file.data(), file.size()));
    JS::RootedObject found(js);
    script::Intake intake(caller.session.dialect);
    GameValue told;
    if (JS_DefineDebuggerObject(js, own) && JS_WrapValue(js, arguments[0]) &&
        run_own_script(js, find_running_statement, arguments, &found))
        told = to_game(caller.engine, JS::RootedValue(js, JS::ObjectValue(*found)), {}, intake);
    JS_ClearPendingException(js);
    return told.kind() == Kind::ARRAY ? told.as<Array>().elements() : std::vector<GameValue>();
}

/// Where a line and a column are, as the engine counts them.
std::size_t offset_of(std::string_view code, std::int64_t line, std::int64_t column) {
    const auto ends_line = [](std::string_view rest) {
        return rest[0] == '\n' || (rest[0] == '\r' && !rest.starts_with("\r\n")) || rest.starts_with("\u2028") ||
               rest.starts_with("\u2029");
    };
    const auto goes_on = [](char byte) { return (byte & 0xc0) == 0x80; };  // within a letter of several bytes
    std::size_t at = 0;
    for (; at < code.size() && line > 1; ++at) line -= ends_line(code.substr(at));
    for (; at < code.size() && (column > 0 || goes_on(code[at])); ++at) column -= !goes_on(code[at]);
    return at;
}

/// The code from the running statement on, and the line and column in it that the engine has come to. Its first line
/// has the brackets in front of the statement, since for the engine `(a || b).c = 1` begins behind them. Then the same
/// of the running function, unless it takes long to parse: of `super(a.b += 1)` and some more the engine only knows the
/// end.
Answer running_code(NativeCall& call) {
    constexpr int longest = 100'000;  // that a statement is
    const SourcePosition at = call.caller.locate();
    const std::string* const text = at.file ? call.caller.session.find_text(*at.file) : nullptr;
    const std::vector<GameValue> told = text ? running_statement(call.caller, *at.file) : std::vector<GameValue>();
    if (told.empty()) return make_list({});
    const auto number = [&](std::size_t place) { return told[place].as_integer(); };
    const std::string_view code = *text, before = code.substr(0, offset_of(code, number(0), number(1)));
    const std::size_t bracket = before.find_last_not_of(" \t\r\n(") + 1;
    std::string found(before.substr(bracket));
    std::erase_if(found, [](char letter) { return letter != '('; });
    for (const std::string_view word : {"if", "for", "while", "switch"})  // whose bracket isn't the statement's
        if (before.substr(0, bracket).ends_with(word)) found.erase(0, 1);
    const std::string_view rest = code.substr(before.size());
    found.append(1, '\n').append(rest.substr(0, offset_of(rest, 1, longest)));
    const std::string_view whole = number(7) > longest ? "" : code.substr(number(6), number(7));
    const auto line = [&](std::size_t begin) { return number(2) - number(begin) + 1; };
    const auto column = [&](std::size_t begin) { return number(3) - (line(begin) == 1 ? number(begin + 1) : 0); };
    return make_list({GameValue(found), line(0) + 1, column(0), GameValue(whole), line(4), column(4)});
}

// ---- grids and shapes ----

Answer grid_size(NativeCall& call) {
    const auto [width, height] = script::grid_size(TRY(call.grid()));
    return make_list({GameValue(static_cast<std::int64_t>(width)), GameValue(static_cast<std::int64_t>(height))});
}

Answer grid_row(NativeCall& call) {
    return script::grid_place("row", call.number(1), script::grid_size(TRY(call.grid())).height, 0);
}

Answer grid_column(NativeCall& call, const GameValue& grid) {
    return script::grid_place("column", call.number(2), script::grid_size(grid).width, 0);
}

/// The grid, a row that grid_row has checked, and a column.
Answer grid_get(NativeCall& call) {
    const GameValue grid = TRY(call.grid());
    const Answer column = grid_column(call, grid);
    return column.refusal ? column : script::grid_cell(grid, column.value.as_integer(), to_i64(call.number(1)));
}

Answer grid_set(NativeCall& call) {
    const GameValue grid = TRY(call.grid());
    const Answer column = grid_column(call, grid);
    if (column.refusal) return column;
    GameValue value = call.value(3);
    if (!value.is_set()) return Failure{"a grid's cell can't be empty"};
    return script::set_grid_cell(grid, column.value.as_integer(), to_i64(call.number(1)), std::move(value));
}

Answer shape_points(NativeCall& call) { return TRY(call.shape())->value(); }
Answer shape_text(NativeCall& call) { return TRY(call.shape())->text(); }

Answer shape_assign(NativeCall& call) {
    script::OwnShape* const shape = TRY(call.shape());
    return shape->assign(TRY(script::shape_points(call.value(1, {.form = script::Expected::separate}))));
}

// ---- the agenda ----

Answer schedule(NativeCall& call) {
    constexpr double longest_ms = 1e12;
    const std::chrono::duration<double, std::milli> wait(call.number(1) > 0 ? std::min(call.number(1), longest_ms) : 0);
    call.agenda.put({call.item(0)}, time_after(std::chrono::duration_cast<std::chrono::nanoseconds>(wait)));
    return {};
}

Answer cancel(NativeCall& call) {
    call.agenda.remove(call.item(0));
    return {};
}

/// An item's number, the address, the method, the body and the headers. The item comes due with the answer.
Answer start_fetch(NativeCall& call) {
    const GameValue url = call.value(1), method = call.value(2), body = call.value(3), headers = call.value(4);
    if (call.intake.failed()) return {};
    if (headers.is_set() && headers.kind() != Kind::OBJECT) return Failure{"headers is a record of names and values"};

    ExecContext& context = call.caller.context;
    const auto ask = [=, number = call.item(0), &agenda = call.agenda](ExecContext&, const std::stop_token& stop) {
        FetchOutcome outcome = http_fetch({display(url), display(method), body, headers.get_if<Object>()}, stop);
        agenda.put({number, make_list({GameValue(outcome.status), GameValue(std::move(outcome.text))})},
                   std::chrono::steady_clock::now());
    };
    call.agenda.put({call.item(0)});
    context.program.services->start("fetch", ExecContext::make(context.program, &context, "fetch"), ask);
    return {};
}

}  // namespace

const JSFunctionSpec prelude_natives[] = {
    JS_FN("close_block", native<close_block>, 1, 0),
    JS_FN("checked", native<checked>, 1, 0),
    JS_FN("read_field", read_field, 4, 0),
    JS_FN("running_code", native<running_code>, 0, 0),
    JS_FN("grid_size", native<grid_size>, 1, 0),
    JS_FN("grid_row", native<grid_row>, 2, 0),
    JS_FN("grid_get", native<grid_get>, 3, 0),
    JS_FN("grid_set", native<grid_set>, 4, 0),
    JS_FN("shape_points", native<shape_points>, 1, 0),
    JS_FN("shape_text", native<shape_text>, 1, 0),
    JS_FN("shape_assign", native<shape_assign>, 2, 0),
    JS_FN("schedule", native<schedule>, 2, 0),
    JS_FN("cancel", native<cancel>, 1, 0),
    JS_FN("start_fetch", native<start_fetch>, 5, 0),
    JS_FN("write_to_log", native<write_to_log>, 1, 0),
    JS_FS_END,
};

}  // namespace vorex::javascript
