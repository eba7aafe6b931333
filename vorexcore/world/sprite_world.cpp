#include "vorexcore/world/sprite_world.h"

#include <bit>

#include "vorexchannel/wait.h"
#include "vorexcore/world/world.h"

namespace vorex {

// ---- numbers ----

void TakenNumbers::set(SpriteId id, bool taken) {
    std::uint64_t& word = words[(id - first) / 64];
    const std::uint64_t bit = std::uint64_t(1) << (id - first) % 64;
    if (bool(word & bit) == taken) return;
    word ^= bit;
    taken_count += taken ? 1 : -1;
    if (!taken) freed[(id - first) / 64] |= bit;
    if (taken && id == cursor) cursor = id + 1 == end ? first : id + 1;
}

void TakenNumbers::end_rest() {
    std::swap(resting, freed);
    std::ranges::fill(freed, 0);
}

std::optional<SpriteId> TakenNumbers::lowest() {
    for (std::size_t i = 0; i < words.size(); ++i)
        if (const std::uint64_t free = ~(words[i] | freed[i] | resting[i]))
            if (const SpriteId found = first + SpriteId(i * 64) + std::countr_zero(free); found < end)
                return cursor = found;
    return next();
}

std::optional<SpriteId> TakenNumbers::next() {
    if (taken_count == end - first) return {};
    for (SpriteId id = cursor;;) {
        const std::uint64_t free = ~words[(id - first) / 64] >> (id - first) % 64;
        const SpriteId found = id + std::countr_zero(free);
        if (free && found < end) return cursor = found;
        id += 64 - (id - first) % 64;
        if (id >= end) id = first;
    }
}

TakenNumbers* SpriteWorld::World::band(SpriteId id) {
    return own_numbers.covers(id) ? &own_numbers : particle_numbers.covers(id) ? &particle_numbers : nullptr;
}

// ---- sprites inside ----

using Among = std::size_t Sprite::*;  // where a sprite notes its place in a list

static void put_among(std::vector<Sprite*>& some, Sprite& sprite, Among place) {
    sprite.*place = some.size();
    some.push_back(&sprite);
}
static void take_from(std::vector<Sprite*>& some, const Sprite& sprite, Among place) {
    Sprite* last = some.back();
    some.pop_back();
    if (last != &sprite) some[last->*place = sprite.*place] = last;
}

Sprite* SpriteWorld::World::find(SpriteId id) {
    const auto found = sprites.find(id);
    return found == sprites.end() ? nullptr : &found->second;
}

bool SpriteWorld::World::may_change(ProgramSlot program, SpriteId id) const {
    if (const auto sprite = sprites.find(id); sprite != sprites.end()) return sprite->second.state.owner == program;
    const auto keeper = reserved.find(id);
    return keeper == reserved.end() || keeper->second == program;
}

Sprite* SpriteWorld::World::find_for(ProgramSlot program, SpriteId id) {
    Sprite* sprite = find(id);
    return sprite && sprite->state.owner == program ? sprite : nullptr;
}

ProgramData& SpriteWorld::World::data(ProgramSlot program) {
    auto& data = programs[program];
    if (!data) data = std::make_unique<ProgramData>();
    return *data;
}

Sprite& SpriteWorld::World::create(ProgramSlot program, SpriteId id) {
    Sprite& sprite = sprites[id];
    sprite.id = id;
    sprite.birth = ++births;
    sprite.state.owner = program;
    put_among(data(program).sprites, sprite, &Sprite::among_programs);
    if (auto* numbers = band(id)) numbers->set(id, true);
    return sprite;
}

void SpriteWorld::World::remove(Sprite& sprite, std::uint64_t errand) {
    removed.insert_or_assign(sprite.id, Removed{outline(sprite), tick, errand});
    removed_at.emplace_back(tick, sprite.id);
    while (!sprite.children.empty()) link(*sprite.children.back(), nullptr, false);
    hang(sprite, nullptr);
    take_from(data(sprite.state.owner).sprites, sprite, &Sprite::among_programs);
    if (sprite.pattern) end_run(sprite);
    note_shown(sprite, "");
    grid.remove(sprite);
    handlers.erase(&sprite);
    if (sprite.is_polygon) polygons.erase(&sprite);
    if (const auto& polygon = sprite.state.polygon) forget_shape(sprite.state.owner, polygon->shape);
    if (sprite.awake) awake[sprite.awake_at].sprite = nullptr;
    if (auto* numbers = band(sprite.id)) numbers->set(sprite.id, false);
    reserved.erase(sprite.id);
    sprites.erase(SpriteId(sprite.id));
}

void SpriteWorld::World::forget_removed() {
    if (tick % rate == 0) own_numbers.end_rest();
    // On a busy machine a handler may come late, and still asks where the sprite was that it has met.
    const auto is_over = [this](const auto& due) { return due.second.expired() || due.first + 60 * rate < tick; };
    while (!handlers_due.empty() && is_over(handlers_due.front())) handlers_due.pop_front();
    const std::uint64_t since = handlers_due.empty() ? tick : handlers_due.front().first;
    for (; !removed_at.empty() && removed_at.front().first + rate < since; removed_at.pop_front()) {
        const auto one = removed.find(removed_at.front().second);
        if (one != removed.end() && one->second.tick == removed_at.front().first) removed.erase(one);
    }
}

/// Calls it for each of the sprites, and for what hangs on one for which it has answered true.
template <class Enter>
static void each_below(std::span<Sprite* const> tops, Enter enter) {
    std::vector<Sprite*> left;
    const auto visit = [&](Sprite& one) {
        if (enter(one)) left.insert(left.end(), one.children.begin(), one.children.end());
    };
    for (Sprite* top : tops)
        for (visit(*top); !left.empty();) {
            Sprite& next = *left.back();
            left.pop_back();
            visit(next);
        }
}

void SpriteWorld::World::touch(Sprite& sprite) {
    each_below(std::array{&sprite}, [this](Sprite& one) {
        // The step's older news may come after the statement's, of which only a game with players takes care itself.
        const bool again = sending && host_has_screen;
        if (again) tell_again(one);
        if (one.awake) {
            awake[one.awake_at].glides = false;
            return again;  // else nothing is left to do, since all that hangs on it is awake, too
        }
        one.awake = true;
        one.awake_at = awake.size();
        awake_sorted = awake_sorted && (awake.empty() || awake.back().id < one.id);
        awake.push_back({one.id, false, &one});
        return true;
    });
}

void SpriteWorld::World::place_in_grid(std::span<Sprite* const> some) {
    for (Sprite* sprite : some) moved(*sprite);
    ++visits;
    each_below(some, [this](Sprite& one) {
        if (std::exchange(one.visit, visits) == visits) return false;
        const Transform at = transform(one);
        one.box = box_at(one, {at.x, at.y});
        grid.place(one, one.box);
        return true;
    });
}

void SpriteWorld::World::tell_of_children(std::span<Sprite* const> some) {
    ++visits;
    each_below(some, [this](Sprite& one) {
        for (Sprite* child : one.children) child->for_all = true;
        return std::exchange(one.visit, visits) != visits;
    });
}

void SpriteWorld::World::hang(Sprite& child, Sprite* parent) {
    moved(child);
    child.knows_place = false;
    if (child.parent) take_from(child.parent->children, child, &Sprite::among_children);
    child.parent = parent;
    if (!parent) return;
    if (parent->children.empty()) parent->knows_place = false;
    if (parent->awake) awake[parent->awake_at].glides = false;
    put_among(parent->children, child, &Sprite::among_children);
}

void SpriteWorld::World::link(Sprite& child, Sprite* parent, bool rigid) {
    const Transform at = transform(child);
    hang(child, parent);
    child.state.parent = parent ? std::optional(parent->id) : std::nullopt;
    child.state.rigid = parent && rigid;
    const Point own = to_own(child, {at.x, at.y});
    child.state.x = own.x;
    child.state.y = own.y;
    child.state.rotation = child.state.rigid ? at.angle - transform(*parent).angle : at.angle;
    if (child.state.limit) child.state.limit->offset = own;
    touch(child);
}

// ---- the world from outside ----

void SpriteWorld::Work::leave() {
    using namespace std::chrono_literals;
    const auto overdue = held.mutex()->overdue();
    held.unlock();
    // Somebody's patience may just have ended in a short turn. That is no reason to rest.
    if (overdue > 100us) channel_wait(std::min<std::chrono::nanoseconds>(overdue + 1ms, 100ms), {});
}

void SpriteWorld::Work::pause() {
    if (held.mutex()->overdue() == std::chrono::nanoseconds::zero()) return;
    leave();
    held.lock();
}

SpriteWorld::SpriteWorld(bool host_has_screen) : world(std::make_unique<World>()) {
    world->host_has_screen = host_has_screen;
}
SpriteWorld::~SpriteWorld() = default;

std::uint64_t SpriteWorld::tick() const {
    const std::scoped_lock held(lock);
    return world->tick;
}

unsigned SpriteWorld::behavior_rate() const {
    const std::scoped_lock held(lock);
    return world->rate;
}

bool SpriteWorld::set_behavior_rate(ProgramSlot program, std::int64_t rate) {
    if (rate < 1 || rate > 240) return false;
    const std::scoped_lock held(lock);
    if (program == 0) world->rate = unsigned(rate);
    return true;
}

bool SpriteWorld::may_change(ProgramSlot program, SpriteId sprite) const {
    const std::scoped_lock held(lock);
    return world->may_change(program, sprite);
}

bool SpriteWorld::is_enabled(SpriteId sprite) const {
    const std::scoped_lock held(lock);
    return world->find(sprite);
}

std::optional<SpriteId> SpriteWorld::next_free_sprite() {
    const std::scoped_lock held(lock);
    return world->own_numbers.lowest();
}

std::optional<SpriteId> SpriteWorld::reserve_free_slot(ProgramSlot program) {
    const std::scoped_lock held(lock);
    const auto id = world->own_numbers.lowest();
    if (!id) return {};
    world->own_numbers.set(*id, true);
    world->reserved[*id] = program;
    return id;
}

// ---- life ----

SpriteWorld::Enabled SpriteWorld::enable_sprite(ProgramSlot program, SpriteId id, const NewSprite& values) {
    const std::scoped_lock held(lock);
    if (!world->may_change(program, id)) return Enabled::REFUSED;
    if (world->find(id)) return Enabled::WAS_THERE;
    Sprite& sprite = world->create(program, id);
    SpriteState& state = sprite.state;
    state.image = values.image;
    state.frame = values.frame;
    state.x = values.x;
    state.y = values.y;
    state.layer = values.layer;
    if (values.room) {
        state.synced = true;
        state.room = *values.room;
    }
    world->set_up(sprite);
    return Enabled::CREATED;
}

void SpriteWorld::World::set_up(std::span<Sprite* const> some) {
    for (Sprite* sprite : some) {
        if (sprite->is_polygon) polygons.erase(sprite);
        sprite->is_polygon = sprite->state.polygon != nullptr;
        if (sprite->is_polygon) polygons.insert(sprite);
        know_frame_size(*sprite);
        if (find_image(sprite->state.image)) sprite->state.size = sprite->frame_size;
    }
    place_in_grid(some);
    for (Sprite* sprite : some) told(*sprite);
    tell_of_children(some);
    for (Sprite* sprite : some) touch(*sprite);
}

bool SpriteWorld::update_placed_sprite(ProgramSlot program, SpriteId id, std::string image, double x, double y,
                                       std::optional<std::uint32_t> frame) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite) return false;
    const bool is_animated = std::ranges::any_of(
        sprite->commands, [](auto& command) { return command.template get<run::Animate>() && !command.over; });
    sprite->state.image = std::move(image);
    if (frame || !is_animated) sprite->state.frame = frame;
    sprite->state.size = {};
    world->move(*sprite, {x, y});
    const Told told = sprite->told;  // placing says nothing of how its parent has turned it
    world->set_up(*sprite);
    sprite->told = told;
    return true;
}

