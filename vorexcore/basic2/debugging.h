// Joins the engine's own debugger, which tests breakpoints and steps, to the program's, which talks to the editor.
#pragma once
#include <memory>
#include <optional>

#include "vorexbasic/debug/debugger.h"
#include "vorexcore/debug/debugger.h"

namespace vorex::basic2 {

class Runner;

/// A program has one only if it is debugged. Whoever uses it holds the engine's lock.
class Debugging {
public:
    Debugging(debug::ProgramDebugger& outer, RunningEngine& engine);

    /// Serves the editor's commands, and hands on its breakpoints.
    void before_slice(Runner& runner, VmThread& thread);
    /// Tells log messages, and stands still if that is why the slice has ended.
    void after_slice(Runner& runner, VmThread& thread, RunOutcome outcome);
    /// The thread has failed, and that is about to be reported.
    void show_uncaught(Runner& runner, VmThread& thread);
    /// A native has ended the program.
    void show_failure(Runner& runner, VmThread& thread);

private:
    void follow_breakpoints();
    vorex::StopReason reason_of(const DebugStop& stop, const VmThread& thread);

    debug::ProgramDebugger& outer;
    Debugger inner;
    std::shared_ptr<const debug::Breakpoints::Table> followed;
    std::optional<vorex::StopReason> asked;  // why the engine is to pause
};

}  // namespace vorex::basic2
