// BEGIN SCENE and END SCENE: a program's part of the world is set aside and comes back.
#include "vorexcore/world/world.h"

namespace vorex {

/// What of a sprite belongs to the game; the rest is worked out anew.
struct SavedSprite {
    SpriteId id = 0;
    std::uint64_t birth = 0;
    SpriteState state;
    std::vector<RunningCommand> commands;
    std::vector<Attachment> attachments;
    std::vector<Sprite::Swing> swings;
    Contacts contacts;
    Support support;
    Vector momentum, swing;
    bool exact = false;
    std::optional<PatternRun> run;
    Transform at;
};

struct SceneSnapshot {
    std::uint64_t tick;
    std::vector<SavedSprite> sprites;
    SpriteWorld::World::BoundarySets boundaries;  // by address

    bool has(const std::shared_ptr<BoundarySet>& set) const { return std::ranges::binary_search(boundaries, set); }
    struct SavedShape {
        std::string name, behavior;
        std::vector<Point> points;
        bool released;
        std::vector<SavedSprite> runners = {};
    };
    std::vector<SavedShape> shapes;
};

/// Copies it, or moves it out of what is no longer needed.
template <class To, class From>
static void take_game(To& to, From&& from) {
    to.birth = from.birth;
    to.state = std::forward<From>(from).state;
    to.commands = std::forward<From>(from).commands;
    to.attachments = std::forward<From>(from).attachments;
    to.swings = std::forward<From>(from).swings;
    to.contacts = std::forward<From>(from).contacts;
    to.support = std::forward<From>(from).support;
    to.momentum = from.momentum;
    to.swing = from.swing;
    to.exact = from.exact;
}

std::shared_ptr<const SceneSnapshot> SpriteWorld::begin_scene(ProgramSlot program) const {
    auto scene = std::make_shared<SceneSnapshot>();
    const auto count = [&] { return world->data(program).sprites.size(); };
    // The system gives much memory slowly, so that is asked for before the lock.
    scene->sprites.resize([&] {
        const std::scoped_lock held(lock);
        return count();
    }());
    const Work held(*this);
    scene->tick = world->tick;
    scene->sprites.resize(count());
    auto saved = scene->sprites.begin();
    World::each_of(world->data(program).sprites, [&](const Sprite& sprite) {
        saved->id = sprite.id;
        take_game(*saved, sprite);
        if (sprite.pattern) saved->run = *sprite.pattern;
        saved->at = transform(sprite);
        ++saved;
    });
    for (const auto& [tag, set] : world->data(program).boundaries)
        if (set->in_force) scene->boundaries.push_back(set);
    std::ranges::sort(scene->boundaries);
    for (const auto& [name, shape] : world->data(program).shapes) {
        auto& saved =
            scene->shapes.emplace_back(SceneSnapshot::SavedShape{name, shape.behavior, shape.points, shape.released});
        for (const Sprite& runner : shape.runners) take_game(saved.runners.emplace_back(), runner);
    }
    return scene;
}

/// All of them are there again, but for those whose numbers somebody else has taken.
static void hang_on_parents(SpriteWorld::World& world, ProgramSlot program, const std::vector<SavedSprite>& sprites,
                            const std::vector<SpriteId>& restored) {
    const auto hang = [&](const SavedSprite& saved, bool on_own) {
        if (!std::ranges::binary_search(restored, saved.id)) return;
        Sprite* sprite = world.find_for(program, saved.id);
        if (!sprite || !saved.state.parent) return;
        Sprite* parent = world.find(*saved.state.parent);
        if ((parent && parent->state.owner == program) != on_own) return;
        for (const Sprite* above = on_own ? nullptr : parent; above; above = above->parent)
            if (above == sprite) parent = nullptr;  // somebody has hung the parent on it meanwhile
        if (parent) {
            world.hang(*sprite, parent);
        } else {
            sprite->state.parent.reset();
            sprite->state.rigid = false;
            sprite->state.x = saved.at.x;
            sprite->state.y = saved.at.y;
            sprite->state.rotation = saved.at.angle;
        }
    };
    // Its own can't form a ring among themselves.
    for (const SavedSprite& saved : sprites) hang(saved, true);
    for (const SavedSprite& saved : sprites) hang(saved, false);
}

static void restore_shapes(SpriteWorld::World& world, ProgramSlot program,
                           const std::vector<SceneSnapshot::SavedShape>& before) {
    auto& shapes = world.data(program).shapes;
    for (auto& [name, shape] : shapes) world.stop_shape(shape);
    shapes.clear();
    for (const auto& saved : before) {
        NamedShape& shape = shapes[saved.name];
        shape.points = saved.points;
        shape.behavior = saved.behavior;
        shape.released = saved.released;
        shape.runners.resize(saved.runners.size());
        for (std::size_t i = 0; i < saved.runners.size(); ++i) take_game(shape.runners[i], saved.runners[i]);
        if (!shape.runners.empty()) world.moving_shapes.push_back(&shape);
    }
}

/// Those that the program had and has no more, anew.
SpriteWorld::World::BoundarySets SpriteWorld::missing_boundaries(const SceneSnapshot& before) const {
    World::BoundarySets missing;
    {
        const std::scoped_lock held(lock);
        std::ranges::copy_if(before.boundaries, std::back_inserter(missing), [](auto& set) { return !set->in_force; });
    }
    for (auto& set : missing) {
        auto anew = std::make_shared<BoundarySet>(set->program, set->tag);
        for (const WorldBoundary& one : set->all) anew->all.push_back({one.boundary, one.box, anew.get(), one.number});
        set = std::move(anew);
    }
    return missing;
}

SpriteWorld::SceneEnd SpriteWorld::end_scene(ProgramSlot program, const SceneSnapshot& before, std::uint64_t errand,
                                             const Scenes::Things* others) {
    const auto is_others = [&](SpriteId sprite) { return others && others->contains({Scenes::Thing::SPRITE, sprite}); };
    const auto has_others = [&](const std::shared_ptr<BoundarySet>& set) {
        return others && others->contains({Scenes::Thing::BOUNDARIES, 0, set->tag});
    };
    SceneEnd end;
    std::unordered_set<SpriteId> kept;
    for (const SavedSprite& saved : before.sprites) kept.insert(saved.id);
    std::vector<SavedSprite> sprites = before.sprites;  // copying takes time

    World::BoundarySets back = missing_boundaries(before);
    std::erase_if(back, has_others);
    World::BoundarySets gone;  // until the lock is free, since giving back their memory takes time, too
    Work held(*this);
    world->prepare(back, held);
    gone = world->take_boundaries(program, {}, [&](auto& set) { return !before.has(set) && !has_others(set); });
    world->put_in_force(gone, false);
    world->put_in_force(back, true);
    std::vector<Sprite*> now = world->data(program).sprites;
    std::ranges::sort(now, {}, &Sprite::id);
    for (Sprite* sprite : now) {
        if (is_others(sprite->id)) continue;
        if (kept.contains(sprite->id)) {
            world->end_run(*sprite);
        } else {
            end.gone.push_back({sprite->id});
            world->remove(*sprite, errand);
        }
    }
    const std::uint64_t passed = world->tick - before.tick;
    for (SavedSprite& saved : sprites) {
        if (is_others(saved.id) || !world->may_change(program, saved.id)) continue;  // taken meanwhile
        Sprite* there = world->find(saved.id);
        if (there && there->state.room != saved.state.room) end.gone.push_back({saved.id});
        Sprite& sprite = there ? *there : world->create(program, saved.id);
        world->hang(sprite, nullptr);
        take_game(sprite, std::move(saved));
        for (Attachment& attachment : sprite.attachments)
            if (attachment.last_tick) *attachment.last_tick += passed;
        if (saved.run) {
            world->start_run(sprite, saved.run->pattern, {});
            PatternRun& run = *sprite.pattern = *std::move(saved.run);
            run.set_at += passed;
            run.until += passed;
            run.recounts = true;
        }
        world->note_commands(sprite);
        world->cover(sprite);
        end.restored.push_back(saved.id);
    }
    std::ranges::sort(end.restored);
    hang_on_parents(*world, program, before.sprites, end.restored);
    std::vector<Sprite*> restored;
    for (const SpriteId id : end.restored) restored.push_back(world->find(id));
    world->set_up(restored);

    if (!others) restore_shapes(*world, program, before.shapes);
    world->take_from_grid(gone, held);
    return end;
}

}  // namespace vorex
