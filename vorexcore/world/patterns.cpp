/*
 * Runs step patterns on sprites and converts them from and to their saved form. A definition is a
 * shared constant object, stored for its program under the upper-case name; a run points to it and
 * keeps its own place among the steps. take_turn() works through the waiting records, then gives
 * each run to a PatternRunner, then runs the render callbacks. The world's lock guards all of this
 * but is free while game code is asked, so a run may be gone after such a call; it counts as long
 * as its sprite still points to it.
 */
#include "vorexcore/world/patterns.h"

#include <cmath>

#include "vorexcore/value/letters.h"
#include "vorexcore/world/turn.h"
#include "vorexcore/world/world.h"

namespace vorex {

// ---- definitions ----

std::optional<std::string> SpriteWorld::pattern_define(ProgramSlot program, std::string name,
                                                       std::span<const std::string> includes,
                                                       std::vector<PatternRunStep> steps, bool loop) {
    // Answers with the first include that isn't defined, and then the former definition stays as
    // it was. Included steps are copied in ahead of the pattern's own, so defining the included
    // pattern anew later doesn't reach this one. The name is replaced last, so a pattern may
    // include its former self: P with step A, defined again as including P with step B, becomes A,
    // B.
    auto pattern = std::make_shared<SpritePattern>();
    const std::string key = upper_case(name);
    pattern->name = std::move(name);
    pattern->loop = loop;
    for (const std::string& include : includes) {
        const PatternPointer found = pattern_lookup(program, include);
        if (!found) return include;
        pattern->steps.insert(pattern->steps.end(), found->steps.begin(), found->steps.end());
    }
    pattern->steps.insert(pattern->steps.end(), std::make_move_iterator(steps.begin()),
                          std::make_move_iterator(steps.end()));
    PatternPointer defined = std::move(pattern);
    const std::scoped_lock held(lock);
    // Runs under way hold the former definition by a pointer of their own and go on with its
    // steps.
    world->data(program).patterns[key].swap(defined);  // which goes when the lock is free, since it may be long
    return {};
}

// The shared pointer stays good after the lock is let go, even when the name is defined anew
// meanwhile. Null when there is no such pattern.
PatternPointer SpriteWorld::pattern_lookup(ProgramSlot program, std::string_view name) const {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    return world->pattern(program, key);
}

// The lock has to be held, and the key has to be in upper case already.
PatternPointer SpriteWorld::World::pattern(ProgramSlot program, std::string_view key) {
    const auto& patterns = data(program).patterns;
    const auto found = patterns.find(key);
    return found == patterns.end() ? nullptr : found->second;
}

std::vector<std::string> SpriteWorld::pattern_names(ProgramSlot program) const {
    const std::scoped_lock held(lock);
    std::vector<std::string> names;
    // The keys are in upper case, so the names come from the patterns, as they were written.
    for (const auto& [key, pattern] : world->data(program).patterns) names.push_back(pattern->name);
    std::ranges::sort(names);
    return names;
}

// ---- runs ----

void SpriteWorld::World::start_run(Sprite& sprite, PatternPointer pattern, BehaviorParams params) {
    // The former run has to end first: it takes its behavior off the sprite, and its entry in runs
    // has the same key as the new one.
    end_run(sprite);
    sprite.pattern = std::make_shared<PatternRun>(PatternRun{std::move(pattern), std::move(params), sprite.id, tick});
    // The run is held twice: the table is what take_turn() goes through, the sprite's pointer is
    // what says that the run still counts. Both have to be set and cleared together.
    data(sprite.state.owner).runs[sprite.id] = sprite.pattern;
}

// False when there was no run. A runner that still holds the run notices the end, because the
// sprite no longer points to it.
bool SpriteWorld::World::end_run(Sprite& sprite) {
    if (!sprite.pattern) return false;
    if (!sprite.pattern->behavior.empty()) detach(sprite, std::string(sprite.pattern->behavior));
    data(sprite.state.owner).runs.erase(sprite.id);
    sprite.pattern.reset();
    return true;
}

bool SpriteWorld::World::take_off_pattern(Sprite& sprite) {
    // Momentum is cleared if ending the run took off the last attachment. A sprite that had none
    // before keeps its momentum, as does one with another behavior still attached. start_run()
    // calls end_run() directly, so going from pattern to pattern skips this.
    const bool behaved = !sprite.attachments.empty();
    if (!end_run(sprite)) return false;
    if (behaved && sprite.attachments.empty() && !sprite.exact) sprite.momentum = {};
    return true;
}

bool SpriteWorld::set_pattern(ProgramSlot program, SpriteId id, std::string_view name, BehaviorParams params) {
    // The lookup takes the lock itself, so it comes before the lock is taken here. With an unknown
    // name or a sprite that isn't found for the program, the present run goes on untouched.
    PatternPointer pattern = pattern_lookup(program, name);
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite || !pattern) return false;
    world->take_off_pattern(*sprite);
    world->start_run(*sprite, std::move(pattern), std::move(params));
    return true;
}

