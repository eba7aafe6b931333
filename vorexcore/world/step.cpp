// One tick of the world.
//
// Whatever is changed here, these must go on to hold:
//
// - A step depends on the world alone, never on the order in which things were woken: a game goes alike each time. So
//   sprites take each part of a step in the order of their numbers, for which `awake` is sorted first.
// - A part ends for all sprites before the next begins. Nothing is held before all that could hold it has moved, what
//   hangs on others is placed once those stand, and contacts are looked for when nothing moves any more.
// - Only sprites that are awake cost anything. One may sleep when a further step would change nothing of it or of
//   what it hangs on; whoever changes that later calls `touch`. A sleeper can still be met: by what is awake.
// - Nobody waits for one program's heap of sprites, in which each would look at all others. They take turns: `Glances`
//   counts, and whoever comes too late stays where it stood, or keeps its contacts, and is first in the next step.
// - Gliding is a short way to the same place, bit for bit. A sprite may take it while nothing but its own behaviours
//   moves it, and it is back on the long way as soon as a statement or a link touches it.
// - In the grid a sprite covers its whole way through this step. So nothing is too fast to be met.
// - What players haven't heard is told here, and `told` is what they have: see told.h. The result goes out without
//   the world's lock, since whoever sends it asks others. A statement that tells of a sprite meanwhile may reach the
//   players first, so it has the next step tell that sprite again.
#include <utility>

#include "vorexcore/world/world.h"

namespace vorex {

Audience audience_of(const Sprite& sprite) { return {sprite.state.owner, sprite.state.synced, sprite.state.room}; }

void StepResult::clear() {
    audiences.clear();
    updates.clear();
    looks.clear();
    removed.clear();
    others.clear();
}

GfxSpriteUpdate StepResult::entry(const Update& update) const {
    if (update.look >= 0) return looks[std::size_t(update.look)];
    GfxSpriteUpdate moved{.interpolate = true, .id = update.id, .x = update.x, .y = update.y};
    moved.layer = update.layer;
    return moved;
}

std::vector<GfxCommand> StepResult::commands(const std::vector<bool>& seen) const {
    std::vector<GfxCommand> all;
    GfxCommand::SpriteStateUpdate moved;
    for (const Update& update : updates) {
        if (!seen[update.audience]) continue;
        moved.updates.push_back(entry(update));
    }
    if (!moved.updates.empty()) all.push_back({std::move(moved)});
    for (const auto& [id, audience] : removed)
        if (seen[audience]) all.push_back({GfxCommand::DisableSprite{id}});
    for (const auto& [command, audience] : others)
        if (seen[audience]) all.push_back(command);
    return all;
}

/// All that a box has passed on the way to where it stands now.
static CollisionBox swept(const CollisionBox& now, Point by) {
    return {now.x1 - std::max(by.x, 0.), now.y1 - std::max(by.y, 0.), now.x2 - std::min(by.x, 0.),
            now.y2 - std::min(by.y, 0.)};
}

void SpriteWorld::World::place_swept(Sprite& sprite) {
    const Transform now = transform(sprite);
    sprite.box = box_at(sprite, {now.x, now.y});
    grid.place(sprite, swept(sprite.box, {now.x - sprite.from.x, now.y - sprite.from.y}));
}

void SpriteWorld::World::leave_behind(Sprite& sprite) {
    moved(sprite);
    if (!sprite.children.empty()) left_behind.push_back(&sprite);
}

/// Most sprites of a busy game glide: nothing but their own behaviours moves them, and nothing holds them. One look at
/// such a sprite does all its work. The others are taken through the step's parts together.
class SpriteWorld::World::Step {
public:
    Step(World& world, StepResult& result) : world(world), result(result) {}

    void run() {
        sort_awake();
        result.updates.reserve(world.awake.size());
        begin_all();
        move_all();
        const std::size_t glided = result.updates.size(), moved = world.awake.size();
        for (Sprite* sprite : carried) world.place_swept(*sprite);
        if (std::exchange(world.some_stuck, false)) {
            std::ranges::stable_partition(solids, &Sprite::stuck);
            std::ranges::stable_partition(tips, &Sprite::stuck);
        }
        world.glances.begin_part();
        world.left_behind.clear();
        world.each_searching(solids, [this](Sprite& sprite) { world.hold(sprite); });
        world.glances.begin_part();
        for (Sprite* tip : tips) bend(*tip);
        // Bending a chain may wake sprites, which join at the end.
        for (std::size_t i = moved; i < world.awake.size(); ++i) {
            Sprite& woken = *world.awake[i].sprite;
            if (woken.state.ik && woken.parent) bend(woken);
            if (woken.handles) handling.push_back(&woken);
        }
        world.place_in_grid(world.left_behind);
        world.find_contacts(std::move(handling));
        sort_awake();
        finish();
        std::ranges::inplace_merge(result.updates, result.updates.begin() + std::ptrdiff_t(glided), {},
                                   &StepResult::Update::id);
    }

private:
    void sort_awake() {
        if (world.awake_sorted) return;
        std::erase_if(world.awake, [](const Awake& one) { return !one.sprite; });
        std::ranges::sort(world.awake, {}, &Awake::id);
        for (std::size_t i = 0; i < world.awake.size(); ++i) world.awake[i].sprite->awake_at = i;
        world.awake_sorted = true;
    }

