// `HOST.hits = HOST.hits + 1` in two threads at once, or `PLAYERS(1).n = PLAYERS(1).n + 1` in two programs.
#pragma once

namespace vorex {

/// Held while a statement changes a shared field from what it has read there, so that nobody else writes any field
/// meanwhile. Each write has one, too; reading never waits. Whatever makes the holder wait ends its turn.
class SharedTurn {
public:
    /// Waits for the others'. Where the thread has a turn already, this one is part of it.
    SharedTurn() : is_outermost(!is_mine()) {
        if (is_outermost) begin();
    }
    SharedTurn(const SharedTurn&) = delete;
    ~SharedTurn() {
        if (is_outermost) end();
    }

    /// Code that an engine runs, and that tells only of its reading and its writing.
    class Statement {
    public:
        /// Neither has it ended, nor has what follows it begun.
        virtual bool is_running() const = 0;

    protected:
        ~Statement() = default;
    };
    /// A turn that lasts until `end`.
    static void begin(const Statement* statement = nullptr);
    static void end();

    static bool is_mine();
    /// The same, but first ends a turn whose statement has ended without a write. While it holds, the thread's engine
    /// lets no others in just because they have waited for long.
    static bool is_needed();

private:
    const bool is_outermost;
};

}  // namespace vorex