bool SpriteWorld::remove_pattern(ProgramSlot program, SpriteId id) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    return sprite && world->take_off_pattern(*sprite);
}

std::optional<std::string> SpriteWorld::sprite_pattern(SpriteId id) const {
    const std::scoped_lock held(lock);
    const Sprite* sprite = world->find(id);
    return sprite && sprite->pattern ? std::optional(sprite->pattern->pattern->name) : std::nullopt;
}

// ---- a run's part of the turn ----

/// Takes one run on until a step needs time. Game code is only asked while the lock is free, and may end the run.
/// The run is changed under the lock alone, since BEGIN SCENE copies it from another thread.
class SpriteWorld::PatternRunner {
public:
    PatternRunner(SpriteWorld& world, ProgramSlot program, ProgramTurn& turn, std::shared_ptr<PatternRun> run)
        : owner(world), program(program), turn(turn), run(std::move(run)), steps(this->run->pattern->steps) {}

    void go_on() {
        // A run doesn't begin in the tick it was set, so patterns that go to one another can't
        // keep a single turn busy for ever. A run that has ended counts as too early as well.
        if (with([&](Sprite&) { return now() <= run->set_at; }).value_or(true)) return;
        if (run->under_way) {
            turn.now_at(steps[run->step].at);
            if (!std::visit([this](auto& step) { return is_over(step); }, steps[run->step].step)) return;
            finish_step();
        }
        // No step comes up twice in one turn, so that a loop of commands alone takes a tick a round.
        for (std::size_t begun = 0; begun < steps.size() && !turn.stopped(); ++begun) {
            if (run->step == steps.size()) {
                if (!run->pattern->loop) break;
                with([&](Sprite&) { return run->step = 0; });
                if (run->step) return;  // it has ended meanwhile
            }
            turn.now_at(steps[run->step].at);
            // A step that is over as soon as it begins doesn't cost a tick: a wait with a timeout
            // of 0 goes straight on to the next step.
            const auto begins = [this](auto& step) { return begin(step) && !is_over(step); };
            if (std::visit(begins, steps[run->step].step)) {
                // Set after the first is_over(), which uses it to tell that begin() has just asked
                // the condition.
                with([&](Sprite&) { return run->under_way = true; });
                return;
            }
            // finish_step() leaves an ended run where it is, so without this the loop would begin
            // the same step again.
            if (!with([](Sprite&) { return true; })) return;  // it has ended itself
            finish_step();
        }
        // A stopped turn leaves the loop in the middle, and then the run stays. A looped pattern
        // that has come to its end stays too and wraps round in its next turn.
        if (run->step == steps.size() && !run->pattern->loop)
            with([&](Sprite& sprite) { return owner.world->end_run(sprite); });
    }

private:
    // Called from within with(), so the tick is read under the lock.
    std::uint64_t now() const { return owner.world->tick; }

