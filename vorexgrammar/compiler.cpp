/*
 * Turns a surveyed grammar into a flat list of steps for a backtracking matcher. One routine is
 * queued for each rule, and routines are emitted until the queue runs out, since emitting one may
 * ask for others. An item becomes steps according to what the survey knows of the bytes that can
 * begin it or make it up. Forward jumps are first emitted without a target and get it when the
 * place they lead to is reached, while calls hold routine numbers until all addresses are known.
 * Only then can neighbouring steps be fused, because fusing looks through final addresses.
 */
#include <algorithm>
#include <map>
#include <optional>
#include <stdexcept>
#include <unordered_map>

#include "vorexgrammar/code.h"

namespace vorex::grammar {

namespace {

// Rules that the grammars try several times at one place, each time with all that they hold: without a memory, the time
// would grow with the power of the nesting.
constexpr std::string_view REMEMBERED[] = {"expression", "shader_expr", "paren", "closure", "function_block"};

class Compiler {
public:
    Compiler(const Survey& known, Purpose purpose) : known(known), purpose(purpose) {}

    Code compile() {
        code.classes = known.classes;
        for (std::size_t byte = 0; byte < 256; ++byte) code.blanks[byte] = known.blanks.test(byte);
        // Step 0 has to fail: targets left at 0, such as those of dispatch classes without
        // alternatives, lead here.
        step({Step::fail});
        std::size_t rules = known.notation.rules.size();
        Setting outer{true, purpose == Purpose::pairs ? Leaves::pairs : Leaves::expected};
        // Queued before anything else, so that routine n is rule n and the first addresses can
        // serve as `entries` in the order of the rules.
        for (std::size_t rule = 0; rule < rules; ++rule) routine_of_rule(static_cast<int>(rule), outer);
        std::vector<std::uint32_t> addresses;
        // The size is asked for in each round because emit_routine may append to `routines`.
        while (addresses.size() < routines.size()) {
            addresses.push_back(here());
            emit_routine(routines[addresses.size() - 1]);
        }
        code.entries.assign(addresses.begin(), addresses.begin() + static_cast<std::ptrdiff_t>(rules));
        step({Step::give_up});
        step({Step::finish});
        // Turns routine numbers into addresses: if routine 7 begins at step 120, a call with
        // target 7 now gets 120.
        for (Step& one : code.steps) {
            if (one.kind == Step::call) one.target = addresses[one.target];
        }
        shorten();
        // The code is moved out, so a compiler can be used for one run only.
        return std::move(code);
    }

private:
    // A piece of code that is called.
    struct Routine {
        enum Kind { rule, remembered_rule, item } kind;
        int number;
        // Part of the key, since the same rule needs different steps in a different setting.
        Setting setting;

        auto operator<=>(const Routine&) const = default;
    };

    std::uint32_t here() const { return static_cast<std::uint32_t>(code.steps.size()); }
    std::uint32_t step(Step one) {
        code.steps.push_back(one);
        return here() - 1;
    }
    // Aims an earlier step at whatever is emitted next, so it has to be called just before that
    // step is emitted.
    void land(std::uint32_t jump) { code.steps[jump].target = here(); }

    // Step numbers are signed 16-bit values; a larger grammar is refused here instead of wrapping
    // round.
    static std::int16_t small(std::size_t number) {
        if (number > 32767) throw std::invalid_argument("grammar: too large");
        return static_cast<std::int16_t>(number);
    }

    // Equal sets share one entry, so a set that many steps use is stored once.
    std::int16_t set(const ByteSet& bytes) {
        auto [place, is_new] = set_numbers.try_emplace(bytes, code.sets.size());
        if (is_new) {
            code.sets.emplace_back();
            for (std::size_t byte = 0; byte < 256; ++byte) code.sets.back()[byte] = bytes.test(byte);
        }
        return small(place->second);
    }

    // Gives a number at once, though the steps may come much later. This lets rules call
    // themselves and each other without endless emitting.
    std::uint32_t routine(const Routine& wanted) {
        auto [place, is_new] = routine_numbers.try_emplace(wanted, static_cast<std::uint32_t>(routines.size()));
        if (is_new) routines.push_back(wanted);
        return place->second;
    }
    std::uint32_t routine_of_rule(int rule, Setting setting) {
        return routine({remembered(rule) ? Routine::remembered_rule : Routine::rule, rule, setting});
    }
    // A listed name isn't enough: a rule whose first set is marked `any` is compiled as a plain
    // one.
    bool remembered(int rule) const {
        return std::ranges::find(REMEMBERED, known.rule(rule).name) != std::end(REMEMBERED) &&
               !known.first_of_rule(rule).any;
    }

