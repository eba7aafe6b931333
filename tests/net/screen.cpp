/*
 * Replays a client's messages into a model of its screen and writes that model as text, so that
 * two clients can be compared. `read` empties the outbox and hands each graphics command to
 * `show`, which unpacks batches, notes the sizes of images, and offers the rest first to the
 * sprites and then to the layers. Sprites refer to images and layers by name and number, and these
 * are looked up only when the text is made, so later changes to them count. Scenes save and
 * restore the layers, but neither sprites nor images.
 */
#include "screen.h"

#include <fmt/format.h>

#include <cmath>
#include <set>

#include "party.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {

using C = GfxCommand;

void Screen::read() {
    for (;;) {
        // Has to outlive the loop below, whose messages are views into its bytes.
        const Outbox::Batch batch = outbox->take();
        if (batch.bytes().empty()) return;
        // `take_message` shortens `bytes` by what it took, which is what ends the loop.
        for (std::string_view bytes = batch.bytes(); !bytes.empty();)
            if (const auto message = take_message(bytes); message.graphics) show(*message.graphics);
    }
}

void Screen::show(const GfxCommand& command) {
    const auto& value = command.value;
    if (const auto* batch = value.get_if<C::Batch>()) {
        for (const auto& inner : batch->commands) show(inner);
    } else if (const auto* image = value.get_if<C::CreateTexture>()) {
        // Names are kept in upper case, so "hero" and "HERO" are one image. A second image of that
        // name replaces the size for sprites that already wear it.
        images[upper_case(image->name)] = {float(image->width), float(image->height)};
    } else if (const auto* drawn = value.get_if<C::RasterizeMemoryBuffer>()) {
        images[upper_case(drawn->name)] = {float(drawn->width), float(drawn->height)};
    } else if (const auto* freed = value.get_if<C::FreeTexture>()) {
        images.erase(upper_case(freed->name));
        // Freeing an image also removes the sprites that wear it, again whatever the case of the
        // name.
        std::erase_if(all_sprites,
                      [&](const auto& s) { return upper_case(s.second.texture) == upper_case(freed->name); });
    } else if (!show_sprite(command)) {
        show_layer(command);
    }
}

// ---- sprites ----

/// Whatever members messages have, so that a new one counts by itself.
static void take_members(std::map<std::string_view, std::string>& look, const record::Record& table, const void* from) {
    // The first five are kept in fields of the sprite or are its key. `solid` and `interpolate`
    // are left out of the picture altogether.
    static const std::set<std::string_view> others{"id", "x", "y", "scale", "scale_to", "solid", "interpolate"};
    for (const record::Field& field : table.fields) {
        std::string said;
        record::write_json(said, *field.type, field.in(from));
        // A member that says null was left out of the message, so the old value stays. Two
        // messages call the same thing "rotation" and "rotate", and both must end in one entry.
        if (said != "null" && !others.contains(field.key)) look[field.key == "rotation" ? "rotate" : field.key] = said;
    }
}

/// Of a sprite of which nobody has said anything.
std::map<std::string_view, std::string> Screen::usual_look() {
    // Built once, from the record of a sprite that was only enabled. An old player's sprite and a
    // newcomer's then start with the same entries, whichever messages fill them later.
    static const auto usual = [] {
        SpriteWorld world;
        world.enable_sprite(0, 1, {});
        C::SetSprite sprite = world.set_sprite_record(1).value();
        // Given values here so that they are among the entries even if the record leaves them out.
        sprite.frame = 0, sprite.z_order = 0, sprite.bbox = {0, 0, 1, 1};
        std::map<std::string_view, std::string> look{{"shader", ""}};
        take_members(look, C::SetSprite::table, &sprite);
        return look;
    }();
    return usual;
}

template <class Message>
void Screen::take_look(Sprite& sprite, const Message& from) {
    // A place is taken from every such message, while the members below count only if they are
    // there.
    sprite.x = from.x, sprite.y = from.y;
    sprite.layer = from.layer.value_or(sprite.layer);
    // Deduces an optional whether the message holds a plain string or an optional one, so the
    // template fits both kinds.
    if (const std::optional texture = from.texture) sprite.texture = *texture;
    // The order matters: a new scale drops the size in pixels, and a `scale_to` in the same
    // message then sets it again and wins.
    if (from.scale) sprite.scale = *from.scale, sprite.size.reset();
    if (from.scale_to) sprite.size = from.scale_to;
    take_members(sprite.look, Message::table, &from);
}

