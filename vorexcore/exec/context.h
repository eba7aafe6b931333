// What one thread of a program works with.
#pragma once
#include <atomic>
#include <cassert>
#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/exec/report.h"
#include "vorexcore/exec/shared_reads.h"
#include "vorexcore/exec/text_settings.h"

namespace vorex {

struct Expr;
struct MemoryBuffer;

/// One running call. The chain of frames is the call stack. One without a function or a label has the names of the top
/// level.
struct Frame {
    const Function* function = nullptr;  // that was called; null at the top level
    const Names* text = nullptr;         // of a text that stands in for the main program's top level
    GameValue* slots = nullptr;          // one for each name that the body mentions, unset until defined here
    Frame* caller = nullptr;
    const SourcePosition* called_from = nullptr;
    const Expr* arguments = nullptr;  // where a BYREF parameter finds the caller's variable
    std::unique_ptr<std::vector<std::pair<Symbol*, GameValue>>> others;  // names that only a text named at run time
    std::vector<const Symbol*> constants;                                // what CONST has defined in this call
    std::optional<std::string> label;  // of a call that has no Function: a script's, an event's
    bool has_value = false;            // the FUNCTION has stored into its own name
};

/// Where a script is. Finding that out costs its engine something, so it is asked only for a report or a COOLDOWN, on
/// the thread that runs the call.
class Locator {
public:
    /// Line 0 if it can't tell, as while the engine is lent. Program::file_name gives names that live long enough.
    virtual SourcePosition position() const = 0;

protected:
    ~Locator() = default;
};

/// ExecContext::stack_floor for code that runs on the calling thread.
char* stack_floor_of_this_thread();

/// Each thread, timer, event handler and callback of a program has a context of its own, used by that thread alone.
/// Other threads may look into it only through `visit`.
class ExecContext {
public:
    // Why the thread is unwinding: read after every statement.
    enum Flow : std::uint32_t {
        RETURNING = 1,
        EXIT_FOR = 2,
        EXIT_DO = 4,
        EXIT_WHILE = 8,
        JUMPING = 16,
        RECORDING = 32
    };
    enum Halt : std::uint32_t { HALTED = 1, VISITED = 2, ASIDE_ENDED = 4 };
    static constexpr std::uint64_t budget = 99'999;       // statements between two frames
    static constexpr std::uint64_t frame_after = 50'000;  // statements after which a loop ends the frame itself

    /// The context of a program's main thread, or a fresh one for another thread: it takes over what `parent` has set
    /// for drawing and pacing and shares everything of the program.
    static std::shared_ptr<ExecContext> make(Program& program, const ExecContext* parent, std::string thread_name);
    ~ExecContext();

    /// Reports a fault of the game's author and stops the program. An empty statement name is left out of the report;
    /// without a hint the report chooses one. A thread that was stopped already reports nothing more.
    void report(std::string_view statement, std::string_view message, std::optional<std::string_view> hint = {});
    /// The same in the words of the table, under the name that stands there or under another one.
    void report(Report report, ReportValues values = {}, std::size_t tip = 0);
    void report(std::string_view statement, Report report, ReportValues values = {}, std::size_t tip = 0);
    /// What the graphics side answered to a statement.
    void report_resource(std::string_view statement, std::string_view error);

    /// What a report would name as its place; line 0 if there is none.
    SourcePosition where() const;

    // ---- running ----

    /// The duties before every statement; false: it must not run.
    bool enter(const SourcePosition& at) {
        position = &at;
        const std::uint64_t count = statements.load(std::memory_order_relaxed) + 1;
        statements.store(count, std::memory_order_relaxed);
        if (quiet() && count <= refuse_after) [[likely]]
            return true;
        return enter_slowly(at);
    }
    void leave(const SourcePosition& at) {
        if (program.signals.load(std::memory_order_relaxed) & Program::DEBUGGED) [[unlikely]]
            after_statement(at);
    }
    /// Nothing rare is going on: no unwinding, stop, pause, debugger or trace.
    bool quiet() const {
        return (control.flow | halted.load(std::memory_order_relaxed) |
                program.signals.load(std::memory_order_relaxed)) == 0;
    }
    /// The running body must end: the program or this thread was stopped, or a RETURN, EXIT or GOTO is under way.
    bool should_stop() const { return (control.flow & ~std::uint32_t(RECORDING)) || stopped(); }
    /// The program or this thread was stopped.
    bool stopped() const {
        return (halted.load(std::memory_order_relaxed) & (HALTED | ASIDE_ENDED)) || program.killed();
    }
    /// Ends this thread, not the program. Any thread may call it.
    void stop();
    /// The same with a line in the log, as when an error or the program's own END stops it.
    void halt();
    /// Ends every thread of the program, with a line in the log.
    void kill();