std::optional<GfxCommand::DisableSprite> SpriteWorld::disable_sprite(ProgramSlot program, SpriteId id,
                                                                     std::uint64_t errand) {
    const std::scoped_lock held(lock);
    if (Sprite* sprite = world->find_for(program, id)) {
        world->remove(*sprite, errand);
        return GfxCommand::DisableSprite{id};
    }
    const auto kept = world->reserved.find(id);
    if (world->find(id) || kept == world->reserved.end() || kept->second != program) return {};
    world->own_numbers.set(id, false);
    world->reserved.erase(kept);
    return GfxCommand::DisableSprite{id};
}

std::optional<SpriteId> SpriteWorld::spawn_particle(ProgramSlot program, const Particle& values) {
    const std::scoped_lock held(lock);
    const auto id = world->particle_numbers.next();
    if (!id) return {};
    Sprite& sprite = world->create(program, *id);
    SpriteState& state = sprite.state;
    state.image = values.image;
    state.frame = 0;
    state.tag = values.tag;
    state.ticks_left = values.ticks_to_live;
    state.layer = values.layer;
    state.x = values.x;
    state.y = values.y;
    state.synced = values.synced;
    state.room = values.room;
    state.visible = true;
    world->set_up(sprite);
    return id;
}

std::size_t SpriteWorld::particle_count() const {
    const std::scoped_lock held(lock);
    return world->particle_numbers.count();
}

