#include "vorexcore/world/behaviors.h"

#include <algorithm>

#include "vorexcore/value/letters.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

using Cmd = BehaviorCmd;

std::string_view kind_of(const ParamValue& value) {
    constexpr std::string_view kinds[] = {"NUMBER", "STRING", "COORDINATE"};
    return kinds[value.value.index()];
}

/// What ANIMATE needs of its image and doesn't find there.
std::optional<BehaviorRefusal> missing_frame_data(const SpriteWorld::World& world, const Cmd::Animate& animate,
                                                  const std::string& image, const std::string& parameter) {
    const auto* found = world.find_image(image);
    const ImageInfo none, &info = found ? found->info : none;
    const auto refuse = [&](BehaviorRefusal::Why why) {
        return BehaviorRefusal{
            .why = why, .name = parameter, .image = image, .slice = animate.auto_bbox_slice.value_or("")};
    };
    if (animate.use_sprite_framerate && animate.frame_durations_ms.empty() && info.durations_ms.empty())
        return refuse(BehaviorRefusal::NO_DURATIONS);
    if (animate.auto_bbox && animate.frame_bboxes.empty()) {
        if (animate.auto_bbox_slice) {
            if (!find_slice(info, *animate.auto_bbox_slice)) return refuse(BehaviorRefusal::UNKNOWN_SLICE);
        } else if (std::ranges::none_of(world.frame_data(image, animate).boxes,
                                        [](auto& box) { return box.has_value(); })) {
            return refuse(BehaviorRefusal::NO_SLICES);
        }
    }
    return {};
}

}  // namespace

// ---- definitions ----

std::size_t BehaviorDefinition::animates() const {
    return std::size_t(
        std::ranges::count_if(commands, [](auto& one) { return one.value.template get_if<Cmd::Animate>(); }));
}

std::optional<BehaviorRefusal> BehaviorDefinition::fault() const {
    for (const BehaviorCmd& command : commands) {
        if (auto* orbit = command.value.get_if<Cmd::BOrbit>(); orbit && orbit->decay && !orbit->speed)
            return BehaviorRefusal{.why = BehaviorRefusal::DECAY_WITHOUT_SPEED};
        if (excludes_every_value(command)) return BehaviorRefusal{.why = BehaviorRefusal::NO_POSSIBLE_VALUE};
    }
    if (const std::size_t count = animates(); count > 1)
        return BehaviorRefusal{.why = BehaviorRefusal::SEVERAL_ANIMATES, .count = count};
    return {};
}

std::optional<BehaviorRefusal> SpriteWorld::define_behavior(ProgramSlot program, std::string_view name,
                                                            std::span<const std::string> includes,
                                                            std::vector<BehaviorCmd> commands,
                                                            BehaviorParams defaults) {
    auto defined = std::make_shared<BehaviorDefinition>();
    defined->name = upper_case(name);
    for (const std::string& include : includes) {
        const BehaviorPointer included = behavior_definition(program, include);
        if (!included) return BehaviorRefusal{.why = BehaviorRefusal::UNKNOWN_INCLUDE, .name = include};
        defined->commands.insert(defined->commands.end(), included->commands.begin(), included->commands.end());
        for (const auto& [parameter, value] : included->defaults) defined->defaults.insert_or_assign(parameter, value);
    }
    for (BehaviorCmd& command : commands) {
        if (auto* animate = command.value.get_if<Cmd::Animate>()) {
            const auto* image = animate->image.value.get_if<TextValue::Fixed>();
            if (!image) continue;  // known when it is attached
            const std::scoped_lock held(lock);
            if (auto refusal = missing_frame_data(*world, *animate, image->value, "")) return refusal;
            auto data = world->frame_data(image->value, *animate);  // so that a file of it is complete
            if (animate->frame_durations_ms.empty()) animate->frame_durations_ms = std::move(data.durations_ms);
            if (animate->frame_bboxes.empty()) animate->frame_bboxes = std::move(data.boxes);
        }
    }
    defined->commands.insert(defined->commands.end(), std::make_move_iterator(commands.begin()),
                             std::make_move_iterator(commands.end()));
    defaults.merge(defined->defaults);
    defined->defaults = std::move(defaults);
    if (auto fault = defined->fault()) return fault;
    const std::string key = defined->name;
    BehaviorPointer exchanged = std::move(defined);
    const std::scoped_lock held(lock);
    world->data(program).behaviors[key].swap(exchanged);  // the old one goes when the lock is free: it may be long
    return {};
}

