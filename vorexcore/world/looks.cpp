// What behaviours do to a sprite's look: tweens, flips, blinking, frames, and what they show in place of its own.
#include "vorexcore/world/world.h"

namespace vorex {

double run::Tween::at(double tick) const {
    if (!(duration > 0)) return to;
    if (loop) tick = std::fmod(tick - 1, duration) + 1;
    return tick >= duration ? to : from + (to - from) * tick / duration;
}

namespace {

struct Looks {
    SpriteWorld::World& world;
    Sprite& sprite;
    SpriteState& state = sprite.state;
    RunningCommand* command = nullptr;

    void set(double& value, double to) {
        to = within_floats(to);
        if (value == to) return;
        value = to;
        sprite.look_changed = true;
    }

    void operator()(record::Box<run::Fade>& fade) { finish(fade->tween, state.*fade->value); }
    void operator()(record::Box<run::Scale>& scale) {
        state.is_size_guessed = false;
        finish(scale->x, state.scale.x);
        finish(scale->y, state.scale.y);
    }
    void finish(const run::Tween& tween, double& value) {
        set(value, tween.at(command->tick));
        command->over = tween.ends_at(command->tick);
    }
    void operator()(record::Box<run::Rotate>& rotate) {
        run::Tween& tween = rotate->tween;
        const bool first = command->tick == 1;
        if (first && rotate->turns) tween.from = state.rotation;
        if (first && rotate->origin) {
            state.rotate_origin = *rotate->origin;
            sprite.look_changed = true;
        }
        if (rotate->turns) {
            const bool done = !(tween.duration > 0) || (!tween.loop && command->tick >= tween.duration);
            set(state.rotation, tween.from + (done ? tween.to : tween.to * command->tick / tween.duration));
        } else {
            set(state.rotation, tween.at(command->tick));
        }
        command->over = tween.ends_at(command->tick);
    }
    void operator()(run::Flip& flip) {
        bool& flipped = flip.vertical ? state.flip_y : state.flip_x;
        sprite.look_changed = sprite.look_changed || flipped != flip.on;
        flipped = flip.on;
        command->over = true;
    }

    void operator()(record::Box<run::Animate>& box) {
        run::Animate& animate = *box;
        const std::size_t count = animate.frames.size();
        const std::int64_t due = frames_due(animate);
        if (animate.noloop && due >= std::int64_t(count)) command->over = true;
        const std::int64_t last = animate.noloop ? std::min(due, std::int64_t(count) - 1) : due;
        // However far it jumps, each frame comes up once a step.
        for (std::int64_t at = std::max(animate.shown + 1, last - std::int64_t(count) + 1); at <= last; ++at)
            for (const std::int32_t event : animate.events_on)
                if (const std::uint32_t frame = animate.frames[at % count]; std::int64_t(frame) == event)
                    wait_for_turn(world.data(state.owner).waiting.frames, {name(), sprite.id, frame});
        animate.shown = std::max(animate.shown, last);
        const std::uint32_t frame = animate.frames[last % count];
        if (state.image != animate.image) {
            state.image = animate.image;
            world.know_frame_size(sprite);
            sprite.look_changed = true;
        }
        if (state.frame != frame) {
            state.frame = frame;
            sprite.look_changed = true;
        }
    }
    /// Of the behaviour that the command belongs to.
    std::string name() const {
        for (const Attachment& one : sprite.attachments)
            for (const RunningCommand& among : sprite.commands_of(one))
                if (&among == command) return one.name;
        return {};
    }
    /// How many frames lie before the one that is due.
    std::int64_t frames_due(const run::Animate& animate) const {
        constexpr double most = 1e15;
        const double ticks = command->tick - 1;
        if (animate.durations_ms.empty())
            return std::int64_t(std::clamp(std::floor(ticks * animate.framerate / world.rate), 0., most));
        double round = 0;
        for (const std::uint32_t duration : animate.durations_ms) round += duration;
        if (round == 0) return 0;
        const double passed = ticks * 1000 / world.rate, rounds = std::floor(passed / round);
        double left = passed - rounds * round;
        std::size_t frame = 0;
        while (frame + 1 < animate.durations_ms.size() && left >= animate.durations_ms[frame])
            left -= animate.durations_ms[frame++];
        return std::int64_t(rounds) * std::int64_t(animate.frames.size()) + std::int64_t(frame);
    }

    void operator()(record::Box<run::Shader>& shader) {
        if (shader->tween) command->over = shader->tween->ends_at(command->tick);
    }
    void operator()(auto&) {}
};

}  // namespace

void SpriteWorld::World::run_looks(Sprite& sprite) {
    Looks looks{*this, sprite};
    for (RunningCommand& command : sprite.commands) {
        ++command.tick;
        if (!command.looks() || command.over) continue;
        looks.command = &command;
        std::visit(looks, command.command);
    }
    cover(sprite);
}

void SpriteWorld::World::cover(Sprite& sprite) {
    Cover now;
    bool covers = false;
    for (const RunningCommand& command : sprite.commands) {
        if (!command.tick || !command.looks()) continue;
        bool found = true;
        if (auto* image = command.get<run::Image>()) {
            now.image = image->image;
            now.frame = image->frame;
        } else if (auto* origin = command.get<run::Origin>()) {
            now.origin = origin->at;
        } else if (auto* blink = command.get<run::Blink>()) {
            const double run = std::floor(blink->rate);
            now.blinked_out = run >= 1 && std::fmod(std::floor((command.tick - 1) / run), 2) == 1;
        } else if (auto* shader = command.get<run::Shader>()) {
            if (!command.rests() || !shader->tween) now.shader = shader->command;
        } else if (auto* animate = command.get<run::Animate>(); animate && !animate->boxes.empty()) {
            now.bbox = animate->boxes[std::size_t(std::max<std::int64_t>(animate->shown, 0)) % animate->boxes.size()];
        } else {
            found = false;
        }
        covers = covers || found;
    }
    if (!covers && !sprite.cover) return;
    const auto look = [](const Sprite& of) {
        const Point origin = of.origin();
        return std::tuple(of.image(), of.frame(), origin.x, origin.y, of.cover && of.cover->blinked_out);
    };
    const auto before = look(sprite);
    sprite.cover = covers ? std::make_unique<Cover>(std::move(now)) : nullptr;
    sprite.look_changed = sprite.look_changed || look(sprite) != before;
    know_frame_size(sprite);
}

}  // namespace vorex
