// Sprites with all that hangs on them, and definitions, as files hold them.
#include "vorexcore/value/letters.h"
#include "vorexcore/world/seen.h"

namespace vorex {
namespace {

/// Visits what players see of a sprite and files keep.
template <class Visit>
void each_saved(Visit visit) {
    each_seen([&](const auto& row, std::size_t) {
        if constexpr (!std::is_null_pointer_v<decltype(row.saved)>) visit(row.own, row.saved);
    });
}

constexpr int deepest_rig = 50;  // what lies deeper would be refused when the file is read

struct RigWriter {
    SpriteWorld::World& world;
    RigFile file{.version = 1};
    std::string error;

    RigNode node(const Sprite& sprite, int depth) {
        const SpriteState& state = sprite.state;
        RigNode node{.offset = {state.x - sprite.swing.x, state.y - sprite.swing.y}, .rigid = state.rigid};
        each_saved([&](auto own, auto saved) { put(state.*own, std::invoke(saved, node)); });
        node.elevation -= sprite.swing.z;
        node.tag = state.tag;
        if (state.ik) node.ik = state.ik->settings;
        if (state.pin) node.pin = state.pin->settings;
        if (state.limit) node.limit = state.limit->limit;
        for (const Attachment& attachment : sprite.attachments) {
            if (sprite.pattern && sprite.pattern->behavior == attachment.key()) continue;  // the pattern brings it back
            node.behaviors.push_back(attachment.key());
            add(*attachment.definition);
        }
        if (sprite.pattern) {
            node.pattern = sprite.pattern->pattern->name;
            add(*sprite.pattern->pattern, state.owner);
        }
        if (!sprite.children.empty() && depth == deepest_rig) {
            error = "its sprites hang on each other more than " + std::to_string(deepest_rig) + " deep";
            return node;
        }
        std::vector<const Sprite*> children(sprite.children.begin(), sprite.children.end());
        std::ranges::sort(children, {}, &Sprite::id);
        for (const Sprite* child : children) node.children.push_back(this->node(*child, depth + 1));
        return node;
    }

    void add(const BehaviorDefinition& behavior) {
        file.behaviors[behavior.name] = {behavior.commands, behavior.defaults};
    }
    /// With what its steps name, so that it also runs where it is loaded.
    void add(const SpritePattern& pattern, ProgramSlot program) {
        if (file.patterns.contains(pattern.name)) return;
        auto saved = saved_pattern(pattern);
        if (!saved) {
            error = "pattern \"" + pattern.name + "\" has a step written in another language";
            return;
        }
        file.patterns[pattern.name] = std::move(*saved);
        for (const PatternRunStep& step : pattern.steps) {
            if (auto* behavior = std::get_if<PatternRunStep::Behavior>(&step.step)) {
                if (auto* name = std::get_if<GameValue>(&behavior->name))
                    if (const auto definition = world.behavior(program, upper_case(display(*name)))) add(*definition);
            } else if (auto* command = std::get_if<PatternRunStep::Command>(&step.step);
                       command && command->kind == PatternRunStep::Command::GOTO_PATTERN) {
                if (auto* name = std::get_if<GameValue>(&command->text))
                    if (const auto definition = world.pattern(program, upper_case(display(*name))))
                        add(*definition, program);
            }
        }
    }
};

struct RigReader {
    SpriteWorld::World& world;
    ProgramSlot program;
    std::vector<SpriteId> sprites = {};

    static std::size_t count(const RigNode& node) {
        std::size_t sprites = 1;
        for (const RigNode& child : node.children) sprites += count(child);
        return sprites;
    }
    std::optional<RigRefusal> refusal(const RigNode& root, SpriteId onto) const {
        if (!world.may_change(program, onto)) return RigRefusal{RigRefusal::NOT_YOURS, {}, {}};
        const Sprite* sprite = world.find(onto);
        const bool takes_own_number = !sprite && world.own_numbers.covers(onto) && !world.reserved.contains(onto);
        if (SpriteWorld::first_particle - world.own_numbers.count() < count(root) - 1 + takes_own_number)
            return RigRefusal{RigRefusal::NO_NUMBERS, {}, {}};
        return node_refusal(root, sprite);
    }
    std::optional<RigRefusal> node_refusal(const RigNode& node, const Sprite* sprite) const {
        const std::string* animated = nullptr;
        for (const std::string& name : node.behaviors) {
            const BehaviorPointer behavior = world.behavior(program, upper_case(name));
            if (auto refusal = world.refusal(sprite, behavior.get(), {}))
                return RigRefusal{RigRefusal::BEHAVIOR, name, refusal};
            if (!behavior->animates()) continue;
            if (animated)
                return RigRefusal{RigRefusal::BEHAVIOR, name,
                                  BehaviorRefusal{BehaviorRefusal::ALREADY_ANIMATED, *animated}};
            animated = &name;
        }
        if (node.pattern && !world.pattern(program, upper_case(*node.pattern)))
            return RigRefusal{RigRefusal::UNKNOWN_PATTERN, *node.pattern, {}};
        for (const RigNode& child : node.children)
            if (auto below = node_refusal(child, nullptr)) return below;
        return {};
    }

