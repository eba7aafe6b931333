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

/// Of the innermost function of that file: the line and column that it has come to, counted from its beginning, and
/// then where it lies in the text, and where those within it do, each with its size in bytes.
constexpr std::string_view find_running_function = R"js((function (game, file) {
  const watch = new Debugger(game);
  let frame = watch.getNewestFrame();
  while (frame && frame.script.url !== file) frame = frame.older;
  if (!frame) return [];
  const { script } = frame, at = script.getOffsetMetadata(frame.offset), line = at.lineNumber - script.startLine;
  const places = [script, ...script.getChildScripts()].flatMap((each) => [each.sourceStart, each.sourceLength]);
  watch.removeAllDebuggees();
  return [line + 1, at.columnNumber - (line ? 0 : script.startColumn), ...places];
}))js";

/// The `Debugger` lives for this question alone, since code is slower while one looks on.
std::vector<GameValue> running_function(JavaScriptCaller& caller, const std::string& file) {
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
        run_own_script(js, find_running_function, arguments, &found))
        told = to_game(caller.engine, JS::RootedValue(js, JS::ObjectValue(*found)), {}, intake);
    JS_ClearPendingException(js);
    return told.kind() == Kind::ARRAY ? told.as<Array>().elements() : std::vector<GameValue>();
}

/// Leaves each letter behind it in its line and column.
void empty_body(std::span<char> function) {
    const std::string_view text(function.data(), function.size());
    const auto begins = [&](std::size_t at) {
        const std::string_view before = text.substr(0, text.find_last_not_of(" \t\r\n", at - 1) + 1);
        return at == 0 || before.ends_with(')') || before.ends_with("=>");
    };
    std::size_t at = text.find('{');
    while (at != text.npos && !begins(at)) at = text.find('{', at + 1);
    if (at == text.npos || !text.ends_with('}') || text.starts_with("class"))
        return;  // whose constructor isn't written
    for (char& byte : function.subspan(at + 1, function.size() - at - 2))
        if (byte != '\n') byte = (byte & 0xc0) == 0x80 ? '\0' : ' ';  // within a letter of several bytes
}

/// The code of the running function, and the line and column that it has come to. Nothing if it is too long: the parser
/// would take seconds.
Answer running_code(NativeCall& call) {
    constexpr std::size_t longest = 100'000;
    const SourcePosition at = call.caller.locate();
    const std::string* const text = at.file ? call.caller.session.find_text(*at.file) : nullptr;
    const std::vector<GameValue> told = text ? running_function(call.caller, *at.file) : std::vector<GameValue>();
    if (told.empty()) return make_list({});
    const auto number = [&](std::size_t place) { return static_cast<std::size_t>(told[place].as_integer()); };
    std::string code = text->substr(number(2), number(3));
    if (code.size() > longest)
        for (std::size_t i = 4; i < told.size(); i += 2)
            empty_body(std::span(code).subspan(number(i) - number(2), number(i + 1)));
    std::erase(code, '\0');
    if (std::ranges::count_if(code, [](char letter) { return letter != ' '; }) > std::ptrdiff_t(longest))
        return make_list({});
    return make_list({GameValue(code), told[0], told[1]});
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
