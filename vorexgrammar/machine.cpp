#include "vorexgrammar/machine.h"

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
constexpr std::uint64_t FAILURES_PER_BYTE = 2000, MORE_FAILURES = 10'000'000;

static_assert(std::endian::native == std::endian::little, "the first byte of a word is its lowest");

constexpr std::uint32_t FAILED = 0xffffffff;

struct Call {
    std::uint32_t back;
    std::uint32_t token;  // the one that the rule has begun
};

struct Choice {
    std::uint32_t otherwise;  // the step to go on with after a failure
    std::uint32_t place;
    std::uint32_t calls, tokens;
};

// What came of a rule at one place. Its tokens are still where they were written until a failure takes them back; only
// then they are saved.
struct Memory {
    std::uint32_t next;  // another one of this place, plus 1
    std::int16_t number;
    std::uint32_t end;
    std::uint32_t tokens, count;
};

struct Attempts {
    std::uint32_t place = 0;
    std::vector<RuleNumber> expected, unexpected;

    std::size_t at(std::uint32_t other) const { return other == place ? expected.size() + unexpected.size() : 0; }
};

// An attempt that has begun, with the attempts noted at its place so far.
struct Begun {
    std::uint32_t place;
    std::size_t expected, unexpected;
};

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};

// Memory that is left as it comes: most of what could be needed never is.
template <class T>
class Store {
public:
    explicit Store(std::size_t size) : held(static_cast<T*>(std::malloc(size * sizeof(T)))), size(size) {
        if (!held) throw std::bad_alloc();
    }
    T* begin() const { return held.get(); }
    T* end() const { return held.get() + size; }
    void resize(std::size_t wanted) {
        void* moved = std::realloc(held.get(), wanted * sizeof(T));
        if (!moved) throw std::bad_alloc();
        (void)held.release();
        held.reset(static_cast<T*>(moved));
        size = wanted;
    }
    T* release() { return held.release(); }

private:
    std::unique_ptr<T, Free> held;
    std::size_t size;
};

template <Purpose purpose>
class Machine {
public:
    Machine(const Code& code, std::string_view text) : code(code), text(text.size() + sizeof(std::uint64_t)) {
        std::memcpy(this->text.begin(), text.data(), text.size());
        std::memset(this->text.begin() + text.size(), 0, sizeof(std::uint64_t));  // ends all sets and words
        limit = text.size() * FAILURES_PER_BYTE + MORE_FAILURES;
    }

    Match run(RuleNumber start);

private:
    static constexpr bool pairs = purpose == Purpose::pairs;
    static constexpr std::size_t CALLS = pairs ? MAX_CALLS : MAX_CALLS + MORE_CALLS;

    const Memory* find(std::uint32_t place, std::int16_t number) const {
        for (std::uint32_t known = latest[place]; known; known = memories[known - 1].next) {
            if (memories[known - 1].number == number) return &memories[known - 1];
        }
        return nullptr;
    }
    void remember(std::uint32_t place, Memory memory) {
        memory.next = latest[place];
        memories.push_back(memory);
        latest[place] = static_cast<std::uint32_t>(memories.size());
        if (memory.count > 0) {
            written.push_back(latest[place] - 1);
            last_written = memory.tokens + 1;
        }
        if (!pairs) {
            remembered.push_back(std::exchange(attempts, std::move(outer.back())));
            outer.pop_back();
            join(remembered.back());
        }
    }

