// Records: plain structs that travel as JSON and as protocol buffers.
//
//     struct Jump {                                  TABLE(Jump, FIELD(height, 1), FIELD(sound, 2, omit));
//         RECORD(Jump)
//         float height = 0;
//         std::optional<std::string> sound;
//     };
//     struct Move {                                  CASES(Move, CASE(Jump, 1), CASE(Duck, 2)).tagged("move");
//         UNION(Move, Jump, Duck)
//     };
//     enum class Side : uint8_t { Left, Right };
//     NAMES(Side, "left", "right");
//
// Structs stand in headers, tables in one .cpp beside them. One reader, one writer and one binary codec walk the
// tables, so a field's name, number and rules are written down once.
#pragma once
#include "vorexrecord/type.h"

#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // of a struct that holds a std::map; both compilers support it

#define RECORD(Name)                     \
    using Self = Name;                   \
    static const record::Field fields[]; \
    static const record::Record table;
#define TABLE(Name, ...)                                    \
    constexpr record::Field Name::fields[] = {__VA_ARGS__}; \
    constinit const record::Record Name::table = record::Record(#Name, Name::fields)
#define FIELD(member, ...) FIELD_AS(#member, member, __VA_ARGS__)
#define FIELD_AS(key, member, ...) \
    record::Field { key, offsetof(Self, member), &record::type_of<decltype(Self::member)>, __VA_ARGS__ }

/// Its member `value` holds one of the cases.
#define UNION(Name, ...)                                                                           \
    static const record::Case cases[];                                                             \
    static const record::Union table;                                                              \
    Name() = default;                                                                              \
    template <class Case, class Union = Name>                                                      \
    requires record::is_case<Union, Case> Name(Case&& given) : value(std::forward<Case>(given)) {} \
    record::OneOf<Name, __VA_ARGS__> value;
#define CASES(Name, ...)                                  \
    constexpr record::Case Name::cases[] = {__VA_ARGS__}; \
    constinit const record::Union Name::table =           \
        record::Union(#Name, record::in_order(static_cast<decltype(Name::value)*>(nullptr), Name::cases))
#define CASE(Name, ...) CASE_AS(#Name, Name, __VA_ARGS__)
#define CASE_AS(tag, Name, ...) \
    record::Case { tag, &record::type_of<Name>, &record::life_of<Name>, __VA_ARGS__ }

/// The names of an enumeration's values in JSON, in order.
#define NAMES(Enum, ...)                                                         \
    template <>                                                                  \
    inline constexpr auto record::values_of<Enum> = record::values(__VA_ARGS__); \
    template <>                                                                  \
    inline constexpr auto record::names_of<Enum> = record::Union(#Enum, record::values_of<Enum>)