    /// With the lock held; nothing happens when the run has ended meanwhile.
    template <class Act>
    auto with(Act act) -> std::optional<std::invoke_result_t<Act, Sprite&>> {
        // Comparing the pointers also catches a run that was replaced by another on the same
        // sprite. The act runs under the lock, so game code has to be asked before or after it. An
        // empty answer means that the run has ended, which differs from an act that answers false.
        const std::scoped_lock held(owner.lock);
        Sprite* sprite = owner.world->find(run->sprite);
        if (!sprite || sprite->pattern != run) return {};
        return act(*sprite);
    }
    void finish_step() {
        with([&](Sprite& sprite) {
            if (!run->behavior.empty()) owner.world->detach(sprite, run->behavior);
            // Cleared so that end_run() doesn't detach the same key a second time, which might by
            // then belong to an attachment made elsewhere.
            run->behavior.clear();
            run->under_way = false;
            ++run->step;
            return true;
        });
    }

    // A deferred value runs game code, so the lock must be free here, and the run may have ended
    // afterwards.
    GameValue value(const StepValue& value) {
        auto* constant = std::get_if<GameValue>(&value);
        return constant ? *constant : turn.value(*std::get<DeferredPointer>(value), run->sprite);
    }
    std::string text(const StepValue& from) { return display(value(from)); }
    bool holds(const StepValue& condition) { return truthy(value(condition)); }
    double number(const StepValue& from, double otherwise) {
        // Text and NaN give the fallback; NaN would otherwise pass through the clamp in ticks().
        const GameValue given = value(from);
        return given.is_number() && !std::isnan(given.number()) ? given.number() : otherwise;
    }
    /// Whole ticks; 0 when the value is no number.
    std::uint64_t ticks(const StepValue& from) { return std::uint64_t(std::clamp(number(from, 0), 0., 1e15)); }

    // ---- behaviours ----

    bool begin(const PatternRunStep::Behavior& step) {
        // A duration that comes to 0 skips the step before its condition or name is worked out.
        // Fractions are cut off, so 0.5 skips the step and 2.9 lasts 2 ticks.
        const std::uint64_t duration = step.duration ? ticks(*step.duration) : 0;
        if ((step.duration && !duration) || (step.when && !holds(*step.when))) return false;
        const std::string name = text(step.name), key = upper_case(name);
        std::optional<BehaviorRefusal> refusal;
        const auto attached = with([&](Sprite& sprite) {
            const BehaviorPointer behavior = owner.world->behavior(program, key);
            BehaviorParams declared = run->params;
            // The parameters were given for the whole pattern, so each behavior gets just those it
            // has defaults for. Given SPEED and RADIUS, a behavior that knows SPEED alone isn't
            // handed RADIUS. An unknown behavior gets none, and refusal() is asked with null.
            std::erase_if(declared, [&](auto& one) { return !behavior || !behavior->defaults.contains(one.first); });
            refusal = owner.world->refusal(&sprite, behavior.get(), declared);
            if (refusal) return false;
            // Without a duration this is just the present tick, and is_over() doesn't look at it.
            run->until = now() + duration;
            run->behavior = key;
            owner.world->attach(sprite, name, behavior, declared, duration ? std::optional(run->until) : std::nullopt);
            return true;
        });
        // Reported once the lock is free. A refused step counts as not begun, so the run goes on
        // to the next one.
        if (refusal) turn.report_behavior(name, *refusal, run->sprite);
        return attached.value_or(false);
    }
    bool is_over(const PatternRunStep::Behavior& step) {
        const auto ended = with([&](Sprite& sprite) {
            // Begun at tick 100 with a duration of 30, the step is over at tick 130.
            if (step.duration) return now() >= run->until;
            // The condition may be game code, so it is asked below, without the lock.
            if (step.when) return false;
            // An attachment that is gone counts as done; otherwise the run would wait for it for
            // ever.
            const auto mine = std::ranges::find(sprite.attachments, run->behavior, &Attachment::key);
            return mine == sprite.attachments.end() || sprite.done(*mine);
        });
        // While the step is beginning, the condition isn't asked again, since begin() has just
        // found it to hold. When time is up it isn't asked either.
        return ended.value_or(false) || (ended && run->under_way && step.when && !holds(*step.when));
    }

    // ---- waiting ----

