// `string.pack`, `unpack` and `packsize`
#include <algorithm>
#include <bit>
#include <cstring>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

constexpr std::size_t widest_integer = 16, largest_size = 1 << 30;

// What one option of the format asks for. For `counted_text`, `size` is the width of the length
// before the text, not of the text; an `ended_text` has size 0, as its length isn't in the format.
struct Item {
    enum Kind { signed_integer, unsigned_integer, real, fixed_text, counted_text, ended_text, padding, nothing } kind;
    std::size_t size = 0;
    std::size_t gap = 0;  // before it, for its alignment
};

/// The first argument, item by item.
class Layout {
public:
    explicit Layout(lua_State* state) : state(state), rest(check_text(state, 1)) {}

    bool has_more() const { return !rest.empty(); }

    // Reads one option and finds the zeros due before it. `offset` counts from the start of all
    // the data: a 4-byte integer at offset 1 under `!4` gets (4 - 1) % 4 = 3 of them, at offset 4
    // none. Byte order and alignment are remembered here, so each item has to be handled before
    // the next is read.
    Item next(std::size_t offset) {
        // `X` uses up the option after it for its alignment alone: `Xd` under `!8` at offset 3
        // gives a gap of 5 and no value. At the end of the format there is no such option, and the
        // size of 0 fails the check.
        const bool only_aligns = skip('X');
        Item item = has_more() ? read_item() : Item{Item::nothing};
        luaL_argcheck(state, !only_aligns || (item.size > 0 && item.kind != Item::fixed_text), 1,
                      "invalid next option for option 'X'");
        if (const std::size_t alignment = std::min(item.size, most_alignment);
            alignment > 1 && item.kind != Item::fixed_text) {
            luaL_argcheck(state, std::has_single_bit(alignment), 1, "format asks for alignment not power of 2");
            item.gap = (alignment - offset % alignment) % alignment;
        }
        return only_aligns ? Item{Item::nothing, 0, item.gap} : item;
    }

    /// Where the byte of that weight stands.
    std::size_t place_of(std::size_t weight, std::size_t size) const { return is_little ? weight : size - 1 - weight; }

private:
    bool skip(char letter) {
        if (!rest.starts_with(letter)) return false;
        rest.remove_prefix(1);
        return true;
    }
    bool at_digit() const { return has_more() && rest.front() >= '0' && rest.front() <= '9'; }

    std::size_t number() {
        std::size_t value = 0;
        for (; at_digit(); rest.remove_prefix(1)) {
            value = value * 10 + static_cast<std::size_t>(rest.front() - '0');
            if (value > largest_size) luaL_error(state, "size specifier is too large");
        }
        return value;
    }

    std::size_t width(std::size_t otherwise) {
        const std::size_t size = at_digit() ? number() : otherwise;
        if (size < 1 || size > widest_integer)
            luaL_error(state, "integral size (%d) out of limits [1,16]", static_cast<int>(size));
        return size;
    }

    Item read_item() {
        const char letter = rest.front();
        rest.remove_prefix(1);
        switch (letter) {
            case 'b': return {Item::signed_integer, 1};
            case 'B': return {Item::unsigned_integer, 1};
            case 'h': return {Item::signed_integer, 2};
            case 'H': return {Item::unsigned_integer, 2};
            case 'j': return {Item::signed_integer, 4};
            case 'J':
            case 'T': return {Item::unsigned_integer, 4};
            case 'l': return {Item::signed_integer, 8};
            case 'L': return {Item::unsigned_integer, 8};
            case 'i': return {Item::signed_integer, width(4)};
            case 'I': return {Item::unsigned_integer, width(4)};
            case 'f': return {Item::real, sizeof(float)};
            case 'd':
            case 'n': return {Item::real, sizeof(double)};
            case 's': return {Item::counted_text, width(4)};
            case 'z': return {Item::ended_text};
            case 'x': return {Item::padding, 1};
            case 'c':
                if (!at_digit()) luaL_error(state, "missing size for format option 'c'");
                return {Item::fixed_text, number()};
            case '<':
            case '=':
            case '>': is_little = letter != '>'; break;
            case '!': most_alignment = width(8); break;
            case ' ': break;
            default: luaL_error(state, "invalid format option '%c'", letter);
        }
        return {Item::nothing};
    }

    lua_State* const state;
    std::string_view rest;
    bool is_little = true;
    std::size_t most_alignment = 1;
};

