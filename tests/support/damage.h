// Damages good input in small ways, to see that whatever reads it stays whole. Every reader of outside input meets it.
#pragma once
#include <random>
#include <string>
#include <string_view>

namespace vorex {

/// Always begins alike, so a fault that it finds comes again.
class Damage {
public:
    // The bytes that are put in. Those of the input's own notation get further into a reader than others.
    static constexpr std::string_view any_byte = "";
    static constexpr std::string_view json = "{}[]\",:0123456789.-+eEtrufalsn\\ \n";
    static constexpr std::string_view source = "()[]{}\"',:;.=<>+-*/^&@#!|?`$019eENDIFOR \n";

    /// `good` with up to four bytes or short runs dropped, changed, repeated, or brought in from `other`.
    std::string of(std::string good, std::string_view other, std::string_view bytes);

    template <class List>
    const auto& pick(const List& list) {
        return std::data(list)[random() % std::size(list)];
    }

private:
    std::mt19937 random;
};

/// How many inputs a test tries: its own number, or DAMAGED_INPUTS for a search that is longer than a test should be.
int damaged_inputs(int usual);

}  // namespace vorex
