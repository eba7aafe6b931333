// One of several structs.
#pragma once
#include <algorithm>
#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>

namespace vorex::record {

/// How a content is made, copied, moved and destroyed by address.
struct Life {
    void (*make)(void*);
    void (*copy)(void*, const void*);
    void (*move)(void*, void*);
    void (*destroy)(void*);
};
template <class T>
inline constexpr Life life_of = {[](void* to) { new (to) T(); },
                                 [](void* to, const void* from) { new (to) T(*static_cast<const T*>(from)); },
                                 [](void* to, void* from) { new (to) T(std::move(*static_cast<T*>(from))); },
                                 [](void* of) { static_cast<T*>(of)->~T(); }};

/// The content of a union: one of the cases, in the order of the union's own table.
///
/// Not a std::variant: with 87 cases every file that copies one takes ten seconds to compile. Here the
/// work of all cases is compiled once, with the table.
template <class Union, class... Cases>
class OneOf {
public:
    OneOf() : place(0) { life().make(space); }
    template <class Case>
    requires(std::is_same_v<Case, Cases> || ...) OneOf(Case given) : place(place_of<Case>) {
        new (space) Case(std::move(given));
    }
    OneOf(const OneOf& other) : place(other.place) { life().copy(space, other.space); }
    OneOf(OneOf&& other) noexcept : place(other.place) { life().move(space, other.space); }
    OneOf& operator=(OneOf other) noexcept {
        life().destroy(space);
        place = other.place;
        life().move(space, other.space);
        return *this;
    }
    ~OneOf() { life().destroy(space); }

    std::size_t index() const { return place; }
    const void* address() const { return space; }
    void* emplace(std::size_t index) noexcept {
        life().destroy(space);
        place = static_cast<unsigned char>(index);
        life().make(space);
        return space;
    }

    template <class Case>
    Case* get_if() {
        return place == place_of<Case> ? reinterpret_cast<Case*>(space) : nullptr;
    }
    template <class Case>
    const Case* get_if() const {
        return const_cast<OneOf*>(this)->template get_if<Case>();
    }
    template <class... Case>
    bool is_any() const {
        return (get_if<Case>() || ...);
    }

    /// Calls the visitor with the content.
    template <class Visitor>
    decltype(auto) visit(Visitor&& visitor) const {
        using Result = std::common_type_t<std::invoke_result_t<Visitor, const Cases&>...>;
        static constexpr Result (*calls[])(Visitor&, const void*) = {
            [](Visitor& call, const void* of) -> Result { return call(*static_cast<const Cases*>(of)); }...};
        return calls[place](visitor, space);
    }

private:
    template <class Case>
    static constexpr unsigned char place_of = [] {
        unsigned char place = 0;
        (void)((std::is_same_v<Case, Cases> || (++place, false)) || ...);
        return place;
    }();
    const Life& life() const { return *Union::cases[place].life; }

    alignas(Cases...) std::byte space[std::max({sizeof(Cases)...})];
    unsigned char place;
};

}  // namespace vorex::record
