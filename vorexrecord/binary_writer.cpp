#include <cstring>

#include "vorexrecord/binary.h"
#include "vorexrecord/wire.h"

namespace vorex::record {

static char* put_varint(char* to, std::uint64_t value) {
    for (; value > 127; value >>= 7) *to++ = char(value | 128);
    *to++ = char(value);
    return to;
}

void BinaryWriter::varint(std::uint64_t value) {
    char bytes[10];
    out.append(bytes, put_varint(bytes, value) - bytes);
}

void BinaryWriter::bytes(std::uint32_t number, std::string_view content) {
    varint(number << 3 | length_wire), varint(content.size()), out += content;
}

template <class Write>
void BinaryWriter::nested(std::uint32_t number, Write write) {
    varint(number << 3 | length_wire);
    // Most messages are short: their length gets one byte beforehand, and only that of a long one has to be moved in.
    const std::size_t start = out.size();
    out.push_back(0);
    write();
    std::size_t length = out.size() - start - 1;
    if (length > 127) {
        char more[9];
        int size = 0;
        for (std::size_t rest = length >> 7; rest; rest >>= 7) more[size++] = char(rest | (rest > 127 ? 128 : 0));
        out.insert(start + 1, more, size);
        length |= 128;
    }
    out[start] = char(length);
}

/// A number behind its field's key, if it has one.
void BinaryWriter::scalar(const Type& type, const void* from, Rule rules, std::uint32_t key) {
    char bytes[20];
    char* end = key ? put_varint(bytes, key) : bytes;
    if (type.kind != Kind::real) {
        const std::int64_t value = load(type, from);
        end = put_varint(end, rules & zigzag ? std::uint32_t(value) << 1 ^ std::uint32_t(value >> 63) : value);
    } else if (type.size == 4) {
        std::memcpy(end, from, 4), end += 4;
    } else {
        std::memcpy(end, from, 8), end += 8;
    }
    out.append(bytes, end - bytes);
}

void BinaryWriter::field(const Type& type, const void* from, std::uint32_t number, Rule rules) {
    switch (type.kind) {
        case Kind::boolean:
        case Kind::choice:
        case Kind::integer:
        case Kind::real:
            if (rules & always || !is_blank(type, from)) varint(number << 3 | wire_of(type)), scalar(type, from, rules);
            break;
        case Kind::text: {
            const auto& text = *static_cast<const std::string*>(from);
            if (rules & always || !text.empty()) bytes(number, text);
            break;
        }
        case Kind::bytes: {
            const auto [first, count] = type.elements(from);
            if (rules & always || count) bytes(number, {reinterpret_cast<const char*>(first), count});
            break;
        }
        case Kind::record:
        case Kind::variant: nested(number, [&] { message(type, from); }); break;
        case Kind::optional:
        case Kind::box:
            if (const auto [first, count] = type.elements(from); count)
                field(*type.element, first, number, rules | always);
            break;
        case Kind::map:
            type.each(from, [&](const std::string& key, const void* value) {
                nested(number, [&] { field(type_of<std::string>, &key, 1, {}), field(*type.element, value, 2, {}); });
            });
            break;
        default: list(type, from, number, rules);
    }
}

void BinaryWriter::list(const Type& type, const void* from, std::uint32_t number, Rule rules) {
    const auto [first, count] = type.elements(from);
    const Type& element = *type.element;
    const auto each = [&, first = first, count = count](auto write) {
        for (std::size_t i = 0; i < count; ++i) write(first + i * element.size);
    };
    if (count == 0) return;
    if (rules & raw)
        bytes(number, {reinterpret_cast<const char*>(first), count});
    else if (wire_of(element) != length_wire)
        nested(number, [&, count = count] {
            constexpr std::size_t lengths = 64;  // of all that this lies in; they are put in afterwards
            out.reserve(out.size() + count + lengths);
            each([&](auto* value) { scalar(element, value, rules); });
        });
    else if (element.kind == Kind::list)  // a list can't hold lists, so each row is a message with one
        each([&](auto* row) { nested(number, [&] { field(element, row, 1, {}); }); });
    else
        each([&](auto* value) { field(element, value, number, always); });
}

void BinaryWriter::message(const Type& type, const void* from) {
    if (type.kind == Kind::variant) {
        const auto [content, place] = type.elements(from);
        const auto& one = type.cases->cases[place];
        return field(*one.type, content, one.number, always);
    }
    const auto& record = *type.record;
    if (record.write_binary) return record.write_binary(*this, from);
    for (std::uint32_t number = 1; number < record.by_number.count; ++number) {
        const auto place = record.by_number.places[number];
        if (place == record.by_number.none) continue;
        const auto& one = record.fields[place];
        const Type* inner = one.type;
        const void* member = one.in(from);
        Rule rules = one.rules;
        // Most fields of an update are optional and absent, so those shouldn't cost a call.
        if (inner->kind == Kind::optional) {
            member = inner->elements(member).first, inner = inner->element, rules = rules | always;
            if (!member) continue;
        }
        if (is_scalar(inner->kind)) {
            if (rules & always || !is_blank(*inner, member))
                scalar(*inner, member, rules, number << 3 | wire_of(*inner));
        } else {
            field(*inner, member, number, rules);
        }
    }
}

}  // namespace vorex::record