BehaviorPointer SpriteWorld::behavior_definition(ProgramSlot program, std::string_view name) const {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    return world->behavior(program, key);
}

std::vector<std::string> SpriteWorld::behavior_names(ProgramSlot program) const {
    const std::scoped_lock held(lock);
    std::vector<std::string> names;
    for (const auto& [name, behavior] : world->data(program).behaviors) names.push_back(name);
    return names;
}

// ---- on sprites ----

BehaviorPointer SpriteWorld::World::behavior(ProgramSlot program, std::string_view key) {
    const auto& behaviors = data(program).behaviors;
    const auto found = behaviors.find(key);
    return found == behaviors.end() ? nullptr : found->second;
}

std::optional<BehaviorRefusal> SpriteWorld::World::refusal(const Sprite* sprite, const BehaviorDefinition* behavior,
                                                           const BehaviorParams& params) const {
    if (!behavior) return BehaviorRefusal{.why = BehaviorRefusal::NOT_DEFINED};
    for (const auto& [name, value] : params) {
        const auto own = behavior->defaults.find(name);
        if (own == behavior->defaults.end()) continue;  // one line may attach now this behaviour, now that one
        const std::string_view expected = kind_of(own->second), given = kind_of(value);
        if (expected != given)
            return BehaviorRefusal{
                .why = BehaviorRefusal::PARAMETER_KIND, .name = name, .expected = expected, .given = given};
    }
    for (const BehaviorCmd& command : behavior->commands)
        if (auto* animate = command.value.get_if<Cmd::Animate>())
            if (auto* parameter = animate->image.value.get_if<TextValue::ParamRef>())
                if (auto missing = missing_frame_data(*this, *animate, bound_text(animate->image, *behavior, params),
                                                      parameter->name))
                    return missing;
    const std::size_t animates = sprite ? behavior->animates() : 0;
    if (animates > 1) return BehaviorRefusal{.why = BehaviorRefusal::SEVERAL_ANIMATES, .count = animates};
    if (animates)
        for (const Attachment& other : sprite->attachments)
            if (other.definition->name != behavior->name && other.definition->animates())
                return BehaviorRefusal{.why = BehaviorRefusal::ALREADY_ANIMATED, .name = other.name};
    return {};
}

std::span<RunningCommand> Sprite::commands_of(const Attachment& attachment) {
    std::size_t first = 0;
    for (const Attachment* one = attachments.data(); one != &attachment; ++one) first += one->commands;
    return std::span(commands).subspan(first, attachment.commands);
}

bool Sprite::done(const Attachment& attachment) {
    bool has_end = false, only_at_once = true, ended = true, all_over = true;
    for (const RunningCommand& command : commands_of(attachment)) {
        const auto end = command.end();
        has_end = has_end || end == RunningCommand::SOME_TIME;
        only_at_once = only_at_once && end == RunningCommand::AT_ONCE;
        ended = ended && (end != RunningCommand::SOME_TIME || command.over);
        all_over = all_over && command.over;
    }
    return has_end ? ended : only_at_once && all_over;
}

void SpriteWorld::World::attach(Sprite& sprite, std::string_view name, const BehaviorPointer& behavior,
                                const BehaviorParams& params, std::optional<std::uint64_t> last_tick) {
    std::vector<RunningCommand> commands = start_commands(*this, *behavior, params);
    const Attachment attachment{std::string(name), behavior, commands.size(), last_tick};
    const auto old = std::ranges::find(sprite.attachments, behavior->name, &Attachment::key);
    auto at = sprite.commands.end();
    if (old != sprite.attachments.end()) {
        keep_swings(sprite, *old);
        take_back_swing(sprite);
        moved(sprite);
        const auto replaced = sprite.commands_of(*old);
        for (std::size_t i = 0; i < std::min(commands.size(), replaced.size()); ++i) {
            auto *animate = commands[i].get<run::Animate>(), *before = replaced[i].get<run::Animate>();
            if (!animate || !before || animate->noloop || animate->image != before->image ||
                animate->frames != before->frames)
                continue;
            commands[i].tick = replaced[i].tick;  // it goes on: a game may attach it in each round
            animate->shown = before->shown;
        }
        at = sprite.commands.begin() + (replaced.data() - sprite.commands.data());
        at = sprite.commands.erase(at, at + std::ptrdiff_t(replaced.size()));
        *old = attachment;
    } else {
        sprite.attachments.push_back(attachment);
    }
    for (const auto& kept : sprite.swings)
        if (kept.behavior == behavior->name && kept.command < commands.size()) commands[kept.command].tick = kept.tick;
    sprite.commands.insert(at, std::make_move_iterator(commands.begin()), std::make_move_iterator(commands.end()));
    note_commands(sprite);
    touch(sprite);
}

