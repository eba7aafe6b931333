#include "vorexcore/javascript/library.h"

#include <js/Context.h>
#include <js/ContextOptions.h>
#include <js/Initialization.h>
#include <jsapi.h>

#include <atomic>
#include <future>
#include <limits>
#include <semaphore>
#include <thread>

#include "vorexcore/javascript/steps.h"

namespace vorex::javascript {
namespace {

OwnContext context_under(JSRuntime* parent) {
    // The engine's own limit leaves out the items of arrays, so each program keeps count itself.
    OwnContext context(JS_NewContext(std::numeric_limits<std::uint32_t>::max(), parent), JS_DestroyContext);
    if (!context) return context;
    JS::ContextOptionsRef(context.get()).setWasm(false).setAsmJS(false).setSourcePragmas(false).setAsyncStack(false);
    return context;
}

/// The engine that runs no game, and lends what it has compiled of the built-in library to all others. Like them it
/// belongs to one thread.
class Parent {
public:
    Parent() : thread(&Parent::live, this), runtime(started.get_future().get()) {}
    /// The library's own static objects crash unless it was shut down before them.
    ~Parent() {
        has_ended = true;
        tasks.release();
        thread.join();
    }

    /// Frees what engines that are gone have left in the caches that all share. Any thread may ask for it.
    void collect() { tasks.release(); }

private:
    void live() {
        if (const char* fault = JS_InitWithFailureDiagnostic()) return started.set_value(Failure{fault});
        if (const OwnContext context = context_under(nullptr);
            context && JS::InitSelfHostedCode(context.get()) && learn_steps(context.get())) {
            // Callbacks run in the middle of a loop that computes. The optimising compiler takes it for granted that
            // nothing does: its `while (!done);` never ends, and it goes on using an array that has moved.
            JS_SetGlobalJitCompilerOption(context.get(), JSJITCOMPILER_ION_ENABLE, 0);
            started.set_value(JS_GetRuntime(context.get()));
            for (tasks.acquire(); !has_ended; tasks.acquire()) JS_GC(context.get());
        } else {
            started.set_value(Failure{"no memory"});
        }
        JS_ShutDown();
    }

    std::promise<Result<JSRuntime*>> started;
    std::counting_semaphore<> tasks{0};
    std::atomic<bool> has_ended = false;
    std::thread thread;

public:
    const Result<JSRuntime*> runtime;
};

Parent& parent() {
    static Parent only;
    return only;
}

}  // namespace

Result<> start_library() {
    if (!parent().runtime) return Failure{"JavaScript could not start: " + parent().runtime.error()};
    return {};
}

OwnContext new_context() {
    constexpr unsigned engines_between_collections = 100;
    static std::atomic<unsigned> engines = 0;
    if (++engines % engines_between_collections == 0) parent().collect();
    return context_under(*parent().runtime);
}

}  // namespace vorex::javascript