    /// Called by loops after each round: a frame is due after many statements or drawing commands.
    void auto_frame() {
        if (statements.load(std::memory_order_relaxed) >= frame_due || !program.server_side) [[unlikely]]
            end_frame_if_due();
    }
    /// The statements and drawing commands so far no longer count towards the next frame.
    void reset_budget();
    /// Ends a frame: resets the budget and gives other threads a turn, for the frame time or `longest` if that is less.
    void yield(std::uint64_t longest_ms);
    /// The same in the midst of code that only computes, which isn't to notice.
    void take_breath();

    /// Sleeps with this context let go, so that a debugger can look into it; false when stopped meanwhile. Anything
    /// else that may take long runs inside channel_blocking(), which lets it go as well.
    bool wait(std::chrono::nanoseconds time);
    /// Becomes true when this thread next waits, if there is one.
    std::shared_ptr<std::atomic<bool>> set_at_wait;
    /// The game's own code has begun or has waited: only from now on does it rely on the players whom it sees.
    void look_anew() {
        last_look = std::chrono::steady_clock::now();
        // What a script goes on with after a wait, such as another coroutine, may have read the fields elsewhere.
        if (locator || shared_reads.are_many()) shared_reads.let_go();
    }
    /// Asked where it meets one who has left since then: false once it has gone on with such players for a second, or a
    /// loop that never waits would never see anybody leave.
    bool relies_on_the_departed();
    /// Waits for as long as the program is paused.
    void wait_while_paused();
    /// Something that the thread does in the middle of its work, such as working out a breakpoint's condition. Another
    /// thread can end it alone: until it has unwound, this thread is `stopped`.
    class Aside {
    public:
        explicit Aside(ExecContext& context);
        Aside(const Aside&) = delete;
        ~Aside();
        void end();
        bool has_ended() const { return ended; }

    private:
        ExecContext& context;
        const StopSignal* const outer;
        StopSignal signal;
        std::atomic<bool> ended = false;
    };
    /// From another thread: calls `look` between two statements of this one, or while it waits.
    template <class Look>
    void visit(Look look) {
        std::lock_guard one(visitors);
        halted.fetch_or(VISITED);
        {
            std::lock_guard in(own);
            look(*this);
            halted.fetch_and(~std::uint32_t(VISITED));
        }
        halted.notify_all();
    }
    /// A thread holds one of these for as long as it runs the program's code.
    class Running : WaitingHook {
    public:
        explicit Running(ExecContext& context);
        ~Running() override;

    private:
        void lend() noexcept override;
        void take_back() noexcept override { context.own.lock(); }
        ExecContext& context;
    };

    /// True at the first pass of this thread at that place in the source, and then once in each interval.
    bool pace_due(const SourcePosition& at, double seconds);
    /// The same for a place that has a name.
    bool pace_due(std::string_view place, double seconds);

    /// Stands in the call stack while something runs that has no Function.
    class Labelled {
    public:
        Labelled(ExecContext& context, std::string label);
        ~Labelled() { context.control.frame = frame.caller; }
        Labelled(const Labelled&) = delete;

    private:
        ExecContext& context;
        Frame frame;
    };
    /// The names of the running calls, outermost first.
    std::vector<std::string> call_stack() const;

    // ---- variables ----
    // Reading tries the frame's slot, the thread's base scope and the global, then gives INTEGER 0. Assigning searches
    // alike; a new name becomes global at the top level and local in a call.

    GameValue read(int slot, const Symbol& name) const {
        const GameValue& local = control.slots[slot];
        return local.is_set() ? local : read_outer(name);
    }
    void assign(int slot, Symbol& name, GameValue value) {
        if (name.constant.load(std::memory_order_relaxed) && refuse_constant(name, *control.frame)) [[unlikely]]
            return;
        GameValue& local = control.slots[slot];
        if (local.is_set())
            local = std::move(value);
        else if (name.in_base.load(std::memory_order_relaxed) || !name.global.replace_number(value))
            assign_outer(control.slots, slot, name, std::move(value));
    }
    /// Parameters and loop variables: always in the innermost frame.
    void set_innermost(int slot, Symbol& name, GameValue value) {
        if (control.slots == control.base.slots && !name.in_base.load(std::memory_order_relaxed))
            name.in_base.store(true, std::memory_order_relaxed);
        control.slots[slot] = std::move(value);
    }
    /// By name, for scripts, the debugger, handlers and the & forms. Pseudo-variables are read, too.
    GameValue read_by_name(std::string_view name);
    void assign_by_name(std::string_view name, GameValue value);
    bool has_variable(std::string_view name);

