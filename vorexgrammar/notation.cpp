/*
 * Reads the text of a grammar into rules and items by recursive descent. `rule` calls `choice`,
 * which goes down through `sequence` and `item` to `primary`, and brackets lead back up to
 * `choice`. Items lie in one vector and refer to each other by index. References to rules are
 * collected on the way and get their numbers only when the whole file is read; after that the
 * labels are marked and merged, which needs those numbers.
 */
#include "vorexgrammar/notation.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_map>
#include <utility>

#include "vorexerror/ascii.h"

namespace vorex::grammar {

namespace {

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_name(char c) { return is_letter(c) || is_digit(c) || c == '_'; }

class Reader {
public:
    explicit Reader(std::string_view file) : file(file) {}

    Notation read() {
        while (at < file.size()) {
            if (next() == '#' || next() == '\n') {
                // Goes behind the end of the line. Without a newline `find` gives npos, the
                // minimum is the last byte, and `at` ends up at the size of the file.
                at = std::min(file.find('\n', at), file.size() - 1) + 1;
            } else {
                rule();
            }
        }
        // Done last, so that a rule can be used above the line that defines it. The place was kept
        // to report the line of the use.
        for (auto [item, name, place] : references) {
            auto found = numbers.find(name);
            if (found == numbers.end()) fail("there is no rule " + std::string(name), place);
            out.items[item].number = found->second;
        }
        mark_records();
        return std::move(out);
    }

private:
    struct Reference {
        int item;
        std::string_view name;
        std::size_t place;
    };

    [[noreturn]] void fail(const std::string& reason, std::size_t place) const {
        auto line = std::count(file.begin(), file.begin() + static_cast<std::ptrdiff_t>(place), '\n') + 1;
        throw std::invalid_argument("grammar, line " + std::to_string(line) + ": " + reason);
    }
    [[noreturn]] void fail(const std::string& reason) const { fail(reason, at); }

    // Gives a zero byte behind the end, so callers can look ahead without checking the size.
    char next(std::size_t ahead = 0) const { return at + ahead < file.size() ? file[at + ahead] : '\0'; }
    bool take(std::string_view text) {
        if (!file.substr(at).starts_with(text)) return false;
        at += text.size();
        return true;
    }
    void need(std::string_view text) {
        if (!take(text)) fail("`" + std::string(text) + "` is missing");
    }
    // A definition goes on in the next line if that is indented.
    void blanks() {
        while (next() == ' ' || (next() == '\n' && next(1) == ' ')) ++at;
    }
    std::string_view name() {
        std::size_t begin = at;
        while (is_name(next())) ++at;
        if (at == begin) fail("a name is missing");
        return file.substr(begin, at - begin);
    }

    int add(Item item) {
        out.items.push_back(std::move(item));
        return static_cast<int>(out.items.size()) - 1;
    }

    // Reads `name (kind, kind): body`. Kinds may be combined, and `normal` sets nothing.
    void rule() {
        Rule rule;
        std::size_t begin = at;
        std::string_view word = name();
        rule.name = word;
        need(" (");
        do {
            std::string_view kind = name();
            if (kind == "silent") {
                rule.silent = true;
            } else if (kind == "atomic") {
                rule.atomic = true;
            } else if (kind == "compound") {
                rule.compound = true;
            } else if (kind != "normal") {
                fail("no kind of rule: " + std::string(kind));
            }
        } while (take(", "));
        need("):");
        rule.body = choice();
        // `choice` stops at what it can't use, such as a closing bracket too many, so only the end
        // of a line or of the file is right here.
        if (at < file.size() && next() != '\n') fail("what stands here belongs to no item");
        // The number is the index that the rule gets by the push_back below, so it must be taken
        // before that.
        if (!numbers.emplace(word, static_cast<int>(out.rules.size())).second) {
            fail("a second rule " + std::string(word), begin);
        }
        out.rules.push_back(std::move(rule));
    }