    /// Who comes later is fetched while this one is worked on.
    void fetch_ahead(std::size_t at, std::size_t by, bool gliders_too) const {
        if (at + by >= world.awake.size()) return;
        const Awake& later = world.awake[at + by];
        if (later.sprite && (gliders_too || !later.glides))
            fetch(*later.sprite, later.glides ? steady_bytes : sizeof(Sprite));
    }
    static constexpr std::size_t steady_bytes = offsetof(Sprite, state) + offsetof(SpriteState, elevation);
    static_assert(steady_bytes == 3 * 64);

    void end_part() {
        for (Sprite* sprite : moved_late) world.moved(*sprite);
        moved_late.clear();
    }

    void begin_all() {
        world.glances.begin_part();
        for (std::size_t i = 0; i < world.awake.size(); ++i) {
            fetch_ahead(i, 48, false);
            if (const Awake one = world.awake[i]; one.sprite && !one.glides) begin(*one.sprite);
        }
        end_part();
    }
    void move_all() {
        world.glances.begin_part();
        for (std::size_t i = 0; i < world.awake.size(); ++i) {
            fetch_ahead(i, 12, true);
            const Awake one = world.awake[i];
            if (!one.sprite) continue;
            one.glides ? glide(*one.sprite) : move(*one.sprite);
            if (one.sprite->handles) handling.push_back(one.sprite);
        }
        world.grid.finish_placing();
        end_part();
    }

    void begin(Sprite& sprite) {
        if (auto& left = sprite.state.ticks_left; left && (*left)-- == 0) {
            result.removed.push_back({sprite.id, audience(sprite.state)});
            world.remove(sprite);
            return;
        }
        sprite.pulled = sprite.steady = false;
        sprite.holds.clear();
        const Transform at = transform(sprite);
        sprite.from = {at.x, at.y};
        for (std::size_t i = sprite.ends ? sprite.attachments.size() : 0; i-- > 0;)
            if (const auto& last = sprite.attachments[i].last_tick; last && *last < world.tick)
                world.detach(sprite, std::string(sprite.attachments[i].key()));
        world.run_looks(sprite);
        if (sprite.looks && !sprite.children.empty()) world.moved_in_part(sprite, moved_late);  // it may have turned
    }
    void move(Sprite& sprite) {
        const SpriteState& state = sprite.state;
        world.run_motion(sprite);
        if (state.pin || state.limit) {
            world.pin_and_limit(sprite);
            keep_finite(sprite);
        }
        if (!sprite.children.empty()) world.moved_in_part(sprite, moved_late);
        const bool bends = state.ik && sprite.parent;
        if (bends) tips.push_back(&sprite);
        if (can_be_held(sprite)) {
            solids.push_back(&sprite);
        } else {
            sprite.support = {};
            sprite.stuck = sprite.stuck && bends;
        }
        if (sprite.parent) return carried.push_back(&sprite);
        sprite.box = box_at(sprite, {state.x, state.y});
        const Point by = movement(sprite);
        CollisionBox passed = swept(sprite.box, by);
        if (can_be_held(sprite)) {  // slopes may yet lead it up or down
            passed.y1 -= std::abs(by.x) + 1;
            passed.y2 += std::abs(by.x) + 1;
        }
        world.grid.place_soon(sprite, passed);
    }
    void bend(Sprite& tip) {
        tip.stuck = !world.glances.take(tip, [&] { world.bend(tip); });
        world.some_stuck = world.some_stuck || tip.stuck;
    }
    void glide(Sprite& sprite) {
        SpriteState& state = sprite.state;
        const Point before{state.x, state.y};
        if (sprite.steady) {
            state.x = within_floats(state.x + state.vx);
            state.y = within_floats(state.y + state.vy);
        } else {
            sprite.from = before;
            for (RunningCommand& command : sprite.commands) ++command.tick;
            world.run_motion(sprite);
        }
        const double x = state.x - before.x, y = state.y - before.y;
        CollisionBox& box = sprite.box;  // its size stays
        box = {box.x1 + x, box.y1 + y, box.x2 + x, box.y2 + y};
        world.grid.place_soon(sprite, swept(box, movement(sprite)));
        if (sprite.steady) return tell_place(sprite);
        tell(sprite);
        if (moves_itself(sprite))
            sprite.steady = keeps_velocity(sprite);
        else
            world.awake[sprite.awake_at].glides = false;  // the next step puts it to sleep
    }

