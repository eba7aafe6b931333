// The tables that describe records and unions. `record.h` has the macros that write them.
#pragma once
#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace vorex::record {

class JsonReader;
class BinaryWriter;
struct Type;
struct Life;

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

/// The places of fields or cases by their numbers in the binary form.
template <std::size_t Size>
struct ByNumber {
    static constexpr std::uint8_t none = 255;

    std::array<std::uint8_t, Size> places;
    std::uint32_t count = 0;  // up to the highest number

    template <class List>
    constexpr explicit ByNumber(const List& list) {
        places.fill(none);
        for (std::size_t place = 0; place < list.size(); ++place)
            if (const auto number = list[place].number)
                places[number] = std::uint8_t(place), count = std::max(count, number + 1);
    }
    std::uint8_t operator[](std::uint32_t number) const { return number < count ? places[number] : none; }
};

/// Reads JSON that the field's type alone wouldn't take.
using ReadHook = bool (*)(JsonReader&, void* field);

struct Field {
    std::string_view key;
    std::size_t offset;
    const Type* type;
    std::uint32_t number = 0;  // in the binary form; 0: not part of it
    Rule rules = {};
    ReadHook read = nullptr;

    constexpr Field(std::string_view key, std::size_t offset, const Type* type, Rule rules = {},
                    ReadHook read = nullptr)
        : key(key), offset(offset), type(type), rules(rules), read(read) {}
    constexpr Field(std::string_view key, std::size_t offset, const Type* type, int number, Rule rules = {},
                    ReadHook read = nullptr)
        : key(key), offset(offset), type(type), number(std::uint32_t(number)), rules(rules), read(read) {}

    const void* in(const void* record) const { return static_cast<const std::byte*>(record) + offset; }
    void* in(void* record) const { return static_cast<std::byte*>(record) + offset; }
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

/// The same table with one thing about it changed.
template <class Table, class Member>
constexpr Table with(Table table, Member Table::*member, Member value) {
    table.*member = value;
    return table;
}

struct Record {
    std::string_view name;  // as error texts say it
    std::span<const Field> fields;
    Form form = Form::object;
    bool refuses_unknown = false;
    void (*finish)(void* record) = nullptr;  // runs when the record was read from JSON, for what older files hold
    void (*write_binary)(BinaryWriter&, const void* record) = nullptr;  // where the binary form has other fields
    ByNumber<32> by_number;

    constexpr Record(std::string_view name, std::span<const Field> fields)
        : name(name), fields(fields), by_number(fields) {}

    constexpr Record as(Form other) const { return with(*this, &Record::form, other); }
    constexpr Record named(std::string_view other) const { return with(*this, &Record::name, other); }
    constexpr Record refusing_unknown() const { return with(*this, &Record::refuses_unknown, true); }
    constexpr Record finished_by(void (*hook)(void*)) const { return with(*this, &Record::finish, hook); }
    constexpr Record binary_by(void (*hook)(BinaryWriter&, const void*)) const {
        return with(*this, &Record::write_binary, hook);
    }
};

inline constexpr Record no_fields{"", {}};

/// A case of a union, or a value of an enumeration (which has no type).
struct Case {
    std::string_view name;
    const Type* type = nullptr;
    const Life* life = nullptr;
    std::uint32_t number = 0;  // in the binary form
};

struct Union {
    std::string_view name;
    std::span<const Case> cases;  // in the order of the OneOf or the enumeration
    Form form = Form::wrapped;
    std::string_view tag = {};
    std::string_view content = {};
    bool tag_by_place = false;  // the tag is also read as the case's place, from 0

    ByNumber<128> by_number;

    constexpr Union(std::string_view name, std::span<const Case> cases) : name(name), cases(cases), by_number(cases) {}
    constexpr Union tagged(std::string_view key, std::string_view beside = {}) const {
        return with(with(with(*this, &Union::form, Form::tagged), &Union::tag, key), &Union::content, beside);
    }
    constexpr Union or_by_place() const { return with(*this, &Union::tag_by_place, true); }
    constexpr Union bare() const { return with(*this, &Union::form, Form::bare); }
};

enum class Kind : std::uint8_t {
    null,
    boolean,
    integer,
    choice,  // an enumeration
    real,
    text,
    bytes,
    record,
    variant,  // a union
    list,
    array,
    optional,
    box,
    map,
    written  // JSON text as it stands, which can't be read back
};

constexpr bool is_scalar(Kind kind) { return kind >= Kind::boolean && kind <= Kind::real; }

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

/// The value of an integer, a boolean or an enumeration.
std::int64_t load(const Type& type, const void* from);
void store(const Type& type, void* to, std::uint64_t value);  // what is too large keeps its low bits
double load_real(const Type& type, const void* from);
/// Whether a value is absent, empty, false or 0.
bool is_blank(const Type& type, const void* from);

}  // namespace vorex::record
