// How players see sprites, and what they must hear when a statement has changed one.
#include "vorexcore/world/told.h"

#include "vorexcore/world/world.h"

namespace vorex {

using C = GfxCommand;

Told told_of(const Sprite& sprite, const Transform& at) {
    return {float(at.x), float(at.y), told_angle(at.angle), float(sprite.state.elevation)};
}

static bool operator==(const Point2F& a, const Point2F& b) { return a.x == b.x && a.y == b.y; }
static bool operator==(const Rect4F& a, const Rect4F& b) {
    return a.x1 == b.x1 && a.y1 == b.y1 && a.x2 == b.x2 && a.y2 == b.y2;
}

bool ToldLook::take(GfxSpriteUpdate& update) {
    bool any = false;
    const auto take = [&](auto& known, auto& said) {
        if (!said) return;
        if (known == said) return said.reset();
        known = said;
        any = true;
    };
    take(shown.texture, update.texture), take(shown.frame, update.frame);
    take(shown.alpha, update.alpha), take(shown.scale, update.scale), take(shown.origin, update.origin);
    take(shown.rotation, update.rotation), take(shown.rotate_origin, update.rotate_origin);
    take(shown.flip_x, update.flip_x), take(shown.flip_y, update.flip_y), take(shown.visible, update.visible);
    take(shown.elevation, update.elevation);
    if (update.scale) is_sized = false;
    auto layer = update.layer;  // which stays, since the place depends on it
    take(shown.layer, layer);
    return any;
}

bool ToldLook::take(const C::SetSprite& command) {
    // What an update can't say comes first.
    const Shown before = shown;
    const auto keep = [](auto& known, const auto& said) {
        if (said) known = said;
    };
    keep(shown.z_order, command.z_order), keep(shown.bbox, command.bbox);
    shown.solid = command.solid;
    GfxSpriteUpdate rest{.alpha = command.alpha, .rotation = command.rotate, .rotate_origin = command.rotate_origin};
    if (!command.scale_to) rest.scale = command.scale;
    rest.flip_x = command.flip_x, rest.flip_y = command.flip_y, rest.visible = command.visible;
    rest.frame = command.frame, rest.texture = command.texture, rest.origin = command.origin;
    rest.layer = command.layer, rest.elevation = command.elevation;
    const bool is_new = take(rest);
    if (command.scale_to) shown.scale.reset(), is_sized = true;
    return is_new || command.scale_to || shown.z_order != before.z_order || shown.bbox != before.bbox ||
           shown.solid != before.solid;
}

void ToldLook::forget() { shown = {}; }

GfxSpriteUpdate SpriteWorld::World::display(Sprite& sprite) const {
    const SpriteState& state = sprite.state;
    const Transform at = transform(sprite);
    const Point origin = sprite.origin();
    GfxSpriteUpdate update{.interpolate = true, .id = sprite.id, .x = float(at.x), .y = float(at.y)};
    update.alpha = float(state.alpha);
    update.scale = Point2F{float(state.scale.x), float(state.scale.y)};
    update.rotation = told_angle(at.angle);
    update.rotate_origin = Point2F{float(state.rotate_origin.x), float(state.rotate_origin.y)};
    update.flip_x = state.flip_x;
    update.flip_y = state.flip_y;
    update.visible = state.visible && !(sprite.cover && sprite.cover->blinked_out);
    update.frame = sprite.told_look.frame(sprite.frame(), 0);
    update.texture = sprite.image();
    update.origin = Point2F{float(origin.x), float(origin.y)};
    update.layer = state.layer;
    update.elevation = float(state.elevation);
    return update;
}

C::SetSprite SpriteWorld::World::whole(Sprite& sprite) const {
    const GfxSpriteUpdate look = display(sprite);
    C::SetSprite command{.id = sprite.id, .x = look.x, .y = look.y, .texture = *look.texture, .frame = look.frame};
    command.alpha = look.alpha;
    command.scale = look.scale;
    command.rotate = look.rotation;
    command.rotate_origin = look.rotate_origin;
    command.flip_x = *look.flip_x;
    command.flip_y = *look.flip_y;
    command.layer = look.layer;
    command.z_order = sprite.told_look.z_order(sprite.state.z_order, 0);
    command.visible = *look.visible;
    command.solid = sprite.state.solidity == Solidity::SOLID;
    std::optional<Rect4F> box;
    if (const auto& part = sprite.bbox())
        box = Rect4F{float((*part)[0]), float((*part)[1]), float((*part)[2]), float((*part)[3])};
    command.bbox = sprite.told_look.bbox(box, {0, 0, 1, 1});
    command.elevation = look.elevation;
    command.origin = look.origin;
    return command;
}

std::optional<C::SetSpriteShader> SpriteWorld::World::worn_shader(const Sprite& sprite) const {
    if (!sprite.shader()) return {};
    C::SetSpriteShader command = *sprite.shader();
    command.id = sprite.id;
    return command;
}

std::optional<C::SetSpriteAlpha> SpriteWorld::World::polygon_alpha(Sprite& sprite) const {
    const double alpha = sprite.state.alpha;
    const auto told = sprite.told_look.polygon_alpha(alpha == 1 ? std::nullopt : std::optional(float(alpha)), 1);
    return told ? std::optional(C::SetSpriteAlpha{sprite.id, *told}) : std::nullopt;
}

// ---- what a statement tells ----

/// Gives a command what the sprite is like now, where another thread of its program has changed it meanwhile.
static void bring_up_to_date(C& command, const C::SetSprite& now) {
    if (auto* move = command.value.get_if<C::MoveSprite>()) {
        move->x = now.x, move->y = now.y;
    } else if (command.value.is_any<C::ShowSprite, C::HideSprite>()) {
        command = now.visible ? C(C::ShowSprite{now.id}) : C(C::HideSprite{now.id});
    } else if (auto* fade = command.value.get_if<C::SetSpriteAlpha>()) {
        fade->alpha = *now.alpha;
    } else if (auto* set = command.value.get_if<C::SetSprite>()) {
        const auto take = [&](auto C::SetSprite::*member) {
            if (set->*member) set->*member = now.*member;
        };
        set->x = now.x, set->y = now.y, set->texture = now.texture, set->visible = now.visible;
        set->frame = now.frame;
        set->flip_x = now.flip_x, set->flip_y = now.flip_y;
        take(&C::SetSprite::alpha), take(&C::SetSprite::rotate);
        take(&C::SetSprite::rotate_origin), take(&C::SetSprite::origin), take(&C::SetSprite::bbox);
        take(&C::SetSprite::elevation), take(&C::SetSprite::layer), take(&C::SetSprite::z_order);
        if (!set->scale_to) take(&C::SetSprite::scale);
    }
}

std::vector<SpriteWorld::News> SpriteWorld::news(SpriteId id, C command) const {
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find(id);
    if (!sprite) {
        if (command.value.is_any<C::EnableSprite, C::SetSprite, C::SpriteStateUpdate, C::SetSpriteShader>())
            return {};  // it has gone again
        return {{"", std::move(command)}};
    }
    const std::string& room = sprite->state.room;
    ToldLook& look = sprite->told_look;
    const C::SetSprite whole = world->whole(*sprite);
    if (command.value.get_if<C::DisableSprite>()) {
        // The number has a new sprite already, or the same one is in another room now.
        look.forget();
        look.take(whole);
        sprite->told = {whole.x, whole.y, *whole.rotate, *whole.elevation};
        std::vector<News> all{{"", std::move(command)}, {room, whole}};
        if (auto shader = world->worn_shader(*sprite)) all.push_back({room, *std::move(shader)});
        return all;
    }
    bring_up_to_date(command, whole);
    auto* set = command.value.get_if<C::SetSprite>();
    auto* update = command.value.get_if<C::SpriteStateUpdate>();
    if (command.value.get_if<C::EnableSprite>()) look.forget();  // a client may begin it anew
    if (set || update) {
        if (std::exchange(sprite->missed, false)) look.forget();
        if (set && look.is_sized && !set->scale && !set->scale_to) set->scale = whole.scale;
        bool is_new = std::exchange(sprite->place_due, false);
        if (update) {
            update->updates = {world->display(*sprite)};
            GfxSpriteUpdate said = update->updates[0];
            is_new = look.take(said) || is_new;
        } else {
            is_new = look.take(*set) || is_new;
        }
        if (!is_new) return {};
    } else if (auto* worn = command.value.get_if<C::SetSpriteShader>()) {
        *worn = world->worn_shader(*sprite).value_or(C::SetSpriteShader{.id = id});
        look.shader = sprite->shader();
    } else {
        GfxSpriteUpdate said;
        if (command.value.get_if<C::MoveSprite>()) sprite->place_due = false;
        if (const auto* fade = command.value.get_if<C::SetSpriteAlpha>()) said.alpha = fade->alpha;
        if (command.value.is_any<C::ShowSprite, C::HideSprite>()) said.visible = whole.visible;
        look.take(said);
    }
    // Until the next step it may be back where players last saw it.
    Told& told = sprite->told;
    if (set || update || command.value.get_if<C::MoveSprite>()) told.x = whole.x, told.y = whole.y;
    if (update || (set && set->rotate)) told.angle = *whole.rotate;
    if (update || (set && set->elevation)) told.elevation = *whole.elevation;
    return {{room, std::move(command)}};
}

void SpriteWorld::tell_again(SpriteId id) {
    const std::scoped_lock held(lock);
    if (Sprite* sprite = world->find(id)) world->tell_again(*sprite), world->touch(*sprite);
}

void SpriteWorld::World::tell_again(Sprite& sprite) {
    sprite.told_look.forget();
    sprite.look_changed = true;
    sprite.for_all = true;  // as they heard of the statement
}

}  // namespace vorex
