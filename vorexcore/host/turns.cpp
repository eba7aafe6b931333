#include "vorexcore/host/turns.h"

#include <optional>

#include "vorexchannel/engine_lock.h"
#include "vorexcore/exec/debugger.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/world/ticker.h"
#include "vorexcore/world/turn.h"

namespace vorex {
namespace {

class Turn final : public ProgramTurn {
public:
    static inline thread_local Turn* under_way = nullptr;

    explicit Turn(ExecContext& context) : context(context), program(context.program) { under_way = this; }
    ~Turn() override {
        under_way = nullptr;
        engine.reset();
        // It fails when a callback has ended the frame itself or the player is gone, and then nothing is left to do.
        if (has_frame) (void)program.graphics->end_frame_deferred();
    }

    void hold(EngineLock& lock) {
        if (engine && !context.locator && TurnTaker::here.is_over()) {  // between two callbacks
            TurnTaker::here.give_way();
            engine.reset();
        }
        if (!engine && !lock.is_mine()) engine.emplace(lock);
    }

    bool stopped() const override { return context.stopped(); }

    void fire_event(const std::string& name, SpriteId sprite, std::optional<std::uint32_t> frame, bool sync) override {
        context.position = nullptr;
        std::vector<GameValue> arguments{sprite};
        if (frame) arguments.emplace_back(*frame);
        if (sync)
            fire_event_now(for_game_code(), name, std::move(arguments)), go_on_after_end(context);
        else
            vorex::fire_event(context, name, std::move(arguments));
    }
    std::uint64_t times_fired(const std::string& event) const override { return program.events->count(event); }

    void run_collision_handlers(const CollisionRecord& record) override {
        vorex::run_collision_handlers(for_game_code(), {record.index_a, record.index_b, record.tag_a, record.tag_b,
                                                        std::string(edge_name(record.edge)), record.impact_vx,
                                                        record.impact_vy, record.handlers});
    }
    void run_render_callbacks() override {
        context.position = nullptr;
        if (!program.render_callbacks->all().empty()) vorex::run_render_callbacks(for_game_code());
    }

    GameValue value(const Deferred& value, SpriteId sprite) override { return value.value(for_game_code(), sprite); }
    void send(GfxCommand command) override {
        if (const auto sent = program.graphics->send(std::move(command)); !sent)
            context.report_resource("PATTERN", sent.error());
    }
    void report_behavior(const std::string& name, const BehaviorRefusal& refusal, SpriteId sprite) override {
        report_not_attached(name, refusal, sprite, "PATTERN", context);
    }
    void report_unknown_pattern(const std::string& name) override { report_pattern_missing(name, "PATTERN", context); }
    void now_at(const SourcePosition* step) override { context.position = step; }

private:
    /// Most turns run none. What the game's code draws in one turn is shown at once.
    ExecContext& for_game_code() {
        context.open_base();
        context.reset_budget();
        context.begin_errand();
        context.look_anew();
        if (!has_frame) has_frame = bool(program.graphics->begin_frame_deferred());
        return context;
    }

    ExecContext& context;
    Program& program;
    bool has_frame = false;
    std::optional<EngineLock::Held> engine;
};

}  // namespace

void take_turn(ExecContext& context) {
    Turn turn(context);
    context.position = nullptr;
    context.program.world->take_turn(context.program.slot, turn);
}

void hold_through_turn(EngineLock& lock) {
    if (Turn::under_way) Turn::under_way->hold(lock);
}

static void take_turns(ExecContext& context, WorldTicker& ticker, const std::stop_token& asked) {
    const Program& program = context.program;
    const std::function<bool()> has_work = [&program] {
        return program.world->needs_turn(program.slot) || !program.render_callbacks->all().empty();
    };
    for (auto seen = program.world->tick(); !context.stopped() && ticker.wait_after(seen, asked, has_work);) {
        seen = program.world->tick();
        take_turn(context);
        if (program.debugger) program.debugger->callback_ended(context);
        go_on_after_end(context);
        close_taken_handles(context);
    }
}

void start_turns(ExecContext& main, WorldTicker& ticker) {
    main.program.services->start(
        "ticker", ExecContext::make(main.program, &main, "ticker"),
        [&ticker](ExecContext& own, const std::stop_token& asked) { take_turns(own, ticker, asked); });
}

void stop_turns(Program& program) { program.services->stop("ticker"); }

}  // namespace vorex
