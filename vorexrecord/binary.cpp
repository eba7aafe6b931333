#include "vorexrecord/binary.h"

#include <cstring>

namespace vorex::record {
namespace {

enum Wire { varint_wire, eight_bytes, length_wire, group_start, group_end, four_bytes };

constexpr int deepest = 100;

Wire wire_of(const Type& type) {
    switch (type.kind) {
        case Kind::boolean:
        case Kind::choice:
        case Kind::integer: return varint_wire;
        case Kind::real: return type.size == 4 ? four_bytes : eight_bytes;
        default: return length_wire;
    }
}

}  // namespace

bool is_utf8(std::string_view text) {
    for (std::size_t i = 0; i < text.size();) {
        std::uint64_t eight;
        if (text.size() - i >= 8 && (std::memcpy(&eight, &text[i], 8), !(eight & 0x8080808080808080))) {
            i += 8;
            continue;
        }
        const auto lead = static_cast<unsigned char>(text[i]);
        const int more = lead < 0x80 ? 0 : lead >> 5 == 6 ? 1 : lead >> 4 == 14 ? 2 : lead >> 3 == 30 ? 3 : -1;
        if (more < 0 || text.size() - i <= std::size_t(more)) return false;
        unsigned code = more ? lead & 0x3F >> more : lead;
        for (int j = 1; j <= more; ++j) {
            if ((text[i + j] & 0xC0) != 0x80) return false;
            code = code << 6 | (text[i + j] & 0x3F);
        }
        constexpr unsigned least[] = {0, 0x80, 0x800, 0x10000};
        if (code < least[more] || code > 0x10FFFF || code >> 11 == 27) return false;
        i += more + 1;
    }
    return true;
}

// Writing

void BinaryWriter::varint(std::uint64_t value) {
    for (; value > 127; value >>= 7) out += char(value | 128);
    out += char(value);
}

template <class Write>
void BinaryWriter::nested(std::uint32_t number, Write write) {
    varint(number << 3 | length_wire);
    const std::size_t start = out.size();
    write();
    char length[10];
    int size = 0;
    std::size_t rest = out.size() - start;
    for (; rest > 127; rest >>= 7) length[size++] = char(rest | 128);
    length[size++] = char(rest);
    out.insert(start, length, size);
}

void BinaryWriter::scalar(const Type& type, const void* from, Rule rules) {
    if (type.kind == Kind::real) return void(out.append(static_cast<const char*>(from), type.size));
    const std::int64_t value = load(type, from);
    varint(rules & zigzag ? std::uint32_t(value) << 1 ^ std::uint32_t(value >> 63) : value);
}

void BinaryWriter::field(const Type& type, const void* from, std::uint32_t number, Rule rules) {
    if (!(rules & always) && is_blank(type, from)) return;
    switch (type.kind) {
        case Kind::text: {
            const auto& text = *static_cast<const std::string*>(from);
            varint(number << 3 | length_wire), varint(text.size()), out += text;
            break;
        }
        case Kind::bytes: {
            const auto [first, count] = type.elements(from);
            varint(number << 3 | length_wire), varint(count), out.append(reinterpret_cast<const char*>(first), count);
            break;
        }
        case Kind::record:
        case Kind::variant: nested(number, [&] { message(type, from); }); break;
        case Kind::optional:
        case Kind::box:
            if (const auto [first, count] = type.elements(from); count)
                field(*type.element, first, number, type.element->kind == Kind::list ? rules : rules | always);
            break;
        case Kind::map:
            type.each(from, [&](const std::string& key, const void* value) {
                nested(number, [&] { field(type_of<std::string>, &key, 1, {}), field(*type.element, value, 2, {}); });
            });
            break;
        case Kind::list: {
            const auto [first, count] = type.elements(from);
            const Type& element = *type.element;
            const auto each = [&](auto write) {
                for (std::size_t i = 0; i < count; ++i) write(first + i * element.size);
            };
            if (rules & raw)
                varint(number << 3 | length_wire), varint(count),
                    out.append(reinterpret_cast<const char*>(first), count);
            else if (wire_of(element) != length_wire)
                nested(number, [&] { each([&](auto* value) { scalar(element, value, rules); }); });
            else if (element.kind == Kind::list)
                each([&](auto* row) { nested(number, [&] { field(element, row, 1, {}); }); });
            else
                each([&](auto* value) { field(element, value, number, always); });
            break;
        }
        default: varint(number << 3 | wire_of(type)), scalar(type, from, rules);
    }
}

void BinaryWriter::message(const Type& type, const void* from) {
    if (type.kind == Kind::variant) {
        const auto [content, place] = type.elements(from);
        const auto& one = type.cases->cases[place];
        return field(*one.type, content, one.number, always);
    }
    const auto& record = *type.record;
    if (record.write_binary) return record.write_binary(*this, from);
    for (std::size_t i = 0; i < record.fields.size(); ++i) {
        const auto& one = record.fields[record.binary_order[i]];
        if (one.number) field(*one.type, static_cast<const std::byte*>(from) + one.offset, one.number, one.rules);
    }
}

// Reading

namespace {

class BinaryReader {
public:
    explicit BinaryReader(std::string_view payload) : rest(payload) {}