    bool begin(const PatternRunStep::WaitFor& step) {
        std::string event = text(step.event);
        // The count so far is what later counts are compared with, so an event that fired before
        // the wait began doesn't end it.
        const std::uint64_t fired = turn.times_fired(event), timeout = step.timeout ? ticks(*step.timeout) : 0;
        const auto begun = with([&](Sprite&) {
            run->event = std::move(event);
            run->fired_before = fired;
            run->until = now() + timeout;
            return true;
        });
        return begun.has_value();
    }
    bool is_over(const PatternRunStep::WaitFor& step) {
        const std::uint64_t fired = turn.times_fired(run->event);
        const auto over = with([&](Sprite&) {
            // The flag asks for a new starting count, once. In that turn the counts agree, so the
            // timeout alone can end the wait.
            if (std::exchange(run->recounts, false)) run->fired_before = fired;
            return fired != run->fired_before || (step.timeout && now() >= run->until);
        });
        return over.value_or(false);
    }

    // ---- commands ----

    bool begin(const PatternRunStep::Command& step) {
        using Command = PatternRunStep::Command;
        if (step.when && !holds(*step.when)) return false;
        const SpriteId id = run->sprite;
        switch (step.kind) {
            case Command::SHOW:
            case Command::HIDE: {
                const bool visible = step.kind == Command::SHOW;
                change([&](SpriteState& sprite) { sprite.visible = visible; });
                visible ? send(GfxCommand::ShowSprite{id}) : send(GfxCommand::HideSprite{id});
                return false;
            }
            case Command::SOLID:
            case Command::GHOST:
                change([&](SpriteState& sprite) {
                    sprite.solidity = step.kind == Command::SOLID ? Solidity::SOLID : Solidity::GHOST;
                    if (step.kind == Command::GHOST) sprite.solid_tags.clear();
                });
                // Built after the change, so that it shows the sprite as it now stands.
                if (const auto whole = owner.set_sprite_record(id)) send(*whole);
                return false;
            case Command::RETAG: {
                const std::string tag = text(step.text);
                change([&](SpriteState& sprite) { sprite.tag = tag; });
                return false;
            }
            case Command::DISABLE:
                // Goes to the turn directly, because send() would drop the command if disabling
                // the sprite has ended the run.
                if (const auto gone = owner.disable_sprite(program, id)) turn.send({*gone});
                return false;
            case Command::EVENT: turn.fire_event(text(step.text), id, {}, step.sync); return false;
            case Command::GOTO_PATTERN: {
                const std::string name = text(step.text);
                const PatternPointer next = owner.pattern_lookup(program, name);
                // After an unknown name the run goes on with its next step.
                if (!next) return turn.report_unknown_pattern(name), false;
                with([&](Sprite& sprite) {
                    // Ends this run and puts a new one on the sprite with a copy of the
                    // parameters. The check in go_on() then leaves the old run, and the new one
                    // begins in a later tick.
                    return owner.world->start_run(sprite, next, BehaviorParams(run->params)), true;
                });
                return false;
            }
            case Command::FADE: {
                constexpr double usual_speed = 0.05;
                // The usual speed also stands in for a value that is no number. A speed of 0 or
                // less skips the step, since the fade would never reach 0.
                const double speed = step.speed ? number(*step.speed, usual_speed) : usual_speed;
                // For a fade, until is the tick up to which alpha has been lowered. One tick back
                // makes the first is_over() take a step at once: from alpha 1 at speed 0.25, begun
                // at tick 10, alpha is 0.75 at tick 10 and 0 at tick 13.
                return speed > 0 && with([&](Sprite&) { return run->fade = speed, run->until = now() - 1; });
            }
        }
        return false;
    }
    /// Only FADE takes time.
    bool is_over(const PatternRunStep::Command&) {
        double alpha = 0;
        with([&](Sprite& sprite) {
            // Counts the ticks that have passed, so a turn that comes late catches up.
            const double faded = run->fade * double(now() - run->until);
            run->until = now();
            alpha = sprite.state.alpha = std::max(0., sprite.state.alpha - faded);
            return true;
        });
        send(GfxCommand::SetSpriteAlpha{run->sprite, float(alpha)});
        return alpha <= 0;
    }

    template <class Edit>
    void change(Edit edit) {
        owner.change_sprite(program, run->sprite, edit);
    }
    void send(GfxCommand command) {
        // Drops commands of a run that has ended. The lock is free again before the turn gets the
        // command.
        if (with([](Sprite&) { return true; })) turn.send(std::move(command));
    }