    // Takes a copy, because emitting can make `routines` grow and would leave a reference into it
    // dangling.
    void emit_routine(const Routine wanted) {
        auto [kind, number, setting] = wanted;
        if (kind == Routine::rule) {
            emit_rule(number, setting);
        } else if (kind == Routine::remembered_rule) {
            // Each remembered routine has a memory number of its own, so results from one setting
            // are never mixed with those from another. The matching itself is done by a second
            // routine of the plain kind, and this one only wraps it.
            std::int16_t memory = small(memories++);
            std::uint32_t recall = step({Step::recall, memory});
            step({Step::call, 0, routine({Routine::rule, number, setting})});
            step({Step::remember, memory});
            step({Step::leave});
            // The recall's target is the step that notes a failure, so that failures are
            // remembered as well as matches.
            land(recall);
            step({Step::remember_failure, memory});
        } else if (const Item& one = known.item(number); one.kind == Item::label) {
            // Labels are stored as the complement, 0 as -1 and 5 as -6, which keeps them apart
            // from rule numbers in the same field.
            step({Step::open, static_cast<std::int16_t>(~small(static_cast<std::size_t>(one.number)))});
            emit(one.items[0], setting);
            step({Step::close_label});
        } else {
            emit(number, setting);
            step({Step::leave});
        }
    }

    void emit_rule(int number, Setting setting) {
        const Rule& one = known.rule(number);
        // A hidden rule leaves no trace, so its body is enough. The other two forms have no
        // `leave`: `close`, `matched` and `missed` have to end the routine themselves.
        if (known.hidden(one, setting)) {
            emit(one.body, known.inside(one, setting));
            step({Step::leave});
        } else if (setting.leaves == Leaves::pairs) {
            step({Step::open, small(static_cast<std::size_t>(number))});
            emit(one.body, known.inside(one, setting));
            step({Step::close});
        } else {
            // The target tells on which side of a `!` the rule stands.
            std::uint32_t attempt = step({Step::attempt});
            emit(one.body, known.inside(one, setting));
            bool unexpected = setting.leaves == Leaves::unexpected;
            step({Step::matched, small(static_cast<std::size_t>(number)), unexpected});
            land(attempt);
            step({Step::missed, small(static_cast<std::size_t>(number)), unexpected});
        }
    }