    void put_on(Sprite& sprite, const RigNode& node) {
        sprites.push_back(sprite.id);
        SpriteState& state = sprite.state;
        each_saved([&](auto own, auto saved) { put(std::invoke(saved, node), state.*own); });
        state.tag = node.tag;
        const Transform at = transform(sprite);
        state.ik.reset(), state.pin.reset(), state.limit.reset();
        if (node.ik) state.ik = SpriteIk{{at.x, at.y}, *node.ik};
        if (node.pin) state.pin = SpritePin{{at.x, at.y}, *node.pin};
        if (node.limit) state.limit = SpriteLimit{*node.limit, {state.x, state.y}};
        world.set_up(sprite);
        sprite.look_changed = true;
        for (const std::string& name : node.behaviors)
            world.attach(sprite, name, world.behavior(program, upper_case(name)), {});
        if (node.pattern) world.start_run(sprite, world.pattern(program, upper_case(*node.pattern)), {});

        for (const RigNode& below : node.children) {
            Sprite& child = world.create(program, *world.own_numbers.lowest());
            child.state.synced = state.synced;
            child.state.room = state.room;
            child.state.x = below.offset[0];
            child.state.y = below.offset[1];
            child.state.rigid = below.rigid;
            child.state.parent = sprite.id;
            world.hang(child, &sprite);
            put_on(child, below);
        }
    }
};

}  // namespace

std::variant<RigFile, std::string> SpriteWorld::save_rig(SpriteId id) const {
    const std::scoped_lock held(lock);
    const Sprite* sprite = world->find(id);
    if (!sprite) return "the sprite is gone";
    RigWriter writer{*world};
    writer.file.root = writer.node(*sprite, 0);
    if (!writer.error.empty()) return writer.error;
    return std::move(writer.file);
}

std::variant<std::vector<SpriteId>, RigRefusal> SpriteWorld::load_rig(ProgramSlot program, Rig rig) {
    decltype(ProgramData::behaviors) behaviors;
    for (auto& [name, saved] : rig.behaviors) {
        const auto behavior = std::make_shared<const BehaviorDefinition>(upper_case(name), std::move(saved.commands),
                                                                         std::move(saved.param_defaults));
        if (auto refusal = behavior->fault()) return RigRefusal{RigRefusal::BEHAVIOR, name, refusal};
        behaviors[behavior->name] = behavior;
    }
    decltype(ProgramData::patterns) patterns;
    for (SpritePattern& read : rig.patterns) {
        const auto pattern = std::make_shared<const SpritePattern>(std::move(read));
        patterns[upper_case(pattern->name)] = pattern;
    }

    const std::scoped_lock held(lock);
    ProgramData& data = world->data(program);
    behaviors.insert(data.behaviors.begin(), data.behaviors.end());
    patterns.insert(data.patterns.begin(), data.patterns.end());
    const auto exchange_definitions = [&] { data.behaviors.swap(behaviors), data.patterns.swap(patterns); };
    exchange_definitions();
    if (!rig.tree) return std::vector<SpriteId>();

    const auto& [id, root] = *rig.tree;
    RigReader reader{*world, program};
    if (auto refusal = reader.refusal(root, id)) {
        exchange_definitions();
        return *std::move(refusal);
    }
    Sprite* sprite = world->find(id);
    reader.put_on(sprite ? *sprite : world->create(program, id), root);
    return std::move(reader.sprites);
}

}  // namespace vorex
