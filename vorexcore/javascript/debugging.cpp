/*
 * Connects the debugger's core with the script that drives SpiderMonkey's `Debugger`. While the
 * game runs, that script calls `fileNumber` and `atLine`, and `at_line` hands the line to the
 * debugger together with a `View`. The `View` passes questions back to an object made by the same
 * script, and turns the flat lists that come back into frames, variables or a result. Files travel
 * as indexes into `files`, which only grows, so a number once given stays good.
 */
#include "vorexcore/javascript/debugging.h"

#include <js/CallAndConstruct.h>
#include <js/ContextOptions.h>
#include <js/Debug.h>

#include <algorithm>
#include <utility>

#include "vorexcore/javascript/own_scripts.h"
#include "vorexcore/javascript/values.h"
#include "vorexcore/value/array.h"

extern const std::string_view javascript_debugging;

namespace vorex::javascript {

// ---- the view ----

/// Asks a standpoint of debugging.js, which it makes when it is first needed. While it lives no other call begins: that
/// would wait for the end of the stop, on top of the thread that has to end it.
class Debugging::View final : public debug::DebugEvaluator {
public:
    // A view made for a thread that has already stopped sets `after_the_end`, so that `may_go_on`
    // can let the code behind the debugger's questions run. The old value is or-ed in, so a view
    // made on top of such a one keeps the flag.
    View(Debugging& debugging, JavaScriptCaller& caller)
        : debugging(debugging),
          caller(caller),
          js(caller.engine.js),
          alone(caller.engine.runner.turns),
          was_after_the_end(
              std::exchange(debugging.after_the_end, debugging.after_the_end || caller.context.stopped())),
          standpoint(js) {}
    // Views have to end in the reverse order of their making, or the flag is left with another
    // view's value.
    ~View() override { debugging.after_the_end = was_after_the_end; }

    /// In place of the present line.
    void look_where_thrown(JS::HandleValue thrown) {
        // The thrown value comes from the game's compartment and must be wrapped for the script's.
        // This has to come before the first question, because `list` takes the present line if
        // there is no standpoint by then.
        const JSAutoRealm realm(js, debugging.script);
        JS::RootedValue wrapped(js, thrown);
        if (JS_WrapValue(js, &wrapped)) stand("whereThrown", JS::HandleValueArray(wrapped));
    }

    std::vector<SourcePosition> places() {
        std::vector<SourcePosition> all;
        for (const StackFrameInfo& frame : call_stack())
            all.push_back({caller.session.program.file_name(*frame.file), static_cast<std::uint32_t>(frame.line), 1});
        return all;
    }

    std::vector<StackFrameInfo> call_stack() override {
        std::vector<StackFrameInfo> frames;
        const std::vector<GameValue> told = list("calls");
        // Each frame takes three elements: a name, a file's number and a line. The condition
        // leaves out an incomplete rest: of 7 elements, those at 0 and 3 begin a frame and the
        // last is ignored. `at` throws for a number that was never given out.
        for (std::size_t i = 0; i + 2 < told.size(); i += 3)
            frames.push_back(debug::frame_at(told[i].text().empty() ? debug::main_frame : told[i].text(),
                                             {debugging.files.at(static_cast<std::size_t>(told[i + 1].as_integer())),
                                              static_cast<std::uint32_t>(told[i + 2].as_integer()), 1}));
        // What lies beneath a turn on the engine's stack hasn't called it.
        if (caller.calls_beneath < frames.size()) frames.resize(frames.size() - caller.calls_beneath);
        // The innermost call comes first, so the cut takes the outermost: with 5 frames and 2
        // beneath, the first 3 stay. If the count beneath isn't smaller than the list, nothing is
        // cut.
        return frames;
    }

    std::vector<VariableInfo> locals() override { return variables("locals"); }
    std::vector<VariableInfo> globals() override { return variables("globals"); }
    std::optional<VariableInfo> inspect(std::string_view name) override {
        const auto found = variables("inspect", name);
        return found.empty() ? std::nullopt : std::optional(found.front());
    }

    Result<std::string> evaluate_text(std::string_view text) override { return outcome("evaluate", text); }
    Result<std::string> evaluate_expression(std::string_view text) override { return outcome("print", text); }
    Result<std::string> run_code(std::string_view text) override { return outcome("runAtTop", text); }
    Result<bool> evaluate_condition(std::string_view expression) override {
        // The line break ends a `//` comment in the condition, which would otherwise swallow the
        // closing bracket: `x > 1 // big` still works. `!!` leaves only true or false, whatever
        // the value was, so comparing the text with "true" is enough.
        return TRY(evaluate_text("!!(" + std::string(expression) + "\n)")) == "true";
    }

private:
    // The script's realm must have been entered, and the function has to give an object. If the
    // call fails, the standpoint stays as it was and the exception is dropped, so that it can't
    // turn up in the game's code.
    void stand(const char* where, const JS::HandleValueArray& arguments) {
        JS::RootedValue made(js);
        if (JS_CallFunctionName(js, debugging.script, where, arguments, &made)) standpoint = &made.toObject();
        JS_ClearPendingException(js);
    }

