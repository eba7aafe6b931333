// What a running program asks of the debugger that is attached to it.
#pragma once
#include <string_view>

#include "vorexcore/syntax/symbol.h"

namespace vorex {

class ExecContext;

/// Every operation runs on the thread of the context that it is given. While Program::DEBUGGED is set, the two about
/// statements are called around each one; they may wait there for as long as the program stands still.
class Debugger {
public:
    virtual ~Debugger() = default;
    virtual void before_statement(ExecContext& context, const SourcePosition& at) = 0;
    virtual void after_statement(ExecContext& context, const SourcePosition& at) = 0;
    /// The statement DEBUGGER.
    virtual void asked_to_stop(ExecContext&, const SourcePosition&) {}
    /// A callback has ended whose thread goes on, if only to run it again.
    virtual void callback_ended(ExecContext&) {}
    /// The context has been let go, and may be gone afterwards.
    virtual void thread_ended(ExecContext&) {}
    /// Hears of every error first; true: it belongs to something that the debugger evaluates, so nobody else hears.
    virtual bool note_error(ExecContext& context, std::string_view text) = 0;
    /// The program has failed; true: the debugger keeps this thread from going on, and ends the program once it has
    /// shown where that was.
    virtual bool defer_end(ExecContext& context, std::string_view text) = 0;
};

}  // namespace vorex