std::vector<std::pair<SpriteId, Audience>> SpriteWorld::remove_sprites(ProgramSlot program, std::size_t most) {
    const std::scoped_lock held(lock);
    const auto& its = world->data(program).sprites;
    std::vector<std::pair<SpriteId, Audience>> gone;
    while (!its.empty() && gone.size() < most) {
        gone.emplace_back(its.back()->id, audience_of(*its.back()));
        world->remove(*its.back());
    }
    return gone;
}

void SpriteWorld::remove_program(ProgramSlot program) {
    {
        const std::scoped_lock held(lock);
        for (auto& [tag, set] : world->data(program).boundaries) set->in_force = true;  // whatever was on its way
    }
    remove_boundaries(program);
    Work held(*this);
    for (const auto& its = world->data(program).sprites; !its.empty(); held.pause()) world->remove(*its.back());
    std::erase_if(world->reserved, [&](auto& kept) {
        if (kept.second != program) return false;
        world->own_numbers.set(kept.first, false);
        return true;
    });
    for (auto& [name, shape] : world->data(program).shapes) world->stop_shape(shape);
    for (auto& [name, image] : world->images) image.loaded_by.reset(program);  // others may still count on its size
    world->programs[program].reset();
}

// ---- changes ----

SpriteWorld::Change::Change(SpriteWorld& world, ProgramSlot program, SpriteId id) : world(world), held(world) {
    sprite = world.world->find_for(program, id);
    if (!sprite) return;
    state = &sprite->state;
    rotation = state->rotation;
    shader = state->shader.get();
}