bool SpriteWorld::World::detach(Sprite& sprite, std::optional<std::string_view> key) {
    bool some = false;
    for (auto one = sprite.attachments.begin(); one != sprite.attachments.end();) {
        if (key && one->key() != *key) {
            ++one;
            continue;
        }
        some = true;
        keep_swings(sprite, *one);
        const auto gone = sprite.commands_of(*one);
        const auto first = sprite.commands.begin() + (gone.data() - sprite.commands.data());
        sprite.commands.erase(first, first + std::ptrdiff_t(gone.size()));
        one = sprite.attachments.erase(one);
    }
    if (!some) return false;
    take_back_swing(sprite);
    moved(sprite);
    note_commands(sprite);
    cover(sprite);
    touch(sprite);
    return true;
}

void SpriteWorld::World::keep_swings(Sprite& sprite, const Attachment& attachment) {
    const auto commands = sprite.commands_of(attachment);
    for (std::size_t i = 0; i < commands.size(); ++i) {
        const auto* swing = commands[i].get<run::Oscillate>();
        if (!swing || !swing->persistent) continue;
        std::erase_if(sprite.swings,
                      [&](auto& kept) { return kept.behavior == attachment.key() && kept.command == i; });
        sprite.swings.push_back({attachment.key(), i, commands[i].tick});
    }
}

void SpriteWorld::World::take_back_swing(Sprite& sprite) {
    sprite.state.x -= sprite.swing.x;
    sprite.state.y -= sprite.swing.y;
    sprite.state.elevation -= sprite.swing.z;
    sprite.swing = {};
}

void SpriteWorld::World::note_commands(Sprite& sprite) {
    const bool handled = sprite.handles;
    sprite.runs = sprite.looks = sprite.handles = false;
    for (const RunningCommand& command : sprite.commands) {
        sprite.runs = sprite.runs || !command.rests();
        sprite.looks = sprite.looks || command.looks();
        sprite.handles = sprite.handles || command.get<run::Collision>();
    }
    sprite.ends = std::ranges::any_of(sprite.attachments, [](auto& one) { return one.last_tick.has_value(); });
    if (sprite.handles == handled) return;
    if (sprite.handles) {
        handlers.insert(&sprite);
    } else {
        handlers.erase(&sprite);
        sprite.contacts = {};
    }
}

std::optional<BehaviorRefusal> SpriteWorld::check_behavior(ProgramSlot program, std::optional<SpriteId> sprite,
                                                           std::string_view name, const BehaviorParams& params) const {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    return world->refusal(sprite ? world->find(*sprite) : nullptr, world->behavior(program, key).get(), params);
}

std::optional<BehaviorRefusal> SpriteWorld::add_behavior(ProgramSlot program, SpriteId id, std::string_view name,
                                                         const BehaviorParams& params) {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite) return BehaviorRefusal{.why = BehaviorRefusal::NOT_YOURS};
    const BehaviorPointer behavior = world->behavior(program, key);
    if (auto refusal = world->refusal(sprite, behavior.get(), params)) return refusal;
    world->attach(*sprite, name, behavior, params);
    return {};
}

std::optional<GfxSpriteUpdate> SpriteWorld::remove_behavior(ProgramSlot program, SpriteId id,
                                                            std::optional<std::string_view> name) {
    const auto key = name ? std::optional(upper_case(*name)) : std::nullopt;
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite || !world->detach(*sprite, key)) return {};
    if (sprite->attachments.empty()) sprite->momentum = {};
    const Told before = sprite->told;
    world->told(*sprite);
    sprite->place_due = sprite->place_due || sprite->told.x != before.x || sprite->told.y != before.y;
    return world->display(*sprite);
}

std::vector<std::string> SpriteWorld::sprite_behaviors(SpriteId id) const {
    const std::scoped_lock held(lock);
    std::vector<std::string> names;
    if (const Sprite* sprite = world->find(id))
        for (const Attachment& attachment : sprite->attachments) names.push_back(attachment.name);
    return names;
}

}  // namespace vorex
