#include "vorexcore/eval/calls.h"

#include <array>
#include <atomic>
#include <utility>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/elements.h"
#include "vorexcore/eval/paths.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/promise.h"

namespace vorex {
namespace {

// ---- blocks ----

/// Where to go on after a statement that has set a flag; null: the block ends.
const Stmt* next_after(const Block& block, const Stmt* at, ExecContext& c) {
    if (!(c.control.flow & ~std::uint32_t(ExecContext::RECORDING))) return at + 1;
    if (!(c.control.flow & ExecContext::JUMPING)) return nullptr;
    for (auto label = block.labels.rbegin(); label != block.labels.rend(); ++label)
        if (label->first == c.control.jump_target) {
            c.control.flow &= ~std::uint32_t(ExecContext::JUMPING);
            return block.statements.data() + label->second;
        }
    return nullptr;
}

[[gnu::cold, gnu::noinline]] void refuse_jump(ExecContext& c) {
    c.control.flow &= ~std::uint32_t(ExecContext::JUMPING);
    c.report(Report::goto_label_missing, {c.control.jump_target->name});
}

void end_body(ExecContext& c) {
    if (c.control.flow & ExecContext::JUMPING) refuse_jump(c);
}

[[gnu::noinline]] bool refused_by_buffer(const Stmt& statement, ExecContext& c) {
    if (!(c.control.flow & ExecContext::RECORDING) || !statement.unbuffered) return false;
    c.report(Report::memorybuffer_statement, {statement.unbuffered});
    return true;
}

// ---- calls ----

const GameValue no_self = GameValue::unset();

void refuse_count(const Callable& callable, std::size_t given, ExecContext& c) {
    report_argument_count(c, callable.name, callable.parameters(), given);
}

[[gnu::cold, gnu::noinline]] void refuse_count(const Function& function, std::size_t given, ExecContext& c) {
    refuse_count(Callable{function.name->name, &function}, given, c);
}

[[gnu::cold, gnu::noinline]] void refuse_depth(const Function& function, ExecContext& c) {
    c.report("", "Too many calls inside each other, the last of `" + function.name->name + "`",
             "A SUB or FUNCTION that calls itself needs a way out: an `IF` that ends it without another call.");
}

/// The frame of one call. Arguments go into its slots before the body runs.
class OpenCall {
public:
    OpenCall(const Function& function, ExecContext& c) : function(function), c(c) {
        frame.function = &function;
        if (has_stack(c)) frame.slots = c.take(function.names.list.size());
        if (!frame.slots) refuse_depth(function, c);
    }
    ~OpenCall() {
        if (frame.slots) c.give_back(frame.slots);
    }
    explicit operator bool() const { return frame.slots; }

    [[gnu::always_inline]] GameValue run() {
        struct Inside {
            ExecContext& c;
            const Frame& frame;
            GameValue* const outer_slots;

            ~Inside() {
                c.control.frame = frame.caller;
                c.control.slots = outer_slots;
                c.position = frame.called_from;  // the rest of the calling statement may still fail
            }
        } inside{c, frame, c.control.slots};
        frame.caller = std::exchange(c.control.frame, &frame);
        frame.called_from = c.position;
        c.control.slots = frame.slots;
        run_block(function.body, c);
        end_body(c);
        c.control.flow &= ExecContext::RECORDING | c.control.exits;  // an EXIT that no caller's loop takes ends here
        if (c.control.returned.is_set()) return std::move(c.control.returned);  // which leaves it unset
        return own_value();
    }

    Frame frame;

private:
    /// A FUNCTION may give its value by assigning to its name.
    [[gnu::noinline]] GameValue own_value() const {
        const GameValue& local = frame.slots[function.own_slot];
        if (local.is_set()) return local;
        if (!frame.has_value && !function.is_filled) return 0;
        if (function.name->stored.load(std::memory_order_relaxed))
            if (GameValue whole = function.name->global.load(); whole.is_set()) return whole;
        const Symbol& name = *function.names.list[static_cast<std::size_t>(function.own_slot)];
        return name.stored.load(std::memory_order_relaxed) ? c.read_outer(name) : GameValue();
    }

