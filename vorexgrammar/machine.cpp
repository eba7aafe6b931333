/*
 * Runs a compiled grammar as the steps of a small machine that backtracks over the text. `run`
 * keeps one stack of calls for the rules it is in and one of choices to fall back to; a failure
 * takes place, call and token count from the top choice and goes on there. What came of a rule at
 * a place is remembered, so that a later try can repeat it without its steps. The same loop serves
 * two purposes: writing tokens for pairs, or collecting the rules that were tried at the furthest
 * place.
 */
#include "vorexgrammar/machine.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

namespace vorex::grammar {

namespace {

using Token = Pair::Token;

// Calls within calls: some 250 brackets, more than anybody writes and few enough for those who walk the tree.
constexpr std::size_t MAX_CALLS = 4096;
// Noting attempts also enters rules that can't match, so it may go a little deeper than the search for pairs did.
constexpr std::size_t MORE_CALLS = 1024;
// Ways of writing that would take time without bound end like those that nest too deeply.
constexpr std::uint64_t FAILURES_PER_BYTE = 200, MORE_FAILURES = 1'000'000;

// `begins` loads eight bytes of text as one number and compares them under a mask, so the first
// byte of the text has to land in the lowest bits.
static_assert(std::endian::native == std::endian::little, "the first byte of a word is its lowest");

// Kept as `Memory::end` when the rule didn't match, so `end` must be tested against it before it
// is used as a place.
constexpr std::uint32_t FAILED = 0xffffffff;

// Behind the text stands a byte that is in no set and no word. UTF-8 doesn't have it; should a text have it all the
// same, it is read as another byte that UTF-8 doesn't have.
constexpr unsigned char END = 0xff, BAD_BYTE = 0xfe;

struct Call {
    const Step* back;
    std::uint32_t token;  // the one that the rule has begun
};

// All that a failure restores. Only a pointer to the call is kept, not what it holds, so a choice
// has to be off the stack before the call it was made in is left; otherwise another call could
// have been written over it.
struct Choice {
    const Step* otherwise;  // after a failure
    const unsigned char* at;
    Call* call;
    std::uint32_t tokens;
};

// What came of a rule at one place. Its tokens are still where they were written until a failure takes them back; only
// then they are saved.
struct Memory {
    std::uint32_t next;  // another one of this place, plus 1
    std::int16_t number;
    std::uint32_t end;
    // An index into the written tokens at first, and into `saved` once `save` has moved them.
    std::uint32_t tokens, count;
};

// The rules noted at one place, the furthest so far: `expected` ones failed there, `unexpected`
// ones matched where they shouldn't have.
struct Attempts {
    std::uint32_t place = 0;
    std::vector<RuleNumber> expected, unexpected;

    std::size_t at(std::uint32_t other) const { return other == place ? expected.size() + unexpected.size() : 0; }
};

// An attempt that has begun, with the attempts noted at its place so far.
struct Begun {
    std::uint32_t place;
    // How long both lists were at the beginning. `note` compares with these lengths and cuts back
    // to them; they are 0 if the lists belonged to another place then.
    std::size_t expected, unexpected;
};

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};

// Memory that is left as it comes: most of what could be needed never is.
template <class T>
class Store {
public:
    explicit Store(std::size_t count) : held(static_cast<T*>(std::malloc(count * sizeof(T)))), count(count) {
        if (!held) throw std::bad_alloc();
    }
    T* begin() const { return held.get(); }
    T* end() const { return held.get() + count; }
    // The block may move, so pointers taken from `begin` before are stale afterwards. `held` has
    // to let go of the old pointer before `reset`, because realloc has already dealt with that
    // block and it would be freed twice. If realloc fails, the old block is still held.
    void resize(std::size_t wanted) {
        void* moved = std::realloc(held.get(), wanted * sizeof(T));
        if (!moved) throw std::bad_alloc();
        (void)held.release();
        held.reset(static_cast<T*>(moved));
        count = wanted;
    }
    std::size_t size() const { return count; }
    T* release() { return held.release(); }

private:
    std::unique_ptr<T, Free> held;
    std::size_t count;
};

template <Purpose purpose>
class Machine {
public:
    Machine(const Code& code, std::string_view text, const Words& names)
        : code(code), text(text.size() + sizeof(std::uint64_t)), names(names) {
        // `this->text` is the padded copy, plain `text` the parameter. Eight bytes of END follow
        // the copy, so that `begins` can load a whole word even at the end of the text.
        std::memcpy(this->text.begin(), text.data(), text.size());
        std::replace(this->text.begin(), this->text.begin() + text.size(), END, BAD_BYTE);
        std::memset(this->text.begin() + text.size(), END, sizeof(std::uint64_t));
        // Counted from the text without its padding: 1,000 bytes allow 200,000 + 1,000,000 =
        // 1,200,000 failures.
        limit = text.size() * FAILURES_PER_BYTE + MORE_FAILURES;
    }

