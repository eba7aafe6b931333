// Shows that every option of a family of operations arrives.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "vorexcore/ops/operation.h"

namespace vorex::ops {

/// What a case may say beside its texts.
struct Condition {
    const char* reported = nullptr;
    const char* seen = nullptr;
    bool on_server = false;
};
/// There is a report, which begins so.
constexpr Condition reported(const char* beginning) { return {.reported = beginning}; }
/// What `seen$` is in the end. For cases that wait for something, and so can't be tried without an argument.
constexpr Condition seen(const char* text) { return {.seen = text}; }
inline constexpr Condition ON_SERVER{.on_server = true};

struct Alike : Condition {
    /// The rest is BASIC that runs before and after, and conditions.
    Alike(std::string calls, std::optional<std::string> basic, auto... rest)
        : calls(std::move(calls)), basic(std::move(basic)) {
        (add(rest), ...);
    }

    std::string calls;                 // the last is the one that the case is about
    std::optional<std::string> basic;  // what does the same in Vorex BASIC, if something does
    const char *before = nullptr, *after = nullptr;

private:
    void add(const char* program) { (before ? after : before) = program; }
    void add(const Condition& condition) {
        if (condition.reported) reported = condition.reported;
        if (condition.seen) seen = condition.seen;
        on_server |= condition.on_server;
    }
};

/// Each case, after the scenery, has the outcome of its BASIC statement. And each parameter, option and field of each
/// operation of the family stands in a case whose outcome is another without it.
void expect_alike(std::span<const OpSpec> family, std::string_view scenery, std::span<const Alike> cases);

}  // namespace vorex::ops
