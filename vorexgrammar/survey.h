// What a grammar's items can match, as far as that is known before there is a text.
#pragma once
#include <array>
#include <optional>

#include "vorexgrammar/notation.h"

namespace vorex::grammar {

/// What rules leave where they stand. While attempts are noted it matters only whether that is behind an odd number of
/// `!`.
enum class Leaves : std::uint8_t { nothing, pairs, expected, unexpected };

/// What an item's matching depends on.
struct Setting {
    bool blanks;  // they are skipped between items
    Leaves leaves;
    bool names = true;  // a keyword may turn out to be the beginning of a name

    auto operator<=>(const Setting&) const = default;
};

/// How a match may begin.
struct First {
    ByteSet bytes;
    bool any = false;  // it may match without taking a byte: nothing can be told

    bool operator==(const First&) const = default;
};

class Survey {
public:
    explicit Survey(const Notation& notation);

    const Item& item(int number) const { return notation.items[static_cast<std::size_t>(number)]; }
    const Rule& rule(int number) const { return notation.rules[static_cast<std::size_t>(number)]; }

    /// The setting of a rule's items, if the rule itself stands in this one.
    Setting inside(const Rule& rule, Setting setting) const;
    /// Whether the rule leaves nothing itself, so that its items may be matched in other ways.
    bool hidden(const Rule& rule, Setting setting) const { return rule.silent || setting.leaves == Leaves::nothing; }

    /// Whether the item is a word that mustn't be the beginning of a name.
    static bool is_keyword(const Item& item, Setting setting);

    First first(int item, bool blanks) const;
    First first_of_rule(int rule) const { return firsts[static_cast<std::size_t>(rule)]; }
    /// Whether a next byte that isn't among the first ones settles that the item won't match, and nothing gets lost if
    /// it isn't tried.
    bool skippable(int item, Setting setting) const;
    /// The literal by which every match begins; -1 if there is none.
    int first_word(int item) const;

    /// If the item always matches just one character of a set: the bytes by which those begin. (Ranges are ASCII, so a
    /// set holds all first bytes of longer characters or none.)
    std::optional<ByteSet> single(int item, Setting setting, bool after_blanks = false, int depth = 0) const;
    /// If the next byte alone settles whether the item matches, however far: the bytes with which it does.
    std::optional<ByteSet> decided(int item, Setting setting, int depth = 0) const;

    /// About how many steps the item takes where it stands.
    int weight(int item, Setting setting, int depth = 0) const;

    const Notation& notation;
    ByteSet blanks;
    std::array<std::uint8_t, 256> classes{};  // bytes that no first set tells apart share one
    std::size_t class_count = 0;

private:
    void find_firsts();
    void find_classes();

    std::vector<First> firsts;  // of the rules
};

}  // namespace vorex::grammar
