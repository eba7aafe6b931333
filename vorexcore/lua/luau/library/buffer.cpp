// `buffer`. Offsets count from 0, and numbers lie with their lowest byte first.
#include <bit>
#include <cstring>
#include <type_traits>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

static_assert(std::endian::native == std::endian::little);

int size_of(const Buffer& buffer) { return static_cast<int>(buffer.size); }

char* bytes_at(lua_State* state, Buffer& buffer, std::int64_t offset, std::int64_t count) {
    if (offset < 0 || count < 0 || offset + count > size_of(buffer)) luaL_error(state, "buffer access out of bounds");
    return buffer.bytes() + offset;
}

/// In the buffer of the first argument, at the offset of the second.
char* checked_bytes(lua_State* state, std::int64_t count) {
    Buffer& buffer = check<Buffer>(state, 1);
    return bytes_at(state, buffer, check_int(state, 2), count);
}

std::size_t check_size(lua_State* state, int argument) {
    const int size = check_int(state, argument);
    luaL_argcheck(state, size >= 0, argument, "size");
    return static_cast<std::size_t>(size);
}

int create(lua_State* state) {
    const std::size_t size = check_size(state, 1);
    std::memset(push_new(state, Buffer{size}, size).bytes(), 0, size);
    return 1;
}

int from_string(lua_State* state) {
    const std::string_view text = check_text(state, 1);
    text.copy(push_new(state, Buffer{text.size()}, text.size()).bytes(), text.size());
    return 1;
}

int to_string(lua_State* state) {
    Buffer& buffer = check<Buffer>(state, 1);
    return give_text(state, {buffer.bytes(), buffer.size});
}

template <class Number>
int read(lua_State* state) {
    Number number;
    std::memcpy(&number, checked_bytes(state, sizeof number), sizeof number);
    return give(state, number);
}

template <class Number>
int write(lua_State* state) {
    char* const bytes = checked_bytes(state, sizeof(Number));
    Number number;
    if constexpr (std::is_integral_v<Number>)
        number = static_cast<Number>(check_bits(state, 3));
    else
        number = static_cast<Number>(luaL_checknumber(state, 3));
    std::memcpy(bytes, &number, sizeof number);
    return 0;
}

int read_string(lua_State* state) {
    const std::size_t size = check_size(state, 3);
    return give_text(state, {checked_bytes(state, static_cast<std::int64_t>(size)), size});
}

int write_string(lua_State* state) {
    const std::string_view text = check_text(state, 3);
    const int count = optional_int(state, 4, static_cast<int>(text.size()));
    luaL_argcheck(state, count >= 0, 4, "count");
    if (count > std::ssize(text)) luaL_error(state, "string length overflow");
    text.copy(checked_bytes(state, count), static_cast<std::size_t>(count));
    return 0;
}

int copy(lua_State* state) {
    Buffer& source = check<Buffer>(state, 3);
    const int offset = optional_int(state, 4, 0);
    const int count = optional_int(state, 5, size_of(source) - std::max(offset, 0));
    std::memmove(checked_bytes(state, count), bytes_at(state, source, offset, count), static_cast<std::size_t>(count));
    return 0;
}

int fill(lua_State* state) {
    const int size = size_of(check<Buffer>(state, 1));
    const int count = optional_int(state, 4, size - std::max(check_int(state, 2), 0));
    std::memset(checked_bytes(state, count), check_bits(state, 3) & 0xFF, static_cast<std::size_t>(count));
    return 0;
}

/// The bits that the arguments name, among the bytes that hold them.
struct BitField {
    explicit BitField(lua_State* state) {
        Buffer& buffer = check<Buffer>(state, 1);
        const std::int64_t offset = check_long(state, 2);
        const int count = check_int(state, 3);
        if (count < 0 || count > 32) luaL_error(state, "bit count is out of range of [0; 32]");
        shift = static_cast<int>(offset & 7);
        size = static_cast<std::size_t>(shift + count + 7) / 8;
        bytes = bytes_at(state, buffer, offset >> 3, static_cast<std::int64_t>(size));
        mask = ((std::uint64_t{1} << count) - 1) << shift;
        std::memcpy(&around, bytes, size);
    }

    char* bytes;
    std::size_t size;
    int shift;
    std::uint64_t mask, around = 0;
};

int read_bits(lua_State* state) {
    const BitField field(state);
    return give(state, static_cast<double>((field.around & field.mask) >> field.shift));
}

int write_bits(lua_State* state) {
    const BitField field(state);
    const std::uint64_t value = std::uint64_t{check_bits(state, 4)} << field.shift;
    const std::uint64_t changed = (field.around & ~field.mask) | (value & field.mask);
    std::memcpy(field.bytes, &changed, field.size);
    return 0;
}

constexpr luaL_Reg functions[] = {
    {"copy", copy},
    {"create", create},
    {"fill", fill},
    {"fromstring", from_string},
    {"len", [](lua_State* state) { return give(state, size_of(check<Buffer>(state, 1))); }},
    {"tostring", to_string},
    {"readbits", read_bits},
    {"readf32", read<float>},
    {"readf64", read<double>},
    {"readi8", read<std::int8_t>},
    {"readi16", read<std::int16_t>},
    {"readi32", read<std::int32_t>},
    {"readstring", read_string},
    {"readu8", read<std::uint8_t>},
    {"readu16", read<std::uint16_t>},
    {"readu32", read<std::uint32_t>},
    {"writebits", write_bits},
    {"writef32", write<float>},
    {"writef64", write<double>},
    {"writei8", write<std::uint8_t>},
    {"writei16", write<std::uint16_t>},
    {"writei32", write<std::uint32_t>},
    {"writestring", write_string},
    {"writeu8", write<std::uint8_t>},
    {"writeu16", write<std::uint16_t>},
    {"writeu32", write<std::uint32_t>},
};

}  // namespace

void open_buffer(lua_State* state) {
    define_class<Buffer>(state, {});
    new_library(state, "buffer", functions);
}

}  // namespace vorex::lua
