// Records: plain structs that travel as JSON and as protocol buffers.
//
// A struct says RECORD(Name) and has one constant TABLE of its fields; a union says UNION(Name) and
// has its CASES. One reader, one writer and one binary codec walk these tables.
#pragma once
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "vorexrecord/one_of.h"

namespace vorex::record {

class JsonReader;
class BinaryWriter;
struct Type;

/// What is particular to a field. Without a rule it must be there when read, and is always written.
enum Rule : std::uint8_t {
    omit = 1,       // left out of JSON when absent, empty, false or 0 (without it, absent is written as null)
    defaulted = 2,  // missing, also at the end of an array, means the struct's own default
    always = 4,     // binary: written even when 0
    zigzag = 8,     // binary: sint32
    raw = 16,       // binary: a list of u8 as bytes
    read_only = 32,
    write_only = 64,
    others = 128,  // a map of all members that the record doesn't name
};
constexpr Rule operator|(Rule a, Rule b) { return Rule(unsigned(a) | unsigned(b)); }

using ReadHook = bool (*)(JsonReader&, void*);

struct Field {
    std::string_view key;
    std::size_t offset;
    const Type* type;
    std::uint32_t number = 0;  // in the binary form; 0: not part of it
    Rule rules = {};
    ReadHook read = nullptr;  // reads JSON that the type alone wouldn't take

    constexpr Field(std::string_view key, std::size_t offset, const Type* type, Rule rules = {},
                    ReadHook read = nullptr)
        : key(key), offset(offset), type(type), rules(rules), read(read) {}
    constexpr Field(std::string_view key, std::size_t offset, const Type* type, int number, Rule rules = {},
                    ReadHook read = nullptr)
        : key(key), offset(offset), type(type), number(std::uint32_t(number)), rules(rules), read(read) {}
};

enum class Form : std::uint8_t {
    object,  // record: an object of its fields; read from an array of them, too
    only_object,
    array,    // record: an array of exactly its fields
    content,  // record: the value of its only field
    tagged,   // union: the tag stands among the case's fields, or beside its `content`
    wrapped,  // union: the bare name, or an object with that name alone
    bare,     // union: only the value, whose kind tells the case
};

struct Record {
    std::string_view name;
    std::span<const Field> fields;
    Form form = Form::object;
    bool refuses_unknown = false;
    void (*finish)(void*) = nullptr;                             // hook: runs when read from JSON
    void (*write_binary)(BinaryWriter&, const void*) = nullptr;  // hook: the binary form has other fields
    std::array<std::uint8_t, 24> binary_order{};                 // places of the fields, by ascending number

    constexpr Record(std::string_view name, std::span<const Field> fields) : name(name), fields(fields) {
        auto end = binary_order.begin() + fields.size();
        for (auto place = binary_order.begin(); place != end; ++place)
            *place = std::uint8_t(place - binary_order.begin());
        std::sort(binary_order.begin(), end, [&](auto a, auto b) { return fields[a].number < fields[b].number; });
    }

    constexpr Record as(Form other) const {
        auto copy = *this;
        copy.form = other;
        return copy;
    }
    constexpr Record refusing_unknown() const {
        auto copy = *this;
        copy.refuses_unknown = true;
        return copy;
    }
    constexpr Record finished_by(void (*hook)(void*)) const {
        auto copy = *this;
        copy.finish = hook;
        return copy;
    }
    constexpr Record binary_by(void (*hook)(BinaryWriter&, const void*)) const {
        auto copy = *this;
        copy.write_binary = hook;
        return copy;
    }
};

inline constexpr Record no_fields{"", {}};

/// A case of a union, or a value of an enumeration (which has no type).
struct Case {
    std::string_view name;
    const Type* type = nullptr;
    const Life* life = nullptr;
    std::uint32_t number = 0;
};

struct Union {
    std::string_view name;
    std::span<const Case> cases;  // in the order of the variant or the enumeration
    Form form = Form::wrapped;
    std::string_view tag = {};
    std::string_view content = {};
    bool tag_by_place = false;  // the tag is also read as the case's place, from 0