    SpriteWorld& owner;
    const ProgramSlot program;
    ProgramTurn& turn;
    const std::shared_ptr<PatternRun> run;
    const std::vector<PatternRunStep>& steps;
};

static bool is_due(const CollisionRecord& record, std::uint64_t tick) {
    // The tick puts a limit to the wait, should what the record waits for live on.
    return record.waits_for.expired() || tick >= record.waits_until;
}

TurnRecords SpriteWorld::take_records(ProgramSlot program) {
    const std::scoped_lock held(lock);
    TurnRecords& waiting = world->data(program).waiting;
    // Taking out and putting back happen under one lock, so no record added meanwhile is lost. The
    // partition is stable: both those due and those put back keep their order.
    TurnRecords due = std::exchange(waiting, {});
    const auto later = std::ranges::stable_partition(
        due.collisions, [&](const CollisionRecord& record) { return is_due(record, world->tick); });
    waiting.collisions.assign(std::make_move_iterator(later.begin()), std::make_move_iterator(later.end()));
    due.collisions.erase(later.begin(), later.end());
    return due;
}

bool SpriteWorld::needs_turn(ProgramSlot program) {
    const std::scoped_lock held(lock);
    const ProgramData& data = world->data(program);
    // Uses the same test for collisions as take_records(), so records that still wait don't call
    // for a turn by themselves.
    return !data.runs.empty() || !data.waiting.frames.empty() ||
           std::ranges::any_of(data.waiting.collisions, [&](auto& one) { return is_due(one, world->tick); });
}

void SpriteWorld::take_turn(ProgramSlot program, ProgramTurn& turn) {
    TurnRecords records = take_records(program);
    for (const FrameEvent& event : records.frames) {
        // Asked before each piece of work, since the one before may have run game code that
        // stopped the program.
        if (turn.stopped()) return;
        turn.fire_event(event.name, event.sprite, event.frame, false);
    }
    for (CollisionRecord& record : records.collisions) {
        if (turn.stopped()) return;
        turn.run_collision_handlers(record);
        // Let go as soon as the handlers are through, not when the records go at the end of the
        // turn.
        record.under_way.reset();
    }
    std::vector<std::shared_ptr<PatternRun>> runs;
    {
        const std::scoped_lock held(lock);
        // Copied, because game code may start and end runs, which changes the table. Runs that end
        // meanwhile stay alive in the copy and are passed over by their runners.
        for (const auto& [sprite, run] : world->data(program).runs) runs.push_back(run);
    }
    for (auto& run : runs) {
        if (turn.stopped()) return;
        PatternRunner(*this, program, turn, std::move(run)).go_on();
    }
    if (!turn.stopped()) turn.run_render_callbacks();
}

// ---- files ----

