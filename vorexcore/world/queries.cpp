// What programs and the network ask about sprites.
#include <algorithm>

#include "vorexcore/world/world.h"

namespace vorex {

template <class Fits>
std::vector<SpriteId> SpriteWorld::all_that(Fits fits) const {
    std::vector<SpriteId> ids;
    {
        const std::scoped_lock held(lock);
        world->each_sprite([&](const Sprite& sprite) {
            if (fits(sprite)) ids.push_back(sprite.id);
        });
    }
    std::ranges::sort(ids);
    return ids;
}

template <class Answer>
auto SpriteWorld::about(SpriteId id, Answer answer) const {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find(id);
    return sprite ? std::make_optional(answer(*sprite)) : std::nullopt;
}

std::optional<SpriteState> SpriteWorld::sprite_state(SpriteId id) const {
    return about(id, [](const Sprite& sprite) {
        SpriteState state = sprite.state;
        if (sprite.cover) {
            state.image = sprite.image();
            state.frame = sprite.frame();
            state.bbox = sprite.bbox();
            state.origin = sprite.origin();
        }
        return state;
    });
}

std::optional<Transform> SpriteWorld::world_transform(SpriteId id) const {
    return about(id, [](const Sprite& sprite) { return transform(sprite); });
}

SpriteWorld::Outline SpriteWorld::World::outline(const Sprite& sprite) const {
    const Transform at = transform(sprite);
    const Point origin = sprite.origin();
    const double width = sprite.frame_size.x * sprite.state.scale.x,
                 height = sprite.frame_size.y * sprite.state.scale.y;
    return {{at.x - origin.x * width, at.y - origin.y * height, width, height, sprite.state.visible},
            sprite.image(),
            sprite.frame(),
            sprite.bbox()};
}

std::optional<SpriteWorld::PlacedBox> SpriteWorld::placed_box(SpriteId id) const {
    return about(id, [this](const Sprite& sprite) { return world->outline(sprite).drawn; });
}

std::optional<SpriteWorld::Outline> SpriteWorld::outline(SpriteId id, std::uint64_t errand) const {
    const std::scoped_lock held(lock);
    if (const Sprite* sprite = world->find(id)) return world->outline(*sprite);
    const auto gone = world->removed.find(id);
    if (gone == world->removed.end() || (errand && gone->second.errand == errand)) return {};
    return gone->second.outline;
}

std::optional<Audience> SpriteWorld::sprite_audience(SpriteId id) const {
    return about(id, [](const Sprite& sprite) { return audience_of(sprite); });
}

std::optional<GfxSpriteUpdate> SpriteWorld::display_record(SpriteId id) const {
    return about(id, [this](Sprite& sprite) { return world->display(sprite); });
}

/// One player hears of it before the next step. By then it may be as all others know it, and must be told all the same.
static void hear_early(Sprite& sprite, const Transform& at) {
    if (told_of(sprite, at) == sprite.told) return;
    sprite.told.x = std::numeric_limits<float>::quiet_NaN();
    sprite.look_changed = sprite.look_changed || told_angle(at.angle) != sprite.told.angle;
    sprite.for_all = sprite.for_all || sprite.parent;
}

std::optional<GfxCommand::SetSprite> SpriteWorld::set_sprite_record(SpriteId id) const {
    return about(id, [this](Sprite& sprite) {
        const GfxCommand::SetSprite whole = world->whole(sprite);
        hear_early(sprite, transform(sprite));
        ToldLook known = sprite.told_look;
        if (sprite.look_changed && known.take(whole)) world->tell_again(sprite);
        return whole;
    });
}

std::optional<GfxCommand::SetSpriteShader> SpriteWorld::sprite_shader(SpriteId id) const {
    const auto worn = about(id, [this](Sprite& sprite) {
        // As with its place: by the next step it may wear what all others have seen already.
        static const auto unheard_of = std::make_shared<const GfxCommand::SetSpriteShader>();
        if (sprite.shader() != sprite.told_look.shader) sprite.told_look.shader = unheard_of;
        return world->worn_shader(sprite);
    });
    return worn.value_or(std::nullopt);
}

std::size_t SpriteWorld::sprite_count() const {
    const std::scoped_lock held(lock);
    return world->sprites.size();
}

std::vector<SpriteId> SpriteWorld::sprites() const {
    return all_that([](const Sprite&) { return true; });
}
std::vector<SpriteId> SpriteWorld::sprites_with_tag(std::string_view tag) const {
    return all_that([&](const Sprite& sprite) { return sprite.state.tag == tag; });
}
std::vector<SpriteId> SpriteWorld::sprites_with_image(std::string_view image) const {
    const std::scoped_lock held(lock);
    std::vector<SpriteId> found;
    for (const SpriteId id : world->sprites_showing(image))
        if (world->find_image(world->find(id)->image()) == world->find_image(image)) found.push_back(id);
    std::ranges::sort(found);
    return found;
}
std::vector<SpriteId> SpriteWorld::sprites_on_layer(std::uint8_t layer) const {
    return all_that([&](const Sprite& sprite) { return sprite.state.layer == layer; });
}
std::vector<SpriteWorld::OnLayer> SpriteWorld::places_on_layer(std::uint8_t layer, ProgramSlot player,
                                                               std::string_view room) const {
    std::vector<OnLayer> found;
    {
        const std::scoped_lock held(lock);
        world->each_sprite([&](Sprite& sprite) {
            const auto& state = sprite.state;
            if (state.layer != layer) return;
            if (state.owner != player && !(is_shared(sprite.id, state.synced) && Audience::in_room(state.room, room)))
                return;
            const Transform at = vorex::transform(sprite);
            hear_early(sprite, at);
            found.push_back({sprite.id, {at.x, at.y}});
        });
    }
    std::ranges::sort(found, {}, &OnLayer::sprite);
    return found;
}
std::uint8_t SpriteWorld::layer_of(SpriteId id) const {
    return about(id, [](const Sprite& sprite) { return sprite.state.layer; }).value_or(0);
}
std::vector<SpriteId> SpriteWorld::sprites_of_program(ProgramSlot program) const {
    return all_that([&](const Sprite& sprite) { return sprite.state.owner == program; });
}
std::vector<SpriteId> SpriteWorld::room_sprites(std::string_view room) const {
    return all_that([&](const Sprite& sprite) { return sprite.state.room == room; });
}

}  // namespace vorex
