#include "vorexgrammar/survey.h"

#include <map>
#include <stdexcept>
#include <unordered_set>

namespace vorex::grammar {

namespace {

ByteSet first_of(const Item& literal) {
    auto byte = static_cast<unsigned char>(literal.text[0]);
    ByteSet bytes;
    bytes.set(byte);
    if (literal.kind == Item::any_case && byte >= 'a' && byte <= 'z') bytes.set(byte - 32u);
    return bytes;
}

}  // namespace

Survey::Survey(const Notation& notation) : notation(notation) {
    int whitespace = notation.find("WHITESPACE");
    if (whitespace >= 0) {
        auto set = single(rule(whitespace).body, {false, Leaves::nothing});
        if (!set) throw std::invalid_argument("grammar: WHITESPACE must match single characters");
        blanks = *set;
    }
    find_firsts();
    find_classes();
}

void Survey::find_firsts() {
    firsts.resize(notation.rules.size());
    for (bool more = true; more;) {
        more = false;
        for (std::size_t number = 0; number < firsts.size(); ++number) {
            const Rule& one = notation.rules[number];
            First now = first(one.body, !one.atomic && !one.compound);
            if (now != firsts[number]) {
                firsts[number] = now;
                more = true;
            }
        }
    }
}

bool Survey::is_keyword(const Item& item, Setting setting) { return setting.names && item.kind == Item::any_case; }

First Survey::first(int number, bool blanks) const {
    const Item& one = item(number);
    First result;
    switch (one.kind) {
        case Item::sequence:
            for (int inner : one.items) {
                if (result.any && blanks) result.bytes |= this->blanks;
                First next = first(inner, blanks);
                result.bytes |= next.bytes;
                result.any = next.any;
                if (!next.any) break;
            }
            break;
        case Item::choice:
            for (int inner : one.items) {
                First next = first(inner, blanks);
                result.bytes |= next.bytes;
                result.any |= next.any;
            }
            break;
        case Item::maybe:
        case Item::star:
            result = first(one.items[0], blanks);
            result.any = true;
            break;
        case Item::plus:
        case Item::times:
        case Item::label: return first(one.items[0], blanks);
        case Item::ahead:
        case Item::absent:
        case Item::start: result.any = true; break;
        case Item::literal:
        case Item::any_case: result.bytes = first_of(one); break;
        case Item::one_of: result.bytes = one.bytes; break;
        case Item::rule: return firsts[static_cast<std::size_t>(one.number)];
    }
    return result;
}

void Survey::find_classes() {
    std::unordered_set<ByteSet> sets{blanks};
    for (const Item& one : notation.items) {
        if (one.kind == Item::one_of) sets.insert(one.bytes);
        if (one.kind == Item::literal || one.kind == Item::any_case) sets.insert(first_of(one));
    }
    for (const ByteSet& set : sets) {
        std::map<std::pair<std::uint8_t, bool>, std::uint8_t> parts;
        for (std::size_t byte = 0; byte < 256; ++byte) {
            std::pair part{classes[byte], set.test(byte)};
            classes[byte] = parts.emplace(part, static_cast<std::uint8_t>(parts.size())).first->second;
        }
        class_count = parts.size();
    }
}

Setting Survey::inside(const Rule& one, Setting setting) const {
    const bool names = setting.names && one.name != "shader_body";  // a language of its own
    if (one.atomic) return {false, Leaves::nothing, names};
    return {setting.blanks && !one.compound, setting.leaves, names};
}

std::optional<ByteSet> Survey::single(int number, Setting setting, bool after_blanks, int depth) const {
    const Item& one = item(number);
    if (depth > 20) return {};
    switch (one.kind) {
        case Item::one_of: return one.bytes;
        case Item::literal:
        case Item::any_case:
            if (one.text.size() == 1 && !is_keyword(one, setting)) return first_of(one);
            return {};
        case Item::choice: {
            ByteSet all;
            for (int inner : one.items) {
                auto set = single(inner, setting, after_blanks, depth + 1);
                if (!set) return {};
                all |= *set;
            }
            return all;
        }
        case Item::sequence: {  // !"x" ANY
            if (setting.blanks && !after_blanks) return {};
            auto set = single(one.items.back(), setting, after_blanks, depth + 1);
            for (std::size_t i = 0; set && i + 1 < one.items.size(); ++i) {
                if (item(one.items[i]).kind != Item::absent) return {};
                auto without = decided(item(one.items[i]).items[0], setting, depth + 1);
                if (!without) return {};
                *set &= ~*without;
            }
            return set;
        }
        case Item::rule:
            if (!hidden(rule(one.number), setting)) return {};
            return single(rule(one.number).body, inside(rule(one.number), setting), after_blanks, depth + 1);
        default: return {};
    }
}

std::optional<ByteSet> Survey::decided(int number, Setting setting, int depth) const {
    if (auto set = single(number, setting, false, depth)) return set;
    const Item& one = item(number);
    if (depth > 20) return {};
    if (one.kind == Item::rule && hidden(rule(one.number), setting)) {
        return decided(rule(one.number).body, inside(rule(one.number), setting), depth + 1);
    }
    if (one.kind != Item::choice) return {};
    ByteSet all;
    for (int inner : one.items) {
        if (auto set = decided(inner, setting, depth + 1)) all |= *set;
    }
    for (int inner : one.items) {
        if (decided(inner, setting, depth + 1)) continue;
        First next = first(inner, setting.blanks);
        if (item(inner).kind != Item::literal || next.any || (next.bytes & ~all).any()) return {};
    }
    return all;
}

bool Survey::skippable(int number, Setting setting) const {
    return setting.leaves <= Leaves::pairs && !first(number, setting.blanks).any;
}

int Survey::weight(int number, Setting setting, int depth) const {
    const Item& one = item(number);
    if (one.kind == Item::label && setting.leaves == Leaves::pairs) return 1;
    if (one.kind == Item::rule) {
        const Rule& called = rule(one.number);
        if (!hidden(called, setting)) return 1;
        return depth > 5 ? 100 : weight(called.body, inside(called, setting), depth + 1);
    }
    int sum = 1;
    for (int inner : one.items) sum += weight(inner, setting, depth);
    return sum;
}

int Survey::first_word(int number) const {
    for (int depth = 0; depth < 20; ++depth) {
        const Item& one = item(number);
        switch (one.kind) {
            case Item::literal:
            case Item::any_case: return number;
            case Item::sequence:
            case Item::plus:
            case Item::times:
            case Item::label: number = one.items[0]; break;
            case Item::rule: number = rule(one.number).body; break;
            default: return -1;
        }
    }
    return -1;
}

}  // namespace vorex::grammar
