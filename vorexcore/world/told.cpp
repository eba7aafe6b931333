// How players see sprites, and what they must hear when a statement has changed one.
#include "vorexcore/world/told.h"

#include "vorexcore/world/seen.h"

namespace vorex {

using C = GfxCommand;

Told told_of(const Sprite& sprite, const Transform& at) {
    return {float(at.x), float(at.y), told_angle(at.angle), float(sprite.state.elevation)};
}

static bool operator==(const Point2F& a, const Point2F& b) { return a.x == b.x && a.y == b.y; }
static bool operator==(const Rect4F& a, const Rect4F& b) {
    return a.x1 == b.x1 && a.y1 == b.y1 && a.x2 == b.x2 && a.y2 == b.y2;
}

/// Whether that is new to the screens, which now show it.
static bool note(ToldLook& look, const auto& row, std::size_t number, const auto& said) {
    auto& shown = look.shown.*row.set;
    if (look.known[number] && shown == said) return false;
    shown = said;
    look.known.set(number);
    return true;
}

bool ToldLook::take(GfxSpriteUpdate& update) {
    const auto layer = update.layer;
    bool any = false;
    each_seen([&](const auto& row, std::size_t number) {
        if (!row.update || !(update.*row.update)) return;
        if (note(*this, row, number, *(update.*row.update)))
            any = true;
        else
            (update.*row.update).reset();
    });
    update.layer = layer;  // the place depends on it
    if (update.scale || update.scale_to) is_sized = update.scale_to.has_value();
    return any;
}

bool ToldLook::take(const C::SetSprite& command) {
    bool any = command.scale_to.has_value();
    each_seen([&](const auto& row, std::size_t number) {
        if (const std::optional said = command.*row.set) any = note(*this, row, number, *said) || any;
    });
    if (command.scale || command.scale_to) is_sized = command.scale_to.has_value();
    if (is_sized) shown.scale.reset();
    return any;
}

void ToldLook::forget() { known.reset(); }

static const auto& look(const Sprite& sprite, auto SpriteState::*own, std::nullptr_t) { return sprite.state.*own; }
static decltype(auto) look(const Sprite& sprite, auto SpriteState::*, const auto& now) {
    return std::invoke(now, sprite);
}

/// How that is now. Once players have heard of a value that a sprite needn't have, the lack of it must be told, too.
template <class Row>
static std::optional<typename Row::Value> now(const Row& row, Sprite& sprite) {
    std::optional<typename Row::Value> value;
    const auto& from = look(sprite, row.own, row.now);
    if constexpr (requires { from.has_value(); }) {
        auto& heard_of = sprite.told_look.shown.*row.set;
        if (from)
            put(*from, value.emplace());
        else if (heard_of)
            value = usual<typename Row::Value>;
        if (!heard_of) heard_of = value;
    } else {
        put(from, value.emplace());
    }
    return value;
}

/// Players know how large the picture is, which nobody here does.
static void tell_size(const Sprite& sprite, auto& command) {
    if (!sprite.state.is_size_guessed) return;
    const auto [x, y] = sprite.state.scale;
    command.scale_to = {float(x * sprite.frame_size.x), float(y * sprite.frame_size.y)};
    command.scale.reset();
}

GfxSpriteUpdate SpriteWorld::World::display(Sprite& sprite) const {
    const Transform at = transform(sprite);
    GfxSpriteUpdate update{.interpolate = true, .id = sprite.id, .x = float(at.x), .y = float(at.y)};
    each_seen([&](const auto& row, std::size_t) {
        if (row.update) update.*row.update = now(row, sprite);
    });
    tell_size(sprite, update);
    return update;
}

C::SetSprite SpriteWorld::World::whole(Sprite& sprite) const {
    const Transform at = transform(sprite);
    C::SetSprite command{.id = sprite.id, .x = float(at.x), .y = float(at.y)};
    each_seen([&](const auto& row, std::size_t) {
        if (auto value = now(row, sprite)) command.*row.set = *std::move(value);
    });
    tell_size(sprite, command);
    return command;
}

std::optional<C::SetSpriteShader> SpriteWorld::World::worn_shader(const Sprite& sprite) const {
    if (!sprite.shader()) return {};
    C::SetSpriteShader command = *sprite.shader();
    command.id = sprite.id;
    return command;
}

std::optional<C::SetSpriteAlpha> SpriteWorld::World::polygon_alpha(Sprite& sprite) const {
    bool& faded = sprite.told_look.faded;
    faded = faded || sprite.state.alpha != 1;
    return faded ? std::optional(C::SetSpriteAlpha{sprite.id, float(sprite.state.alpha)}) : std::nullopt;
}

// ---- what a statement sets, and tells ----

void LookSettings::apply(SpriteState& state) const {
    each_seen([&](const auto& row, std::size_t) {
        if constexpr (requires { this->*row.written; })
            if (const auto& value = this->*row.written) state.*row.own = *value;
    });
    if (scale) state.is_size_guessed = false;
}

void reset_look(SpriteState& state) {
    const SpriteState fresh;
    each_seen([&](const auto& row, std::size_t) {
        if (row.unsaid & RESETS) state.*row.own = fresh.*row.own;
    });
    state.is_size_guessed = false;
}

std::optional<C::SetSprite> SpriteWorld::set_sprite_record(SpriteId id, Teller teller, const LookSettings& set) const {
    auto command = set_sprite_record(id);
    if (!command) return {};
    each_seen([&](const auto& row, std::size_t) {
        if constexpr (requires { set.*row.written, (*command.*row.set).reset(); })
            if ((row.unsaid & teller) && !(set.*row.written) && !(set.reset && (row.unsaid & RESETS)))
                (*command.*row.set).reset();
    });
    return command;
}

/// Gives a command what the sprite is like now, where another thread of its program has changed it meanwhile.
static void bring_up_to_date(C& command, const C::SetSprite& now) {
    if (auto* move = command.value.get_if<C::MoveSprite>()) {
        move->x = now.x, move->y = now.y;
    } else if (command.value.is_any<C::ShowSprite, C::HideSprite>()) {
        command = now.visible ? C(C::ShowSprite{now.id}) : C(C::HideSprite{now.id});
    } else if (auto* fade = command.value.get_if<C::SetSpriteAlpha>()) {
        fade->alpha = *now.alpha;
    } else if (auto* set = command.value.get_if<C::SetSprite>()) {
        const auto scale = set->scale;
        set->x = now.x, set->y = now.y;
        each_seen([&](const auto& row, std::size_t) {
            if (std::optional(set->*row.set)) set->*row.set = now.*row.set;
        });
        if (now.scale_to) set->scale_to = now.scale_to;
        if (set->scale_to) set->scale = scale;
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
    // As they heard of the statement, but for particles that only their player sees.
    sprite.for_all = !sprite.state.ticks_left || sprite.state.synced;
}

}  // namespace vorex