    /// Nothing but BVELOCITY moves it, and its place is all that players must hear.
    static bool keeps_velocity(const Sprite& sprite) {
        if (sprite.is_polygon) return false;
        return sprite.momentum == Vector{} && sprite.swing == Vector{} && !sprite.exact && sprite.state.vz == 0 &&
               std::ranges::all_of(sprite.commands, [](const RunningCommand& command) {
                   return command.get<run::Velocity>() || command.rests();
               });
    }
    static bool moves_itself(Sprite& sprite) {
        return sprite.momentum != Vector{} || sprite.exact ||
               std::ranges::any_of(sprite.commands, [](auto& command) { return !command.rests(); });
    }
    /// By its behaviours, its momentum or its life as a particle.
    static bool goes_on(const Sprite& sprite) {
        return sprite.runs || sprite.state.ticks_left || sprite.momentum != Vector{};
    }
    static bool is_busy(const Sprite& sprite) {
        const SpriteState& state = sprite.state;
        // One more step tells those who ask for its velocity that it stands.
        return state.vx != 0 || state.vy != 0 || state.vz != 0 || goes_on(sprite) || sprite.pulled || sprite.exact ||
               sprite.stuck || (!state.solid_tags.empty() && state.solidity == Solidity::SOLID);
    }
    /// What a sprite hangs on, once it knows whether it or something above it goes on and is busy.
    const Sprite* above(const Sprite& sprite) const {
        const auto knows = [this](const Sprite& carrier) { return carrier.visit == world.visits; };
        if (sprite.parent)
            learn_from_above(*sprite.parent, knows, [this](Sprite& carrier) {
                const Sprite* parent = carrier.parent;
                carrier.goes_on = goes_on(carrier) || (parent && parent->goes_on);
                carrier.is_busy = is_busy(carrier) || (parent && parent->is_busy);
                carrier.visit = world.visits;
            });
        return sprite.parent;
    }

    void finish() {
        ++world.visits;
        std::size_t kept = 0;
        for (std::size_t i = 0; i < world.awake.size(); ++i) {
            fetch_ahead(i, 48, false);
            Awake one = world.awake[i];
            if (!one.sprite) continue;
            Sprite& sprite = *one.sprite;
            if (!one.glides) {
                const Vector passed_over = std::exchange(sprite.passed_over, {});
                sprite.state.vx = within_floats(sprite.state.vx + passed_over.x);
                sprite.state.vy = within_floats(sprite.state.vy + passed_over.y);
                tell(sprite);
                tell_shaders(sprite);
                world.note_commands(sprite);
                if (!is_busy(sprite) && !(sprite.parent && above(sprite)->is_busy)) {
                    sprite.awake = false;
                    sprite.impact = {};
                    continue;
                }
                one.glides = can_glide(sprite);
            }
            if (kept != i) sprite.awake_at = kept;
            world.awake[kept++] = one;
        }
        world.awake.resize(kept);
    }

    // ---- what players hear ----

    std::uint32_t audience(const SpriteState& state, bool for_all = false) {
        const bool synced = state.synced || for_all;
        const ProgramSlot owner = synced ? 0 : state.owner;  // who hears no more than everybody
        auto& all = result.audiences;
        const auto same = [&](std::uint32_t at) {
            return all[at].owner == owner && all[at].synced == synced && all[at].room == state.room;
        };
        if (last_audience < all.size() && same(last_audience)) return last_audience;
        const std::size_t key = std::hash<std::string>()(state.room) + owner * 2 + synced;
        const auto [first, end] = audiences.equal_range(key);
        for (auto known = first; known != end; ++known)
            if (same(known->second)) return last_audience = known->second;
        last_audience = std::uint32_t(all.size());
        all.push_back({owner, synced, state.room});
        audiences.emplace(key, last_audience);
        return last_audience;
    }

    bool is_seen(const SpriteState& state) const { return state.owner != 0 || state.synced || world.host_has_screen; }
    /// A wall or a constraint has put it elsewhere than a statement did.
    bool is_put(const Sprite& sprite, const Told& now) const {
        return now != sprite.told && !goes_on(sprite) && !(sprite.parent && above(sprite)->goes_on);
    }

