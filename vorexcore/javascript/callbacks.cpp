// JavaScript's functions, for the engine to call.
#include <js/CallAndConstruct.h>
#include <js/WeakMap.h>

#include "vorexcore/exec/events.h"
#include "vorexcore/javascript/errors.h"
#include "vorexcore/javascript/kept.h"
#include "vorexcore/javascript/values.h"
#include "vorexcore/net/net_state.h"

namespace vorex::javascript {
namespace {

/// None where the count is free, or can't be told. A wrapper such as a throttle declares none, and passes on what
/// comes.
std::optional<std::size_t> count_parameters(JSContext* js, JS::HandleObject callable) {
    if (!JS_ObjectIsFunction(callable)) return {};
    const JS::RootedValue value(js, JS::ObjectValue(*callable));
    const JS::RootedFunction function(js, JS_ValueToFunction(js, value));
    if (!function || JS_IsFunctionBound(function) || !JS_GetFunctionScript(js, function)) return {};
    std::uint16_t before_the_first_default = 0;
    if (!JS_GetFunctionLength(js, function, &before_the_first_default)) JS_ClearPendingException(js);
    const std::uint16_t all = JS_GetFunctionArity(function);
    return all > 0 && all == before_the_first_default ? std::optional<std::size_t>(all) : std::nullopt;
}

/// It may outlive its runner, whose engine holds the function for it: by then every context is stopped.
class JavaScriptFunction final : public HostFunction {
public:
    JavaScriptFunction(Runner& runner, std::size_t number, std::optional<std::size_t> parameters)
        : runner(runner), number(number), parameters(parameters) {}

    std::optional<std::size_t> arity() const override { return parameters; }
    bool keeps_own_frame() const override { return false; }

    GameValue call(ExecContext& context, std::vector<GameValue> arguments, const CallWith& with) override {
        if (context.stopped()) return 0;
        arguments = script::callback_arguments(std::move(arguments), with);
        const auto sender = event_sender();
        const std::size_t bytes = sender ? event_bytes(arguments, runner.session.dialect) : 0;
        GameValue answer = 0;
        runner.enter(context, [&](JavaScriptCaller& caller) {
            EventMemory::Share share = sender ? take_memory(caller, *sender, bytes) : nullptr;
            if (sender && !share) return;
            JS::RootedValue result(caller.engine.js);
            const bool has_run = run(caller.engine, arguments, &result);
            if (!has_run) report_exception(caller);
            caller.finish();
            if (has_run && share) keep_while_pending(caller.engine, result, std::move(share));
            if (has_run && !context.stopped()) answer = answer_of(caller, &result, !with.fresh_budget);
        });
        return answer;
    }

private:
    bool run(Engine& engine, const std::vector<GameValue>& arguments, JS::MutableHandleValue result) const {
        JS::RootedValueVector given(engine.js);
        if (!given.resize(arguments.size())) return false;
        for (std::size_t i = 0; i < arguments.size(); ++i)
            if (!to_javascript(engine, arguments[i], given[i])) return false;
        const JS::RootedObject function(engine.js, engine.functions[number]);
        return JS::Call(engine.js, JS::UndefinedHandleValue, function, given, result);
    }

    EventMemory::Share take_memory(JavaScriptCaller& caller, std::uint8_t slot, std::size_t bytes) const {
        const auto player = caller.context.program.net->player_identity(slot);
        return runner.event_memory.take(caller.engine.js, {slot, player ? player->data : nullptr}, bytes);
    }

    /// Until the handler's promise is collected. A reaction would tell sooner, but hide from us that nobody else
    /// handles a rejection.
    static void keep_while_pending(Engine& engine, JS::HandleValue result, EventMemory::Share share) {
        JSContext* const js = engine.js;
        if (!result.isObject()) return;
        const JS::RootedObject promise(js, &result.toObject());
        if (!JS::IsPromiseObject(promise) || JS::GetPromiseState(promise) != JS::PromiseState::Pending) return;
        const JS::RootedObject keeper(js, keep(js, {.share = std::move(share)}));
        const JS::RootedValue value(js, JS::ObjectOrNullValue(keeper));
        if (!keeper || !JS::SetWeakMapEntry(js, engine.waiting_handlers, promise, value)) JS_ClearPendingException(js);
    }

    /// A timer or a handler such as `() => seen.add(1)` gives a result by accident, and nobody wants it.
    static GameValue answer_of(JavaScriptCaller& caller, JS::MutableHandleValue result, bool is_wanted) {
        if (result.isObject()) {
            const JS::RootedObject promise(caller.engine.js, &result.toObject());
            if (JS::IsPromiseObject(promise)) {
                if (JS::GetPromiseState(promise) != JS::PromiseState::Fulfilled) return 0;
                result.set(JS::GetPromiseResult(promise));
            }
        }
        script::Intake intake(caller.session.dialect);
        const GameValue value = to_game(caller.engine, result, {}, intake);
        if (intake.refusal && is_wanted) raise(caller.engine, *intake.refusal);
        report_exception(caller);
        return value.is_set() ? value : GameValue(0);
    }

    Runner& runner;
    const std::size_t number;
    const std::optional<std::size_t> parameters;
};

}  // namespace

const std::string* function_name(Engine& engine, JS::HandleObject callable) {
    JSContext* const js = engine.js;
    script::Session& session = engine.runner.session;
    JS::RootedValue known(js);
    if (!JS::GetWeakMapEntry(js, engine.function_numbers, callable, &known)) return nullptr;
    if (known.isNumber()) return session.name_of({static_cast<std::uintptr_t>(known.toNumber()), 0});

    const auto parameters = count_parameters(js, callable);
    const std::size_t number = engine.functions.length();
    if (!engine.functions.append(callable)) throw std::bad_alloc();
    const std::string& name =
        session.add_function({number, 0}, std::make_shared<JavaScriptFunction>(engine.runner, number, parameters));
    known.setNumber(static_cast<double>(number));
    return JS::SetWeakMapEntry(js, engine.function_numbers, callable, known) ? &name : nullptr;
}

}  // namespace vorex::javascript
