// A compiled grammar: steps for a small machine that keeps its own stacks, so that no depth of text can exhaust a
// thread's.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "vorexgrammar/survey.h"

namespace vorex::grammar {

struct Step {
    enum Kind : std::uint8_t {
        // The text. Each fails where it doesn't match.
        byte,         // one byte of a set
        character,    // one character that begins with a byte of a set
        word,         // up to eight bytes; the target is the length of the keyword that they end, or 0
        span,         // as many bytes of a set as there are
        spaced_span,  // the same with blanks among them; blanks at the end are given back
        peek,         // a byte of a set comes next, and stays
        peek_not,
        start,  // this is the start of the text
        blanks,

        // Where to go on. A choice remembers the place in the text, and what to try from there after a failure.
        jump,
        test,      // jumps unless a byte of a set comes next
        without,   // jumps unless a word comes next
        dispatch,  // jumps by the next byte
        choose,    // makes a choice
        commit,    // drops the last choice and jumps
        again,     // moves the last choice up to here and jumps: what matched so far stays
        back,      // returns to the place of the last choice, drops it and jumps
        refuse,    // drops the last choice and fails
        fail,
        call,
        leave,
        give_up,  // the last step but one, where the first choice goes
        finish,   // the last step, to which the first call returns

        // Two or three of the most frequent steps in one. They stand in the place of the first and skip the second.
        spaced_test,    // blanks, test
        spaced_ending,  // blanks, and a test that would jump to `close`
        enter,          // a call to a rule that begins with `open`; it jumps behind that

        // What matching leaves.
        open,         // begins a pair or label
        close,        // ends it, and leaves
        close_label,  // the same; a label whose item matched nothing leaves nothing
        attempt,      // begins an attempt at a rule, which is a choice too
        missed,       // it failed: notes the rule as expected
        matched,      // it matched: notes the rule as unexpected if it stands behind a `!`

        // Rules that are matched at one place again and again keep what came of it.
        recall,  // takes over what is known, or makes a choice and goes on
        remember,
        remember_failure,
    };

    Kind kind;
    std::int16_t number = 0;   // of a set, word, rule, label or memory
    std::uint32_t target = 0;  // of a jump
};

/// Bytes to match at once: `(text | fold) & mask == value`, eight bytes read as a number.
struct Word {
    std::uint64_t value, fold, mask;
    std::uint32_t size;
};

struct Code {
    std::vector<Step> steps;
    std::vector<std::uint32_t> entries;  // where each rule begins when a parse starts there
    std::vector<std::array<bool, 256>> sets;
    std::vector<Word> words;
    std::array<std::uint8_t, 256> classes;  // bytes between which no dispatch tells a difference
    std::vector<std::uint32_t> targets;     // of dispatches, one for each class
    std::array<bool, 256> blanks;
};

enum class Purpose { pairs, attempts };

/// Two kinds of code come from a grammar. The first finds the pairs and skips whatever can't match by its first byte.
/// The second is run when the first has failed: it leaves no pairs, but tries everything and notes the attempts.
Code compile(const Survey& grammar, Purpose purpose);

}  // namespace vorex::grammar