    // Saves the tokens of memories from a place on, before others are written over them.
    void save(const Token* tokens, std::uint32_t from, std::uint32_t to) {
        auto moved = static_cast<std::uint32_t>(saved.size()) - from;
        saved.insert(saved.end(), tokens + from, tokens + to);
        last_written = 0;
        while (!written.empty()) {
            Memory& memory = memories[written.back()];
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

    // An attempt has ended as it shouldn't. One single attempt within it, at the same place, says more than it does;
    // several are dropped in its favour.
    void note(RuleNumber rule, bool unexpected) {
        const Begun& one = begun.back();
        if (one.place < attempts.place) return;
        if (attempts.at(one.place) == one.expected + one.unexpected + 1) return;
        attempts.place = one.place;
        attempts.expected.resize(one.expected);
        attempts.unexpected.resize(one.unexpected);
        (unexpected ? attempts.unexpected : attempts.expected).push_back(rule);
    }

    const Code& code;
    Store<unsigned char> text;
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
    const unsigned char* const end = text.end() - sizeof(std::uint64_t);
    latest_held.reset(static_cast<std::uint32_t*>(std::calloc(static_cast<std::size_t>(end - begin) + 1, 4)));
    latest = latest_held.get();
    if (!latest) throw std::bad_alloc();

    Store<Call> calls(CALLS);
    Store<Choice> choices(3 * CALLS);
    Store<Token> tokens(pairs ? static_cast<std::size_t>(end - begin) + 64 : 1);
    Token* token = tokens.begin();
    std::uint32_t count = 0;  // of tokens
    std::uint64_t failures = 0;

    // The tops of both stacks are the last entries made. The first call returns to the last step, the first choice goes
    // to the one before it.
    Call* call = calls.begin();
    *call = {static_cast<std::uint32_t>(code.steps.size() - 1), 0};
    Choice* choice = choices.begin();
    *choice = {static_cast<std::uint32_t>(code.steps.size() - 2), 0, 0, 0};
    const Step* const steps = code.steps.data();
    const Step* next = steps + code.entries[static_cast<std::size_t>(start)];
    const unsigned char* at = begin;

    auto place = [&] { return static_cast<std::uint32_t>(at - begin); };
    auto comes = [&](std::int16_t set) {  // a 0 that ends the text is no character
        return (code.sets[static_cast<std::size_t>(set)][*at / 64] >> *at % 64 & 1) && (*at || at != end);
    };
    auto skip_blanks = [&] {
        while (code.blanks[*at]) ++at;
    };
    auto choose = [&](std::uint32_t otherwise) {
        if (choice + 1 == choices.end()) return false;
        *++choice = {otherwise, place(), static_cast<std::uint32_t>(call - calls.begin()), count};
        return true;
    };
    auto leave = [&] {
        next = steps + call->back;
        --call;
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
                ++at;
                while ((*at & 0xc0) == 0x80) ++at;
                continue;
            case Step::word: {
                const Word& word = code.words[static_cast<std::size_t>(step.number)];
                std::uint64_t bytes;
                std::memcpy(&bytes, at, sizeof bytes);
                if (((bytes | word.fold) & word.mask) != word.value) goto failed;
                at += word.size;
                continue;
            }
            case Step::span:
                while (comes(step.number)) ++at;
                continue;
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
            case Step::dispatch: next = steps + code.targets[step.target + code.classes[*at]]; continue;
            case Step::choose:
                if (!choose(step.target)) goto too_deep;
                continue;
            case Step::commit:
                --choice;
                next = steps + step.target;
                continue;
            case Step::again:
                choice->place = place();
                choice->tokens = count;
                next = steps + step.target;
                continue;
            case Step::back:
                at = begin + choice->place;
                --choice;
                next = steps + step.target;
                continue;
            case Step::refuse: --choice; goto failed;
            case Step::fail: goto failed;
            case Step::call:
                if (++call == calls.end()) goto too_deep;
                call->back = static_cast<std::uint32_t>(next - steps);
                next = steps + step.target;
                continue;
            case Step::leave: leave(); continue;
            case Step::give_up:
                return {Match::missed, nullptr, attempts.place, std::move(attempts.expected),
                        std::move(attempts.unexpected)};
            case Step::finish: {
                Match match{Match::matched, nullptr, place(), {}, {}};
                if (pairs) {
                    tokens.resize(count + 1);
                    match.tokens = tokens.release();
                }
                return match;
            }

            case Step::open:
                if (token + count == tokens.end()) {
                    tokens.resize(2 * static_cast<std::size_t>(count));
                    token = tokens.begin();
                }
                token[count] = {step.number, place(), 0, 0};
                call->token = count++;
                continue;
            case Step::close:
                token[call->token].end = place();
                token[call->token].size = count - call->token;
                leave();
                continue;
            case Step::close_label:
                if (token[call->token].begin == place()) {
                    count = call->token;
                } else {
                    token[call->token].end = place();
                    token[call->token].size = count - call->token;
                }
                leave();
                continue;

            case Step::attempt:
                if (!choose(step.target)) goto too_deep;
                if (place() == attempts.place) {
                    begun.push_back({place(), attempts.expected.size(), attempts.unexpected.size()});
                } else {
                    begun.push_back({place(), 0, 0});
                }
                continue;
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
                    if (!choose(step.target)) goto too_deep;
                    if (!pairs) outer.push_back(std::exchange(attempts, {place(), {}, {}}));
                    continue;
                }
                if (!pairs) join(remembered[static_cast<std::size_t>(known - memories.data())]);
                if (known->end == FAILED) goto failed;
                if (known->count > 0) {
                    while (count + known->count > static_cast<std::size_t>(tokens.end() - token)) {
                        tokens.resize(2 * static_cast<std::size_t>(tokens.end() - token));
                        token = tokens.begin();
                    }
                    std::memcpy(token + count, saved.data() + known->tokens, known->count * sizeof(Token));
                    count += known->count;
                }
                at = begin + known->end;
                leave();
                continue;
            }
            case Step::remember:
                remember(choice->place, {0, step.number, place(), choice->tokens, count - choice->tokens});
                --choice;
                continue;
            case Step::remember_failure: remember(place(), {0, step.number, FAILED, 0, 0}); goto failed;
        }

    failed:
        if (++failures > limit) goto too_deep;
        if (last_written > choice->tokens) save(token, choice->tokens, count);
        next = steps + choice->otherwise;
        at = begin + choice->place;
        call = calls.begin() + choice->calls;
        count = choice->tokens;
        --choice;
    }
too_deep:
    return {Match::too_deep, nullptr, place(), {}, {}};
}

}  // namespace

Match find_pairs(const Code& code, RuleNumber start, std::string_view text) {
    return Machine<Purpose::pairs>(code, text).run(start);
}

Match find_attempts(const Code& code, RuleNumber start, std::string_view text) {
    return Machine<Purpose::attempts>(code, text).run(start);
}

}  // namespace vorex::grammar
