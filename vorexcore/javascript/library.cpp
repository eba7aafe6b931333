#include "vorexcore/javascript/library.h"

#include <js/Context.h>
#include <js/ContextOptions.h>
#include <js/Initialization.h>
#include <jsapi.h>

#include <future>
#include <limits>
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
        ended.set_value();
        thread.join();
    }

private:
    void live() {
        if (const char* fault = JS_InitWithFailureDiagnostic()) return started.set_value(Failure{fault});
        if (const OwnContext context = context_under(nullptr);
            context && JS::InitSelfHostedCode(context.get()) && learn_steps(context.get())) {
            // Callbacks run in the middle of a loop that computes. The optimising compiler takes it for granted that
            // nothing does: its `while (!done);` never ends, and it goes on using an array that has moved.
            JS_SetGlobalJitCompilerOption(context.get(), JSJITCOMPILER_ION_ENABLE, 0);
            started.set_value(JS_GetRuntime(context.get()));
            ended.get_future().wait();
        } else {
            started.set_value(Failure{"no memory"});
        }
        JS_ShutDown();
    }

    std::promise<Result<JSRuntime*>> started;
    std::promise<void> ended;
    std::thread thread;

public:
    const Result<JSRuntime*> runtime;
};

const Result<JSRuntime*>& parent_runtime() {
    static const Parent parent;
    return parent.runtime;
}

}  // namespace

Result<> start_library() {
    if (!parent_runtime()) return Failure{"JavaScript could not start: " + parent_runtime().error()};
    return {};
}

OwnContext new_context() { return context_under(*parent_runtime()); }

}  // namespace vorex::javascript