// Answers whether the command was about sprites at all. It is true even when the sprite is
// unknown, so that `show` does not go on to the layers.
bool Screen::show_sprite(const GfxCommand& command) {
    const auto& value = command.value;
    // Looks up without creating. A move or an update for a sprite that is gone must not bring it
    // back; only enabling, setting or giving a shader makes an entry.
    const auto known = [&](SpriteId id) {
        const auto found = all_sprites.find(id);
        return found == all_sprites.end() ? nullptr : &found->second;
    };
    if (const auto* enabled = value.get_if<C::EnableSprite>()) {
        all_sprites.try_emplace(enabled->id);
    } else if (const auto* disabled = value.get_if<C::DisableSprite>()) {
        all_sprites.erase(disabled->id);
    } else if (const auto* set = value.get_if<C::SetSprite>()) {
        take_look(all_sprites[set->id], *set);
    } else if (const auto* update = value.get_if<C::SpriteStateUpdate>()) {
        for (const GfxSpriteUpdate& one : update->updates)
            if (Sprite* sprite = known(one.id)) take_look(*sprite, one);
    } else if (const auto* move = value.get_if<C::MoveSprite>()) {
        if (Sprite* sprite = known(move->id)) sprite->x = move->x, sprite->y = move->y;
    } else if (const auto* shown = value.get_if<C::ShowSprite>()) {
        if (Sprite* sprite = known(shown->id)) sprite->look["visible"] = "true";
    } else if (const auto* hidden = value.get_if<C::HideSprite>()) {
        if (Sprite* sprite = known(hidden->id)) sprite->look["visible"] = "false";
    } else if (const auto* faded = value.get_if<C::SetSpriteAlpha>()) {
        // Written as JSON, as `take_members` does it, so that the same value gives the same text
        // by either way.
        if (Sprite* sprite = known(faded->id)) sprite->look["alpha"] = record::to_json(faded->alpha);
    } else if (const auto* worn = value.get_if<C::SetSpriteShader>()) {
        // Plain text to match the empty entry in `usual_look`. An entry made here has no texture
        // yet and stays out of the picture until it gets one.
        all_sprites[worn->id].look["shader"] = worn->shader.value_or("");
    } else {
        return false;
    }
    return true;
}

// ---- layers ----

void Screen::show_layer(const GfxCommand& command) {
    const auto& value = command.value;
    if (const auto* made = value.get_if<C::CreateLayer>()) {
        Layer& layer = all_layers[made->id];
        // Making a layer anew clears its map and drawing, but its scroll and shader stay.
        layer.settings.apply(command);
        layer.made = *made;
        layer.map.reset();
        layer.drawn.clear();
    } else if (const auto* set = value.get_if<C::SetLayer>()) {
        all_layers[set->id].settings.apply(command);
    } else if (const auto* plane = value.get_if<C::SetLayerPlane>()) {
        all_layers[plane->layer].settings.apply(command);
    } else if (const auto* scroll = value.get_if<C::SetScroll>()) {
        all_layers[scroll->layer].scroll = {scroll->x, scroll->y};
    } else if (const auto* map = value.get_if<C::CreateTilemap>()) {
        all_layers[map->layer_id].map = *map;
    } else if (const auto* unmapped = value.get_if<C::DestroyTilemap>()) {
        all_layers[unmapped->layer_id].map.reset();
    } else if (const auto* worn = value.get_if<C::SetLayerShader>()) {
        all_layers[worn->id].shader = worn->shader ? std::optional(*worn) : std::nullopt;
    } else if (const auto* numbers = value.get_if<C::UpdateLayerShaderParams>()) {
        // Numbers for a layer without a shader are dropped. Otherwise only the named ones change.
        if (auto& shader = all_layers[numbers->id].shader)
            for (const auto& [name, number] : numbers->params) shader->params[name] = number;
    } else if (const auto* line = value.get_if<C::Line>()) {
        // Appended, so both the order and the number of lines drawn count in the comparison.
        all_layers[line->layer.value_or(0)].drawn += record::to_json(*line);
    } else if (const auto* freed = value.get_if<C::FreeLayer>()) {
        all_layers.erase(freed->id);
        // Only freeing a layer takes its sprites along; DestroyLayer below leaves them.
        std::erase_if(all_sprites, [&](const auto& sprite) { return sprite.second.layer == freed->id; });
    } else if (const auto* destroyed = value.get_if<C::DestroyLayer>()) {
        all_layers.erase(destroyed->id);
    } else if (value.get_if<C::ResetLayers>()) {
        all_layers.clear();
    } else if (value.get_if<C::SceneSnapshot>()) {
        // Moves the layers away, so the scene begins with none.
        scenes.push_back({std::exchange(all_layers, {}), true});
        // Nothing says that it begins unscrolled, and sprites are placed as if it didn't.
        for (const auto& [id, layer] : scenes.back().layers) all_layers[id].scroll = layer.scroll;
    } else if (value.get_if<C::SceneSnapshotFast>()) {
        // Copies them instead, so they stay in view during the scene. The drawings are marked as
        // not saved.
        scenes.push_back({all_layers, false});
    } else if (value.get_if<C::SceneRestore>() && !scenes.empty()) {
        return_from_scene();
    }
}

