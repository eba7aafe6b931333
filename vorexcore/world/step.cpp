// One tick of the world.
#include <tuple>

#include "vorexcore/world/world.h"

namespace vorex {
namespace {

/// Gives each audience its place in the result.
class Audiences {
public:
    explicit Audiences(std::vector<Audience>& all) : all(all) {}

    std::uint32_t place(const SpriteState& state) {
        if (last < all.size() && same(all[last], state)) return last;
        for (const std::uint32_t at : by_owner[state.owner])
            if (same(all[at], state)) return last = at;
        last = std::uint32_t(all.size());
        all.push_back({state.owner, state.synced, state.room});
        by_owner[state.owner].push_back(last);
        return last;
    }

private:
    static bool same(const Audience& audience, const SpriteState& state) {
        return audience.owner == state.owner && audience.synced == state.synced && audience.room == state.room;
    }
    std::vector<Audience>& all;
    std::array<std::vector<std::uint32_t>, 256> by_owner;
    std::uint32_t last = 0;
};

void tell_shaders(Sprite& sprite, std::uint64_t tick, std::uint32_t audience, StepResult& result) {
    if (sprite.shader() != sprite.told_shader) {
        GfxCommand::SetSpriteShader command;
        if (sprite.shader()) command = *sprite.shader();
        command.id = sprite.id;
        result.shaders.push_back({std::move(command), audience});
        sprite.told_shader = sprite.shader();
    }
    if (!sprite.cover || !sprite.cover->shader) return;
    for (const Attachment& attachment : sprite.attachments)
        for (const RunningCommand& command : attachment.commands)
            if (auto* box = std::get_if<record::Box<run::Shader>>(&command.command); box && !command.rests()) {
                const run::Shader& shader = **box;
                if (!shader.tween || shader.command != sprite.cover->shader) continue;
                GfxCommand::UpdateSpriteShaderParams update{.id = sprite.id, .tick = std::uint32_t(tick)};
                update.params[shader.param] = float(shader.tween->at(command.tick));
                result.shaders.push_back({std::move(update), audience});
            }
}

/// The host has no screen: without SYNC nobody sees its sprites move.
bool has_audience(const SpriteState& state) { return state.owner != 0 || state.synced; }

}  // namespace

Audience audience_of(const Sprite& sprite) { return {sprite.state.owner, sprite.state.synced, sprite.state.room}; }

bool SpriteWorld::World::busy(const Sprite& sprite) const {
    for (const Sprite* one = &sprite; one; one = one->parent) {
        const Vector& m = one->momentum;
        if (one->runs || one->pulled || one->exact || one->unsent || one->state.ticks_left || m.x != 0 || m.y != 0 ||
            m.z != 0 || (!one->state.solid_tags.empty() && one->state.solidity == Solidity::SOLID))
            return true;
    }
    return false;
}

StepResult SpriteWorld::step() {
    StepResult result;
    const std::scoped_lock held(lock);
    result.tick = ++world->tick;
    if (world->awake.empty()) return result;
    world->begin_step(result);
    const auto each = [this](auto act) {
        // Bending a chain may wake others, which join at the end.
        for (std::size_t i = 0; i < world->awake.size(); ++i)
            if (Sprite* sprite = world->awake[i]) act(*sprite);
    };
    each([this](Sprite& sprite) { world->run_looks(sprite); });
    each([this](Sprite& sprite) {
        world->run_motion(sprite);
        if (sprite.state.pin || sprite.state.limit) world->pin_and_limit(sprite);
    });
    each([this](Sprite& sprite) { world->place_swept(sprite); });
    each([this](Sprite& sprite) { world->hold(sprite); });
    each([this](Sprite& sprite) {
        if (sprite.state.ik) world->bend(sprite);
    });
    world->find_contacts();
    world->finish_step(result);
    return result;
}

void SpriteWorld::World::place_swept(Sprite& sprite) {
    const Transform now = transform(sprite);
    const CollisionBox to = box_at(sprite, {now.x, now.y}), from = box_at(sprite, sprite.from);
    grid.place(sprite, {std::min(from.x1, to.x1), std::min(from.y1, to.y1), std::max(from.x2, to.x2),
                        std::max(from.y2, to.y2)});
}

void SpriteWorld::World::begin_step(StepResult& result) {
    if (!awake_sorted) std::ranges::sort(awake, {}, [](const Sprite* one) { return one ? one->id : 0; });
    std::erase(awake, nullptr);
    awake_sorted = true;
    for (std::size_t i = 0; i < awake.size(); ++i) awake[i]->awake_at = i;

    Audiences audiences(result.audiences);
    for (std::size_t i = 0; i < awake.size(); ++i) {
        Sprite& sprite = *awake[i];
        if (auto& left = sprite.state.ticks_left; left && (*left)-- == 0) {
            result.removed.push_back({sprite.id, audiences.place(sprite.state)});
            remove(sprite);
            continue;
        }
        sprite.pulled = false;
        sprite.holds.clear();
        const Transform at = transform(sprite);
        sprite.from = {at.x, at.y};
        for (std::size_t j = sprite.attachments.size(); j-- > 0;)
            if (const auto& last = sprite.attachments[j].last_tick; last && *last < tick)
                detach(sprite, std::string(sprite.attachments[j].definition->name));
    }
}

void SpriteWorld::World::finish_step(StepResult& result) {
    Audiences audiences(result.audiences);
    if (!awake_sorted) {
        std::ranges::sort(awake, {}, [](const Sprite* one) { return one ? one->id : 0; });
        awake_sorted = true;
    }
    std::size_t kept = 0;
    for (Sprite* one : awake) {
        if (!one) continue;
        Sprite& sprite = *one;
        const Transform at = transform(sprite);
        const bool moved = float(at.x) != float(sprite.told.x) || float(at.y) != float(sprite.told.y);
        const bool looks_new = sprite.look_changed || sprite.unsent || float(at.angle) != float(sprite.told_angle) ||
                               float(sprite.state.elevation) != float(sprite.told_elevation);
        if (has_audience(sprite.state)) {
            const std::uint32_t audience = audiences.place(sprite.state);
            if (moved || looks_new) {
                auto& [update, heard_by, appears] = result.updates.emplace_back();
                if (looks_new) {
                    update = display(sprite);
                } else {
                    update.interpolate = true;
                    update.id = sprite.id;
                    update.x = float(at.x);
                    update.y = float(at.y);
                    update.layer = sprite.state.layer;
                }
                heard_by = audience;
                appears = sprite.appears;
                told(sprite);
            }
            tell_shaders(sprite, tick, audience, result);
        }
        sprite.look_changed = sprite.unsent = sprite.appears = false;
        note_commands(sprite);
        sprite.touched = false;
        sprite.awake = busy(sprite);
        if (!sprite.awake) sprite.impact = {};
        sprite.awake_at = kept;
        if (sprite.awake) awake[kept++] = one;
    }
    awake.resize(kept);
}

}  // namespace vorex