    constexpr Union tagged(std::string_view key, std::string_view beside = {}) const {
        auto copy = *this;
        copy.form = Form::tagged;
        copy.tag = key;
        copy.content = beside;
        return copy;
    }
    constexpr Union or_by_place() const {
        auto copy = *this;
        copy.tag_by_place = true;
        return copy;
    }
    constexpr Union as(Form other) const {
        auto copy = *this;
        copy.form = other;
        return copy;
    }
};

enum class Kind : std::uint8_t {
    null,
    boolean,
    integer,
    real,
    text,
    bytes,
    record,
    choice,
    variant,
    list,
    array,
    optional,
    box,
    map
};

struct Elements {
    const std::byte* first;
    std::size_t count;
};

/// How the engine reaches into a C++ type that it knows only by address.
struct Type {
    Kind kind;
    std::string_view name = {};  // as error texts say it
    std::size_t size = 0;
    bool is_signed = false;
    const Type* element = nullptr;
    const Record* record = nullptr;
    const Union* cases = nullptr;
    Elements (*elements)(const void*) = nullptr;  // of a variant: its content, and as `count` the place of its case
    void* (*make)(void*, std::size_t) = nullptr;  // gives a new element, or a new content for the case at that place
    void* (*entry)(void*, std::string_view) = nullptr;  // of a map: a new value under that key
    void (*each)(const void*, const std::function<void(const std::string&, const void*)>&) = nullptr;
};

#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // of a struct that holds a std::map; both compilers support it

#define RECORD(Name)                     \
    using Self = Name;                   \
    static const record::Field fields[]; \
    static const record::Record table;
#define TABLE(Name, ...)                                          \
    constinit const record::Field Name::fields[] = {__VA_ARGS__}; \
    constinit const record::Record Name::table = record::Record { #Name, Name::fields }
#define FIELD(member, ...) FIELD_AS(#member, member, __VA_ARGS__)
#define FIELD_AS(key, member, ...) \
    record::Field { key, offsetof(Self, member), &record::type_of<decltype(Self::member)>, __VA_ARGS__ }

#define UNION(Name)                    \
    static const record::Case cases[]; \
    static const record::Union table;  \
    Name() = default;                  \
    template <class Case>              \
    requires(!std::is_same_v<std::decay_t<Case>, Name>) Name(Case&& given) : value(std::forward<Case>(given)) {}
#define CASES(Name, ...)                                                                    \
    constinit const record::Case Name::cases[] = {__VA_ARGS__};                             \
    constinit const record::Union Name::table = record::Union {                             \
#        Name, record::in_order(static_cast <decltype(Name::value)*>(nullptr), Name::cases) \
    }
#define CASE(Name, ...) CASE_AS(#Name, Name, __VA_ARGS__)
#define CASE_AS(tag, Name, ...) \
    record::Case { tag, &record::type_of<Name>, &record::life_of<Name>, __VA_ARGS__ }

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

template <class T>
struct Pair : std::array<T, 2> {};     // in songs: error texts call it an array of length 2
using Bytes = std::vector<std::byte>;  // Base64 text in JSON
using usize = unsigned long long;      // a u64 that error texts call usize

/// The names of an enumeration's values in JSON, in order: NAMES(IkBend, "Auto", "Cw", "Ccw");
template <class T>
inline constexpr std::array<Case, 0> values_of{};
template <class T>
inline constexpr Union names_of{};
template <class... Name>
constexpr std::array<Case, sizeof...(Name)> values(Name... name) {
    return {Case{name}...};
}
#define NAMES(Enum, ...)                                                         \
    template <>                                                                  \
    inline constexpr auto record::values_of<Enum> = record::values(__VA_ARGS__); \
    template <>                                                                  \
    inline constexpr record::Union record::names_of<Enum> {                      \
#        Enum, record::values_of < Enum>                                         \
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
    auto& value = *static_cast<const T*>(of);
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
            auto& value = *static_cast<const T*>(of);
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
            for (auto& [key, value] : *static_cast<const T*>(of)) visit(key, &value);
        };
    } else if constexpr (std::is_empty_v<T>) {
        type.kind = Kind::record, type.record = &no_fields;
    } else if constexpr (requires { T::fields; }) {
        type.kind = Kind::record, type.record = &T::table;
    } else {
        type.kind = Kind::variant, type.cases = &T::table;
        type.elements = [](const void* of) {
            auto& value = static_cast<const T*>(of)->value;
            return Elements{static_cast<const std::byte*>(value.address()), value.index()};
        };
        type.make = [](void* to, std::size_t place) { return static_cast<T*>(to)->value.emplace(place); };
    }
    return type;
}

/// Refuses to compile a table whose cases stand in another order than the union's.
template <class Union, class... Cases>
constexpr std::span<const Case> in_order(OneOf<Union, Cases...>*, std::span<const Case> table) {
    const Type* const cases[] = {&type_of<Cases>...};
    for (std::size_t i = 0; i < std::max(table.size(), sizeof...(Cases)); ++i)
        if (table[i].type != cases[i]) throw "CASES must have the order of OneOf";
    return table;
}

/// The value of an integer, a boolean or an enumeration.
std::int64_t load(const Type& type, const void* from);
/// Whether a value is absent, empty, false or 0.
bool is_blank(const Type& type, const void* from);

}  // namespace vorex::record
