// What players see of a sprite: a row for each thing. By these it is set, reset, told, compared with what they know,
// brought up to date, and saved in rigs.
#pragma once
#include <functional>
#include <tuple>

#include "vorexcore/world/world.h"

namespace vorex {

// The same value in the world, in messages and in files.
template <class From, class To>
void put(const From& from, To& to) {
    to = To(from);
}
inline void put(const Point& from, Point2F& to) { to = {float(from.x), float(from.y)}; }
inline void put(const Point& from, std::array<double, 2>& to) { to = {from.x, from.y}; }
inline void put(const std::array<double, 2>& from, Point& to) { to = {from[0], from[1]}; }
inline void put(const std::array<double, 4>& from, Rect4F& to) {
    to = {float(from[0]), float(from[1]), float(from[2]), float(from[3])};
}
inline void put(Solidity from, bool& to) { to = from == Solidity::SOLID; }
inline void put(bool from, Solidity& to) { to = from ? Solidity::SOLID : Solidity::PLAIN; }

/// What players take for granted where a sprite has no value of its own.
template <class T>
constexpr T usual = {};
template <>
inline constexpr Rect4F usual<Rect4F> = {0, 0, 1, 1};

constexpr unsigned RESETS = 8;  // beside the tellers: RESET puts it back, which counts as setting it

template <class Said, class Own, class Saved, class Written, class Now = std::nullptr_t>
struct Seen {
    using Value = typename decltype(std::optional(std::declval<Said>()))::value_type;

    std::optional<Value> GfxSpriteUpdate::*update;  // none: only SetSprite says it
    Said GfxCommand::SetSprite::*set;
    Own SpriteState::*own;
    Saved saved;      // where a RigNode has it, if it does
    Written written;  // where LookSettings have it, if they do
    unsigned unsaid;  // by those tellers, unless they set it
    Now now;          // what the sprite shows, if that isn't always its own

    constexpr Seen(std::optional<Value> GfxSpriteUpdate::*update, Said GfxCommand::SetSprite::*set,
                   Own SpriteState::*own, Saved saved, Written written, unsigned unsaid, Now now = {})
        : update(update), set(set), own(own), saved(saved), written(written), unsaid(unsaid), now(now) {}
};

template <std::size_t axis>
constexpr auto flip = [](auto& node) -> auto& {
    return node.flip[axis];
};

inline constexpr auto seen = [] {
    using U = GfxSpriteUpdate;
    using S = GfxCommand::SetSprite;
    using W = SpriteState;
    using R = RigNode;
    using L = LookSettings;
    return std::tuple{
        Seen(&U::texture, &S::texture, &W::image, &R::image, nullptr, 0, &Sprite::image),
        Seen(&U::frame, &S::frame, &W::frame, &R::frame, &L::frame, 0, &Sprite::frame),
        Seen(&U::alpha, &S::alpha, &W::alpha, &R::alpha, &L::alpha, PLACES | RESETS),
        Seen(&U::scale, &S::scale, &W::scale, &R::scale, &L::scale, PLACES | RESETS),
        Seen(&U::rotation, &S::rotate, &W::rotation, &R::rotation, &L::rotation, PLACES | RESETS,
             [](const Sprite& s) { return told_angle(transform(s).angle); }),
        Seen(&U::rotate_origin, &S::rotate_origin, &W::rotate_origin, &R::rotate_origin, &L::rotate_origin,
             PLACES | CHANGES),
        Seen(&U::flip_x, &S::flip_x, &W::flip_x, flip<0>, &L::flip_x, RESETS),
        Seen(&U::flip_y, &S::flip_y, &W::flip_y, flip<1>, &L::flip_y, RESETS),
        Seen(&U::visible, &S::visible, &W::visible, &R::visible, nullptr, 0, &Sprite::is_visible),
        Seen(&U::origin, &S::origin, &W::origin, &R::origin, &L::origin, PLACES, &Sprite::origin),
        Seen(&U::layer, &S::layer, &W::layer, &R::layer, &L::layer, PLACES),
        Seen(&U::elevation, &S::elevation, &W::elevation, &R::elevation, &L::elevation, PLACES | EMITS | RESETS),
        Seen(nullptr, &S::z_order, &W::z_order, nullptr, &L::z_order, PLACES | CHANGES),
        Seen(nullptr, &S::bbox, &W::bbox, &R::bbox, &L::bbox, PLACES | CHANGES | EMITS, &Sprite::bbox),
        Seen(nullptr, &S::solid, &W::solidity, &R::solid, &L::solidity, 0),
    };
}();

/// Visits each row, with its number.
void each_seen(auto visit) {
    std::size_t number = 0;
    std::apply([&](const auto&... row) { (visit(row, number++), ...); }, seen);
}

}  // namespace vorex
