// Runs a thread of the language in a context of the game: the main program, a callback, or an ASYNC call.
#pragma once
#include "vorexbasic/vm/host_call.h"
#include "vorexcore/basic2/faults.h"
#include "vorexcore/basic2/host.h"
#include "vorexcore/script/caller.h"

namespace vorex::basic2 {

/// Whoever uses it holds the engine's lock. All that is rare happens between two slices: a pause, the end of a frame,
/// another thread's turn.
class Runner final : public script::Caller, public ThreadHost {
public:
    Runner(Basic2Host& host, ExecContext& context) : Caller(host.session, context), host(host) {}
    /// The one that a native was called in.
    static Runner& of(const HostCall& call) { return static_cast<Runner&>(*call.thread.host); }

    /// Until it has finished or failed, or waits for a future.
    RunOutcome run(VmThread& thread);
    /// Sleeps while it waits, reports its failure, and closes it.
    void run_to_end(VmThread& thread);
    /// Ends the program with the thread's error.
    void report_failure(VmThread& thread);

    SourcePosition find_line(const Wanted& wanted) const override;

    Basic2Host& host;
    std::size_t innermost_block = 0;  // its number with the Caller; 0 while none is open

    /// The last of the records `me`, `host` and `players(n)` that the thread has read, and the map that it got.
    struct RecordRead {
        const void* row = nullptr;
        std::int64_t slot = 0;
        Value map;
        GameValue record;
    } last_record;

private:
    void start(std::unique_ptr<VmThread> thread) override { host.threads.start(context, std::move(thread)); }
    Value call_in_game(HostCall& call) override;
    Value call_among_mutations(HostCall& call);
    void sleep_until_filled(const Value& future);

    struct Calling;
    const VmThread* calling = nullptr;  // while a native touches the game, or a frame ends
};

inline ExecContext& context_of(const HostCall& call) { return Runner::of(call).context; }

}  // namespace vorex::basic2