    const Function& function;
    ExecContext& c;
};

[[gnu::noinline]] GameValue evaluate_for_builtin(const Builtin& builtin, std::span<const Expr> arguments,
                                                 ExecContext& c) {
    if (!builtin.takes(arguments.size())) {
        refuse_argument_count(builtin, c, arguments.size());
        return 0;
    }
    std::array<GameValue, 4> few;
    // Some builtins change a list or ask a web server, which no placeholder may reach.
    const auto call_with = [&](std::span<const GameValue> values) {
        return c.stopped() ? GameValue() : call_builtin(builtin, values, c);
    };
    if (arguments.size() > few.size()) return call_with(eval_all(arguments, c));
    for (std::size_t i = 0; i < arguments.size(); ++i) few[i] = arguments[i].eval(c);
    return call_with(std::span(few.data(), arguments.size()));
}

[[gnu::noinline]] GameValue call_builtin(const Builtin& builtin, std::span<const Expr> arguments, ExecContext& c) {
    if (arguments.size() != 1 || !builtin.takes(1)) return evaluate_for_builtin(builtin, arguments, c);
    const GameValue* there = at_hand(arguments[0], c);
    const GameValue evaluated = there ? GameValue() : arguments[0].eval(c);
    return c.stopped() ? GameValue() : call_builtin(builtin, std::span(there ? there : &evaluated, 1), c);
}

const Function* function_of(const Symbol& name) { return name.function.load(std::memory_order_acquire); }

[[gnu::noinline]] GameValue call_hosted(const Symbol& name, std::span<const Expr> arguments, ExecContext& c) {
    const Callable hosted = find_callable(c.program, name.name);
    if (!hosted) return 0;  // it was taken back just now
    if (const auto wanted = hosted.arity(); wanted && *wanted != arguments.size()) {
        refuse_count(hosted, arguments.size(), c);
        return 0;
    }
    std::vector<GameValue> values = eval_all(arguments, c);
    return c.stopped() ? GameValue() : hosted(c, std::move(values), {.fresh_budget = false});
}

/// A shape must be looked up at length: the world may drive it.
constexpr auto copy = [](const GameValue* element) {
    return element && element->kind() != Kind::MUTATION ? *element : GameValue::unset();
};

/// An element of the variable, where no function has the name.
PassedValue element(const Expr& e, ExecContext& c) {
    const Indices at(e.items, c);
    GameValue found = look_at_element(e, at.whole_numbers(), c, copy);
    if (!found.is_set()) [[unlikely]]
        found = element_slowly(e, at.values(), c);
    return found;
}

}  // namespace

bool holds_container(const Expr& name, const ExecContext& c) {
    const auto is_container = [](const GameValue& value) {
        return value.kind() == Kind::ARRAY || value.kind() == Kind::OBJECT;
    };
    return is_container(c.control.slots[name.slot]) ||
           (name.symbol->stored.load(std::memory_order_relaxed) && is_container(read_variable(name, c)));
}

GameValue element_slowly(const Expr& e, std::span<const GameValue> indices, ExecContext& c) {
    const GameValue from = read_variable(e, c);
    if (from.kind() != Kind::ARRAY && from.kind() != Kind::OBJECT) {
        c.report(Report::function_undefined, {e.symbol->name});
        return 0;
    }
    GameValue found = choose(from, indices, e, c, true);
    if (found.kind() == Kind::MUTATION && from.kind() == Kind::ARRAY)
        found = live_shape(std::move(found), e.symbol->name + '(' + std::to_string(to_i64(indices[0])) + ')', c);
    return found;
}

void run_block(const Block& block, ExecContext& c) {
    const Stmt* at = block.statements.data();
    const Stmt* const end = at + block.statements.size();
    while (at != end) {
        const Stmt& statement = *at;
        if (!c.enter(statement.at)) return;
        if (c.control.flow && refused_by_buffer(statement, c)) [[unlikely]]
            return;
        statement.run(statement, c);
        c.leave(statement.at);
        ++at;
        if (c.control.flow) [[unlikely]] {
            at = next_after(block, at - 1, c);
            if (!at) return;
        }
    }
}

void run_body(const Block& body, ExecContext& c) {
    run_block(body, c);
    end_body(c);
}

void run_top_level(const Block& program, ExecContext& c) {
    const Stmt* at = program.statements.data();
    const Stmt* const end = at + program.statements.size();
    while (at != end && c.enter(at->at)) {
        at->run(*at, c);
        c.leave(at->at);
        if (c.control.flow & ExecContext::RETURNING)
            c.control.returned = GameValue::unset();  // or the next call would give it
        c.control.flow &= ExecContext::JUMPING;
        at = next_after(program, at, c);
        if (!at) return refuse_jump(c);
    }
}

GameValue call(const Function& function, std::span<const Expr> arguments, const GameValue& self, ExecContext& c) {
    if (arguments.size() != function.parameters) {
        refuse_count(function, arguments.size(), c);
        return 0;
    }
    OpenCall open(function, c);
    if (!open) return 0;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        GameValue& value = *new (&open.frame.slots[i]) GameValue(arguments[i].eval(c));  // in place of an unset one
        if (value.kind() > Kind::STRING && !function.by_reference[i]) value = copy_value(value);
    }
    if (self.is_set() && function.self_slot >= 0) open.frame.slots[function.self_slot] = self;
    if (function.any_by_reference) open.frame.arguments = arguments.data();
    return open.run();
}