    Match run(RuleNumber start);

private:
    static constexpr bool pairs = purpose == Purpose::pairs;
    static constexpr std::size_t CALLS = pairs ? MAX_CALLS : MAX_CALLS + MORE_CALLS;

    static bool in_word(unsigned char byte) {
        return (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z') || (byte >= '0' && byte <= '9') ||
               byte == '_' || byte == '$';
    }

    // Whether a keyword that goes on is only how a name begins.
    [[gnu::noinline]] bool in_name(const unsigned char* keyword, const unsigned char* end) {
        // The keyword stands if there is no test for names or if it begins in the middle of a
        // word. The first byte of the text has none before it, hence the comparison with `begin`.
        if (!names.is_name || (keyword != text.begin() && in_word(keyword[-1]))) return false;
        const auto place = static_cast<std::uint32_t>(keyword - text.begin());
        while (in_word(*end)) ++end;
        // The test gets the whole word, not just the keyword in front. A place listed in
        // `keywords` stays a keyword even if the word would be a name.
        if (!names.is_name({reinterpret_cast<const char*>(keyword), static_cast<std::size_t>(end - keyword)}) ||
            std::ranges::count(names.keywords, place))
            return false;
        // Backtracking may come to an earlier place after a later one, so the maximum is kept and
        // not the latest find.
        last_name = std::max(last_name.value_or(0), place);
        return true;
    }

    const Memory* find(std::uint32_t place, std::int16_t number) const {
        // Memories of one place form a list through `next`. Since links are indices plus 1, the
        // zeros that `latest` starts with mean that the list is empty.
        for (std::uint32_t known = latest[place]; known; known = memories[known - 1].next) {
            if (memories[known - 1].number == number) return &memories[known - 1];
        }
        return nullptr;
    }
    void remember(std::uint32_t place, Memory memory) {
        memory.next = latest[place];
        memories.push_back(memory);
        latest[place] = static_cast<std::uint32_t>(memories.size());
        // Memories without tokens, failures among them, have nothing that could be overwritten and
        // so never enter `written`.
        if (memory.count > 0) {
            written.push_back(latest[place] - 1);
            last_written = memory.tokens + 1;
        }
        if (!pairs) {
            drop_repeats(attempts.expected);
            drop_repeats(attempts.unexpected);
            // `remembered` grows in step with `memories`, so one index serves both. The attempts
            // from before the rule come back from `outer`, and those of the rule are then joined
            // to them as they would be on a later recall.
            remembered.push_back(std::exchange(attempts, std::move(outer.back())));
            outer.pop_back();
            join(remembered.back());
        }
    }

    // Saves the tokens of memories from a place on, before others are written over them.
    void save(const Token* tokens, std::uint32_t from, std::uint32_t to) {
        // May wrap around below zero, which is harmless as the addition wraps back: with 4 tokens
        // saved and `from` at 10, token 12 becomes 12 + (4 - 10) = 6, the third of those just
        // saved.
        auto moved = static_cast<std::uint32_t>(saved.size()) - from;
        saved.insert(saved.end(), tokens + from, tokens + to);
        last_written = 0;
        while (!written.empty()) {
            Memory& memory = memories[written.back()];
            // This one begins before the part that is taken back, so it stays where it is and
            // becomes the last one written.
            if (memory.tokens < from) {
                last_written = memory.tokens + 1;
                break;
            }
            memory.tokens += moved;
            written.pop_back();
        }
    }

    // Adds the attempts of another part of the text to the present ones: only the furthest count.
    void join(const Attempts& other) {
        if (other.place > attempts.place) {
            attempts = other;
        } else if (other.place == attempts.place) {
            attempts.expected.insert(attempts.expected.end(), other.expected.begin(), other.expected.end());
            attempts.unexpected.insert(attempts.unexpected.end(), other.unexpected.begin(), other.unexpected.end());
        }
    }

    // Attempts are counted only up to two, and would else become more with every memory that is used again.
    static void drop_repeats(std::vector<RuleNumber>& rules) {
        if (rules.size() <= 2) return;
        std::ranges::sort(rules);
        auto repeats = std::ranges::unique(rules);
        // At least two entries stay even if all are alike, for `note` must still see several
        // attempts and not a single one: 3, 3, 5 becomes 3, 5, while 7, 7, 7 keeps two entries.
        rules.erase(std::max(repeats.begin(), rules.begin() + 2), rules.end());
    }

    // An attempt has ended as it shouldn't. One single attempt within it, at the same place, says more than it does;
    // several are dropped in its favour.
    void note(RuleNumber rule, bool unexpected) {
        const Begun& one = begun.back();
        // Something got further than this attempt's beginning, and that counts for more than the
        // attempt itself.
        if (one.place < attempts.place) return;
        // If two rules were noted when the attempt began and three are now, exactly one came from
        // within and is kept. With none or several, the lists are cut back to two and this rule
        // becomes the third.
        if (attempts.at(one.place) == one.expected + one.unexpected + 1) return;
        attempts.place = one.place;
        attempts.expected.resize(one.expected);
        attempts.unexpected.resize(one.unexpected);
        (unexpected ? attempts.unexpected : attempts.expected).push_back(rule);
    }

    const Code& code;
    Store<unsigned char> text;
    const Words& names;
    std::optional<std::uint32_t> last_name;
    std::uint64_t limit;
    std::unique_ptr<std::uint32_t, Free> latest_held;
    std::uint32_t* latest = nullptr;  // for each place in the text the last of its memories, plus 1
    std::vector<Memory> memories;

    std::vector<std::uint32_t> written;  // memories whose tokens stand where they were written, in that order
    std::uint32_t last_written = 0;      // the first token of the last of them, plus 1
    std::vector<Token> saved;

    Attempts attempts;
    std::vector<Begun> begun;
    std::vector<Attempts> outer;       // what was noted before the rules that are being remembered began
    std::vector<Attempts> remembered;  // by memory
};

template <Purpose purpose>
Match Machine<purpose>::run(RuleNumber start) {
    const unsigned char* const begin = text.begin();
    const unsigned char* at = begin;
    // Zeroed, as 0 stands for no memory. The padding counts in the size, so the end of the text
    // has an entry too.
    latest_held.reset(static_cast<std::uint32_t*>(std::calloc(text.size(), 4)));
    latest = latest_held.get();
    if (!latest) throw std::bad_alloc();

    Store<Call> calls(CALLS);
    Store<Choice> choices(3 * CALLS);
    Store<Token> tokens(pairs ? 2 * text.size() : 1);
    Token* token = tokens.begin();
    std::uint32_t count = 0, room = static_cast<std::uint32_t>(tokens.size());
    std::uint64_t failures = 0;

    const Step* const steps = code.steps.data();
    const Step* next = steps + code.entries[static_cast<std::size_t>(start)];
    const std::uint32_t* const targets = code.targets.data();
    const unsigned char* const classes = code.classes.data();
    const bool* const blanks = code.blanks.data();
    const std::array<bool, 256>* const sets = code.sets.data();
    const Word* const words = code.words.data();

    // The tops of both stacks are the last entries made.
    Call* const last_call = calls.end() - 1;
    // The last two steps of the code are its exits: leaving the first rule leads to the last step,
    // and a failure with no other choice left leads to the one before it. Both stacks therefore
    // begin with an entry and not empty.
    Call* call = calls.begin();
    *call = {steps + code.steps.size() - 1, 0};
    Choice* const last_choice = choices.end() - 1;
    Choice* choice = choices.begin();
    *choice = {steps + code.steps.size() - 2, at, call, 0};

    auto place = [&] { return static_cast<std::uint32_t>(at - begin); };
    auto comes = [&](std::int16_t set) { return sets[set][*at]; };
    auto begins = [&](std::int16_t number) {
        const Word& word = words[number];
        std::uint64_t bytes;
        std::memcpy(&bytes, at, sizeof bytes);
        // Bits in `fold` are set in the text before comparing; 0x20 turns `I` (0x49) into `i`
        // (0x69). Under a mask of 0xffff only two bytes count, and `if` reads as 0x6669.
        return ((bytes | word.fold) & word.mask) == word.value;
    };
    auto skip_blanks = [&] {
        while (blanks[*at]) ++at;
    };
    auto make_room = [&](std::uint32_t more) {
        if (room - count >= more) return;
        // More than doubles the room, so that growing stays rare. The tokens may move, and `token`
        // must be fetched again.
        tokens.resize(2 * static_cast<std::size_t>(room) + more);
        token = tokens.begin();
        room = static_cast<std::uint32_t>(tokens.size());
    };
    auto leave = [&] {
        next = call->back;
        --call;
    };
    auto close = [&] {
        Token& own = token[call->token];
        own.end = place();
        // Counts the pair itself and everything in it: opened as token 4 and closed at a count of
        // 7, it has size 3.
        own.size = count - call->token;
        leave();
    };

    for (;;) {
        const Step step = *next++;
        switch (step.kind) {
            case Step::byte:
                if (!comes(step.number)) goto failed;
                ++at;
                continue;
            case Step::character:
                if (!comes(step.number)) goto failed;
                // Steps over the continuation bytes of UTF-8. Neither END nor BAD_BYTE looks like
                // one, so this stops at the end of the text.
                ++at;
                while ((*at & 0xc0) == 0x80) ++at;
                continue;
            case Step::word:
                if (!begins(step.number)) goto failed;
                at += words[step.number].size;
                // A `target` other than 0 says how many bytes back the keyword began. The cheap
                // look at the next byte comes first, so `in_name` is called only if the word goes
                // on.
                if (step.target != 0 && in_word(*at) && in_name(at - step.target, at)) goto failed;
                continue;
            case Step::span:
                while (comes(step.number)) ++at;
                continue;
            // Blanks are taken only between bytes of the set. Those behind the last one are given
            // back by returning to `last`.
            case Step::spaced_span:
                for (;;) {
                    const unsigned char* last = at;
                    skip_blanks();
                    if (!comes(step.number)) {
                        at = last;
                        break;
                    }
                    ++at;
                }
                continue;
            case Step::peek:
                if (!comes(step.number)) goto failed;
                continue;
            case Step::peek_not:
                if (comes(step.number)) goto failed;
                continue;
            case Step::start:
                if (at != begin) goto failed;
                continue;
            case Step::blanks: skip_blanks(); continue;

            case Step::jump: next = steps + step.target; continue;
            case Step::test:
                if (!comes(step.number)) next = steps + step.target;
                continue;
            case Step::without:
                if (!begins(step.number)) next = steps + step.target;
                continue;
            // On a hit the step that follows is skipped; otherwise it goes to the target. The
            // blanks stay skipped either way.
            case Step::spaced_test:
                skip_blanks();
                next = comes(step.number) ? next + 1 : steps + step.target;
                continue;
            // If the set doesn't come, the pair is closed after the blanks, so they belong to it.
            case Step::spaced_ending:
                skip_blanks();
                if (comes(step.number)) {
                    ++next;
                } else {
                    close();
                }
                continue;
            // `target` is where this step's part of the table begins: with 40 there and a byte of
            // class 3, entry 43 says where to go on.
            case Step::dispatch: next = steps + targets[step.target + classes[*at]]; continue;
            case Step::choose:
                // Compared before the write: a full stack ends the run and nothing is written
                // behind it.
                if (choice++ == last_choice) goto too_deep;
                *choice = {steps + step.target, at, call, count};
                continue;
            case Step::commit:
                --choice;
                next = steps + step.target;
                continue;
            // Moves the present choice forward instead of making a new one, so a failure in the
            // next round of a loop keeps the rounds that are complete.
            case Step::again:
                choice->at = at;
                choice->tokens = count;
                next = steps + step.target;
                continue;
            case Step::back:
                at = choice->at;
                --choice;
                next = steps + step.target;
                continue;
            // What stands under the choice matched though it mustn't. Its own choice goes first,
            // as the failure would otherwise count as success there.
            case Step::refuse: --choice; goto failed;
            case Step::fail: goto failed;
            case Step::call:
                if (call++ == last_call) goto too_deep;
                call->back = next;
                next = steps + step.target;
                continue;
            case Step::leave: leave(); continue;
            case Step::give_up:
                return {Match::missed,
                        nullptr,
                        attempts.place,
                        std::move(attempts.expected),
                        std::move(attempts.unexpected),
                        last_name};
            case Step::finish: {
                Match match{Match::matched, nullptr, place(), {}, {}, {}};
                if (pairs) {
                    tokens.resize(count);
                    match.tokens = tokens.release();
                }
                return match;
            }

            case Step::enter:
                if (call++ == last_call) goto too_deep;
                call->back = next;
                next = steps + step.target;
                [[fallthrough]];
            case Step::open:
                make_room(1);
                token[count] = {step.number, place(), 0, 0};
                call->token = count++;
                continue;
            case Step::close: close(); continue;
            // A label around no text vanishes, along with the tokens written within it.
            case Step::close_label:
                if (token[call->token].begin == place()) {
                    count = call->token;
                    leave();
                } else {
                    close();
                }
                continue;

            case Step::attempt:
                if (choice++ == last_choice) goto too_deep;
                *choice = {steps + step.target, at, call, count};
                // Lengths are of use only if the lists belong to this place. For another place
                // `note` would start new lists, hence the zeros.
                if (place() == attempts.place) {
                    begun.push_back({place(), attempts.expected.size(), attempts.unexpected.size()});
                } else {
                    begun.push_back({place(), 0, 0});
                }
                continue;
            // Reached through the choice made by `attempt`, which the failure has already popped.
            // `target` tells the two cases apart: at 0 a failure is noted here, otherwise a match
            // is noted under `matched`.
            case Step::missed:
                if (!step.target) note(step.number, false);
                begun.pop_back();
                goto failed;
            case Step::matched:
                if (step.target) note(step.number, true);
                begun.pop_back();
                --choice;
                leave();
                continue;

            case Step::recall: {
                const Memory* known = find(place(), step.number);
                if (!known) {
                    if (choice++ == last_choice) goto too_deep;
                    *choice = {steps + step.target, at, call, count};
                    // The rule starts with lists of its own, so that what is remembered holds its
                    // attempts alone; `remember` brings the outer ones back, whether it matches or
                    // fails.
                    if (!pairs) outer.push_back(std::exchange(attempts, {place(), {}, {}}));
                    continue;
                }
                // Joined before the test for failure, since a failed rule also has attempts to
                // report.
                if (!pairs) join(remembered[static_cast<std::size_t>(known - memories.data())]);
                if (known->end == FAILED) goto failed;
                if (known->count > 0) {
                    make_room(known->count);
                    // `make_room` has to come first, because it may move `token`.
                    std::memcpy(token + count, saved.data() + known->tokens, known->count * sizeof(Token));
                    count += known->count;
                }
                at = begin + known->end;
                leave();
                continue;
            }
            case Step::remember:
                // The choice made by `recall` still holds the place and the token count from the
                // rule's beginning, so it is popped only afterwards.
                remember(static_cast<std::uint32_t>(choice->at - begin),
                         {0, step.number, place(), choice->tokens, count - choice->tokens});
                --choice;
                continue;
            // The failure has already put `at` back to where the rule began, so `place` is the
            // right key here.
            case Step::remember_failure: remember(place(), {0, step.number, FAILED, 0, 0}); goto failed;
        }
        __builtin_unreachable();

    failed:
        if (++failures > limit) goto too_deep;
        // Has to happen before `count` goes back. `last_written` is an index plus 1: a memory
        // beginning at token 5 is saved when the count returns to 5, but not when it returns to 6.
        if (last_written > choice->tokens) save(token, choice->tokens, count);
        next = choice->otherwise;
        at = choice->at;
        call = choice->call;
        count = choice->tokens;
        --choice;
    }
// Full stacks and too many failures end alike, and no attempts are handed out.
too_deep:
    return {Match::too_deep, nullptr, place(), {}, {}, {}};
}

}  // namespace

// Each call has a machine of its own, so nothing remembered passes from one text to the next.
Match find_pairs(const Code& code, RuleNumber start, std::string_view text, const Words& words) {
    return Machine<Purpose::pairs>(code, text, words).run(start);
}

Match find_attempts(const Code& code, RuleNumber start, std::string_view text, const Words& words) {
    return Machine<Purpose::attempts>(code, text, words).run(start);
}

}  // namespace vorex::grammar