std::vector<PatternRunStep> run_steps(const std::vector<PatternStep>& steps, PatternReader& reader) {
    using saved::Expr;
    // Text and numbers become constants; everything else is worked out anew each time a step needs
    // it.
    const auto value = [&](const Expr& from) -> StepValue {
        if (auto* text = from.value.get_if<Expr::String>()) return text->value;
        if (auto* number = from.value.get_if<Expr::Number>()) return number->value;
        return reader.defer(from);
    };
    const auto command = [&](const PatternCommand& from) {
        using Command = PatternRunStep::Command;
        // The kinds have to stay in the order of PatternCommand's alternatives: FADE is 5 because
        // Fade is at index 5. Saver relies on the same order the other way round.
        Command made{.kind = Command::Kind(from.value.index())};
        if (auto* fade = from.value.get_if<PatternCommand::Fade>(); fade && fade->speed)
            made.speed = value(*fade->speed);
        if (auto* retag = from.value.get_if<PatternCommand::Retag>()) made.text = value(retag->tag);
        if (auto* next = from.value.get_if<PatternCommand::GotoPattern>()) made.text = value(next->name);
        if (auto* event = from.value.get_if<PatternCommand::Event>()) {
            made.text = value(event->name);
            made.sync = event->sync;
        }
        return made;
    };

    std::vector<PatternRunStep> made;
    for (const PatternStep& step : steps) {
        if (auto* behavior = step.value.get_if<PatternStep::Behavior>()) {
            PatternRunStep::Behavior runs{.name = value(behavior->name)};
            const auto& mode = behavior->mode.value;
            if (auto* duration = mode.get_if<StepMode::Duration>()) runs.duration = value(duration->value);
            if (auto* when = mode.get_if<StepMode::When>()) runs.when = value(when->value);
            if (auto* both = mode.get_if<StepMode::DurationWhen>()) {
                runs.duration = value(both->duration);
                runs.when = value(both->condition);
            }
            made.push_back({std::move(runs)});
        } else if (auto* given = step.value.get_if<PatternStep::Command>()) {
            auto runs = command(given->cmd);
            if (given->when_condition) runs.when = value(*given->when_condition);
            made.push_back({std::move(runs)});
        } else if (auto* wait = step.value.get_if<PatternStep::WaitFor>()) {
            PatternRunStep::WaitFor runs{.event = value(wait->event)};
            if (wait->timeout_ticks) runs.timeout = value(*wait->timeout_ticks);
            made.push_back({std::move(runs)});
        } else if (const auto* branch = reader.branch(step)) {
            // The branch is chosen once, while the steps are read, and its steps join the list in
            // place. So a run holds no branches, and saving writes just the steps that were
            // chosen.
            auto chosen = run_steps(*branch, reader);
            std::ranges::move(chosen, std::back_inserter(made));
        }
    }
    return made;
}

namespace {

/// Writes values back as expressions, as long as all of them can be.
struct Saver {
    bool failed = false;

    saved::Expr written(const StepValue& value) {
        if (auto* constant = std::get_if<GameValue>(&value)) {
            if (constant->is_text()) return saved::Expr::String{std::string(constant->text())};
            return saved::Expr::Number{constant->number()};
        }
        auto expression = std::get<DeferredPointer>(value)->saved();
        // An empty expression fills the gap so that the visit can go on; saved_pattern() then
        // throws the whole result away.
        failed = failed || !expression;
        return std::move(expression).value_or(saved::Expr());
    }

    PatternStep operator()(const PatternRunStep::Behavior& step) {
        // Completion is the mode with neither duration nor condition, which run_steps() reads back
        // as both unset.
        StepMode mode = StepMode::Completion{};
        if (step.duration && step.when)
            mode = StepMode::DurationWhen{written(*step.duration), written(*step.when)};
        else if (step.duration)
            mode = StepMode::Duration{written(*step.duration)};
        else if (step.when)
            mode = StepMode::When{written(*step.when)};
        return PatternStep::Behavior{written(step.name), std::move(mode)};
    }
    PatternStep operator()(const PatternRunStep::Command& step) {
        using Command = PatternRunStep::Command;
        PatternStep::Command made;
        // Makes the alternative by its index, with nothing in it. Those that carry values are
        // replaced below; a FADE without a speed stays as it is here.
        made.cmd.value.emplace(step.kind);
        if (step.kind == Command::FADE && step.speed) made.cmd = PatternCommand::Fade{written(*step.speed)};
        if (step.kind == Command::RETAG) made.cmd = PatternCommand::Retag{written(step.text)};
        if (step.kind == Command::GOTO_PATTERN) made.cmd = PatternCommand::GotoPattern{written(step.text)};
        if (step.kind == Command::EVENT) made.cmd = PatternCommand::Event{written(step.text), step.sync};
        if (step.when) made.when_condition = written(*step.when);
        return made;
    }
    PatternStep operator()(const PatternRunStep::WaitFor& step) {
        PatternStep::WaitFor made{written(step.event), {}};
        if (step.timeout) made.timeout_ticks = written(*step.timeout);
        return made;
    }
};

}  // namespace

std::optional<SavedPattern> saved_pattern(const SpritePattern& pattern) {
    SavedPattern saved{.is_loop = pattern.loop};
    Saver saver;
    // The same saver visits every step, so one that can't be written spoils the whole pattern.
    for (const PatternRunStep& step : pattern.steps) saved.steps.push_back(std::visit(saver, step.step));
    return saver.failed ? std::nullopt : std::optional(std::move(saved));
}

}  // namespace vorex