SpriteWorld::Change::~Change() {
    if (!sprite) return;
    // Its own command tells of what has changed here, but not where a parent has taken it meanwhile.
    if (state->rotation != rotation) sprite->told.angle = told_angle(transform(*sprite).angle);
    sprite->told.elevation = float(state->elevation);
    if (state->shader.get() != shader) sprite->told_look.shader = state->shader;
    if (sprite->is_polygon) sprite->look_changed = true;  // no command tells of a polygon's pose
    world.world->know_frame_size(*sprite);
    world.world->place_in_grid(*sprite);
    world.world->tell_of_children(*sprite);
    world.world->touch(*sprite);
}

void SpriteWorld::World::move(Sprite& sprite, Point in_world) {
    const Point own = to_own(sprite, in_world);
    sprite.state.x = own.x;
    sprite.state.y = own.y;
    sprite.swing.x = sprite.swing.y = 0;
    place_in_grid(sprite);
    if (!sprite.is_polygon) {
        const Told now = told_of(sprite, transform(sprite));
        sprite.told.x = now.x, sprite.told.y = now.y;
    }
    sprite.place_due = true;
    tell_of_children(sprite);
    touch(sprite);
}

bool SpriteWorld::move_sprite(ProgramSlot program, SpriteId id, double x, double y) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (sprite) world->move(*sprite, {x, y});
    return sprite;
}

