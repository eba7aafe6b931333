#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/fetch.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/promise.h"

namespace vorex {

namespace {

GameValue fetch(const BuiltinCall& call) {
    if (call.count() < 2 || call.count() > 4)
        return call.refuse(
            "FETCH takes 2-4 arguments (url, method, body?, headers?); got " + std::to_string(call.count()),
            "Example: FETCH(\"https://example.com/scores\", \"GET\")");
    const auto answer = [](std::int64_t status, std::string text) {
        return make_object({{"STATUSCODE", status}, {"MESSAGE", std::move(text)}});
    };
    const auto* headers = call.count() == 4 ? call[3].get_if<Object>() : nullptr;
    if (call.count() == 4 && !headers)
        return answer(0, "FETCH headers argument must be an Object of header names → values, got " +
                             std::string(kind_name(call[3])));
    const Shown url = call.text(0), method = call.text(1);
    end_turn(call.context);
    auto outcome = http_fetch({.url = url,
                               .method = method,
                               .body = call.count() > 2 ? call[2] : GameValue::unset(),
                               .headers = headers,
                               .small_names = call.context.program.language == LanguageKind::VorexBasic},
                              call.context.stopping);
    return answer(outcome.status, std::move(outcome.text));
}

GameValue resolve(const BuiltinCall& call) {
    if (call.count() == 0)
        return call.refuse("RESOLVE requires at least one promise",
                           "Pass one or more promises returned by ASYNC, e.g. RESOLVE(p) or RESOLVE(p1, p2)");
    for (std::size_t i = 0; i < call.count(); ++i)
        if (!call[i].get_if<Promise>())
            return call.refuse("RESOLVE argument " + std::to_string(i + 1) + " is a " +
                                   std::string(kind_name(call[i])) +
                                   ", not a promise. RESOLVE takes only values returned by ASYNC.",
                               "Use ASYNC funcName(...) to get a promise");
    std::vector<GameValue> results;
    for (const GameValue& value : call.arguments) {
        const Promise& promise = value.as<Promise>();
        while (promise.state() == Promise::State::pending)
            if (!call.context.wait(std::chrono::milliseconds(5))) return 0;
        GameValue result = promise.result();
        if (promise.state() == Promise::State::failed)
            return call.refuse(result.text(),
                               "The async function did not complete successfully — see the prior error for details");
        results.push_back(std::move(result));
    }
    return results.size() == 1 ? results[0] : make_list(std::move(results));
}

constexpr Builtin rows[] = {
    {"CLONE", "value", [](const BuiltinCall& call) -> GameValue { return deep_copy(call[0]); },
     "A copy of a value that shares nothing with it, lists and objects inside it included; only a promise stays the "
     "same promise.",
     "Variables"},
    {"FETCH", "url, method, body?, headers?", fetch,
     "The answer to a web request: an object with its STATUSCODE (0 when none came) and its MESSAGE.", "File I/O",
     Builtin::NOT_IN_SCRIPTS},
    {"RESOLVE", "promises...", resolve, "What a promise came to, once it has; a list when several are given.",
     "Control Flow", Builtin::NOT_IN_SCRIPTS | Builtin::NOT_IN_BASIC2},
};

}  // namespace

const std::span<const Builtin> core_builtins = rows;

}  // namespace vorex
