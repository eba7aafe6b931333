/*
 * Shows a halted Lua program to the debugger and runs code in its place. attend_line and
 * show_uncaught wrap the current caller in a LuauFrameView and hand it over. The view lists frames
 * and finds variables, which are kept as a frame and a number rather than as values; push_variable
 * and assign use these to read and write them later, so the frames must stay as they are
 * meanwhile. Work that may raise a Lua error goes through attempt. note_library has to run before
 * globals is asked for, and before the program adds globals of its own.
 */
#include "vorexcore/lua/debugging.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/lua/errors.h"
#include "vorexcore/value/letters.h"

namespace vorex::lua {
namespace {

constexpr std::size_t most_frames = 1000;  // Lua searches each from the top

// Only its address matters, as a registry key that nothing else can have.
char library_key;  // of a copy of the first globals, in the registry

/// Lua knows no columns, and reports name none; an editor wants one.
SourcePosition at_first_column(SourcePosition at) {
    at.column = 1;
    return at;
}

// ---- variables ----

bool has(const Variables& variables, std::string_view name) {
    return std::ranges::find(variables, name, &Variable::name) != variables.end();
}

// The first variable of a name wins, so callers add the innermost ones first.
void add(Variables& variables, const Variable& variable) {
    if (!variable.name.empty() && !has(variables, variable.name)) variables.push_back(variable);
}

/// Pushes the value on the frame's own thread, and answers its name in Lua; null if there is none of that number.
const char* look_up(const GameFrame& frame, int number, bool is_captured) {
    // A full stack gives null as well, which ends a listing early instead of failing.
    if (!lua_checkstack(frame.state, 2)) return nullptr;
    if (!is_captured) return lua_getlocal(frame.state, &frame.record, number);
    // lua_getinfo writes into the record, so it gets a copy. It pushes the function, which is then
    // taken out from under the value, or from the top if there was none. Null thus leaves nothing
    // on the stack.
    lua_Debug record = frame.record;
    lua_getinfo(frame.state, "f", &record);
    const char* const name = lua_getupvalue(frame.state, -1, number);
    lua_remove(frame.state, name ? -2 : -1);
    return name;
}

Variables variables_of(const GameFrame& frame) {
    Variables found, visible;
    for (const bool is_captured : {true, false})
        for (int number = 1; const char* const name = look_up(frame, number, is_captured); ++number) {
            lua_pop(frame.state, 1);
            found.push_back({written_name(name), &frame, number, is_captured});
        }
    // Walked backwards, so that locals come before captured variables and later locals before
    // earlier ones. After local x = 1 and local x = 2, both are found and the second is kept.
    for (auto variable = found.rbegin(); variable != found.rend(); ++variable) add(visible, *variable);
    return visible;
}

// A file's own code is recognized by its first local, which has the name in file_parameter.
bool is_top_level(const GameFrame& frame) {
    const char* const first = look_up(frame, 1, false);
    if (first) lua_pop(frame.state, 1);
    return first && first == file_parameter;
}

void push_variable(lua_State* state, const Variable& variable) {
    // The variable was found before, so null here means that the thread's stack has no room.
    if (!look_up(*variable.frame, variable.number, variable.is_captured)) raise(state, "stack overflow");
    lua_xmove(variable.frame->state, state, 1);
}

/// Pops the new value.
void assign(lua_State* state, const Variable& variable) {
    lua_State* const thread = variable.frame->state;
    lua_Debug record = variable.frame->record;
    if (!lua_checkstack(thread, 2)) raise(state, "stack overflow");
    // The function must lie below the new value for lua_setupvalue. Either setter pops the value,
    // and the function is popped at the end.
    lua_getinfo(thread, "f", &record);
    lua_xmove(state, thread, 1);
    if (variable.is_captured)
        lua_setupvalue(thread, -2, variable.number);
    else
        lua_setlocal(thread, &record, variable.number);
    lua_pop(thread, 1);
}

// ---- showing values ----

constexpr std::size_t most_characters = 300, most_bytes = 4 * most_characters;

/// Of the value on top of the stack, which stays.
void write_value(lua_State* state, std::string& text, int levels_left) {
    // An absolute index, because the pushes below move the top. The final lua_settop uses it to
    // clear whatever a branch left behind, such as the metafield or a key of an unfinished loop.
    const int value = lua_gettop(state);
    luaL_checkstack(state, LUA_MINSTACK, nullptr);
    if (lua_type(state, value) == LUA_TSTRING) {
        text += fmt::format("\"{}\"", text_at(state, value).substr(0, most_bytes));
    } else if (!lua_istable(state, value) || luaL_getmetafield(state, value, "__tostring")) {
        lua_pushvalue(state, value);
        text += make_shown(state, -1).substr(0, most_bytes);
    } else if (levels_left == 0) {
        text += "{…}";
    } else {
        text += '{';
        push_fields(state, value);
        // Keys that count up from 1 are left out: the keys 1, 2 and 5 give {a, b, [5] = c}.
        // lua_tonumber gives 0 for a key that isn't a number, which no place equals.
        int place = 1;
        for (lua_pushnil(state); text.size() < most_bytes && lua_next(state, -2); lua_pop(state, 1), ++place) {
            if (place > 1) text += ", ";
            // write_value shows what is on top, so the key is copied there. The original stays
            // untouched for lua_next, which needs it to go on.
            lua_pushvalue(state, -2);
            if (lua_type(state, -1) == LUA_TSTRING) {
                text += fmt::format("{} = ", text_at(state, -1).substr(0, most_bytes));
            } else if (lua_tonumber(state, -1) != place) {
                text += '[';
                write_value(state, text, 0);
                text += "] = ";
            }
            lua_pop(state, 1);
            write_value(state, text, levels_left - 1);
        }
        text += '}';
    }
    lua_settop(state, value);
}

std::string shown(lua_State* state) {
    // With 2 levels a table and the tables in it are opened, and those further in are cut: {{{1}}}
    // is shown as {{{…}}}.
    constexpr int levels = 2;
    std::string text;
    write_value(state, text, levels);
    // Cutting at a number of bytes can split a character, so the text is made valid before its
    // characters are counted.
    text = valid_utf8(text);
    const std::size_t end = byte_of_character(text, most_characters);
    return end < text.size() ? text.substr(0, end) + "…" : text;
}

/// Pops the value. One whose `__tostring` fails must not hide the others.
VariableInfo info_of(lua_State* state, std::string_view name) {
    VariableInfo info{valid_utf8(name), "?", type_name(state, -1), ""};
    // The text is made in a protected call, since it may run the program's own `__tostring`. If
    // that fails, the value stays "?".
    lua_pushcfunction(state, [](lua_State* state) { return give_text(state, shown(state)); });
    lua_insert(state, -2);
    if (lua_pcall(state, 1, 1, 0) == LUA_OK) info.value = text_at(state, -1);
    lua_pop(state, 1);
    return info;
}

// ---- evaluating ----

/// Runs the code where the variables are locals, and gives them the values that it has changed.
void run_with(lua_State* state, const std::string& code, const Variables& variables) {
    // The underscore keeps the list of names from being empty when there are no variables. The
    // chunk returns two functions that share its locals: one reads them, the other is the code.
    // The line break before the last end keeps a comment at the end of the code from swallowing
    // it.
    std::string names = "_";
    for (const Variable& variable : variables) names += fmt::format(", {}", variable.name);
    const auto translated =
        translate(fmt::format("local {0} = ... return function() return {0} end, function() {1}\nend", names, code));
    const auto* slip = std::get_if<Slip>(&translated);
    if (const auto fault =
            slip ? *slip
                 : load_translated(state, fmt::format("={}", debug::evaluated_file), std::get<std::string>(translated)))
        raise(state, fault->message);

    // The stack: the values as they were, what reads them as they are, the result, and those values.
    const int count = static_cast<int>(variables.size()) + 1, reader = count + 1, result = count + 2;
    luaL_checkstack(state, 2 * count + LUA_MINSTACK, nullptr);
    // This nil is the value of the underscore. With two variables count is 3, so their values end
    // up at 2 and 3, the reader at 4 and the result at 5.
    lua_pushnil(state);
    for (const Variable& variable : variables) push_variable(state, variable);
    lua_pushvalue(state, 1);
    lua_remove(state, 1);
    for (int i = 1; i <= count; ++i) lua_pushvalue(state, i);
    lua_call(state, count, 2);
    const bool has_failed = lua_pcall(state, 0, 1, 0) != LUA_OK;

    lua_pushvalue(state, reader);
    lua_call(state, 0, count);
    // The values now on top are compared from the last down, and value i belongs to variable i -
    // 2. An unchanged one isn't written back, because that would undo what a function called by
    // the code did to the variable itself. This happens even if the code failed, and its error is
    // raised afterwards.
    for (int i = count; i > 1; --i)
        if (lua_rawequal(state, -1, i))
            lua_pop(state, 1);
        else
            assign(state, variables[static_cast<std::size_t>(i - 2)]);
    lua_settop(state, result);
    if (has_failed) lua_error(state);
}

}  // namespace

int attend_line(lua_State* state, LuaCaller& caller) {
    LuauFrameView view(caller);
    caller.engine.debugger->on_line(caller.context, at_first_column(caller.locate()), view);
    // The debugger may have stopped the context while it had control, so the program must not go
    // on to the line.
    if (caller.context.stopped()) raise_halt(state);
    return 0;
}

void show_uncaught(LuaCaller& caller, const SourcePosition& at, std::string_view text) {
    LuauFrameView view(caller);
    caller.engine.debugger->on_uncaught(caller.context, at_first_column(at), text, view);
}

void note_library(lua_State* state) {
    lua_pushglobaltable(state);
    // The copy is what globals compares with later; the table itself would change along with the
    // program.
    push_copy(state, -1);
    lua_rawsetp(state, LUA_REGISTRYINDEX, &library_key);
    lua_pop(state, 1);
}

// ---- frames ----

const std::vector<GameFrame>& LuauFrameView::frames() {
    // Kept after the first call, because variables point into this vector.
    if (!own_frames) own_frames = caller.frames(most_frames);
    return *own_frames;
}

std::vector<StackFrameInfo> LuauFrameView::call_stack() {
    std::vector<StackFrameInfo> calls;
    // Each frame is copied, since lua_getinfo writes the name into its record.
    for (GameFrame frame : frames()) {
        lua_getinfo(frame.state, "n", &frame.record);
        std::string_view name = written_name(frame.record.name ? frame.record.name : "");
        if (is_top_level(frame)) name = frame.path() == caller.engine.main_file ? debug::main_frame : "(module)";
        calls.push_back(debug::frame_at(name.empty() || name == "?" ? "(function)" : name,
                                        at_first_column(caller.place_of(frame))));
    }
    return calls;
}

Variables LuauFrameView::of_file(std::string_view path) {
    const LuaCaller* const main = caller.engine.main_caller;
    if (!main_frames) main_frames = main ? main->frames(most_frames) : std::vector<GameFrame>();
    // The caller's own frames come first, then those of the main caller, where the main file's
    // variables can be found while other code runs. The first match is the innermost one, and
    // without a match there are no variables.
    for (const auto* running : {&frames(), &std::as_const(*main_frames)})
        for (const GameFrame& frame : *running)
            if (frame.path() == path && is_top_level(frame)) return variables_of(frame);
    return {};
}

Variables LuauFrameView::of_innermost_file() {
    return of_file(frames().empty() ? caller.engine.main_file : frames().front().path());
}

Variables LuauFrameView::of_innermost_call() { return frames().empty() ? Variables() : variables_of(frames().front()); }

// The call's variables go in first, so they hide those of the file with the same name.
Variables LuauFrameView::in_reach() {
    Variables variables = of_innermost_call();
    for (const Variable& variable : of_innermost_file()) add(variables, variable);
    return variables;
}

// ---- what the debugger asks ----

Result<> LuauFrameView::attempt(const LuaCaller::Work& work) {
    LuaCaller evaluator(caller.engine, caller.context);
    if (!evaluator.attempt(work)) return Failure{error_text(evaluator)};
    return {};
}

std::vector<VariableInfo> LuauFrameView::locals() {
    std::vector<VariableInfo> infos;
    // At the top level of a file its variables are listed by globals instead. For the same reason
    // a captured variable whose name the file also has is left out below.
    if (frames().empty() || is_top_level(frames().front())) return infos;
    const Variables own = of_innermost_call(), of_file = of_innermost_file();
    (void)attempt([&](lua_State* state) {
        for (const Variable& variable : own) {
            if (variable.is_captured && has(of_file, variable.name)) continue;
            push_variable(state, variable);
            infos.push_back(info_of(state, variable.name));
        }
    });
    // variables_of answers the latest first; this puts them in the order of their numbers,
    // captured ones before locals.
    std::ranges::reverse(infos);
    return infos;
}

std::vector<VariableInfo> LuauFrameView::globals() {
    std::vector<VariableInfo> infos;
    const Variables of_file = of_innermost_file();
    (void)attempt([&](lua_State* state) {
        const auto list = [&](std::string_view name) {
            if (lua_isfunction(state, -1)) return lua_pop(state, 1);
            infos.push_back(info_of(state, name));
        };
        for (const Variable& variable : of_file) {
            push_variable(state, variable);
            list(variable.name);
        }
        // Stack places: the noted library at 1, the globals at 2 and their fields at 3. Each round
        // starts with only the key above them, whichever way the last one ended.
        constexpr int library = 1, all = 3;
        lua_rawgetp(state, LUA_REGISTRYINDEX, &library_key);
        lua_pushglobaltable(state);
        push_fields(state, -1);
        for (lua_pushnil(state); lua_next(state, all); lua_settop(state, all + 1)) {
            if (lua_type(state, -2) != LUA_TSTRING || has(of_file, text_at(state, -2))) continue;
            lua_pushvalue(state, -2);
            lua_rawget(state, library);
            // A global is listed only if it differs from what the library had under that name, so
            // one that the program has replaced does appear.
            if (lua_rawequal(state, -1, -2)) continue;
            lua_pop(state, 1);
            list(text_at(state, -2));
        }
    });
    return infos;
}

std::optional<VariableInfo> LuauFrameView::inspect(std::string_view name) {
    std::optional<VariableInfo> info;
    const Variables variables = in_reach();
    (void)attempt([&](lua_State* state) {
        if (const auto found = std::ranges::find(variables, name, &Variable::name); found != variables.end()) {
            push_variable(state, *found);
        } else {
            lua_pushglobaltable(state);
            push_fields(state, -1);
            push_text(state, name);
            lua_rawget(state, -2);
            // A global that is nil counts as unknown, while a variable that is nil is still shown.
            if (lua_isnil(state, -1)) return;
        }
        info = info_of(state, name);
    });
    return info;
}

Result<std::string> LuauFrameView::evaluate(std::string_view text, Variables variables) {
    const std::string as_expression = fmt::format("return {}", text);
    const auto fits = [](std::string_view code) { return std::holds_alternative<std::string>(translate(code)); };
    // x + 1 is valid after return and runs as an expression; x = 1 isn't and runs as statements.
    // Empty text would pass as a bare return, so it is excluded. If neither form is valid, the
    // message is about the text as it was written.
    const bool is_expression = !trim(text).empty() && fits(as_expression);
    if (const auto translated = translate(text); !is_expression && std::holds_alternative<Slip>(translated))
        return Failure{std::get<Slip>(translated).message};

    // A function can't have all of them as its locals.
    std::erase_if(variables, [&](const Variable& variable) { return text.find(variable.name) == text.npos; });
    std::string output;
    TRY(attempt([&](lua_State* state) {
        run_with(state, is_expression ? as_expression : std::string(text), variables);
        // Statements show a result only if they return something other than nil. A string appears
        // without quotes, unlike inside a table.
        if (is_expression || !lua_isnil(state, -1))
            output = lua_type(state, -1) == LUA_TSTRING ? valid_utf8(text_at(state, -1)) : shown(state);
    }));
    return output;
}

Result<std::string> LuauFrameView::evaluate_text(std::string_view text) { return evaluate(text, in_reach()); }

Result<bool> LuauFrameView::evaluate_condition(std::string_view expression) {
    // The double not turns any value into true or false, so the comparison with the text is exact.
    // The line break keeps a comment in the expression from hiding the closing parenthesis.
    return TRY(evaluate_text(fmt::format("return not not ({}\n)", expression))) == "true";
}

// Works on the main file's variables, even when another file or a function is halted.
Result<std::string> LuauFrameView::run_code(std::string_view text) {
    return evaluate(text, of_file(caller.engine.main_file));
}

}  // namespace vorex::lua
