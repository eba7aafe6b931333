#include <algorithm>
#include <map>
#include <optional>
#include <stdexcept>
#include <unordered_map>
#include <unordered_set>

#include "vorexgrammar/code.h"

namespace vorex::grammar {

namespace {

// Rules that the grammars try several times at one place, each time with all that they hold: without a memory, the time
// would grow with the power of the nesting.
constexpr std::string_view REMEMBERED[] = {"expression", "shader_expr", "paren", "closure", "function_block"};

// What rules leave where they stand. Code that notes attempts tells only whether it is inside an odd number of `!`.
enum class Leaves : std::uint8_t { nothing, pairs, expected, unexpected };

struct Setting {
    bool blanks;  // they are skipped between items
    Leaves leaves;

    auto operator<=>(const Setting&) const = default;
};

// How a match may begin.
struct First {
    ByteSet bytes;
    bool any = false;  // it may match without taking a byte: nothing can be told

    bool operator==(const First&) const = default;
};

class Compiler {
public:
    Compiler(const Notation& notation, Purpose purpose)
        : notation(notation), outer{true, purpose == Purpose::pairs ? Leaves::pairs : Leaves::expected} {}

    Code compile() {
        find_blanks();
        find_firsts();
        find_classes();
        step({Step::fail});
        for (std::size_t rule = 0; rule < notation.rules.size(); ++rule) routine(static_cast<int>(rule), outer);
        for (std::size_t next = 0; next < routines.size(); ++next) {
            routines[next].address = here();
            emit_routine(routines[next].number, routines[next].setting);
        }
        for (std::size_t rule = 0; rule < notation.rules.size(); ++rule) {
            code.entries.push_back(routines[rule].address);
        }
        step({Step::give_up});
        step({Step::finish});
        for (Step& one : code.steps) {
            if (one.kind == Step::call) one.target = routines[one.target].address;
        }
        shorten();
        return std::move(code);
    }

private:
    // A piece of code that is called: a rule, or (numbered after the rules) an item, in one setting.
    struct Routine {
        int number;
        Setting setting;
        std::uint32_t address = 0;
    };

    const Item& item(int number) const { return notation.items[static_cast<std::size_t>(number)]; }
    const Rule& rule(int number) const { return notation.rules[static_cast<std::size_t>(number)]; }

    // ---- what is known about items ----

    void find_blanks() {
        int whitespace = notation.find("WHITESPACE");
        if (whitespace >= 0) {
            auto set = single(rule(whitespace).body, {false, Leaves::nothing}, false);
            if (!set) throw std::invalid_argument("grammar: WHITESPACE must match single characters");
            blank_bytes = *set;
        }
        for (std::size_t byte = 0; byte < 256; ++byte) code.blanks[byte] = blank_bytes.test(byte);
    }

