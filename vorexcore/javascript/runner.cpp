#include "vorexcore/javascript/runner.h"

#include <js/CallAndConstruct.h>

#include <new>
#include <optional>

#include "vorexcore/exec/events.h"
#include "vorexcore/exec/thread_reserve.h"
#include "vorexcore/javascript/debugging.h"
#include "vorexcore/javascript/engine.h"
#include "vorexcore/javascript/errors.h"
#include "vorexcore/javascript/natives.h"
#include "vorexcore/javascript/values.h"

namespace vorex::javascript {
namespace {

constexpr script::Dialect dialect{.name = "JavaScript",
                                  .reporter = "JAVASCRIPT",
                                  .prefix = "JS",
                                  .lists_for_points = true,
                                  .no_promise = "an ASYNC promise cannot be passed to JavaScript"};

thread_local const Runner* served_here = nullptr;

void start_main_module(JavaScriptCaller& caller, const script::ModuleSource& source) {
    Engine& engine = caller.engine;
    if (!install_module(engine) || !Debugging::attach(engine)) return report_exception(caller);
    caller.context.reset_budget();

    SourcePosition import;
    const JS::RootedObject module(engine.js, engine.modules.load(source, import));
    if (!module || !JS::ModuleInstantiate(engine.js, module)) return report_unloadable(caller, import);
    JS::RootedValue promise(engine.js);
    if (!JS::ModuleEvaluate(engine.js, module, &promise)) return report_exception(caller);
    engine.main_promise = &promise.toObject();
    engine.runner.agenda.put({Agenda::main_module});
}

void fire(JavaScriptCaller& caller, const Agenda::Item& item) {
    Engine& engine = caller.engine;
    JS::RootedValueArray<2> arguments(engine.js);
    JS::RootedValue ignored(engine.js);
    arguments[0].setNumber(static_cast<double>(item.number));
    caller.context.reset_budget();
    caller.context.look_anew();
    if (!to_javascript(engine, item.outcome, arguments[1]) || !engine.call_prelude("fire", arguments, &ignored))
        report_exception(caller);
}

}  // namespace

Runner::Runner(Program& program, std::shared_ptr<const script::GameCode> code, std::string main_file)
    : code(std::move(code)),
      main_file(std::move(main_file)),
      session(program, dialect, this->code->find_text()),
      turns([this] {
          if (engine) engine->interrupt_soon();
      }) {}

void Runner::live() noexcept {
    std::optional<Engine> own;
    try {
        engine = &own.emplace(*this);
    } catch (const std::bad_alloc&) {}  // the first call tells
    served_here = this;
    turns.serve_until_closed();
}

bool Runner::is_engines_thread() const { return served_here == this; }

void Runner::close() {
    if (!thread.joinable()) return;
    turns.close();
    thread.join();
}

void Runner::enter(ExecContext& context, const std::function<void(JavaScriptCaller&)>& work) {
    const auto run = [&](bool has_own_turn) {
        if (!engine) throw std::bad_alloc();
        if (context.stopped()) return;
        const Turns::Waits waits(turns);
        JavaScriptCaller caller(*engine, context, has_own_turn);
        work(caller);
    };
    if (is_engines_thread()) return run(false);

    char* const own_floor = context.stack_floor;
    channel_blocking([&] {
        turns.call(
            [&] {
                const ExecContext::Running running(context);
                run(true);
            },
            event_sender());
    });
    context.stack_floor = own_floor;
}

void Runner::run(ExecContext& context) {
    auto text = script::read_main_file(*code, session, context, main_file);
    if (!text) return;
    thread = start_thread([this] { live(); });

    // Only a turn can tell that nothing is open: a callback may be between clearing one timeout and setting the next.
    bool is_over = false;
    const auto take_turn = [&](const auto& work) {
        enter(context, [&](JavaScriptCaller& caller) {
            work(caller);
            caller.finish();
            is_over = agenda.is_empty();
        });
    };
    take_turn([&](JavaScriptCaller& caller) {
        context.program.events->begin();
        start_main_module(caller, {main_file, *std::move(text)});
    });
    while (!is_over && !context.stopped()) {
        const auto item = agenda.next(context.stopping);
        take_turn([&](JavaScriptCaller& caller) {
            if (item) fire(caller, *item);
        });
    }
}

}  // namespace vorex::javascript