GameValue call_with_values(ExecContext& c, const Function& function, std::vector<GameValue> arguments,
                           const CallWith& with) {
    OpenCall open(function, c);
    if (!open) return 0;
    for (std::size_t i = 0; i < std::min(arguments.size(), function.parameters); ++i)
        open.frame.slots[i] = std::move(arguments[i]);
    std::vector<std::pair<Symbol*, GameValue>> others;
    const auto give = [&](std::string_view name, const GameValue& value) {
        Symbol* symbol = c.program.intern(name);
        const auto& names = function.names.list;
        const auto slot = std::ranges::find(names, symbol);
        if (slot != names.end())
            open.frame.slots[slot - names.begin()] = value;
        else
            others.emplace_back(symbol, value);
    };
    if (with.self.is_set()) give("SELF", with.self);
    for (const auto& [name, value] : with.locals) give(name, value);
    if (with.this_sprite) {  // an assignment like any other: a variable of the whole program stays one
        Symbol& sprite = *c.program.intern("THISSPRITE");
        if (sprite.global.is_set())
            sprite.global.store(*with.this_sprite);
        else
            give(sprite.name, *with.this_sprite);
    }
    if (!others.empty()) open.frame.others = std::make_unique<decltype(others)>(std::move(others));
    const std::uint32_t outer = std::exchange(c.control.exits, 0);  // the engine calls, not a loop
    GameValue result = open.run();
    c.control.exits = outer;
    return result;
}

const Function* find_method(const GameValue& object, std::string_view name, const ExecContext& c) {
    const Object* typed = object.get_if<Object>();
    if (!typed || typed->class_name.empty()) return nullptr;
    const Symbol* symbol = c.program.find(typed->class_name + "::" + std::string(name));
    return symbol ? function_of(*symbol) : nullptr;
}

bool is_callable(const Symbol& name) { return function_of(name) || name.builtin || name.hosted; }

GameValue call_symbol(const Symbol& name, std::span<const Expr> arguments, ExecContext& c) {
    if (const Function* function = function_of(name)) return call(*function, arguments, no_self, c);
    if (const Builtin* builtin = name.builtin.load()) return call_builtin(*builtin, arguments, c);
    return call_hosted(name, arguments, c);
}

PassedValue call_by_name(const Expr& e, ExecContext& c) {
    const Symbol& name = e.qualified && is_callable(*e.qualified) ? *e.qualified : *e.symbol;
    if (const Function* function = function_of(name)) return call(*function, e.items, no_self, c);
    if (const Builtin* builtin = name.builtin.load(std::memory_order_relaxed); builtin && !holds_container(e, c))
        return call_builtin(*builtin, e.items, c);
    if (name.hosted.load(std::memory_order_relaxed)) return call_hosted(name, e.items, c);
    if (has_few_indices(e)) return element(e, c);
    return element_slowly(e, eval_all(e.items, c), c);
}

GameValue call_without_brackets(const Expr& e, ExecContext& c) {
    const Symbol& name = e.qualified && is_callable(*e.qualified) ? *e.qualified : *e.symbol;
    if (!is_callable(name) || is_set(e, c)) return 0;
    if (const Function* function = function_of(name))
        return function->gives_value && function->parameters == 0 && function != c.control.frame->function
                   ? call(*function, {}, no_self, c)
                   : 0;
    const Builtin* builtin = name.builtin;
    const bool needs_none = builtin && (builtin->arity == 0 || builtin->parameter_names()[0].ends_with('?'));
    return needs_none ? call_builtin(*builtin, std::span<const Expr>(), c) : 0;
}