// ---- packing ----

class Packer {
public:
    // An open `luaL_Buffer` can point into itself and keep a value on top of the stack. So a
    // Packer must stay where it is, and what is pushed while packing has to be popped before the
    // buffer is used again.
    explicit Packer(lua_State* state) : state(state), layout(state) {
        lua_pushnil(state);  // so that a missing argument isn't the buffer
        luaL_buffinit(state, &result);
    }

    void pack() {
        // Only items with a value move `argument` on; it starts at 2, behind the format. The bytes
        // written so far are the offset for alignment.
        for (int argument = 2; layout.has_more();) {
            const Item item = layout.next(result.n);
            add_zeros(item.gap);
            if (item.kind == Item::padding || item.kind == Item::nothing)
                add_zeros(item.size);
            else
                add_value(item, argument++);
        }
        luaL_pushresult(&result);
    }

private:
    void add_zeros(std::size_t count) {
        std::memset(luaL_prepbuffsize(&result, count), 0, count);
        luaL_addsize(&result, count);
    }

    void add_bits(std::uint64_t bits, std::size_t size, bool is_negative = false) {
        char* const bytes = luaL_prepbuffsize(&result, size);
        // Bytes past the eighth repeat the sign, 0xFF or 0, since shifting a 64-bit number by 64
        // or more is undefined: -2 in 16 bytes is, from the lowest up, 0xFE and fifteen times
        // 0xFF.
        for (std::size_t weight = 0; weight < size; ++weight)
            bytes[layout.place_of(weight, size)] = static_cast<char>(weight < 8 ? bits >> 8 * weight : -is_negative);
        luaL_addsize(&result, size);
    }

    static bool fits(std::uint64_t bits, std::size_t size) { return size >= 8 || bits >> 8 * size == 0; }

    void add_value(const Item& item, int argument) {
        if (item.kind == Item::real) {
            const double number = luaL_checknumber(state, argument);
            add_bits(item.size == sizeof(double) ? std::bit_cast<std::uint64_t>(number)
                                                 : std::bit_cast<std::uint32_t>(static_cast<float>(number)),
                     item.size);
        } else if (item.kind == Item::signed_integer) {
            const std::int64_t number = check_long(state, argument);
            // Folds a negative number onto its positive partner and doubles it to leave room for
            // the sign bit. For one byte, 127 and -128 both give 254, which fits; 128 and -129
            // give 256, which doesn't.
            luaL_argcheck(state, fits(static_cast<std::uint64_t>(number < 0 ? ~number : number) << 1, item.size),
                          argument, "integer overflow");
            add_bits(static_cast<std::uint64_t>(number), item.size, number < 0);
        } else if (item.kind == Item::unsigned_integer) {
            const auto bits = static_cast<std::uint64_t>(check_long(state, argument));
            luaL_argcheck(state, fits(bits, item.size), argument, "unsigned overflow");
            add_bits(bits, item.size);
        } else {
            add_text(item, argument);
        }
    }

    // A fixed text is filled up with zeros, an ended one gets a single zero and may hold none
    // itself, and a counted one follows its length: `abc` under `s1` becomes a byte of 3 and the
    // three letters.
    void add_text(const Item& item, int argument) {
        const std::string_view text = check_text(state, argument);
        std::size_t zeros = 0;
        if (item.kind == Item::fixed_text) {
            luaL_argcheck(state, text.size() <= item.size, argument, "string longer than given size");
            zeros = item.size - text.size();
        } else if (item.kind == Item::ended_text) {
            luaL_argcheck(state, text.find('\0') == text.npos, argument, "string contains zeros");
            zeros = 1;
        } else {
            luaL_argcheck(state, fits(text.size(), item.size), argument, "string length does not fit in given size");
            add_bits(text.size(), item.size);
        }
        luaL_addlstring(&result, text.data(), text.size());
        add_zeros(zeros);
    }

    lua_State* const state;
    Layout layout;
    luaL_Buffer result;
};

// ---- unpacking ----

std::string_view take(lua_State* state, std::string_view& data, std::uint64_t size) {
    // `size` may be a length read from the data itself, so it is compared before `substr`, which
    // would quietly cut it short.
    luaL_argcheck(state, size <= data.size(), 2, "data string too short");
    const std::string_view taken = data.substr(0, size);
    data.remove_prefix(size);
    return taken;
}

