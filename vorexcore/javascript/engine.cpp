/*
 * Sets up a SpiderMonkey context with its global, limits and callbacks, and accompanies each call
 * that runs in it. A `JavaScriptCaller` on the C++ stack marks the running call and remembers the
 * one beneath; the callbacks find it through the context's private pointer. Stops, pauses, the
 * debugger, other turns and the memory limit are all served in `attend`, at an interrupt. A call
 * with a turn of its own ends with `finish`, which first runs the promise jobs and then reports
 * the rejections that are still unhandled.
 */
#include "vorexcore/javascript/engine.h"

#include <js/CallAndConstruct.h>
#include <js/Initialization.h>
#include <js/WeakMap.h>
#include <jsfriendapi.h>

#include <algorithm>

#include "vorexcore/exec/threads.h"
#include "vorexcore/javascript/debugging.h"
#include "vorexcore/javascript/errors.h"
#include "vorexcore/javascript/steps.h"
#include "vorexcore/script/sources.h"

namespace vorex::javascript {
namespace {

// 256 MiB, compared with the sum from `bytes_in_use`. It is a double because the engine gives its
// counts as JavaScript numbers.
constexpr double most_bytes = 256 << 20;
constexpr std::uint32_t nursery_bytes = 1 << 20;

// For calls that tell of failure by null or false. In the constructor the exception then destroys
// the members that were already made.
template <class Made>
Made or_no_memory(Made made) {
    if (!made) throw std::bad_alloc();
    return made;
}

const char* stack_here() { return static_cast<const char*>(__builtin_frame_address(0)); }

void track_rejection(JSContext* js, bool, JS::HandleObject promise, JS::PromiseRejectionHandlingState state, void*) {
    JavaScriptCaller* const caller = Engine::of(js).caller;
    // Only the first half is noted. Whether a handler came later is asked of the promise itself
    // when it is time to report.
    if (caller && state == JS::PromiseRejectionHandlingState::Unhandled) caller->note_rejection(promise);
}

void after_collection(JSContext* js, JSGCStatus status, JS::GCReason reason, void*) {
    // `check_memory` collects with the reason API. Without the exception for it, each such
    // collection would ask for the next check.
    if (status == JSGC_END && reason != JS::GCReason::API) Engine::of(js).interrupt_soon();  // to look at the memory
}

bool on_interrupt(JSContext* js) {
    const bool can_wait = is_between_steps(return_address());
    // Without a caller there is nothing to stop, so the code goes on. `guarded` alone would give
    // false there and end it.
    return !Engine::of(js).caller ||
           guarded(js, [=](JavaScriptCaller& caller) { return caller.engine.attend(can_wait); });
}

void clean_registry_later(JSFunction* clean, JSObject*, void* engine) {
    auto& own = *static_cast<Engine*>(engine);
    // The game's clean-up code becomes a job and so runs with the other jobs, not in the midst of
    // whatever the engine was doing.
    own.jobs.add(own.js, JS_GetFunctionObject(clean));
}

}  // namespace

// ---- the engine ----

JSObject* new_global(JSContext* js) {
    // Static, because the global keeps a pointer to its class for as long as it lives.
    static constexpr JSClass kind{"global", JSCLASS_GLOBAL_FLAGS, &JS::DefaultGlobalClassOps};
    JS::RealmOptions options;
    options.creationOptions().setWeakRefsEnabled(JS::WeakRefSpecifier::EnabledWithoutCleanupSome);
    return JS_NewGlobalObject(js, &kind, nullptr, JS::FireOnNewGlobalHook, options);
}

Engine::Engine(Runner& runner)
    : owned(or_no_memory(new_context())),
      runner(runner),
      js(owned.get()),
      global(js),
      prelude(js),
      object_prototype(js),
      coordinate_prototype(js),
      range_prototype(js),
      main_promise(js),
      functions(js),
      function_numbers(js),
      waiting_handlers(js),
      modules(js),
      memory(js) {
    // First of all, because each callback set below gets from the context to the engine by this
    // pointer.
    JS_SetContextPrivate(js, this);
    limit_stack();
    JS_SetGCParameter(js, JSGC_MAX_NURSERY_BYTES, nursery_bytes);
    JS::SetJobQueue(js, &jobs);
    JS::SetPromiseRejectionTrackerCallback(js, track_rejection);
    // SpiderMonkey needs this done once in a context before its first global can be made.
    or_no_memory(JS::InitSelfHostedCode(js));
    or_no_memory(JS_AddInterruptCallback(js, on_interrupt));

    global = or_no_memory(new_global(js));
    const JSAutoRealm realm(js, global);
    object_prototype = or_no_memory(JS::GetRealmObjectPrototype(js));
    function_numbers = or_no_memory(JS::NewWeakMapObject(js));
    waiting_handlers = or_no_memory(JS::NewWeakMapObject(js));
    memory = or_no_memory(js::gc::NewMemoryInfoObject(js));
    JS_SetGCCallback(js, after_collection, nullptr);
    JS::SetHostCleanupFinalizationRegistryCallback(js, clean_registry_later, this);
}

Engine::~Engine() {
    // The context is destroyed after the other members and collects once more while it goes. Its
    // callbacks would then reach into an engine whose members are gone.
    JS_SetGCCallback(js, nullptr, nullptr);
    JS::SetHostCleanupFinalizationRegistryCallback(
        js, [](JSFunction*, JSObject*, void*) {}, nullptr);
}

/// Scripts run out of stack well before the engine's functions do, so that each of those can be called at any depth.
void Engine::limit_stack() {
    constexpr std::ptrdiff_t margin = 512 << 10, least = 256 << 10, most = 4 << 20;
    // The stack grows downwards, so the difference is the room left. With 8 MiB free, less the
    // margin, 7.5 MiB remain and are cut to 4; with 1 MiB free the quota is 512 KiB.
    // `crowded_stack` lies three quarters of the quota below this point, at 3 MiB and 384 KiB.
    const std::ptrdiff_t quota = std::clamp(stack_here() - stack_floor_of_this_thread() - margin, least, most);
    JS_SetNativeStackQuota(js, static_cast<std::size_t>(quota));
    crowded_stack = stack_here() - quota * 3 / 4;
}

bool Engine::call_prelude(const char* name, const JS::HandleValueArray& arguments, JS::MutableHandleValue result) {
    // Until the prelude has handed back its object this is false with no exception pending.
    return prelude && JS_CallFunctionName(js, prelude, name, arguments, result);
}

// ---- interrupts ----

bool Engine::attend(bool can_wait) {
    const ExecContext& context = caller->context;
    // The thread has ended, but an editor is looking at it, and the code that answers its
    // questions has to run on.
    if (debugging && context.stopped() && debugging->may_go_on(context)) return true;
    end_turn(context);  // this thread has computed for it, so it looks idle
    if (!context.stopped() && can_wait) {
        // Other calls may run during the wait, so an exception that is pending here is set aside
        // and comes back afterwards.
        const JS::AutoSaveExceptionState aside(js);
        caller->context.wait_while_paused();
        if (debugging) debugging->at_interrupt(*caller);
        breathe();
    } else if (!context.stopped() && runner.turns.is_awaited()) {
        interrupt_soon();  // until it can
        return true;
    }
    // Asked anew, because the stop may have come during the wait.
    if (!context.stopped()) return check_memory();
    interrupt_now();  // and again, should anything go on
    return false;
}

void Engine::breathe() {
    // An address above the mark means that there is still room for a call on top. The function is
    // empty, since only the chance for others to get in is wanted.
    if (stack_here() > crowded_stack && runner.turns.should_give_way()) channel_blocking([] {});
}

double Engine::bytes_in_use() {
    const JSAutoRealm realm(js, global);
    double sum = 0;
    JS::RootedValue part(js);
    // A count that can't be read adds nothing, so the sum can come out too low but the check still
    // works.
    for (const char* name : {"gcBytes", "mallocBytes"})
        if (JS_GetProperty(js, memory, name, &part) && part.isNumber()) sum += part.toNumber();
    return sum;
}

bool Engine::check_memory() {
    // The items of a young array count only once it is old, and a loop that only makes it longer never makes it so.
    constexpr unsigned checks_until_old = 16;
    // Switching the generational collector off empties the nursery, and the object is gone again
    // at the end of the statement. As this costs a small collection, it is done only at each 16th
    // check.
    if (++memory_checks % checks_until_old == 0) const JS::AutoDisableGenerationalGC all_grow_old(js);
    double kept = bytes_in_use();
    // Garbage shouldn't count against the game, so the limit is applied to what is left after a
    // full collection.
    if (kept > most_bytes) {
        JS_GC(js);
        kept = bytes_in_use();
    }
    if (kept <= most_bytes) {
        first_refused.reset();
        return true;
    }
    // A game may catch the error and let go of something. One that catches it and only takes more has to be ended.
    if (!first_refused) first_refused = kept;
    // If 260 MiB were in use at the first refusal, the game gets an error that it can catch up to
    // 324 MiB. Beyond that the error is reported here and false is returned with no exception
    // pending, so no `catch` can hold it. Falling back under the limit starts this afresh.
    if (kept <= *first_refused + most_bytes / 4)
        JS_ReportOutOfMemory(js);
    else
        script::report_uncaught(*caller, "out of memory", {});
    return false;
}

// ---- callers ----

JavaScriptCaller::JavaScriptCaller(Engine& engine, ExecContext& context, bool has_own_turn)
    : Caller(engine.runner.session, context),
      engine(engine),
      has_own_turn(has_own_turn),
      outer(engine.caller),
      realm(engine.js, engine.global),
      at_stop(context.stopping.token(), Interrupt{engine}),
      rejected(engine.js) {
    engine.caller = this;
    // A turn counts whatever runs at its start as beneath it. A call without its own turn
    // continues the one below and takes over that number, so it needs an `outer`.
    if (engine.debugging) calls_beneath = has_own_turn ? engine.debugging->depth() : outer->calls_beneath;
}

JavaScriptCaller::~JavaScriptCaller() { engine.caller = outer; }

SourcePosition JavaScriptCaller::find_line(const Wanted& wanted) const {
    // Only the engine's thread may walk its stack; any other gets an empty position.
    return engine.runner.is_engines_thread() ? find_place(engine, wanted) : SourcePosition{};
}

std::unique_ptr<debug::DebugEvaluator> JavaScriptCaller::debug_view() {
    return engine.debugging ? engine.debugging->view(*this) : nullptr;
}

void JavaScriptCaller::note_rejection(JS::HandleObject promise) {
    if (!has_own_turn) return outer->note_rejection(promise);
    JSContext* const js = engine.js;
    // Pairs that were handled meanwhile are dropped, and the next sifting waits for twice what is
    // left: 50 entries kept move the mark from 64 to 100, while 20 leave it at 64. So the cost
    // stays small however long the call lasts.
    if (rejected.length() >= sift_at) {  // a call that goes on for ever may handle any number of them
        std::size_t kept = 0;
        for (std::size_t i = 0; i < rejected.length(); i += 2) {
            if (JS::GetPromiseIsHandled(rejected[i])) continue;
            rejected[kept++].set(rejected[i]);
            rejected[kept++].set(rejected[i + 1]);
        }
        rejected.get().shrinkBy(rejected.length() - kept);
        sift_at = std::max(sift_at, 2 * kept);
    }
    const JS::RootedValue reason(js, JS::GetPromiseResult(promise));
    const JS::RootedObject stack(js, own_stack(js, reason) ? nullptr : present_stack(js));
    // Room for both is made first, because half a pair would shift all that follow.
    if (!rejected.reserve(rejected.length() + 2)) return;
    rejected.infallibleAppend(promise);
    rejected.infallibleAppend(stack);
}

void JavaScriptCaller::report_rejections() {
    const auto report_reason = [this](JS::HandleObject promise, JS::HandleObject stack) {
        const JS::RootedValue reason(engine.js, JS::GetPromiseResult(promise));
        report_thrown(*this, reason, stack);
    };
    for (std::size_t i = 0; i < rejected.length() && !context.stopped(); i += 2) {
        const JS::RootedObject promise(engine.js, rejected[i]), stack(engine.js, rejected[i + 1]);
        // The main promise is left to the part below, which also has to take note when it was
        // fulfilled.
        if (promise != engine.main_promise && !JS::GetPromiseIsHandled(promise)) report_reason(promise, stack);
    }
    rejected.clear();

    if (!engine.main_promise || JS::GetPromiseState(engine.main_promise) == JS::PromiseState::Pending) return;
    const JS::RootedObject main(engine.js, engine.main_promise);
    // Cleared before the report, so that the main module's end is handled only once.
    engine.main_promise = nullptr;
    if (JS::GetPromiseState(main) == JS::PromiseState::Rejected) report_reason(main, nullptr);
    engine.runner.agenda.remove(Agenda::main_module);
}

void JavaScriptCaller::finish() {
    if (!has_own_turn) return;
    // Once the main module has failed, nothing more of the game runs.
    const auto has_failed = [this] {
        return engine.main_promise && JS::GetPromiseState(engine.main_promise) == JS::PromiseState::Rejected;
    };
    // A job that throws is reported and the next one still runs, including those that were added
    // by jobs.
    while (!engine.jobs.empty() && !context.stopped() && !has_failed())
        if (!engine.jobs.run_next(engine.js)) report_exception(*this);
    if (!context.stopped()) report_rejections();
    // Targets of a `WeakRef` that were read in this turn are held until here; without this they
    // could never be collected.
    JS::ClearKeptObjects(engine.js);
    // What a stopped thread leaves undone may be another's.
    if (context.stopped()) engine.runner.agenda.put({Agenda::only_jobs}, std::chrono::steady_clock::now());
}

}  // namespace vorex::javascript