    int choice() {
        std::vector<int> items{sequence()};
        for (blanks(); take("/"); blanks()) items.push_back(sequence());
        // A single alternative needs no item around it; `sequence` does the same for a single
        // item.
        return items.size() == 1 ? items[0] : add({Item::choice, std::move(items)});
    }

    int sequence() {
        std::vector<int> items;
        // Stops at the signs that `choice`, `primary` or `rule` deal with. `blanks` has already
        // passed newlines that are followed by an indent, so one that is left ends the rule.
        for (blanks(); at < file.size() && next() != '/' && next() != ')' && next() != '\n'; blanks()) {
            items.push_back(item());
        }
        if (items.empty()) fail("an item is missing");
        return items.size() == 1 ? items[0] : add({Item::sequence, std::move(items)});
    }

    int item() {
        // A prefix takes a whole item with its suffixes: `!a*` means `!(a*)`.
        if (take("&")) return add({Item::ahead, {item()}});
        if (take("!")) return add({Item::absent, {item()}});
        if (int number = label(); number >= 0) {
            Item labelled{Item::label, {item()}};  // with the ? * + that follows
            labelled.number = number;
            return add(std::move(labelled));
        }
        int one = primary();
        // Suffixes wrap what stands before them from the inside out: `a+?` becomes a `maybe`
        // around a `plus`.
        for (;;) {
            if (take("?")) {
                one = add({Item::maybe, {one}});
            } else if (take("*")) {
                one = add({Item::star, {one}});
            } else if (take("+")) {
                one = add({Item::plus, {one}});
            } else if (take("{")) {
                // The count is one digit; in `{12}` the closing brace is missed after the 1.
                if (!is_digit(next())) fail("a count is missing");
                Item times{Item::times, {one}};
                times.number = next() - '0';
                ++at;
                need("}");
                one = add(std::move(times));
            } else {
                return one;
            }
        }
    }

    // name: name[]: name+: name@: name=text: a,b=:   The place of the label; -1 if none stands here.
    int label() {
        // Looks ahead with `end` and leaves `at` alone until the colon is found. Without one, the
        // same letters are read again as the name of a rule, and a `+` behind them as a suffix.
        std::size_t end = at;
        auto c = [&] { return end < file.size() ? file[end] : '\0'; };
        if (!is_letter(c())) return -1;
        while (is_name(c()) || c() == '.' || c() == ',') ++end;
        Grammar::Label label{std::string(file.substr(at, end - at)), Grammar::Label::value, {}, false};
        if (file.substr(end).starts_with("[]")) {
            label.kind = Grammar::Label::list;
            end += 2;
        } else if (c() == '+') {
            label.kind = Grammar::Label::add;
            ++end;
        } else if (c() == '@') {
            label.kind = Grammar::Label::place;
            ++end;
        } else if (c() == '=') {
            std::size_t text = ++end;
            while (is_name(c()) || c() == '-') ++end;
            label.text = file.substr(text, end - text);
            // `name=:` without a text gives `forget`, `name=text:` a constant.
            label.kind = label.text.empty() ? Grammar::Label::forget : Grammar::Label::constant;
        }
        if (c() != ':') return -1;
        at = end + 1;
        out.labels.push_back(std::move(label));
        return static_cast<int>(out.labels.size()) - 1;
    }

    int primary() {
        if (take("(")) {
            int inner = choice();
            need(")");
            return inner;
        }
        if (next() == '"') return literal(Item::literal);
        if (take("^")) return literal(Item::any_case);
        if (next() == '\'') {
            std::string low = quoted('\'');
            need("..");
            std::string high = quoted('\'');
            // Both ends must be single ASCII characters in ascending order; both belong to the
            // range, so '0'..'9' sets ten bits.
            if (low.size() != 1 || high.size() != 1 || low[0] < 0 || high[0] < low[0]) fail("no range of ASCII");
            Item range{Item::one_of, {}};
            for (int byte = low[0]; byte <= high[0]; ++byte) range.bytes.set(static_cast<std::size_t>(byte));
            return add(std::move(range));
        }
        std::size_t place = at;
        std::string_view word = name();
        // SOI and ANY are tested before anything is taken for a reference, so these words never
        // lead to a rule.
        if (word == "SOI") return add({Item::start, {}});
        if (word == "ANY") {
            Item any{Item::one_of, {}};
            any.bytes.set().reset(0xff);  // which UTF-8 doesn't have: it ends the text
            return add(std::move(any));
        }
        // The item's number stays 0 until `read` fills it in.
        references.push_back({add({Item::rule, {}}), word, place});
        return references.back().item;
    }

