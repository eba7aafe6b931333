#include <cstring>

#include "vorexrecord/binary.h"
#include "vorexrecord/wire.h"

namespace vorex::record {
namespace {

constexpr int deepest = 100;  // messages inside one another

class BinaryReader {
public:
    explicit BinaryReader(std::string_view payload) : rest(payload) {}

    /// Reads the fields of a record or union into it; `known` tells whether any was one of ours.
    bool message(const Type& type, void* to, int depth, bool& known) {
        return type.kind == Kind::record ? record(*type.record, to, depth, known) : variant(type, to, depth, known);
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

    bool record(const Record& record, void* to, int depth, bool& known) {
        return fields([&](std::uint32_t number, Wire wire) {
            const auto place = record.by_number[number];
            if (place == record.by_number.none) return skip(number, wire, depth);
            known = true;
            const auto& one = record.fields[place];
            return field(*one.type, one.in(to), wire, one.rules, depth);
        });
    }

    /// The last case holds, and the same case again adds to what is there.
    bool variant(const Type& type, void* to, int depth, bool& known) {
        return fields([&](std::uint32_t number, Wire wire) {
            const auto place = type.cases->by_number[number];
            if (place == type.cases->by_number.none) return skip(number, wire, depth);
            known = true;
            const auto [content, current] = type.elements(to);
            void* made = place == current ? const_cast<std::byte*>(content) : type.make(to, place);
            return field(*type.cases->cases[place].type, made, wire, {}, depth);
        });
    }

    bool varint(std::uint64_t& value) {
        if (!rest.empty() && static_cast<unsigned char>(rest[0]) < 128) {
            value = rest[0], rest.remove_prefix(1);
            return true;
        }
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
        return store(type, to, value), true;
    }

    bool field(const Type& type, void* to, Wire wire, Rule rules, int depth) {
        if (type.kind == Kind::optional || type.kind == Kind::box) {
            const auto [first, count] = type.elements(to);
            to = count ? const_cast<std::byte*>(first) : type.make(to, 0);
            return field(*type.element, to, wire, rules, depth);
        }
        if (is_scalar(type.kind)) return wire == wire_of(type) && scalar(type, to, rules);
        return nested(type, to, wire, rules, depth);
    }

    bool nested(const Type& type, void* to, Wire wire, Rule rules, int depth) {
        if (type.kind == Kind::list && !(rules & raw)) {
            const Type& element = *type.element;
            const bool packed = is_scalar(element.kind) && wire == length_wire;
            if (!packed) return field(element, type.make(to, 0), wire, rules, depth);
        }
        std::uint64_t size = 0;
        std::string_view bytes;
        return wire == length_wire && varint(size) && take(size, bytes) && content(type, to, bytes, rules, depth);
    }

    bool content(const Type& type, void* to, std::string_view bytes, Rule rules, int depth) {
        BinaryReader inner(bytes);
        bool known = false;
        switch (type.kind) {
            case Kind::text: return is_utf8(bytes) && (*static_cast<std::string*>(to) = bytes, true);
            case Kind::record:
            case Kind::variant: return depth < deepest && inner.message(type, to, depth + 1, known);
            case Kind::map: return depth < deepest && inner.entry(type, to, depth + 1);
            case Kind::bytes:
                if (void* made = type.make(to, bytes.size()); !bytes.empty())
                    std::memcpy(made, bytes.data(), bytes.size());
                return true;
            case Kind::list:
                if (rules & raw) {
                    static_cast<std::vector<std::uint8_t>*>(to)->assign(bytes.begin(), bytes.end());
                    return true;
                }
                while (!inner.rest.empty())
                    if (!inner.scalar(*type.element, type.make(to, 0), rules)) return false;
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
