/*
 * Lets the runtime call functions of a Vorex BASIC 2 program. A function is kept under a ticket,
 * and a callable that owns the ticket is handed out directly or registered under a generated name.
 * A call takes the engine's lock, converts the arguments, runs a new thread to its end and
 * converts its result back. Callables refer to the host weakly, so one that outlives it answers 0.
 */
#include "vorexcore/basic2/host.h"

#include <fmt/format.h>

#include "vorexcore/basic2/debugging.h"
#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/basic2/values.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/host/turns.h"

namespace vorex::basic2 {
namespace {

constexpr script::Dialect dialect{"Vorex BASIC", reporter, "BASIC2"};

// Goes by the order of the locals, not by their names. The first five pass unchanged, and the
// sixth and seventh, the impact's x and y, become one coordinate, so seven facts give six
// arguments. With fewer than seven, `at` throws.
std::vector<GameValue> collision_arguments(const CallWith& with) {
    std::vector<GameValue> facts;
    for (const auto& [name, value] : with.locals) facts.push_back(value);
    const GameValue impact = coordinate(to_f64(facts.at(5)), to_f64(facts.at(6)));
    facts.resize(5);
    facts.push_back(impact);
    return facts;
}

class Basic2Callable : public HostFunction {
public:
    Basic2Callable(Basic2Host& host, KeptValues::Ticket function, Basic2Host::Called how)
        : owner(host.weak_from_this()), function(std::move(function)), how(how) {
        if (how != Basic2Host::Called::with_arguments) return;
        // Reads the member through `this`, as the parameter of the same name has been moved from
        // by now.
        std::tie(parameters.least, parameters.most) = argument_counts(host.engine, host.kept[this->function]);
    }

    std::optional<std::size_t> arity() const override { return std::nullopt; }
    ArgumentCounts counts() const override { return parameters; }
    bool keeps_own_frame() const override { return false; }

    /// No result, or one that the runtime can't take, is 0.
    GameValue call(ExecContext& context, std::vector<GameValue> arguments, const CallWith& with) override {
        // The shared pointer keeps the host alive until the call is over, even if the program lets
        // go of it meanwhile.
        const auto host = owner.lock();
        if (!host || context.stopped()) return 0;
        if (how == Basic2Host::Called::for_collision && !with.locals.empty()) arguments = collision_arguments(with);

        hold_through_turn(host->engine.lock);
        // Taken before `start`, because the kept function, the heap and the new thread's values
        // are all for the holder of this lock.
        const EngineLock::Held held(host->engine.lock);
        const auto thread = start(*host, context, arguments);
        if (!thread) return 0;
        Runner(*host, context).run_to_end(*thread);
        // The context is asked a second time, since it may have been stopped while the thread ran.
        if (thread->result.is_nothing() || context.stopped()) return 0;
        // A token without a source never requests a stop, so converting the result runs to its end
        // even if the context is stopped meanwhile.
        const std::stop_token never;
        const Stoppable to_its_end(never);  // a Halt must not pass through the runtime
        auto result = basic2_to_game_value(thread->result);
        return result ? *std::move(result) : 0;
    }

private:
    std::unique_ptr<VmThread> start(Basic2Host& host, ExecContext& context, const std::vector<GameValue>& arguments) {
        RunningEngine& engine = host.engine;
        try {
            // A deferred call already has what it needs, so the runtime's arguments are not
            // converted for it.
            if (how == Basic2Host::Called::as_task) return start_thread_for_value(engine, host.kept[function]);
            std::vector<Value> values;
            for (const GameValue& argument : arguments) values.push_back(game_value_to_basic2(engine.heap, argument));
            return start_thread(engine, host.kept[function], values);
        } catch (const VorexError& error) {
            // A thread that can't be started is reported in the caller's context, and the null
            // makes `call` answer 0.
            report(context, worded(*engine.program().messages, error));
            return nullptr;
        }
    }

    const std::weak_ptr<Basic2Host> owner;
    const KeptValues::Ticket function;
    const Basic2Host::Called how;
    ArgumentCounts parameters;
};

}  // namespace

Basic2Host::Basic2Host(Program& program, std::shared_ptr<const Executable> code, script::FindText find_text)
    : program(program), session(program, dialect, std::move(find_text)), engine(game_language(), std::move(code)) {
    if (auto* const debugger = debug::ProgramDebugger::of(program))
        debugging = std::make_unique<Debugging>(*debugger, engine);
}

Basic2Host::~Basic2Host() = default;

std::shared_ptr<Basic2Host> Basic2Host::make(Program& program, std::shared_ptr<const Executable> code,
                                             script::FindText find_text) {
    // The code is copied and not moved into the host, because the loop below still reads it.
    auto host = std::make_shared<Basic2Host>(program, code, std::move(find_text));
    for (const auto& [name, number] : code->program->function_numbers) {
        if (!answers_event(*code->program, name)) continue;
        const Callback callback{host->define_function("__BASIC2_W", Value::function(number))};
        program.events->set(remote_event(name), {callback, true});
    }
    return host;
}

std::shared_ptr<HostFunction> Basic2Host::callable(Value function, Called how) {
    return std::make_shared<Basic2Callable>(*this, kept.keep(std::move(function)), how);
}

std::string Basic2Host::define_function(std::string_view prefix, Value function, Called how) {
    KeptValues::Ticket ticket = kept.keep(std::move(function));
    // The value is kept first because its ticket's number completes the name: prefix "__BASIC2_W"
    // and number 4 give "__BASIC2_W4".
    std::string name = fmt::format("{}{}", prefix, ticket.number);
    program.define_host_function(name, std::make_shared<Basic2Callable>(*this, std::move(ticket), how));
    return name;
}

const std::string& Basic2Host::callable_name(const Value& function) {
    // A plain function is told apart by kind and number. A bound method also needs the cell of its
    // object, or the same method of two objects would share one name and call the wrong object.
    std::tuple<Kind, std::int64_t, const Cell*> identity{function.kind, function.integer(), nullptr};
    if (function.is(Kind::bound_method)) {
        const auto& bound = function.cell<FunctionCell>();
        identity = {function.kind, bound.function, bound.items[0].first.cell};
    }
    std::string& name = callable_names[identity];
    // An empty name means that the lookup has just made the entry. The reference that is returned
    // stays valid when more names are added, as a std::map does not move its entries.
    if (name.empty()) name = define_function("__BASIC2_", function);
    return name;
}

bool answers_event(const Basic2Program& program, std::string_view function) {
    // The name has to be in `function_numbers`, since the result of `find` is dereferenced
    // directly.
    return !program.functions[program.function_numbers.find(function)->second].host_number;
}

std::string remote_event(std::string_view function) { return fmt::format("__BASIC2_WITH:{}", function); }

}  // namespace vorex::basic2
