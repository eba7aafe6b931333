// JavaScript under the debugger. The engine's `Debugger` object is driven by debugging.js, in a second global that the
// game can't reach. Without a debugger none of that is made.
#pragma once
#include <jsfriendapi.h>

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/javascript/engine.h"

namespace vorex::javascript {

class Debugging final : js::ScriptEnvironmentPreparer {
public:
    /// Once the prelude has run, and before any of the game's code. Does nothing for a program without a debugger.
    static bool attach(Engine& engine);
    Debugging(Engine& engine, debug::ProgramDebugger& debugger);
    virtual ~Debugging() = default;

    /// How many calls of the game run now, in all turns.
    std::size_t depth();
    /// The innermost line of the game, as it is now.
    std::unique_ptr<debug::DebugEvaluator> view(JavaScriptCaller& caller);
    /// Stops where that was thrown, although those calls have ended by now.
    void show_uncaught(JavaScriptCaller& caller, JS::HandleValue thrown, SourcePosition at, std::string_view message);

    /// Serves the editor in `for (;;);`, which never comes to a statement.
    void at_interrupt(JavaScriptCaller& caller);

    /// Not once its thread was stopped, unless that is what an editor looks at.
    bool may_go_on(const ExecContext& context) const {
        return !context.stopped() || (after_the_end && !(context.halted & ExecContext::ASIDE_ENDED));
    }

private:
    class View;

    bool start();
    /// An error of debugging.js itself, such as a stack that is used up, would be told here.
    void invoke(JS::HandleObject, Closure&) override {}

    static bool file_number(JSContext* js, unsigned count, JS::Value* values);
    static bool at_line(JSContext* js, unsigned count, JS::Value* values);

    Engine& engine;
    debug::ProgramDebugger& debugger;
    JS::PersistentRootedObject script;      // what debugging.js has handed back
    std::vector<const std::string*> files;  // by the numbers that it knows them by
    unsigned interrupts_since_a_line = 0;
    bool after_the_end = false;
};

}  // namespace vorex::javascript
