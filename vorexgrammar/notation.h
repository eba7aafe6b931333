// A grammar file as it is written: rules, and the items that they are made of.
#pragma once
#include <bitset>
#include <string>
#include <string_view>
#include <vector>

#include "vorexgrammar/grammar.h"

namespace vorex::grammar {

using ByteSet = std::bitset<256>;

struct Item {
    enum Kind : std::uint8_t {
        sequence,
        choice,
        maybe,   // e?
        star,    // e*
        plus,    // e+
        times,   // e{count}
        ahead,   // &e
        absent,  // !e
        literal,
        any_case,  // a literal whose letters match in either case; the text is in small letters
        one_of,    // a character of a range, or any at all
        start,     // the start of the text
        rule,
        label,
    };

    Kind kind;
    std::vector<int> items;  // their places in Notation::items
    std::string text;        // of a literal
    ByteSet bytes;           // of one_of: how the character may begin
    int number = 0;          // a rule's, a label's, or the count of `times`
};

struct Rule {
    std::string name;
    bool silent = false, atomic = false, compound = false;
    int body = -1;
};

struct Notation {
    std::vector<Rule> rules;
    std::vector<Item> items;
    std::vector<Grammar::Label> labels;  // no two are the same

    int find(std::string_view rule) const;  // -1 if there is none
};

/// Throws std::invalid_argument with the line of a fault.
Notation read_notation(std::string_view file);

}  // namespace vorex::grammar
