// Grammars as data: text in, a tree of pairs or an exact error out. Both BASIC languages are read with it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vorex {

namespace grammar {
struct Notation;
struct Code;
}  // namespace grammar

/// A rule's number is its place in the grammar file. classic_rules.h and basic2_rules.h name them, so that code can
/// say `switch (pair.rule()) { case classic::if_stmt: ...`.
using RuleNumber = std::int16_t;

/// A rule that matched, with the text that it covers and the pairs inside it: a cursor that costs nothing to copy. It
/// stays valid as long as its `ParsedText` and the text that was parsed. An empty pair stands for none.
class Pair {
public:
    class Iterator;
    struct Range;

    /// One pair or label. They stand in one array, each followed by what it holds.
    struct Token {
        std::int16_t what;  // a rule's number, or ~label
        std::uint32_t begin, end;
        std::uint32_t size;  // tokens up to the next sibling, this one included
    };

    Pair() = default;
    Pair(const Token* token, const char* source) : token(token), source(source) {}

    explicit operator bool() const { return token != nullptr; }
    RuleNumber rule() const { return token->what; }
    std::uint32_t begin() const { return token->begin; }
    std::uint32_t end() const { return token->end; }

    /// As it was written; pairs may end in blanks where an optional item could have followed.
    std::string_view text() const { return {source + token->begin, token->end - token->begin}; }
    std::string_view trimmed() const {
        std::string_view all = text();
        return all.substr(0, all.find_last_not_of(" \t") + 1);
    }

    /// The pairs directly inside, whether or not they stand behind labels.
    Range children() const;
    /// The first pair inside, or the first of a rule; empty if there is none.
    Pair child() const;
    Pair find(RuleNumber rule) const;

    /// The pairs and labels directly inside; a label holds its item's pairs in the same way.
    Range items() const;
    bool is_label() const { return token->what < 0; }
    std::size_t label() const { return static_cast<std::size_t>(~token->what); }  // its place in Grammar::labels()

private:
    const Token* token = nullptr;
    const char* source = nullptr;
};

class Pair::Iterator {
public:
    using value_type = Pair;
    using difference_type = std::ptrdiff_t;

    Iterator() = default;
    Iterator(const Token* at, const Token* end, const char* source, bool labels)
        : at(at), end(end), source(source), labels(labels) {
        enter();
    }
    Pair operator*() const { return {at, source}; }
    Iterator& operator++() {
        at += at->size;
        enter();
        return *this;
    }
    Iterator operator++(int) {
        Iterator was = *this;
        ++*this;
        return was;
    }
    bool operator==(const Iterator& other) const { return at == other.at; }
    bool operator==(std::default_sentinel_t) const { return at == end; }

private:
    void enter() {
        if (!labels)
            while (at != end && at->what < 0) ++at;
    }

    const Token* at = nullptr;
    const Token* end = nullptr;
    const char* source = nullptr;
    bool labels = false;
};

struct Pair::Range {
    Iterator first;

    Iterator begin() const { return first; }
    std::default_sentinel_t end() const { return {}; }
    bool empty() const { return first == std::default_sentinel; }
};

inline Pair::Range Pair::children() const { return {{token + 1, token + token->size, source, false}}; }
inline Pair::Range Pair::items() const { return {{token + 1, token + token->size, source, true}}; }
inline Pair Pair::child() const {
    Range all = children();
    return all.empty() ? Pair() : *all.begin();
}
inline Pair Pair::find(RuleNumber rule) const {
    for (Pair pair : children())
        if (pair.rule() == rule) return pair;
    return {};
}

/// Why and where a text doesn't match.
struct SyntaxError {
    std::uint32_t position = 0;  // in bytes from 0; line and column count from 1, columns in characters
    std::uint32_t line = 1, column = 1;
    std::vector<RuleNumber> expected, unexpected;  // in the order of their numbers, each once
    std::string message;                           // "expected ...", or "call limit reached" without any rules
    std::string text;                              // six lines: the place, the line with a mark under it, the message
};

/// What came of parsing: pairs, or an error.
class ParsedText {
public:
    explicit operator bool() const { return !failure; }
    Pair pair() const { return {tokens.get(), source}; }  // that of the start rule
    const SyntaxError& error() const { return *failure; }

private:
    friend class Grammar;
    struct FreeTokens {
        void operator()(Pair::Token* tokens) const;
    };

    std::unique_ptr<Pair::Token[], FreeTokens> tokens;
    const char* source = nullptr;
    std::unique_ptr<SyntaxError> failure;
};

/// Whether a word, in any case, is a name of the text's own. Such a word is never read as a shorter keyword that it
/// begins with, unless the text makes sense in no other way.
using IsName = std::function<bool(std::string_view word)>;

class Grammar {
public:
    /// What a labelled item of a rule becomes: an argument of the statement that it stands in. The notation is told in
    /// docs/grammar.md.
    struct Label {
        enum Kind : std::uint8_t {
            value,     // name:item     the item's expression or text, or a record if `record`
            list,      // name[]:item   a list of what the item holds
            add,       // name+:item    one more entry of a list
            place,     // name@:item    a variable, or an element of one, that the statement may store into
            constant,  // name=text:item
            forget,    // a,b=:item     takes back what earlier items said
        };

        std::string name;  // may be dotted (sample.path): an entry of a record; `forget` has several, parted by commas
        Kind kind = value;
        std::string text;     // of a constant
        bool record = false;  // there are labels inside the item

        bool operator==(const Label&) const = default;
    };

    /// Reads a grammar file. One with a fault in it is refused with std::invalid_argument.
    explicit Grammar(std::string_view file);
    Grammar(Grammar&&) noexcept;
    ~Grammar();

    /// Matches `text` from a rule that leaves a pair. The rule needn't reach the end of the text, unless it says so.
    /// Any number of threads may parse at once. Deep nesting ends in "call limit reached" and never in a full stack.
    ParsedText parse(RuleNumber start, std::string_view text, const IsName& is_name = {}) const;

    std::size_t rule_count() const;
    std::string_view rule_name(RuleNumber rule) const;
    RuleNumber find_rule(std::string_view name) const;  // -1 if there is none
    const std::vector<Label>& labels() const;

private:
    std::unique_ptr<const grammar::Notation> notation;
    std::unique_ptr<const grammar::Code> pairs, attempts;  // what finds the tree, and what finds the error
};

/// The grammars of both languages, compiled when first asked for.
const Grammar& classic_grammar();  // start rules: classic::program and classic::expression
const Grammar& basic2_grammar();   // start rule: basic2::program

/// Finds lines and columns, both from 1; columns count characters. Quick when asked in the order of the text.
class LineCounter {
public:
    struct Position {
        std::uint32_t line, column;
    };

    explicit LineCounter(std::string_view text) : text(text) {}
    std::uint32_t line(std::uint32_t offset);
    Position find(std::uint32_t offset);

private:
    std::string_view text;
    std::uint32_t last_offset = 0;  // that was asked for
    Position last{1, 1};
};

}  // namespace vorex