    /// Each answer is a flat list of numbers and texts. Empty if there is none.
    std::vector<GameValue> list(const char* question, std::string_view text = {}) {
        // The standpoint and the script's functions live in that realm, so even making the
        // argument has to wait until it is entered.
        const JSAutoRealm realm(js, debugging.script);
        if (!standpoint) stand("here", JS::HandleValueArray::empty());
        JS::RootedValue given(js), answer(js);
        script::Intake intake(caller.session.dialect);
        GameValue told;
        if (standpoint && to_javascript(caller.engine, GameValue(text), &given) &&
            JS_CallFunctionName(js, standpoint, question, JS::HandleValueArray(given), &answer))
            told = to_game(caller.engine, answer, {}, intake);
        // A failed question must not leave its exception to the game's code, which goes on after
        // the stop. `told` is then no array, and the asker gets an empty list.
        JS_ClearPendingException(js);
        return told.kind() == Kind::ARRAY ? told.as<Array>().elements() : std::vector<GameValue>();
    }

    std::vector<VariableInfo> variables(const char* question, std::string_view name = {}) {
        std::vector<VariableInfo> all;
        const std::vector<GameValue> told = list(question, name);
        // Three elements for each variable, in the order of the first three fields of
        // `VariableInfo`.
        for (std::size_t i = 0; i + 2 < told.size(); i += 3)
            all.push_back({display(told[i]), display(told[i + 1]), display(told[i + 2]), ""});
        return all;
    }

    // The answer is a pair: whether it went well, and the value or the error's text. Any other
    // length, such as the empty list after a call that was cut short, counts as halted.
    Result<std::string> outcome(const char* question, std::string_view text) {
        const std::vector<GameValue> told = list(question, text);
        if (told.size() != 2) return Failure{"halted"};
        if (!truthy(told[0])) return Failure{display(told[1])};
        return display(told[1]);
    }