bool SpriteWorld::set_origin(ProgramSlot program, SpriteId id, Point origin) {
    const Change change(*this, program, id);
    if (!change.state) return false;
    SpriteState& state = *change.state;
    if (state.polygon) {
        const Transform at = transform(*change.sprite);
        const Point size = change.sprite->frame_size;
        world->move(*change.sprite, {at.x + (origin.x - state.origin.x) * size.x * state.scale.x,
                                     at.y + (origin.y - state.origin.y) * size.y * state.scale.y});
    }
    state.origin = origin;
    return true;
}

bool SpriteWorld::set_velocity(ProgramSlot program, SpriteId id, double vx, double vy) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite) return false;
    sprite->momentum.x = sprite->state.vx = vx;
    sprite->momentum.y = sprite->state.vy = vy;
    sprite->exact = true;
    world->touch(*sprite);
    return true;
}

bool SpriteWorld::scale_sprite_to(ProgramSlot program, SpriteId id, double width, double height) {
    const Change change(*this, program, id);
    if (!change.state) return false;
    SpriteState& state = *change.state;
    const ImageInfo* image = world->image(change.sprite->image());
    const Point natural = image ? Point{double(image->width), double(image->height)} : state.size;
    const bool is_known = natural.x > 0 && natural.y > 0;
    if (!is_known && state.polygon) return true;
    const Point size = is_known ? natural : unknown_size;
    state.scale = {within_floats(width / size.x), within_floats(height / size.y)};
    state.is_size_guessed = !is_known;
    return true;
}

bool SpriteWorld::reset_sprite(ProgramSlot program, SpriteId id) {
    const Change change(*this, program, id);
    if (!change.state) return false;
    SpriteState& state = *change.state;
    state.vx = state.vy = state.vz = state.rotation = 0;
    state.max_velocity = state.max_acceleration = {};
    state.flip_x = state.flip_y = false;
    change.sprite->momentum = {};
    change.sprite->exact = false;
    return true;
}

bool SpriteWorld::set_room(ProgramSlot program, SpriteId id, bool synced, std::optional<std::string> room) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite) return false;
    SpriteState& state = sprite->state;
    if (synced) {
        if (!state.synced || state.room != room.value_or("")) world->tell_again(*sprite);
        state.room = std::move(room).value_or("");
    }
    state.synced = synced;
    world->touch(*sprite);
    return true;
}

void SpriteWorld::enter_room(ProgramSlot program, SpriteId id, const std::string& room) {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite) return;
    sprite->state.room = room;
    world->touch(*sprite);
}

bool SpriteWorld::set_parent(ProgramSlot program, SpriteId id, std::optional<SpriteId> parent_id, bool rigid) {
    const std::scoped_lock held(lock);
    Sprite *child = world->find_for(program, id), *parent = parent_id ? world->find(*parent_id) : nullptr;
    if (!child || (parent_id && !parent)) return false;
    for (const Sprite* above = parent; above; above = above->parent)
        if (above == child) return false;
    world->link(*child, parent, rigid);
    return true;
}

}  // namespace vorex