    void find_firsts() {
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

    First first(int number, bool blanks) const {
        const Item& one = item(number);
        First result;
        switch (one.kind) {
            case Item::sequence:
                for (int inner : one.items) {
                    if (result.any && blanks) result.bytes |= blank_bytes;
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

    static ByteSet first_of(const Item& literal) {
        auto byte = static_cast<unsigned char>(literal.text[0]);
        ByteSet bytes;
        bytes.set(byte);
        if (literal.kind == Item::any_case && byte >= 'a' && byte <= 'z') bytes.set(byte - 32u);
        return bytes;
    }

    // Bytes that no first set tells apart share a class.
    void find_classes() {
        std::unordered_set<ByteSet> sets{blank_bytes};
        for (const Item& one : notation.items) {
            if (one.kind == Item::one_of) sets.insert(one.bytes);
            if (one.kind == Item::literal || one.kind == Item::any_case) sets.insert(first_of(one));
        }
        code.classes.fill(0);
        for (const ByteSet& set : sets) {
            std::map<std::pair<std::uint8_t, bool>, std::uint8_t> parts;
            for (std::size_t byte = 0; byte < 256; ++byte) {
                std::pair part{code.classes[byte], set.test(byte)};
                code.classes[byte] = parts.emplace(part, static_cast<std::uint8_t>(parts.size())).first->second;
            }
            class_count = parts.size();
        }
    }

    Setting inside(const Rule& one, Setting setting) const {
        if (one.atomic) return {false, Leaves::nothing};
        return {setting.blanks && !one.compound, setting.leaves};
    }

    // Nothing that a rule would leave here gets lost if its items are matched in another way.
    bool hidden(const Rule& one, Setting setting) const { return one.silent || setting.leaves == Leaves::nothing; }

    // The bytes by which a character begins if the item always matches just one character of a set. (The grammars'
    // ranges are ASCII, so a set holds all bytes of other characters or none.)
    std::optional<ByteSet> single(int number, Setting setting, bool after_blanks, int depth = 0) const {
        const Item& one = item(number);
        if (depth > 20) return {};
        switch (one.kind) {
            case Item::one_of: return one.bytes;
            case Item::literal:
            case Item::any_case:
                if (one.text.size() == 1) return first_of(one);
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

    // The bytes by which one sees whether the item matches, however far.
    std::optional<ByteSet> decided(int number, Setting setting, int depth = 0) const {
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

    // Whether code can tell by the next byte that the item won't match here, and nothing gets lost by that.
    bool skippable(int number, Setting setting) const {
        return setting.leaves <= Leaves::pairs && !first(number, setting.blanks).any;
    }

    int weight(int number, Setting setting, int depth = 0) const {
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

    // ---- code ----

    std::uint32_t here() const { return static_cast<std::uint32_t>(code.steps.size()); }
    std::uint32_t step(Step one) {
        code.steps.push_back(one);
        return here() - 1;
    }
    void land(std::uint32_t jump) { code.steps[jump].target = here(); }

    static std::int16_t small(std::size_t number) {
        if (number > 32767) throw std::invalid_argument("grammar: too large");
        return static_cast<std::int16_t>(number);
    }

    std::int16_t set(const ByteSet& bytes) {
        auto [known, is_new] = set_numbers.try_emplace(bytes, code.sets.size());
        if (is_new) {
            code.sets.emplace_back();
            for (std::size_t byte = 0; byte < 256; ++byte) code.sets.back()[byte] = bytes.test(byte);
        }
        return small(known->second);
    }

    std::uint32_t routine(int number, Setting setting) {
        auto [known, is_new] = routine_numbers.try_emplace({number, setting}, routines.size());
        if (is_new) routines.push_back({number, setting});
        return static_cast<std::uint32_t>(known->second);
    }

    void emit_routine(int number, Setting setting) {
        auto rules = static_cast<int>(notation.rules.size());
        if (number < rules) return emit_rule(number, setting);
        number -= rules;
        if (number < static_cast<int>(notation.items.size())) {
            const Item& one = item(number);
            if (one.kind == Item::label) {
                step({Step::open, static_cast<std::int16_t>(~small(static_cast<std::size_t>(one.number)))});
                emit(one.items[0], setting);
                step({Step::close_label});
            } else {
                emit(number, setting);
                step({Step::leave});
            }
            return;
        }
        emit_rule(number - static_cast<int>(notation.items.size()), setting, false);
    }

    void emit_rule(int number, Setting setting, bool remembered = true) {
        const Rule& one = rule(number);
        if (remembered && std::ranges::find(REMEMBERED, one.name) != std::end(REMEMBERED) &&
            !firsts[static_cast<std::size_t>(number)].any) {
            std::int16_t memory = small(memories++);
            std::uint32_t recall = step({Step::recall, memory});
            auto plain = number + static_cast<int>(notation.rules.size() + notation.items.size());
            step({Step::call, 0, routine(plain, setting)});
            step({Step::remember, memory});
            step({Step::leave});
            land(recall);
            step({Step::remember_failure, memory});
            return;
        }
        if (hidden(one, setting)) {
            emit(one.body, inside(one, setting));
            step({Step::leave});
        } else if (setting.leaves == Leaves::pairs) {
            step({Step::open, small(static_cast<std::size_t>(number))});
            emit(one.body, inside(one, setting));
            step({Step::close});
        } else {
            // The target tells on which side of a `!` the rule stands.
            std::uint32_t attempt = step({Step::attempt});
            emit(one.body, inside(one, setting));
            bool unexpected = setting.leaves == Leaves::unexpected;
            step({Step::matched, small(static_cast<std::size_t>(number)), unexpected});
            land(attempt);
            step({Step::missed, small(static_cast<std::size_t>(number)), unexpected});
        }
    }

    // Puts the most frequent steps together. From the end, since some steps look at later ones.
    void shorten() {
        for (std::size_t i = code.steps.size() - 2; i-- > 0;) {
            Step& one = code.steps[i];
            const Step& next = code.steps[i + 1];
            if (one.kind == Step::jump) {
                const Step& there = code.steps[one.target];
                if (there.kind == Step::close || there.kind == Step::leave || there.kind == Step::jump) one = there;
            } else if (one.kind == Step::call && code.steps[one.target].kind == Step::open) {
                one = {Step::enter, code.steps[one.target].number, one.target + 1};
            } else if (one.kind == Step::blanks && next.kind == Step::test) {
                bool ending = code.steps[next.target].kind == Step::close;
                one = {ending ? Step::spaced_ending : Step::spaced_test, next.number, next.target};
            }
        }
    }

    void emit_single(const ByteSet& bytes) {
        bool wide = (bytes >> 128).any();
        step({wide ? Step::character : Step::byte, set(bytes)});
    }

    void emit(int number, Setting setting) {
        if (auto bytes = single(number, setting, false)) return emit_single(*bytes);
        const Item& one = item(number);
        switch (one.kind) {
            case Item::sequence:
                for (std::size_t i = 0; i < one.items.size(); ++i) {
                    if (i > 0 && setting.blanks) step({Step::blanks});
                    emit(one.items[i], setting);
                }
                break;
            case Item::choice: emit_choice(one, setting); break;
            case Item::maybe: {
                auto bytes = single(one.items[0], setting, false);
                std::optional<std::uint32_t> test;
                if (skippable(one.items[0], setting))
                    test = step({Step::test, set(first(one.items[0], setting.blanks).bytes)});
                if (bytes && test) {
                    emit_single(*bytes);
                } else {
                    std::uint32_t choice = step({Step::choose});
                    emit(one.items[0], setting);
                    step({Step::commit, 0, here() + 1});
                    land(choice);
                }
                if (test) land(*test);
                break;
            }
            case Item::plus:
                emit(one.items[0], setting);
                emit_repetition(one.items[0], setting, true);
                break;
            case Item::star: emit_repetition(one.items[0], setting, false); break;
            case Item::times:
                for (int i = 0; i < one.number; ++i) {
                    if (i > 0 && setting.blanks) step({Step::blanks});
                    emit(one.items[0], setting);
                }
                break;
            case Item::ahead: emit_ahead(one, setting); break;
            case Item::absent: emit_absent(one, setting); break;
            case Item::literal:
            case Item::any_case: emit_word(one); break;
            case Item::start: step({Step::start}); break;
            case Item::rule:
                if (hidden(rule(one.number), setting) && weight(number, setting) < 8) {
                    emit(rule(one.number).body, inside(rule(one.number), setting));
                } else {
                    emit_call(number, setting);
                }
                break;
            case Item::label:
                if (setting.leaves == Leaves::pairs) {
                    emit_call(number, setting);
                } else {
                    emit(one.items[0], setting);
                }
                break;
            case Item::one_of: break;
        }
    }

    void emit_call(int number, Setting setting) {
        const Item& one = item(number);
        int called = one.kind == Item::rule ? one.number : number + static_cast<int>(notation.rules.size());
        step({Step::call, 0, routine(called, setting)});
    }

    // Up to eight bytes of a literal.
    std::int16_t word_number(const Item& literal, std::size_t begin) {
        std::string part = literal.text.substr(begin, 8);
        Word word{0, 0, 0, static_cast<std::uint32_t>(part.size())};
        for (std::size_t i = 0; i < part.size(); ++i) {  // the first byte is the lowest
            bool letter = literal.kind == Item::any_case && part[i] >= 'a' && part[i] <= 'z';
            word.value |= std::uint64_t{static_cast<unsigned char>(part[i])} << 8 * i;
            word.fold |= std::uint64_t{letter ? 0x20u : 0u} << 8 * i;
            word.mask |= std::uint64_t{0xff} << 8 * i;
        }
        auto [known, is_new] = word_numbers.try_emplace({word.value, word.fold}, code.words.size());
        if (is_new) code.words.push_back(word);
        return small(known->second);
    }

    void emit_word(const Item& literal) {
        for (std::size_t begin = 0; begin < literal.text.size(); begin += 8) {
            step({Step::word, word_number(literal, begin)});
        }
    }

    // The literal by which every match of an item begins; -1 if there is no such.
    int first_word(int number) const {
        const Item* one = &item(number);
        for (int depth = 0; depth < 20; ++depth) {
            switch (one->kind) {
                case Item::literal:
                case Item::any_case: return number;
                case Item::sequence:
                case Item::plus:
                case Item::times:
                case Item::label: number = one->items[0]; break;
                case Item::rule: number = rule(one->number).body; break;
                default: return -1;
            }
            one = &item(number);
        }
        return -1;
    }

    void emit_choice(const Item& choice, Setting setting) {
        std::vector<std::uint32_t> ends;
        auto alternatives = [&](const std::vector<int>& items, bool shared) {
            for (std::size_t i = 0; i < items.size(); ++i) {
                bool last = i + 1 == items.size();
                std::optional<std::uint32_t> test;
                if (int word = shared ? first_word(items[i]) : -1; word >= 0) {
                    test = step({Step::without, word_number(item(word), 0)});
                }
                std::uint32_t other = last ? 0 : step({Step::choose});
                if (shared && weight(items[i], setting) > 3) {  // it may stand in several lists
                    emit_call(items[i], setting);
                } else {
                    emit(items[i], setting);
                }
                ends.push_back(step({last ? Step::jump : Step::commit}));
                if (!last) land(other);
                if (!last && test) land(*test);
            }
        };
        if (setting.leaves > Leaves::pairs) {
            alternatives(choice.items, false);
        } else {
            // For each class of bytes only the alternatives that can begin so.
            std::vector<First> begins;
            for (int inner : choice.items) begins.push_back(first(inner, setting.blanks));
            std::size_t table = code.targets.size();
            code.targets.resize(table + class_count);
            step({Step::dispatch, 0, static_cast<std::uint32_t>(table)});
            std::map<std::vector<int>, std::uint32_t> known{{{}, 0}};  // the first step of all fails
            std::vector<bool> done(class_count);
            for (std::size_t byte = 0; byte < 256; ++byte) {
                if (done[code.classes[byte]]) continue;
                done[code.classes[byte]] = true;
                std::vector<int> items;
                for (std::size_t i = 0; i < begins.size(); ++i) {
                    if (begins[i].any || begins[i].bytes.test(byte)) items.push_back(choice.items[i]);
                }
                auto [place, is_new] = known.try_emplace(items, here());
                if (is_new) alternatives(items, true);
                code.targets[table + code.classes[byte]] = place->second;
            }
        }
        for (std::uint32_t end : ends) land(end);
    }

    // All further matches of an item after one (`e+`), or all matches (`e*`).
    void emit_repetition(int number, Setting setting, bool after_one) {
        First begin = first(number, setting.blanks);
        if (begin.any) throw std::invalid_argument("grammar: what is repeated may match nothing");
        auto bytes = single(number, setting, true);
        if (bytes && !setting.blanks) {
            step({Step::span, set(*bytes)});
            return;
        }
        bool skips = skippable(number, setting);
        std::optional<std::uint32_t> test;
        if (!after_one && skips) test = step({Step::test, set(begin.bytes)});
        if (bytes && after_one) {
            step({Step::spaced_span, set(*bytes)});
        } else if (bytes) {
            std::uint32_t choice = step({Step::choose});
            emit(number, setting);
            step({Step::spaced_span, set(*bytes)});
            step({Step::commit, 0, here() + 1});
            land(choice);
        } else {
            std::uint32_t choice = step({Step::choose});
            std::optional<std::uint32_t> over;
            if (!after_one && setting.blanks) over = step({Step::jump});
            std::uint32_t loop = here();
            if (setting.blanks) step({Step::blanks});
            if (skips) step({Step::peek, set(begin.bytes)});
            if (over) land(*over);
            emit(number, setting);
            step({Step::again, 0, loop});
            land(choice);
        }
        if (test) land(*test);
    }

    void emit_ahead(const Item& one, Setting setting) {
        if (setting.leaves == Leaves::pairs) setting.leaves = Leaves::nothing;
        if (auto bytes = decided(one.items[0], setting)) {
            step({Step::peek, set(*bytes)});
            return;
        }
        std::uint32_t choice = step({Step::choose});
        emit(one.items[0], setting);
        std::uint32_t back = step({Step::back});
        land(choice);
        step({Step::fail});
        land(back);
    }

    void emit_absent(const Item& one, Setting setting) {
        if (setting.leaves == Leaves::pairs) setting.leaves = Leaves::nothing;
        if (auto bytes = decided(one.items[0], setting)) {
            step({Step::peek_not, set(*bytes)});
            return;
        }
        if (setting.leaves == Leaves::expected) {
            setting.leaves = Leaves::unexpected;
        } else if (setting.leaves == Leaves::unexpected) {
            setting.leaves = Leaves::expected;
        }
        std::optional<std::uint32_t> test;
        if (skippable(one.items[0], setting)) test = step({Step::test, set(first(one.items[0], setting.blanks).bytes)});
        std::uint32_t choice = step({Step::choose});
        emit(one.items[0], setting);
        step({Step::refuse});
        land(choice);
        if (test) land(*test);
    }

    const Notation& notation;
    Setting outer;
    Code code;
    ByteSet blank_bytes;
    std::vector<First> firsts;  // of the rules
    std::size_t class_count = 0;
    std::size_t memories = 0;
    std::unordered_map<ByteSet, std::size_t> set_numbers;
    std::map<std::pair<std::uint64_t, std::uint64_t>, std::size_t> word_numbers;
    std::vector<Routine> routines;
    std::map<std::pair<int, Setting>, std::size_t> routine_numbers;
};

}  // namespace

Code compile(const Notation& notation, Purpose purpose) { return Compiler(notation, purpose).compile(); }

}  // namespace vorex::grammar