    Debugging& debugging;
    JavaScriptCaller& caller;
    JSContext* const js;
    const Turns::Alone alone;
    const bool was_after_the_end;
    // Persistent, because a view may live on the heap, where the strict nesting of stack roots
    // doesn't hold. Null until the first question or `look_where_thrown`.
    JS::PersistentRootedObject standpoint;
};

std::unique_ptr<debug::DebugEvaluator> Debugging::view(JavaScriptCaller& caller) {
    return std::make_unique<View>(*this, caller);
}

// `at` serves only if the standpoint knows no line of the game; otherwise its innermost line
// replaces it.
void Debugging::show_uncaught(JavaScriptCaller& caller, JS::HandleValue thrown, SourcePosition at,
                              std::string_view message) {
    View view(*this, caller);
    view.look_where_thrown(thrown);
    if (const auto places = view.places(); !places.empty()) at = places.front();
    debugger.on_uncaught(caller.context, at, message, view);
}

void Debugging::at_interrupt(JavaScriptCaller& caller) {
    constexpr unsigned patience = 10;
    // `at_line` sets the count back to 0, so it takes ten interrupts without a line between them
    // to get any further. The count also rises while another global is current, but then nothing
    // is asked: the debugger's own script would be interrupted in the middle of its work.
    if (++interrupts_since_a_line < patience || JS::CurrentGlobalOrNull(engine.js) != engine.global) return;
    interrupts_since_a_line = 0;
    View view(*this, caller);
    const auto places = view.places();
    if (places.empty()) return;
    const debug::Standpoint here{debugger, caller.context, places.front(), view};
    if (const auto reason = debugger.attend(here)) debugger.stop(here, *reason);
}

std::size_t Debugging::depth() {
    const JSAutoRealm realm(engine.js, script);
    // No other turn may begin during the count, or its calls would be counted too. If the script
    // can't answer, the depth is 0 and nothing is cut from later stacks.
    const Turns::Alone alone(engine.runner.turns);
    JS::RootedValue count(engine.js);
    const bool is_known = JS_CallFunctionName(engine.js, script, "depth", JS::HandleValueArray::empty(), &count);
    JS_ClearPendingException(engine.js);
    return is_known ? static_cast<std::size_t>(count.toNumber()) : 0;
}

// ---- what debugging.js calls ----

/// A number for a file of the game; undefined for any other.
bool Debugging::file_number(JSContext* js, unsigned count, JS::Value* values) {
    const JS::CallArgs given = JS::CallArgsFromVp(count, values);
    return guarded(js, [&](JavaScriptCaller& caller) {
        const JS::UniqueChars name = JS_EncodeStringToLatin1(js, given[0].toString());
        if (!name) return false;
        // Set before the test, so that a file that isn't the game's gives undefined and still
        // counts as success. False would unwind the script.
        given.rval().setUndefined();
        if (!caller.engine.modules.is_games(name.get())) return true;
        std::vector<const std::string*>& files = caller.engine.debugging->files;
        const std::string* const file = caller.session.program.file_name(name.get());
        // This compares addresses, not texts, and so relies on `file_name` giving the same pointer
        // for the same name. The number is the index: with two files known, a third gets 2, and
        // asking again gives 2 again.
        if (std::ranges::count(files, file) == 0) files.push_back(file);
        given.rval().setInt32(static_cast<std::int32_t>(std::ranges::find(files, file) - files.begin()));
        return true;
    });
}

/// A file's number, a line, and whether a `debugger` statement stands there. Gives whether the code may go on.
bool Debugging::at_line(JSContext* js, unsigned count, JS::Value* values) {
    const JS::CallArgs given = JS::CallArgsFromVp(count, values);
    return guarded(js, [&](JavaScriptCaller& caller) {
        Debugging& own = *caller.engine.debugging;
        const SourcePosition at{own.files.at(static_cast<std::size_t>(given[0].toNumber())),
                                static_cast<std::uint32_t>(given[1].toNumber()), 1};
        own.interrupts_since_a_line = 0;
        View view(own, caller);
        // A `debugger` statement stops in any case, while for an ordinary line the debugger
        // decides by itself.
        if (given.get(2).isTrue())
            own.debugger.stop({own.debugger, caller.context, at, view}, StopReason::Breakpoint{});
        else
            own.debugger.on_line(caller.context, at, view);
        // Asked last, because the thread may have been stopped while the debugger had control.
        given.rval().setBoolean(own.may_go_on(caller.context));
        return true;
    });
}

// ---- the start ----

Debugging::Debugging(Engine& engine, debug::ProgramDebugger& debugger)
    : engine(engine), debugger(debugger), script(engine.js) {
    // The context keeps this address, so the object must stay where it is; the engine holds it by
    // a `unique_ptr`.
    js::SetScriptEnvironmentPreparer(engine.js, this);
    // Another turn may begin while debugging.js runs.
    JS::ContextOptionsRef(engine.js).setThrowOnDebuggeeWouldRun(false);
}

bool Debugging::start() {
    static const JSFunctionSpec natives[] = {JS_FN("fileNumber", file_number, 1, 0), JS_FN("atLine", at_line, 3, 0),
                                             JS_FS_END};
    JSContext* const js = engine.js;
    // SpiderMonkey wants a `Debugger` in another compartment than the code that it watches, hence
    // a global of its own. For the same reason the game's global and the prelude are wrapped
    // below.
    const JS::RootedObject own(js, new_global(js));
    if (!own) return false;
    const JSAutoRealm realm(js, own);
    JS::RootedValueArray<3> arguments(js);
    arguments[0].setObject(*engine.global);
    arguments[1].setObject(*engine.prelude);
    // The order matters: the script needs `Debugger` and both natives when it runs, and it runs
    // last. What it returns becomes `script`, the object that later calls go to.
    return JS_DefineDebuggerObject(js, own) && JS_DefineFunctions(js, own, natives) && JS_WrapValue(js, arguments[0]) &&
           JS_WrapValue(js, arguments[1]) && to_javascript(engine, GameValue(engine.runner.main_file), arguments[2]) &&
           run_own_script(js, javascript_debugging, arguments, &script);
}

bool Debugging::attach(Engine& engine) {
    debug::ProgramDebugger* const debugger = debug::ProgramDebugger::of(engine.runner.session.program);
    if (!debugger) return true;
    const Turns::Alone alone(engine.runner.turns);
    // Stored before `start`, because the natives find the object through the engine. If the start
    // fails it is taken away again, so nobody meets one that is half made, and the result is
    // false.
    engine.debugging = std::make_unique<Debugging>(engine, *debugger);
    if (!engine.debugging->start()) engine.debugging.reset();
    return engine.debugging != nullptr;
}

}  // namespace vorex::javascript
