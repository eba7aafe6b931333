// What a client asks the debugger of its program, and what it hears from it.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

struct DebugCommand {
    struct SetBreakpoint {
        RECORD(SetBreakpoint)
        std::optional<std::string> file;
        record::usize line = 0;
    };
    struct ClearBreakpoint {
        RECORD(ClearBreakpoint)
        std::optional<std::string> file;
        record::usize line = 0;
    };
    struct ListBreakpoints {};
    struct Continue {};
    struct StepInto {};
    struct StepOver {};
    struct StepOut {};
    struct Pause {};
    struct Inspect {
        RECORD(Inspect)
        std::string name;
    };
    struct Find {
        RECORD(Find)
        std::string name;
    };
    struct GetLocals {};
    struct GetGlobals {};
    struct GetAllVariables {};
    struct GetCallStack {};
    struct GetThreads {};
    struct Kill {};

    UNION(DebugCommand, SetBreakpoint, ClearBreakpoint, ListBreakpoints, Continue, StepInto, StepOver, StepOut, Pause,
          Inspect, Find, GetLocals, GetGlobals, GetAllVariables, GetCallStack, GetThreads, Kill)
};

struct StopReason {
    struct Breakpoint {};
    struct Step {};
    struct Pause {};
    struct Entry {};
    struct Exception {
        RECORD(Exception)
        std::string message;
    };

    UNION(StopReason, Breakpoint, Step, Pause, Entry, Exception)
};

struct BreakpointInfo {
    RECORD(BreakpointInfo)
    std::optional<std::string> file;
    uint64_t line = 0;
};

struct StackFrameInfo {
    RECORD(StackFrameInfo)
    std::string name;
    std::optional<std::string> file;
    uint64_t line = 0, column = 0;
};

struct VariableInfo {
    RECORD(VariableInfo)
    std::string name, value, var_type, scope;
};

struct ThreadInfo {
    RECORD(ThreadInfo)
    std::string id, name;
    uint64_t depth = 0, variable_count = 0;
};

struct DebugEvent {
    struct Stopped {
        RECORD(Stopped)
        StopReason reason;
        std::optional<std::string> file;
        uint64_t line = 0, column = 0;
        std::optional<std::string> source_line;
    };
    struct Resumed {};
    struct BreakpointSet {
        RECORD(BreakpointSet)
        std::optional<std::string> file;
        uint64_t line = 0;
        bool success = false;
    };
    struct BreakpointCleared : BreakpointInfo {};
    struct Breakpoints {
        RECORD(Breakpoints)
        std::vector<BreakpointInfo> breakpoints;
    };
    struct Variable {
        RECORD(Variable)
        std::string name, value, var_type;
        bool found = false;
    };
    struct Variables {
        RECORD(Variables)
        std::vector<VariableInfo> variables;
    };
    struct CallStack {
        RECORD(CallStack)
        std::vector<StackFrameInfo> frames;
    };
    struct Threads {
        RECORD(Threads)
        std::vector<ThreadInfo> threads;
    };
    struct Terminated {
        RECORD(Terminated)
        std::string reason;
    };
    struct Error {
        RECORD(Error)
        std::string message;
    };

    UNION(DebugEvent, Stopped, Resumed, BreakpointSet, BreakpointCleared, Breakpoints, Variable, Variables, CallStack,
          Threads, Terminated, Error)
};

}  // namespace vorex