    GameValue read_outer(const Symbol& name) const;
    /// What the thread's base scope has under that name, or null.
    GameValue* in_base(const Symbol& name) const;
    void assign_outer(GameValue* frame_slots, int slot, Symbol& name, GameValue value);
    /// Those that the slots of the innermost frame stand for.
    const Names& names() const;
    /// The place of a name in the innermost frame, whether or not it is set there; null if it has none.
    GameValue* local(const Symbol& name) const;
    /// The thread's base scope or the program has a variable of that name.
    bool has_outer(const Symbol& name) const { return in_base(name) || name.global.is_set(); }
    static bool is_constant(const Symbol& name, const Frame& in);
    /// Reports a store into a constant, and answers whether it is one.
    bool refuse_constant(const Symbol& name, const Frame& in);

    /// Slots for a call, all unset; null when the calls inside each other are too many.
    GameValue* take(std::size_t count) {
        if (static_cast<std::size_t>(stack_end - stack_top) < count) return nullptr;
        GameValue* const first = stack_top;
        for (; stack_top != first + count; ++stack_top) new (stack_top) GameValue(GameValue::unset());
        return first;
    }
    /// What was taken last, first.
    void give_back(GameValue* first) {
        assert(first <= stack_top && "slots below these were given back before them");
        while (stack_top != first) (--stack_top)->~GameValue();
    }
    /// Makes room for the names of the top level. The evaluator calls it once Program::main_names is complete; contexts
    /// made later take it over from their parent once they are Running.
    void open_base();

    Program& program;
    std::string thread_name;  // "main", "thread:NAME", "timer:NAME", "event:NAME"
    /// Tells what runs here from everything else in this process. Handlers that share a thread begin one each.
    std::uint64_t errand = 0;
    void begin_errand();
    /// The innermost scene that it has open, and that of the thread which has started it; 0: none.
    std::uint64_t scene = 0, started_in = 0;

    /// Where the thread is among the calls of classic BASIC, and where it jumps.
    struct Control {
        GameValue* slots = nullptr;  // of the innermost frame
        std::uint32_t flow = 0;
        std::uint32_t exits = 0;  // the EXITs that some loop around will take
        Frame* frame = nullptr;
        Frame base;
        GameValue returned = GameValue::unset();
        Symbol* jump_target = nullptr;
    } control;

    std::atomic<std::uint32_t> halted{0};
    std::atomic<std::uint64_t> statements{0};  // only this thread writes it
    std::uint64_t refuse_after = budget, frame_due = frame_after;
    std::uint64_t commands_at_frame = 0;
    std::uint64_t frame_time_ms = 16;  // SET YIELD; 0: a frame's end never waits
    const SourcePosition* position = nullptr;
    const Locator* locator = nullptr;  // while a language runs that doesn't keep `position` up to date
    /// Given by stop(), by the program's, and by the end of an Aside to what runs in that.
    class Stopping {
    public:
        explicit Stopping(std::stop_token program) : whole(std::move(program)) {}
        void stop() { whole.stop(); }
        // On its own thread:
        bool stopped() const { return innermost->stopped(); }
        std::stop_token token() const { return innermost->token(); }
        operator std::stop_token() const { return token(); }

    private:
        friend class Aside;
        StopSignal whole;
        const StopSignal* innermost = &whole;
    } stopping;
    char* stack_floor = nullptr;  // calls are refused below this address

    /// What statements have set for drawing, and the blocks of theirs that are open.
    struct Drawing {
        struct With {
            GameValue value;
            bool is_room;
        };
        std::uint32_t screen_width = 0, screen_height = 0;
        std::uint8_t current_layer = 0;
        std::uint8_t saved_layer = 0;  // where drawing goes back to after SET IMAGE
        TextLayers text;
        std::vector<With> with_stack;                 // WITH LAYER and WITH ROOM, innermost last
        std::unique_ptr<MemoryBuffer> memory_buffer;  // BEGIN MEMORYBUFFER, together with RECORDING
    } drawing;
    std::optional<std::string> with_room() const;  // that of the innermost WITH ROOM

    std::optional<std::string> state;      // last set by SET STATE
    std::vector<std::string> state_stack;  // whose handlers are running
    /// INSTATE$: the state whose handler is running is still the current one.
    bool in_state() const { return state ? !state_stack.empty() && state_stack.back() == *state : state_stack.empty(); }
    std::int32_t purchase_index = -1;                               // of the product that a FOR PURCHASE loop is at
    std::chrono::steady_clock::time_point last_look, met_departed;  // see look_anew() and relies_on_the_departed()
    SharedReads shared_reads;

private:
    ExecContext(Program& program, std::string thread_name);
    void open_stack();
    void wait_while_visited();
    bool enter_slowly(const SourcePosition& at);
    void after_statement(const SourcePosition& at);
    void end_frame_if_due();
    void trace(const SourcePosition& at) const;

    std::mutex own;       // held by the thread itself while it runs
    std::mutex visitors;  // one at a time
    std::unique_ptr<std::byte[]> stack;
    GameValue *stack_top = nullptr, *stack_end = nullptr;
    std::size_t base_size = 0, parents_base_size = 0;
};

}  // namespace vorex