PassedValue element_or_call(const Expr& e, ExecContext& c) {
    if (is_function(*e.symbol)) return call_by_name(e, c);
    if (const IndicesAtHand at(e, c); at) {
        GameValue found = look_at_element(e, at, c, copy);
        if (found.is_set()) [[likely]]
            return found;
    }
    return element(e, c);
}

std::pair<GameValue, const Function*> find_method_by_name(std::string_view name, std::string_view space,
                                                          ExecContext& c) {
    const std::size_t dot = name.find('.');
    if (dot == std::string_view::npos) return {};
    GameValue object = read_name(name.substr(0, dot), space, c);
    const Function* method = find_method(object, name.substr(dot + 1), c);
    return {std::move(object), method};
}

const Symbol* find_callable_name(std::string_view name, std::string_view space, const ExecContext& c) {
    const Symbol* own = space.empty() ? nullptr : c.program.find(std::string(space).append(name));
    const Symbol* symbol = own && is_callable(*own) ? own : c.program.find(name);
    return symbol && is_callable(*symbol) ? symbol : nullptr;
}

GameValue call_by_text(std::string_view name, std::string_view space, std::span<const Expr> arguments, ExecContext& c) {
    if (const Symbol* symbol = find_callable_name(name, space, c)) return call_symbol(*symbol, arguments, c);
    const auto [object, method] = find_method_by_name(name, space, c);
    if (method) return call(*method, arguments, object, c);
    const GameValue variable = read_name(name, space, c);
    if (variable.kind() == Kind::ARRAY || variable.kind() == Kind::OBJECT) {
        Expr what;
        what.kind = ExprKind::Named;
        what.symbol = c.program.intern(name);
        return choose(variable, eval_all(arguments, c), what, c, true);
    }
    const Object* receiver = object.get_if<Object>();
    c.report(Report::function_undefined, {name}, receiver && !receiver->class_name.empty() ? 1 : 0);
    return 0;
}

// ---- ASYNC ----

namespace {

/// Settles a promise whatever becomes of the thread that works for it.
struct Settlement {
    GameValue promise;
    std::string name;

    Settlement(GameValue promise, std::string name) : promise(std::move(promise)), name(std::move(name)) {}
    ~Settlement() { fail(Report::async_aborted); }
    void fail(Report why) {
        auto& to = promise.as<Promise>();
        if (to.state() == Promise::State::pending) to.fail(failure(why, {name}).text);
    }
};

}  // namespace

PassedValue call_async(const Expr& e, ExecContext& c) {
    static std::atomic<std::uint64_t> last_promise{0};
    const Symbol& name = e.qualified && is_callable(*e.qualified) ? *e.qualified : *e.symbol;
    std::vector<GameValue> arguments = eval_all(e.items, c);
    if (c.stopped()) return 0;
    const Callable callable = find_callable(c.program, name.name);
    const Builtin* builtin = callable ? nullptr : name.builtin.load();
    if (!callable && !builtin) {
        c.report(Report::function_undefined, {name.name});
        return 0;
    }
    if (builtin && !builtin->takes(arguments.size())) {
        refuse_argument_count(*builtin, c, arguments.size());
        return 0;
    }
    if (const auto wanted = callable ? callable.arity() : std::nullopt; wanted && *wanted != arguments.size()) {
        refuse_count(callable, arguments.size(), c);
        return 0;
    }
    const std::uint64_t number = ++last_promise;
    GameValue promise = GameValue::make<Promise>(number);
    const auto work = [=](ExecContext& own) {
        return builtin ? call_builtin(*builtin, arguments, own) : callable(own, arguments);
    };
    // Where every thread waits for a promise, none would be left to keep it.
    if (!is_main(c) && c.program.threads->is_full()) {
        promise.as<Promise>().resolve(work(c));
        return promise;
    }
    std::string thread_name = "async:" + std::to_string(number);
    auto context = ExecContext::make(c.program, &c, thread_name);
    auto settlement = std::make_shared<Settlement>(promise, name.name);
    c.program.threads->start(std::move(thread_name), std::move(context), [=](ExecContext& own, const std::stop_token&) {
        GameValue result = work(own);
        if (own.stopped())
            settlement->fail(own.program.killed() ? Report::async_halted : Report::async_stopped);
        else
            settlement->promise.as<Promise>().resolve(std::move(result));
    });
    return promise;
}

}  // namespace vorex
