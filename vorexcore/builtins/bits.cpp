#include "vorexcore/builtins/families.h"

namespace vorex {

namespace {

std::uint64_t bits(const BuiltinCall& call, std::size_t place) {
    return static_cast<std::uint64_t>(call.integer(place));
}
GameValue number(std::uint64_t bits) { return static_cast<std::int64_t>(bits); }

GameValue shift_up(const BuiltinCall& call) {
    const std::int64_t places = call.integer(1);
    if (places < 0)
        return call.refuse("shift amount must be >= 0, got " + std::to_string(places),
                           "Use SHR to shift the other direction.");
    return places < 64 ? number(bits(call, 0) << places) : 0;
}

GameValue shift_down(const BuiltinCall& call) {
    const std::int64_t places = call.integer(1);
    if (places < 0)
        return call.refuse("shift amount must be >= 0, got " + std::to_string(places),
                           "Use SHL to shift the other direction.");
    return places < 64 ? number(bits(call, 0) >> places) : 0;
}

/// Changes or reads the word with one bit of it; with an empty one when there is no such bit.
template <class Work>
GameValue with_bit(const BuiltinCall& call, Work work) {
    const std::int64_t place = call.integer(1);
    if (place < 0)
        return call.refuse("bit index must be >= 0, got " + std::to_string(place),
                           "Bit indices are 0..63 (0 = least significant bit).");
    return number(work(bits(call, 0), place < 64 ? std::uint64_t(1) << place : 0));
}

GameValue test(const BuiltinCall& call) {
    return with_bit(call, [](std::uint64_t word, std::uint64_t bit) { return (word & bit) != 0; });
}
GameValue set(const BuiltinCall& call) {
    return with_bit(call, [](std::uint64_t word, std::uint64_t bit) { return word | bit; });
}
GameValue clear(const BuiltinCall& call) {
    return with_bit(call, [](std::uint64_t word, std::uint64_t bit) { return word & ~bit; });
}

constexpr Builtin rows[] = {
    {"BITAND", "a, b", [](const BuiltinCall& call) -> GameValue { return number(bits(call, 0) & bits(call, 1)); },
     "The bits set in both numbers.", "Bitwise"},
    {"BITOR", "a, b", [](const BuiltinCall& call) -> GameValue { return number(bits(call, 0) | bits(call, 1)); },
     "The bits set in either number.", "Bitwise"},
    {"BITXOR", "a, b", [](const BuiltinCall& call) -> GameValue { return number(bits(call, 0) ^ bits(call, 1)); },
     "The bits set in just one of two numbers.", "Bitwise"},
    {"BITNOT", "a", [](const BuiltinCall& call) -> GameValue { return number(~bits(call, 0)); },
     "A number with all 64 bits turned over.", "Bitwise"},
    {"SHL", "a, n", shift_up, "A number with its bits moved `n` places up.", "Bitwise"},
    {"SHR", "a, n", shift_down, "A number with its bits moved `n` places down, zeros coming in at the top.", "Bitwise"},
    {"BITTEST", "a, bit", test, "Whether a bit of a number is set; bit 0 is the lowest.", "Bitwise", Builtin::YES_NO},
    {"BITSET", "a, bit", set, "A number with one bit set.", "Bitwise"},
    {"BITCLEAR", "a, bit", clear, "A number with one bit cleared.", "Bitwise"},
};

}  // namespace

const std::span<const Builtin> bit_builtins = rows;

}  // namespace vorex
