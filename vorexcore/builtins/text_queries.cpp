#include "vorexcore/builtins/text_queries.h"

#include "vorexcore/builtins/regex.h"
#include "vorexcore/jmespath/jmespath.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexrecord/json.h"

namespace vorex {

bool glob_match(std::string_view text, std::string_view pattern) {
    // Only the last star needs to try again: what stood before it has found the earliest place it can.
    std::size_t at = 0, in_pattern = 0, star = pattern.npos, retry = 0;
    const auto next = [&](std::size_t from) { return from + byte_of_character(text.substr(from), 1); };
    while (at < text.size()) {
        if (in_pattern < pattern.size() && pattern[in_pattern] == '*') {
            star = in_pattern++, retry = at;
        } else if (in_pattern < pattern.size() && pattern[in_pattern] == '?') {
            ++in_pattern, at = next(at);
        } else if (in_pattern < pattern.size() && pattern[in_pattern] == text[at]) {
            ++in_pattern, ++at;
        } else if (star != pattern.npos) {
            in_pattern = star + 1, at = retry = next(retry);
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', in_pattern) == pattern.npos;
}

GameValue match(const BuiltinCall& call) { return glob_match(call.text(0), call.text(1)); }

GameValue regex(const BuiltinCall& call) {
    const Shown text = call.text(0), pattern = call.text(1);
    const Result<bool> found = regex_search(text, pattern);
    if (found) return *found;
    return call.refuse('"' + std::string(*pattern) + "\" is not a valid regular expression: " + found.error(),
                       "Check the pattern's brackets, parentheses and escapes; a literal special character needs a "
                       "backslash, e.g. \\. for a dot.");
}

GameValue serialize_text(const BuiltinCall& call) {
    auto text = serialize(call[0]);
    return text ? GameValue(std::move(*text)) : call.refuse(text.error(), JSON_HINT);
}

GameValue deserialize(const BuiltinCall& call) {
    const Shown text = call.text(0);
    const auto whole = trim(text);
    GameValue value = "";
    if (!whole.empty() && parse_json(whole, value)) return whole;  // no JSON: the text itself
    return value;
}

GameValue query(const BuiltinCall& call) {
    const Shown expression = call.text(1);
    const std::string quoted = '"' + std::string(*expression) + '"';
    const auto compiled = JmesPath::compile(expression);
    if (!compiled)
        return call.refuse("invalid JMESPath query " + quoted + ": " + compiled.error(),
                           "See https://jmespath.org/specification.html for the query syntax.");
    const auto text = serialize(call[0]);
    if (!text) return call.refuse(text.error(), JSON_HINT);
    record::Json document;
    record::read_json(*text, document);
    auto result = compiled->search(document);
    if (!result) return call.refuse("JMESPath query " + quoted + " failed: " + result.error(), {});
    return from_json(*result);
}

}  // namespace vorex