void Screen::return_from_scene() {
    // Moved out first, because `pop_back` destroys the entry.
    Checkpoint before = std::move(scenes.back());
    scenes.pop_back();
    // Without saved pixels, what was drawn during the scene remains: each old layer takes over the
    // present drawing before the old layers return. Layers that the scene added are dropped.
    if (!before.has_pixels)
        for (auto& [id, layer] : before.layers) layer.drawn = all_layers[id].drawn;
    all_layers = std::move(before.layers);
}

// ---- the picture ----

Point2F Screen::size_of(const Sprite& sprite) const {
    // A size in pixels goes before image and scale. Else a 16x16 image at scale (2, 1) gives
    // 32x16, and an unknown image counts as 1x1.
    if (sprite.size) return *sprite.size;
    const auto image = images.find(upper_case(sprite.texture));
    const auto [width, height] = image == images.end() ? Point2F{1, 1} : image->second;
    return {width * sprite.scale.x, height * sprite.scale.y};
}

/// A place is told less the scrolling, which can cost its last digit.
static float to_hundredths(float at) { return std::round(at * 100) / 100 + 0.f; }

std::string Screen::sprites() const {
    std::string all;
    for (const auto& [id, s] : all_sprites) {
        if (s.texture.empty()) continue;
        const auto layer = all_layers.find(s.layer);
        // Places arrive less the scroll of their layer, so it is added again: 40 told at a scroll
        // of 10 prints as 50. A layer nobody mentioned counts as unscrolled.
        const auto [x, y] = layer == all_layers.end() ? Point2F{0, 0} : layer->second.scroll;
        const auto [width, height] = size_of(s);
        all += fmt::format("{}: at ({}, {}) size ({}, {})", id, to_hundredths(s.x + x), to_hundredths(s.y + y), width,
                           height);
        for (const auto& [member, value] : s.look) all += fmt::format(" {} {}", member, value);
        all += '\n';
    }
    return all;
}

std::string Screen::layers() const {
    std::string all;
    for (const auto& [id, layer] : all_layers) {
        // The names follow the order of the members in `Layer` and have to change with it.
        const auto& [made, map, settings, drawn, shader, scroll] = layer;
        std::string shown = drawn;
        if (map) shown += record::to_json(*map);
        // Size alone shows nothing, so a layer that was made but is blank gets no line.
        if (made && !shown.empty()) shown += fmt::format(" {}x{}", made->width, made->height);
        if (!settings.visible.value_or(true)) shown += " hidden";
        if (settings.alpha.value_or(1) != 1) shown += fmt::format(" alpha {}", *settings.alpha);
        // What the settings say goes before the map's own flag, even if they say no.
        if (settings.wrap_x.value_or(map && map->wrap_x)) shown += " wraps x";
        if (settings.wrap_y.value_or(map && map->wrap_y)) shown += " wraps y";
        if (settings.clip) shown += fmt::format(" clip {}", fmt::join(*settings.clip, " "));
        if (settings.plane && settings.plane->mode) shown += record::to_json(*settings.plane);
        if (shader) shown += record::to_json(*shader);
        if (!shown.empty()) all += fmt::format("layer {}: {}\n", id, shown);
    }
    return all;
}

}  // namespace vorex
