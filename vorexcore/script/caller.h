// A stretch of script code that the engine has started: the main file, or a callback.
#pragma once
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/script/session.h"

namespace vorex::debug {
class DebugEvaluator;
}

namespace vorex::script {

/// A language derives its own, makes one whenever the engine enters its code, and hands the newest of the running
/// thread to each Invocation. While it lives, the context's reports are placed by `locate`.
class Caller : private Locator {
public:
    Caller(Session& session, ExecContext& context);
    Caller(const Caller&) = delete;
    /// Closes the blocks that are still open.
    virtual ~Caller();

    /// The innermost line of the game that runs now, with a name from Program::file_name; line 0 if there is none. It
    /// is asked only for a report, a cooldown, a remote function or a shared field, from inside an Invocation.
    SourcePosition locate() const { return find_line({}); }
    /// The same, but passes over the lines that aren't wanted. An empty function wants any.
    using Wanted = std::function<bool(const SourcePosition&)>;
    virtual SourcePosition find_line(const Wanted& wanted) const = 0;

    /// That line's frame for a debugger; asked when a call has failed with one attached. Null: there is no stop.
    virtual std::unique_ptr<debug::DebugEvaluator> debug_view();

    /// Whether the language allows the program a value of that many bytes more; asked before a large one is made.
    virtual bool has_room_for([[maybe_unused]] std::size_t bytes) { return true; }

    /// Reports an error of the language itself, which ends the program.
    void report(const SourcePosition& at, std::string_view message, std::optional<std::string_view> hint = {});

    // ---- blocks: a frame, a scene, a memory buffer, WITH, a guarded call ----

    /// Notes how a block that has just begun is ended, and answers its number, which is never 0.
    std::size_t open_block(std::function<void()> end);
    /// Ends that block and all that are open inside it, also after a stop. One that has ended is left alone.
    void close_block(std::size_t number);

    Session& session;
    ExecContext& context;

protected:
    /// While the engine is lent in the midst of a call, it can't be asked where its code stands.
    class Pinned {
    public:
        explicit Pinned(Caller& caller) : caller(caller) { caller.pinned = caller.locate(); }
        Pinned(const Pinned&) = delete;
        ~Pinned() { caller.pinned.reset(); }

    private:
        Caller& caller;
    };

private:
    SourcePosition position() const final { return pinned ? *pinned : locate(); }

    const Locator* const outer;
    std::optional<SourcePosition> pinned;
    std::vector<std::function<void()>> blocks;
};

/// What a script's function gets when the engine calls HostFunction::call with these: SELF first, if there is one, and
/// for a collision one record of its facts.
std::vector<GameValue> callback_arguments(std::vector<GameValue> arguments, const CallWith& with);

}  // namespace vorex::script