// The sign comes from the highest byte used, and the bits start as all ones for a negative number,
// so that a short one is extended: the single byte 0xFE gives -2. `bytes` must not be empty.
std::uint64_t bits_of(lua_State* state, const Layout& layout, std::string_view bytes, bool is_signed = false) {
    const auto byte = [&](std::size_t weight) -> std::uint8_t { return bytes[layout.place_of(weight, bytes.size())]; };
    const std::size_t used = std::min<std::size_t>(bytes.size(), 8);
    const bool is_negative = is_signed && byte(used - 1) >= 0x80;
    std::uint64_t bits = is_negative ? UINT64_MAX : 0;
    for (std::size_t weight = used; weight-- > 0;) bits = bits << 8 | byte(weight);
    // Bytes past the eighth can only repeat the sign; a value that needs them is refused rather
    // than cut.
    for (std::size_t weight = used; weight < bytes.size(); ++weight)
        if (byte(weight) != (is_negative ? 0xFF : 0))
            luaL_error(state, "%d-byte integer does not fit into Lua Integer", static_cast<int>(bytes.size()));
    return bits;
}

// Each `take` shortens the caller's `data`, from which the next offset is worked out. Padding and
// `nothing` move on without pushing.
void push_item(lua_State* state, const Layout& layout, const Item& item, std::string_view& data) {
    take(state, data, item.gap);
    const std::string_view bytes = take(state, data, item.size);
    switch (item.kind) {
        case Item::signed_integer:
            return lua_pushinteger(state, static_cast<std::int64_t>(bits_of(state, layout, bytes, true)));
        // A double, because as a signed integer a value from 2^63 on would come out negative;
        // above 2^53 low bits can be lost.
        case Item::unsigned_integer: return lua_pushnumber(state, static_cast<double>(bits_of(state, layout, bytes)));
        case Item::real: {
            const std::uint64_t bits = bits_of(state, layout, bytes);
            return lua_pushnumber(state, item.size == sizeof(double)
                                             ? std::bit_cast<double>(bits)
                                             : std::bit_cast<float>(static_cast<std::uint32_t>(bits)));
        }
        case Item::fixed_text: return push_text(state, bytes);
        case Item::counted_text: return push_text(state, take(state, data, bits_of(state, layout, bytes)));
        case Item::ended_text:
            luaL_argcheck(state, data.find('\0') != data.npos, 2, "unfinished string for format 'z'");
            push_text(state, take(state, data, data.find('\0')));
            return data.remove_prefix(1);
        default: return;
    }
}

}  // namespace

int pack_values(lua_State* state) {
    Packer(state).pack();
    return 1;
}

int packed_size(lua_State* state) {
    std::size_t size = 0;
    for (Layout layout(state); layout.has_more();) {
        // The sum so far serves as the offset, so the gaps come out as in packing: `!4bi4` is 1,
        // then 3 + 4, so 8.
        const Item item = layout.next(size);
        luaL_argcheck(state, item.kind != Item::counted_text && item.kind != Item::ended_text, 1,
                      "variable-length format");
        size += item.gap + item.size;
        luaL_argcheck(state, size <= largest_size, 1, "format result too large");
    }
    return give(state, static_cast<double>(size));
}

int unpack_values(lua_State* state) {
    Layout layout(state);
    const std::string_view all = check_text(state, 2);
    // Turns a place that counts from 1 into a number of bytes to skip; 0 and places before the
    // text mean its start. The place just after the last byte is still allowed and leaves nothing
    // to read.
    const std::int64_t skipped = std::max<std::int64_t>(place_in_text(optional_int(state, 3, 1), all.size()) - 1, 0);
    luaL_argcheck(state, skipped <= std::ssize(all), 3, "initial position out of string");
    std::string_view data = all.substr(static_cast<std::size_t>(skipped));
    const int arguments = lua_gettop(state);
    while (layout.has_more()) {
        luaL_checkstack(state, LUA_MINSTACK, "too many results");
        // The offset is counted from the start of the whole text, not from where reading began, so
        // alignment doesn't depend on the third argument.
        push_item(state, layout, layout.next(all.size() - data.size()), data);
    }
    // The place after the last byte read, ready as the third argument of another call: 6 when all
    // of 5 bytes are read.
    lua_pushinteger(state, std::ssize(all) - std::ssize(data) + 1);
    return lua_gettop(state) - arguments;
}

}  // namespace vorex::lua
