// The C++ types that a record's fields can have, and how each is described to the engine.
#pragma once
#include <map>
#include <memory>
#include <optional>
#include <type_traits>
#include <variant>
#include <vector>

#include "vorexrecord/one_of.h"
#include "vorexrecord/table.h"

namespace vorex::record {

/// A value on the heap that copies like one in place; lets a record hold its own kind.
template <class T>
class Box {
public:
    Box() : value(std::make_unique<T>()) {}
    Box(T given) : value(std::make_unique<T>(std::move(given))) {}
    Box(const Box& other) : Box(*other.value) {}
    Box(Box&&) noexcept = default;
    Box& operator=(Box other) noexcept {
        value = std::move(other.value);
        return *this;
    }
    T& operator*() const { return *value; }
    T* operator->() const { return value.get(); }

private:
    std::unique_ptr<T> value;
};

/// Part of a message that was written before, once for many.
struct Written {
    std::shared_ptr<const std::string> json;
};

template <class T>
struct Pair : std::array<T, 2> {};     // in songs: error texts call it an array of length 2
using Bytes = std::vector<std::byte>;  // Base64 text in JSON
using usize = unsigned long long;      // a u64 that error texts call usize

template <class Enum>
inline constexpr std::array<Case, 0> values_of{};
template <class Enum>
inline constexpr Union names_of{"", {}};
template <class... Name>
constexpr std::array<Case, sizeof...(Name)> values(Name... name) {
    return {Case{name}...};
}

template <class T>
constexpr Type describe();
template <class T>
inline constexpr Type type_of = describe<T>();

template <class T>
const std::byte* address(const T& value) {
    return reinterpret_cast<const std::byte*>(&value);
}
template <class T>
Elements all_elements(const void* of) {
    const auto& value = *static_cast<const T*>(of);
    return {reinterpret_cast<const std::byte*>(std::data(value)), std::size(value)};
}

template <class T>
constexpr Kind container = Kind::null;
template <class T>
constexpr Kind container<std::vector<T>> = Kind::list;
template <class T, std::size_t N>
constexpr Kind container<std::array<T, N>> = Kind::array;
template <class T>
constexpr Kind container<Pair<T>> = Kind::array;
template <class T>
constexpr Kind container<std::optional<T>> = Kind::optional;
template <class T>
constexpr Kind container<Box<T>> = Kind::box;
template <class T>
constexpr Kind container<std::map<std::string, T>> = Kind::map;

template <class T>
constexpr Type describe() {
    constexpr Kind kind = container<T>;
    Type type{.kind = kind, .size = sizeof(T)};
    if constexpr (std::is_same_v<T, std::monostate>) {
        type.name = "null";
    } else if constexpr (std::is_same_v<T, bool>) {
        type.kind = Kind::boolean, type.name = "a boolean";
    } else if constexpr (std::is_integral_v<T>) {
        constexpr std::string_view names[] = {"u8", "u16", "", "u32", "", "", "", "u64",
                                              "i8", "i16", "", "i32", "", "", "", "i64"};
        type.kind = Kind::integer, type.is_signed = std::is_signed_v<T>;
        type.name = std::is_same_v<T, usize> ? "usize" : names[sizeof(T) - 1 + 8 * type.is_signed];
    } else if constexpr (std::is_floating_point_v<T>) {
        type.kind = Kind::real, type.name = sizeof(T) == 4 ? "f32" : "f64";
    } else if constexpr (std::is_same_v<T, std::string>) {
        type.kind = Kind::text, type.name = "a string";
    } else if constexpr (std::is_same_v<T, Written>) {
        type.kind = Kind::written;
    } else if constexpr (std::is_same_v<T, Bytes>) {
        type.kind = Kind::bytes, type.name = "a string", type.elements = all_elements<T>;
        type.make = [](void* to, std::size_t size) -> void* {
            return static_cast<T*>(to)->resize(size), static_cast<T*>(to)->data();
        };
    } else if constexpr (std::is_enum_v<T>) {
        static_assert(sizeof(T) == 1);
        type.kind = Kind::choice, type.cases = &names_of<T>;
        type.make = [](void* to, std::size_t place) { return *static_cast<T*>(to) = T(place), to; };
    } else if constexpr (kind == Kind::list) {
        type.name = "a sequence", type.element = &type_of<typename T::value_type>, type.elements = all_elements<T>;
        type.make = [](void* to, std::size_t) -> void* { return &static_cast<T*>(to)->emplace_back(); };
    } else if constexpr (kind == Kind::array) {
        constexpr std::string_view names[] = {"a tuple of size 2", "a tuple of size 3", "a tuple of size 4"};
        type.name = std::is_same_v<T, Pair<typename T::value_type>>
                        ? "an array of length 2"
                        : names[sizeof(T) / sizeof(typename T::value_type) - 2];
        type.element = &type_of<typename T::value_type>, type.elements = all_elements<T>;
        type.make = [](void* to, std::size_t place) -> void* { return &(*static_cast<T*>(to))[place]; };
    } else if constexpr (kind == Kind::optional) {
        type.element = &type_of<typename T::value_type>;
        type.elements = [](const void* of) {
            const auto& value = *static_cast<const T*>(of);
            return value ? Elements{address(*value), 1} : Elements{nullptr, 0};
        };
        type.make = [](void* to, std::size_t) -> void* { return &static_cast<T*>(to)->emplace(); };
    } else if constexpr (kind == Kind::box) {
        type.element = &type_of<std::remove_reference_t<decltype(*std::declval<T>())>>;
        type.elements = [](const void* of) { return Elements{address(**static_cast<const T*>(of)), 1}; };
        type.make = [](void* to, std::size_t) -> void* { return &**static_cast<T*>(to); };
    } else if constexpr (kind == Kind::map) {
        type.name = "a map", type.element = &type_of<typename T::mapped_type>;
        type.elements = [](const void* of) { return Elements{nullptr, static_cast<const T*>(of)->size()}; };
        type.entry = [](void* to, std::string_view key) -> void* {
            return &((*static_cast<T*>(to))[std::string(key)] = {});
        };
        type.each = [](const void* of, auto& visit) {
            for (const auto& [key, value] : *static_cast<const T*>(of)) visit(key, &value);
        };
    } else if constexpr (std::is_empty_v<T>) {
        type.kind = Kind::record, type.record = &no_fields;
    } else if constexpr (requires { T::fields; }) {
        type.kind = Kind::record, type.record = &T::table;
    } else {
        type.kind = Kind::variant, type.cases = &T::table;
        type.elements = [](const void* of) {
            const auto& value = static_cast<const T*>(of)->value;
            return Elements{static_cast<const std::byte*>(value.address()), value.index()};
        };
        type.make = [](void* to, std::size_t place) { return static_cast<T*>(to)->value.emplace(place); };
    }
    return type;
}

template <class Union, class Case>
concept is_case = std::is_constructible_v<decltype(Union::value), std::decay_t<Case>>;

/// Refuses to compile a table whose cases stand in another order than the union's.
template <class Union, class... Cases>
constexpr std::span<const Case> in_order(OneOf<Union, Cases...>*, std::span<const Case> table) {
    const Type* const cases[] = {&type_of<Cases>...};
    for (std::size_t i = 0; i < std::max(table.size(), sizeof...(Cases)); ++i)
        if (table[i].type != cases[i]) throw "CASES must have the order of OneOf";
    return table;
}

}  // namespace vorex::record