    int literal(Item::Kind kind) {
        Item item{kind, {}, quoted('"')};
        if (item.text.empty()) fail("no text to match");
        // Small letters are what the item promises for its text, however the grammar spells it.
        if (kind == Item::any_case) item.text = small_letters(item.text);
        return add(std::move(item));
    }

    std::string quoted(char quote) {
        std::string text;
        need({&quote, 1});
        while (next() != quote) {
            if (next() == '\n' || at >= file.size()) fail("a quote is missing");
            char c = file[at++];
            if (c == '\\') {
                c = next();
                // Any other character after a backslash stands for itself, which is how a quote or
                // a backslash gets into the text.
                c = c == 'n' ? '\n' : c == 'r' ? '\r' : c == 't' ? '\t' : c;
                ++at;
            }
            text += c;
        }
        ++at;
        return text;
    }

    // Finds the labels whose items hold labels, and gives labels that say the same one number.
    void mark_records() {
        // One flag per rule: whether its body holds a label, directly or through other rules.
        std::vector<char> labelled(out.rules.size());
        auto holds = [&](auto&& self, int number) -> bool {
            const Item& item = out.items[number];
            if (item.kind == Item::label) return true;
            // Asks the flag and doesn't go into the body, so rules that refer to themselves can't
            // make this endless.
            if (item.kind == Item::rule) return labelled[item.number];
            // What is only looked at contributes no labels.
            if (item.kind == Item::ahead || item.kind == Item::absent) return false;
            return std::ranges::any_of(item.items, [&](int inner) { return self(self, inner); });
        };
        // Goes round until nothing changes, since a rule may depend on a later one: if a uses b, b
        // uses c and only c has a label, the flags come in the order c, b, a. Flags are only ever
        // set, so it ends.
        for (bool more = true; more;) {
            more = false;
            for (std::size_t rule = 0; rule < out.rules.size(); ++rule) {
                if (!labelled[rule] && holds(holds, out.rules[rule].body)) labelled[rule] = more = true;
            }
        }
        std::vector<Grammar::Label> different;
        for (Item& item : out.items) {
            if (item.kind != Item::label) continue;
            Grammar::Label& label = out.labels[item.number];
            // Asks about the inside, as the label itself would always say yes. It is set before
            // the search, so that the label is complete when compared.
            label.record = holds(holds, item.items[0]);
            auto same = std::ranges::find(different, label);
            // If none is the same, `same` is the end and the difference is the index that the
            // push_back below fills. It has to be computed first, because push_back may invalidate
            // `same`.
            item.number = static_cast<int>(same - different.begin());
            if (same == different.end()) different.push_back(label);
        }
        out.labels = std::move(different);
    }

    std::string_view file;
    std::size_t at = 0;
    Notation out;
    std::vector<Reference> references;
    std::unordered_map<std::string_view, int> numbers;
};

}  // namespace

// Compares the names one after another; the result is the same number that a `rule` item holds.
int Notation::find(std::string_view rule) const {
    auto found = std::ranges::find(rules, rule, &Rule::name);
    return found == rules.end() ? -1 : static_cast<int>(found - rules.begin());
}

// The reader keeps views into `file`, which therefore has to stay alive during the call.
Notation read_notation(std::string_view file) { return Reader(file).read(); }

}  // namespace vorex::grammar
