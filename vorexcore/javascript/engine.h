// A program's own engine, and the calls that run in it. All of it belongs to the engine's thread.
//
// Throughout this folder, false or null means that the code must unwind: with an exception pending, or without one
// after a stop, and then no `catch` or `finally` runs.
#pragma once
#include <jsapi.h>

#include <exception>
#include <memory>
#include <new>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "vorexcore/javascript/jobs.h"
#include "vorexcore/javascript/library.h"
#include "vorexcore/javascript/modules.h"
#include "vorexcore/javascript/runner.h"
#include "vorexcore/script/caller.h"

namespace vorex::javascript {

class Debugging;

/// With the built-in library, in a compartment of its own.
JSObject* new_global(JSContext* js);

using RootedObjects = JS::PersistentRooted<JS::GCVector<JSObject*, 0, js::SystemAllocPolicy>>;

class Engine {
    const OwnContext owned;  // before all that is rooted in it

public:
    /// Throws std::bad_alloc.
    explicit Engine(Runner& runner);
    ~Engine();
    static Engine& of(JSContext* js) { return *static_cast<Engine*>(JS_GetContextPrivate(js)); }

    // From any thread. Only the second reaches into a regular expression, which has to begin again after it.
    void interrupt_soon() { JS_RequestInterruptCallbackCanWait(js); }
    void interrupt_now() { JS_RequestInterruptCallback(js); }

    /// Serves an interrupt; false ends the running call. Whatever waits lets other calls run on top of it.
    bool attend(bool can_wait);

    /// Lets others have their turn on top of this one, if that is over.
    void breathe();

    /// Calls one of the functions that the prelude has handed back.
    bool call_prelude(const char* name, const JS::HandleValueArray& arguments, JS::MutableHandleValue result);

    Runner& runner;
    JSContext* const js;
    JavaScriptCaller* caller = nullptr;  // the innermost

    JS::PersistentRootedObject global;
    JS::PersistentRootedObject prelude;  // what that has handed back
    JS::PersistentRootedObject object_prototype, coordinate_prototype, range_prototype;
    JS::PersistentRootedObject main_promise;  // null once it is known to be settled

    RootedObjects functions;                      // all that the game's engine may call
    JS::PersistentRootedObject function_numbers;  // a WeakMap to their places in there
    JS::PersistentRootedObject waiting_handlers;  // a WeakMap from their promises to who keeps their EventMemory::Share

    Jobs jobs;
    Modules modules;
    std::unique_ptr<Debugging> debugging;  // null without a debugger

private:
    void limit_stack();
    bool check_memory();
    double bytes_in_use();

    JS::PersistentRootedObject memory;
    unsigned memory_checks = 0;
    std::optional<double> first_refused;  // the bytes in use when they went over the limit
    const char* crowded_stack = nullptr;  // below this, no further call is let in on top of one that computes
};

/// The main module, a timeout or a callback, while it runs.
class JavaScriptCaller final : public script::Caller {
public:
    JavaScriptCaller(Engine& engine, ExecContext& context, bool has_own_turn);
    ~JavaScriptCaller() override;

    SourcePosition find_line(const Wanted& wanted) const override;
    std::unique_ptr<debug::DebugEvaluator> debug_view() override;

    /// After the call's own code: runs the promise jobs, and reports a rejection that nobody has handled.
    void finish();
    void note_rejection(JS::HandleObject promise);

    Engine& engine;
    /// No: the code beneath has called it, through Vorex BASIC, and will see to the jobs and the rejections.
    const bool has_own_turn;
    std::size_t calls_beneath = 0;  // those of other turns; counted only for a debugger

private:
    struct Interrupt {
        Engine& engine;
        void operator()() const { engine.interrupt_now(); }
    };
    void report_rejections();

    JavaScriptCaller* const outer;
    const JSAutoRealm realm;
    const std::stop_callback<Interrupt> at_stop;
    RootedObjects rejected;  // in pairs: a promise, and the stack at that time if its reason has none
    std::size_t sift_at = 64;
};

/// Runs the body of something that SpiderMonkey calls, and gives it the running caller. No exception of C++ may pass
/// through the engine.
template <class Body>
bool guarded(JSContext* js, Body body) noexcept {
    try {
        JavaScriptCaller* const caller = Engine::of(js).caller;
        return caller && body(*caller);
    } catch (const std::bad_alloc&) { JS_ReportOutOfMemory(js); } catch (const std::exception& fault) {
        JS_ReportErrorLatin1(js, "%s", fault.what());
    }
    return false;
}

}  // namespace vorex::javascript
