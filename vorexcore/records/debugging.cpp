#include "vorexcore/records/debugging.h"

namespace vorex {

using namespace record;

TABLE(DebugCommand::SetBreakpoint, FIELD(file, omit), FIELD(line));
TABLE(DebugCommand::ClearBreakpoint, FIELD(file, omit), FIELD(line));
TABLE(DebugCommand::Inspect, FIELD(name));
TABLE(DebugCommand::Find, FIELD(name));
CASES(DebugCommand, CASE_AS("set_breakpoint", SetBreakpoint), CASE_AS("clear_breakpoint", ClearBreakpoint),
      CASE_AS("list_breakpoints", ListBreakpoints), CASE_AS("continue", Continue), CASE_AS("step_into", StepInto),
      CASE_AS("step_over", StepOver), CASE_AS("step_out", StepOut), CASE_AS("pause", Pause),
      CASE_AS("inspect", Inspect), CASE_AS("find", Find), CASE_AS("get_locals", GetLocals),
      CASE_AS("get_globals", GetGlobals), CASE_AS("get_all_variables", GetAllVariables),
      CASE_AS("get_call_stack", GetCallStack), CASE_AS("get_threads", GetThreads), CASE_AS("kill", Kill))
    .tagged("cmd")
    .or_by_place();
TABLE(StopReason::Exception, FIELD(message));
CASES(StopReason, CASE_AS("breakpoint", Breakpoint), CASE_AS("step", Step), CASE_AS("pause", Pause),
      CASE_AS("entry", Entry), CASE_AS("exception", Exception));
TABLE(BreakpointInfo, FIELD(file), FIELD(line));
TABLE(StackFrameInfo, FIELD(name), FIELD(file), FIELD(line), FIELD(column));
TABLE(VariableInfo, FIELD(name), FIELD(value), FIELD(var_type), FIELD(scope));
TABLE(ThreadInfo, FIELD(id), FIELD(name), FIELD(depth), FIELD(variable_count));
TABLE(DebugEvent::Stopped, FIELD(reason), FIELD(file), FIELD(line), FIELD(column), FIELD(source_line));
TABLE(DebugEvent::BreakpointSet, FIELD(file), FIELD(line), FIELD(success));
TABLE(DebugEvent::Breakpoints, FIELD(breakpoints));
TABLE(DebugEvent::Variable, FIELD(name), FIELD(value), FIELD(var_type), FIELD(found));
TABLE(DebugEvent::Variables, FIELD(variables));
TABLE(DebugEvent::CallStack, FIELD(frames));
TABLE(DebugEvent::Threads, FIELD(threads));
TABLE(DebugEvent::Terminated, FIELD(reason));
TABLE(DebugEvent::Error, FIELD(message));
CASES(DebugEvent, CASE_AS("stopped", Stopped), CASE_AS("resumed", Resumed), CASE_AS("breakpoint_set", BreakpointSet),
      CASE_AS("breakpoint_cleared", BreakpointCleared), CASE_AS("breakpoints", Breakpoints),
      CASE_AS("variable", Variable), CASE_AS("variables", Variables), CASE_AS("call_stack", CallStack),
      CASE_AS("threads", Threads), CASE_AS("terminated", Terminated), CASE_AS("error", Error))
    .tagged("event");

}  // namespace vorex