    // Puts the most frequent steps together. From the end, since some steps look at later ones.
    void shorten() {
        // The last two steps, `give_up` and `finish`, are passed over, so `next` always exists. No
        // step is removed, only overwritten, so all addresses stay valid.
        for (std::size_t i = code.steps.size() - 2; i-- > 0;) {
            Step& one = code.steps[i];
            const Step& next = code.steps[i + 1];
            // Jumps lead forwards, so the target has already been shortened: a jump to a jump to a
            // `leave` becomes a `leave` itself.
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
        // True if the set holds a byte of 128 or more, which in UTF-8 is part of a longer
        // character; such a set can't be matched as one plain byte.
        bool wide = (bytes >> 128).any();
        step({wide ? Step::character : Step::byte, set(bytes)});
    }

    void emit(int number, Setting setting) {
        // Comes before the switch, so that an item which amounts to one set of bytes costs a
        // single step, whatever its kind.
        if (auto bytes = known.single(number, setting)) return emit_single(*bytes);
        const Item& one = known.item(number);
        switch (one.kind) {
            case Item::sequence:
                for (std::size_t i = 0; i < one.items.size(); ++i) {
                    if (i > 0 && setting.blanks) step({Step::blanks});
                    const bool goes_on = !setting.blanks && i + 1 < one.items.size();  // not yet a whole word
                    // Only the last item inherits `names` where no blanks are allowed, since the
                    // items before it run on into the next.
                    emit(one.items[i], {setting.blanks, setting.leaves, setting.names && !goes_on});
                }
                break;
            case Item::choice: emit_choice(one, setting); break;
            case Item::maybe: {
                auto bytes = known.single(one.items[0], setting);
                std::optional<std::uint32_t> test;
                if (known.skippable(one.items[0], setting))
                    test = step({Step::test, set(known.first(one.items[0], setting.blanks).bytes)});
                // The test has already shown that the next byte fits, so this one can't fail and
                // needs no choice to return to.
                if (bytes && test) {
                    emit_single(*bytes);
                } else {
                    std::uint32_t choice = step({Step::choose});
                    emit(one.items[0], setting);
                    // here() is read before the step is added: a commit at step 40 gets target 41,
                    // the same place where the choice lands.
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
                // The item is written out once for each repetition, so the code grows with the
                // number.
                for (int i = 0; i < one.number; ++i) {
                    if (i > 0 && setting.blanks) step({Step::blanks});
                    emit(one.items[0], setting);
                }
                break;
            case Item::ahead: emit_ahead(one, setting); break;
            case Item::absent: emit_absent(one, setting); break;
            case Item::literal:
            case Item::any_case: emit_word(one, setting); break;
            case Item::start: step({Step::start}); break;
            case Item::rule:
                // Small rules are put in place instead of being called. This works only for hidden
                // ones, since the steps that end a visible rule would leave the surrounding
                // routine, and not for remembered ones, which need their wrapper.
                if (const Rule& rule = known.rule(one.number);
                    known.hidden(rule, setting) && !remembered(one.number) && known.weight(number, setting) < 8) {
                    emit(rule.body, known.inside(rule, setting));
                } else {
                    emit_call(number, setting);
                }
                break;
            case Item::label:
                // Labels exist only in the tree, so elsewhere the item inside is emitted as if it
                // had none.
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
        const Item& one = known.item(number);
        step({Step::call, 0,
              one.kind == Item::rule ? routine_of_rule(one.number, setting)
                                     : routine({Routine::item, number, setting})});
    }

    // Up to eight bytes of a literal.
    std::int16_t word_number(const Item& literal, std::size_t begin) {
        std::string part = literal.text.substr(begin, 8);
        Word word{0, 0, 0, static_cast<std::uint32_t>(part.size())};
        // Packs the text into one number to be compared at once. For "if" in any case, value is
        // 0x6669, fold 0x2020 and mask 0xffff. Only a to z get a fold bit, so a capital in the
        // grammar's text is not folded.
        for (std::size_t i = 0; i < part.size(); ++i) {  // the first byte is the lowest
            bool letter = literal.kind == Item::any_case && part[i] >= 'a' && part[i] <= 'z';
            word.value |= std::uint64_t{static_cast<unsigned char>(part[i])} << 8 * i;
            word.fold |= std::uint64_t{letter ? 0x20u : 0u} << 8 * i;
            word.mask |= std::uint64_t{0xff} << 8 * i;
        }
        auto [place, is_new] = word_numbers.try_emplace({word.value, word.fold}, code.words.size());
        if (is_new) code.words.push_back(word);
        return small(place->second);
    }

    void emit_word(const Item& literal, Setting setting) {
        // A literal of ten bytes takes two steps, of eight and two bytes.
        for (std::size_t begin = 0; begin < literal.text.size(); begin += 8) {
            step({Step::word, word_number(literal, begin)});
        }
        // The last step knows only its own part, so the length of the whole literal goes into its
        // target, from which the keyword's beginning can be found; 0 marks a word that isn't a
        // keyword.
        if (Survey::is_keyword(literal, setting))
            code.steps.back().target = static_cast<std::uint32_t>(literal.text.size());
    }

    void emit_choice(const Item& choice, Setting setting) {
        std::vector<std::uint32_t> ends;
        // Emits the alternatives one after another, each with an exit to the common end. The last
        // needs no choice: if it fails, the whole choice fails.
        auto alternatives = [&](const std::vector<int>& items, bool shared) {
            for (std::size_t i = 0; i < items.size(); ++i) {
                bool last = i + 1 == items.size();
                std::optional<std::uint32_t> test;
                // If the alternative's first word isn't there, `without` goes straight to the next
                // alternative. It stands before `choose`, so no choice is left behind. In the last
                // alternative the target stays 0, the step that fails.
                if (int word = shared ? known.first_word(items[i]) : -1; word >= 0) {
                    test = step({Step::without, word_number(known.item(word), 0)});
                }
                std::uint32_t other = last ? 0 : step({Step::choose});
                if (shared && known.weight(items[i], setting) > 3) {  // it may stand in several lists
                    emit_call(items[i], setting);
                } else {
                    emit(items[i], setting);
                }
                ends.push_back(step({last ? Step::jump : Step::commit}));
                if (!last) land(other);
                if (!last && test) land(*test);
            }
        };
        // Relies on the order of the Leaves values. Where attempts are recorded, all alternatives
        // stand in their written order, since a dispatch would leave out rules that the error
        // should name.
        if (setting.leaves > Leaves::pairs) {
            alternatives(choice.items, false);
        } else {
            // For each class of bytes only the alternatives that can begin so.
            std::vector<First> begins;
            for (int inner : choice.items) begins.push_back(known.first(inner, setting.blanks));
            // Kept as an index, not a pointer: choices nested in the alternatives add their own
            // tables and may move `targets`.
            std::size_t table = code.targets.size();
            code.targets.resize(table + known.class_count);
            step({Step::dispatch, 0, static_cast<std::uint32_t>(table)});
            std::map<std::vector<int>, std::uint32_t> blocks{{{}, 0}};  // the first step of all fails
            std::vector<bool> done(known.class_count);
            for (std::size_t byte = 0; byte < 256; ++byte) {
                // One byte stands for its whole class, so the classes must not split any of these
                // first sets.
                if (done[code.classes[byte]]) continue;
                done[code.classes[byte]] = true;
                std::vector<int> items;
                for (std::size_t i = 0; i < begins.size(); ++i) {
                    // Keeps the written order, which decides between alternatives. One marked
                    // `any` is in every list.
                    if (begins[i].any || begins[i].bytes.test(byte)) items.push_back(choice.items[i]);
                }
                // Classes with the same list share one block. If a byte can begin only the first
                // and third alternatives, its block holds just these two.
                auto [place, is_new] = blocks.try_emplace(items, here());
                if (is_new) alternatives(items, true);
                code.targets[table + code.classes[byte]] = place->second;
            }
        }
        for (std::uint32_t end : ends) land(end);
    }

    // All further matches of an item after one (`e+`), or all matches (`e*`).
    void emit_repetition(int number, Setting setting, bool after_one) {
        First begin = known.first(number, setting.blanks);
        // Such an item would succeed without moving on, and the loop would never end.
        if (begin.any) throw std::invalid_argument("grammar: what is repeated may match nothing");
        auto bytes = known.single(number, setting, true);
        // Without blanks one step takes the whole run, and it does for both forms since a run may
        // be empty.
        if (bytes && !setting.blanks) {
            step({Step::span, set(*bytes)});
            return;
        }
        bool skips = known.skippable(number, setting);
        std::optional<std::uint32_t> test;
        // After a first match blanks may come before the next item, so testing the byte right here
        // would be wrong; the loop peeks behind the blanks instead.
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
            // Blanks belong between items and not before the first, so the first round of `e*`
            // jumps over them, and over the peek that the test has already answered.
            if (!after_one && setting.blanks) over = step({Step::jump});
            std::uint32_t loop = here();
            if (setting.blanks) step({Step::blanks});
            if (skips) step({Step::peek, set(begin.bytes)});
            if (over) land(*over);
            emit(number, setting);
            step({Step::again, 0, loop});
            // A failure in any round, even after its blanks, ends the loop here.
            land(choice);
        }
        if (test) land(*test);
    }

    void emit_ahead(const Item& one, Setting setting) {
        // What is only looked at must not leave pairs in the tree.
        if (setting.leaves == Leaves::pairs) setting.leaves = Leaves::nothing;
        if (auto bytes = known.decided(one.items[0], setting)) {
            step({Step::peek, set(*bytes)});
            return;
        }
        std::uint32_t choice = step({Step::choose});
        emit(one.items[0], setting);
        // On a match, `back` goes past the `fail`; if the item doesn't match, the choice lands on
        // the `fail` and the failure is passed outwards.
        std::uint32_t back = step({Step::back});
        land(choice);
        step({Step::fail});
        land(back);
    }

    void emit_absent(const Item& one, Setting setting) {
        if (setting.leaves == Leaves::pairs) setting.leaves = Leaves::nothing;
        if (auto bytes = known.decided(one.items[0], setting)) {
            step({Step::peek_not, set(*bytes)});
            return;
        }
        // What would have matched behind a `!` is unexpected, and a second `!` inside turns it
        // round again.
        if (setting.leaves == Leaves::expected) {
            setting.leaves = Leaves::unexpected;
        } else if (setting.leaves == Leaves::unexpected) {
            setting.leaves = Leaves::expected;
        }
        std::optional<std::uint32_t> test;
        if (known.skippable(one.items[0], setting))
            test = step({Step::test, set(known.first(one.items[0], setting.blanks).bytes)});
        std::uint32_t choice = step({Step::choose});
        emit(one.items[0], setting);
        // Reached only when the item matched, which makes the whole fail. If it doesn't match, the
        // choice lands behind this step and matching goes on.
        step({Step::refuse});
        land(choice);
        if (test) land(*test);
    }

    // Held by reference, so the survey has to outlive the compiler.
    const Survey& known;
    const Purpose purpose;
    Code code;
    std::size_t memories = 0;
    std::unordered_map<ByteSet, std::size_t> set_numbers;
    std::map<std::pair<std::uint64_t, std::uint64_t>, std::size_t> word_numbers;
    std::vector<Routine> routines;  // a call's target is one of these until all have their addresses
    std::map<Routine, std::uint32_t> routine_numbers;
};

}  // namespace

Code compile(const Survey& grammar, Purpose purpose) { return Compiler(grammar, purpose).compile(); }

}  // namespace vorex::grammar