    void tell(Sprite& sprite) {
        const SpriteState& state = sprite.state;
        const Told now = told_of(sprite, transform(sprite));
        const bool looks_new =
            sprite.look_changed || now.angle != sprite.told.angle || now.elevation != sprite.told.elevation;
        const bool for_all = std::exchange(sprite.for_all, false) || (!state.synced && is_put(sprite, now));
        sprite.look_changed = false;
        if (!looks_new && now == sprite.told) return;
        if (!for_all && !state.synced)
            sprite.missed = true;
        else if (looks_new && std::exchange(sprite.missed, false))
            sprite.told_look.forget();
        const bool moved = now.x != sprite.told.x || now.y != sprite.told.y;
        const bool counts_anew = std::abs(now.angle - sprite.told.angle) > many_turns;
        sprite.told = now;
        if (!for_all && !is_seen(state)) return;
        if (sprite.is_polygon) return tell_polygon(sprite);
        StepResult::Update update{sprite.id, now.x, now.y, audience(state, for_all), -1, state.layer};
        if (looks_new) {
            GfxSpriteUpdate look = world.display(sprite);
            if (counts_anew) look.interpolate = false;  // or it would spin back
            if (sprite.told_look.take(look)) {
                update.look = std::int32_t(result.looks.size());
                result.looks.push_back(std::move(look));
            } else if (!moved) {
                return;
            }
        }
        result.updates.push_back(update);
    }
    void tell_polygon(Sprite& sprite) {
        const std::uint32_t who = audience(sprite.state);
        result.others.push_back({polygon_command(sprite), who});
        if (const auto alpha = world.polygon_alpha(sprite)) result.others.push_back({*alpha, who});
        if (!*world.display(sprite).visible) result.others.push_back({GfxCommand::HideSprite{sprite.id}, who});
    }
    /// Of a steady sprite, of which nothing else can have changed.
    void tell_place(Sprite& sprite) {
        const SpriteState& state = sprite.state;
        const float x = float(state.x), y = float(state.y);
        if (x == sprite.told.x && y == sprite.told.y) return;
        sprite.missed = sprite.missed || !state.synced;
        sprite.told.x = x;
        sprite.told.y = y;
        if (is_seen(state)) result.updates.push_back({sprite.id, x, y, audience(state), -1, state.layer});
    }
    void tell_shaders(Sprite& sprite) {
        if (!is_seen(sprite.state)) return;
        if (sprite.shader() != sprite.told_look.shader) {
            GfxCommand::SetSpriteShader command;
            if (sprite.shader()) command = *sprite.shader();
            command.id = sprite.id;
            result.others.push_back({std::move(command), audience(sprite.state)});
            sprite.told_look.shader = sprite.shader();
        }
        if (!sprite.cover || !sprite.cover->shader) return;
        for (const RunningCommand& command : sprite.commands) {
            const auto* shader = command.get<run::Shader>();
            if (!shader || !shader->tween || shader->command != sprite.cover->shader) continue;
            GfxCommand::UpdateSpriteShaderParams update{.id = sprite.id, .tick = std::uint32_t(world.tick)};
            update.params[shader->param] = float(shader->tween->at(command.tick));
            result.others.push_back({std::move(update), audience(sprite.state)});
        }
    }

    World& world;
    StepResult& result;
    // Who takes part in the later parts of the step, by ascending number.
    std::vector<Sprite*> carried, solids, tips, handling;
    std::vector<Sprite*> moved_late;
    std::unordered_multimap<std::size_t, std::uint32_t> audiences;  // by a hash of their members
    std::uint32_t last_audience = 0;
};

StepResult SpriteWorld::step() {
    StepResult result;
    step([&result](const StepResult& made) { result = made; });
    return result;
}

void SpriteWorld::step(const std::function<void(const StepResult&)>& send) {
    std::unique_lock held(lock);
    steps_stage |= 1;  // the last `send` may have failed
    StepResult result = std::exchange(world->last_result, {});
    result.clear();
    world->sending = false;  // the last `send` may have failed
    result.tick = ++world->tick;
    world->forget_removed();
    if (!world->awake.empty()) World::Step(*world, result).run();
    world->move_shapes();
    world->sending = !result.updates.empty();
    {
        struct Sending {
            std::atomic<std::uint64_t>& count;
            explicit Sending(std::atomic<std::uint64_t>& count) : count(count) { ++count; }
            ~Sending() {
                ++count;
                count.notify_all();
            }
        } const sending(sendings);
        held.unlock();
        send(result);
    }
    ++steps_stage;
    held.lock();
    world->last_result = std::move(result);
    world->sending = false;
}

void SpriteWorld::wait_until_sent() const {
    if (const std::uint64_t now = sendings; now % 2 == 1) sendings.wait(now);
}

}  // namespace vorex