    /// Reads the fields of a record or union into it; `known` tells whether any was one of ours.
    bool message(const Type& type, void* to, int depth, bool& known) {
        return fields([&](std::uint32_t number, Wire wire) {
            const auto numbered = [&](auto& one) { return one.number == number; };
            if (type.kind == Kind::record) {
                const auto& ours = type.record->fields;
                const auto one = std::find_if(ours.begin(), ours.end(), numbered);
                if (one == ours.end()) return skip(number, wire, depth);
                known = true;
                return field(*one->type, static_cast<std::byte*>(to) + one->offset, wire, one->rules, depth);
            }
            const auto& cases = type.cases->cases;
            const auto one = std::find_if(cases.begin(), cases.end(), numbered);
            if (one == cases.end()) return skip(number, wire, depth);
            known = true;
            const std::size_t place = one - cases.begin();  // the same case again adds to what is there
            const auto [content, current] = type.elements(to);
            return field(*one->type, place == current ? const_cast<std::byte*>(content) : type.make(to, place), wire,
                         {}, depth);
        });
    }

private:
    template <class Take>
    bool fields(Take take) {
        while (!rest.empty()) {
            std::uint64_t key = 0;
            if (!varint(key) || key > 0xFFFFFFFF || key < 8 || !take(std::uint32_t(key >> 3), Wire(key & 7)))
                return false;
        }
        return true;
    }

    bool varint(std::uint64_t& value) {
        value = 0;
        for (int shift = 0; shift < 70 && !rest.empty(); shift += 7) {
            const auto byte = static_cast<unsigned char>(rest[0]);
            rest.remove_prefix(1);
            value |= std::uint64_t(byte & 127) << shift;
            if (byte < 128) return shift < 63 || byte < 2;
        }
        return false;
    }

    bool take(std::uint64_t size, std::string_view& bytes) {
        if (size > rest.size()) return false;
        bytes = rest.substr(0, size), rest.remove_prefix(size);
        return true;
    }

    bool skip(std::uint32_t number, Wire wire, int depth) {
        std::uint64_t value = 0;
        std::string_view bytes;
        switch (wire) {
            case varint_wire: return varint(value);
            case eight_bytes: return take(8, bytes);
            case four_bytes: return take(4, bytes);
            case length_wire: return varint(value) && take(value, bytes);
            case group_start:
                while (depth < deepest && varint(value) && value <= 0xFFFFFFFF && value >= 8) {
                    if ((value & 7) == group_end) return value >> 3 == number;
                    if (!skip(std::uint32_t(value >> 3), Wire(value & 7), depth + 1)) return false;
                }
                return false;
            default: return false;
        }
    }

    bool scalar(const Type& type, void* to, Rule rules) {
        std::string_view bytes;
        if (type.kind == Kind::real) return take(type.size, bytes) && std::memcpy(to, bytes.data(), type.size);
        std::uint64_t value = 0;
        if (!varint(value)) return false;
        if (rules & zigzag) value = std::uint32_t(value) >> 1 ^ -(value & 1);
        if (type.kind == Kind::boolean) value = value != 0;
        if (type.kind == Kind::choice && value >= type.cases->cases.size()) value = 0;
        return std::memcpy(to, &value, type.size);  // what is too large keeps its low bits
    }

    bool field(const Type& type, void* to, Wire wire, Rule rules, int depth) {
        if (type.kind == Kind::optional || type.kind == Kind::box) {
            const auto [first, count] = type.elements(to);
            return field(*type.element, count ? const_cast<std::byte*>(first) : type.make(to, 0), wire, rules, depth);
        }
        if (type.kind == Kind::list && wire != length_wire)
            return wire == wire_of(*type.element) && scalar(*type.element, type.make(to, 0), rules);
        if (wire != wire_of(type)) return false;
        if (wire != length_wire) return scalar(type, to, rules);

        std::uint64_t size = 0;
        std::string_view bytes;
        if (type.kind == Kind::list && wire_of(*type.element) == length_wire)
            return field(*type.element, type.make(to, 0), wire, rules, depth);
        if (!varint(size) || !take(size, bytes)) return false;
        BinaryReader inner(bytes);
        bool known = false;
        switch (type.kind) {
            case Kind::text: return is_utf8(bytes) && (*static_cast<std::string*>(to) = bytes, true);
            case Kind::record:
            case Kind::variant: return depth < deepest && inner.message(type, to, depth + 1, known);
            case Kind::map: return depth < deepest && inner.entry(type, to, depth + 1);
            case Kind::bytes: return size == 0 || std::memcpy(type.make(to, size), bytes.data(), size);
            case Kind::list:
                while (!inner.rest.empty()) {
                    void* element = type.make(to, 0);
                    if (rules & raw)
                        *static_cast<char*>(element) = inner.rest[0], inner.rest.remove_prefix(1);
                    else if (!inner.scalar(*type.element, element, rules))
                        return false;
                }
                return true;
            default: return false;
        }
    }

    /// An entry of a map. Its value may come before its key, so it is read twice.
    bool entry(const Type& type, void* to, int depth) {
        const auto all = rest;
        std::string key;
        if (!fields([&](auto number, Wire wire) {
                return number == 1 ? field(type_of<std::string>, &key, wire, {}, depth) : skip(number, wire, depth);
            }))
            return false;
        rest = all;
        void* value = type.entry(to, key);
        return fields([&](auto number, Wire wire) {
            return number == 2 ? field(*type.element, value, wire, {}, depth) : skip(number, wire, depth);
        });
    }

    std::string_view rest;
};

}  // namespace

Payload read_binary(std::string_view payload, const Type& type, void* to) {
    bool known = false;
    if (!BinaryReader(payload).message(type, to, 0, known)) return Payload::broken;
    return type.kind == Kind::variant && !known ? Payload::empty : Payload::good;
}

}  // namespace vorex::record
