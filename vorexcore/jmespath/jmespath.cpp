#include "vorexcore/jmespath/jmespath.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>

#include "vorexcore/jmespath/node.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/value.h"

namespace vorex {

namespace {

using Node = JmesPath::Node;
using record::Json;
using List = std::vector<Json>;
using Members = std::map<std::string, Json>;

const List* list_of(const Json& value) { return value.value.get_if<List>(); }
const Members* members_of(const Json& value) { return value.value.get_if<Members>(); }
const std::string* text_of(const Json& value) { return value.value.get_if<std::string>(); }
bool is_null(const Json& value) { return value.value.get_if<std::monostate>(); }

std::optional<double> number_of(const Json& value) {
    if (const auto* number = value.value.get_if<std::int64_t>()) return static_cast<double>(*number);
    if (const auto* number = value.value.get_if<std::uint64_t>()) return static_cast<double>(*number);
    if (const auto* number = value.value.get_if<double>()) return *number;
    return {};
}

Json to_number(double number) {
    if (std::trunc(number) == number && std::abs(number) < 0x1p53) return {static_cast<std::int64_t>(number)};
    return {number};
}

std::string_view type_name(const Json& value) {
    constexpr std::string_view names[] = {"null", "boolean", "number", "number", "number", "string", "array", "object"};
    return names[value.value.index()];
}

bool truthy(const Json& value) {
    if (const auto* yes = value.value.get_if<bool>()) return *yes;
    if (const auto* text = text_of(value)) return !text->empty();
    if (const auto* list = list_of(value)) return !list->empty();
    if (const auto* members = members_of(value)) return !members->empty();
    return !is_null(value);
}

bool same(const Json& left, const Json& right) {
    if (const auto number = number_of(left)) return number == number_of(right);
    if (left.value.index() != right.value.index()) return false;
    if (const auto* yes = left.value.get_if<bool>()) return *yes == *right.value.get_if<bool>();
    if (const auto* text = text_of(left)) return *text == *text_of(right);
    if (const auto* list = list_of(left)) return std::ranges::equal(*list, *list_of(right), same);
    if (const auto* members = members_of(left))
        return std::ranges::equal(*members, *members_of(right), [](const auto& one, const auto& other) {
            return one.first == other.first && same(one.second, other.second);
        });
    return true;
}

/// Numbers among numbers and texts among texts have an order.
bool less(const Json& left, const Json& right) {
    const auto *one = text_of(left), *other = text_of(right);
    return one && other ? *one < *other : number_of(left) < number_of(right);
}

/// About how much memory it takes.
std::size_t bytes_of(const Json& value) {
    std::size_t bytes = sizeof value;
    if (const auto* text = text_of(value)) bytes += text->size();
    if (const auto* list = list_of(value))
        for (const Json& element : *list) bytes += bytes_of(element);
    if (const auto* members = members_of(value))
        for (const auto& [name, member] : *members) bytes += sizeof(std::string) + name.size() + bytes_of(member);
    return bytes;
}

const Json nothing;

class Search {
public:
    /// What lies in the document is never copied until it becomes part of something new.
    Result<const Json*> evaluate(const Node& node, const Json& current) {
        if (bytes_made > 4 * MAX_TEXT_BYTES)
            return Failure{"the result would be too large"};  // each step may double it
        switch (node.kind) {
            case Node::current: return &current;
            case Node::field: {
                const auto* members = members_of(current);
                const auto member = members ? members->find(node.name) : Members::const_iterator();
                return members && member != members->end() ? &member->second : &nothing;
            }
            case Node::literal: return &node.value;
            case Node::index: {
                const auto* list = list_of(current);
                const auto size = list ? static_cast<std::int64_t>(list->size()) : 0;
                const std::int64_t at = *node.start < 0 ? *node.start + size : *node.start;
                return at >= 0 && at < size ? &(*list)[at] : &nothing;
            }
            case Node::slice: return slice(node, current);
            case Node::chain: return evaluate(node.parts[1], *TRY(evaluate(node.parts[0], current)));
            case Node::projection:
            case Node::filter: {
                const auto* list = list_of(*TRY(evaluate(node.parts[0], current)));
                if (!list) return &nothing;
                List results;
                for (const Json& element : *list) {
                    if (node.kind == Node::filter && !truthy(*TRY(evaluate(node.parts[2], element)))) continue;
                    const Json* result = TRY(evaluate(node.parts[1], element));
                    if (!is_null(*result)) results.push_back(*result);
                }
                return keep(std::move(results));
            }
            case Node::object_projection: {
                const auto* members = members_of(*TRY(evaluate(node.parts[0], current)));
                if (!members) return &nothing;
                List results;
                for (const auto& [name, member] : *members) {
                    const Json* result = TRY(evaluate(node.parts[1], member));
                    if (!is_null(*result)) results.push_back(*result);
                }
                return keep(std::move(results));
            }
            case Node::flatten: {
                const auto* list = list_of(*TRY(evaluate(node.parts[0], current)));
                if (!list) return &nothing;
                List results;
                for (const Json& element : *list)
                    if (const auto* inner = list_of(element))
                        results.insert(results.end(), inner->begin(), inner->end());
                    else
                        results.push_back(element);
                return keep(std::move(results));
            }
            case Node::list: {
                if (is_null(current)) return &nothing;
                List results;
                for (const Node& part : node.parts) results.push_back(*TRY(evaluate(part, current)));
                return keep(std::move(results));
            }
            case Node::object: {
                if (is_null(current)) return &nothing;
                Members results;
                for (const Node& part : node.parts)
                    results.insert_or_assign(part.name, *TRY(evaluate(part.parts[0], current)));
                return keep(std::move(results));
            }
            case Node::any:
            case Node::all: {
                const Json* left = TRY(evaluate(node.parts[0], current));
                return truthy(*left) == (node.kind == Node::any) ? left : TRY(evaluate(node.parts[1], current));
            }
            case Node::negation: return keep(!truthy(*TRY(evaluate(node.parts[0], current))));
            case Node::comparison:
                return compare(node.name, *TRY(evaluate(node.parts[0], current)),
                               *TRY(evaluate(node.parts[1], current)));
            case Node::call: return call(node, current);
            case Node::reference: break;  // means something to functions only
        }
        return &nothing;
    }

private:
    template <class Value>
    const Json* keep(Value value) {
        bytes_made += bytes_of(made.emplace_back(Json{std::move(value)}));
        return &made.back();
    }

    const Json* slice(const Node& node, const Json& current) {
        const auto* list = list_of(current);
        if (!list) return &nothing;
        const auto size = static_cast<std::int64_t>(list->size());
        const std::int64_t step = node.step.value_or(1), first = step > 0 ? 0 : -1, last = step > 0 ? size : size - 1;
        const auto limited = [&](std::optional<std::int64_t> end, std::int64_t otherwise) {
            return end ? std::clamp(*end < 0 ? *end + size : *end, first, last) : otherwise;
        };
        const std::int64_t start = limited(node.start, step > 0 ? first : last),
                           stop = limited(node.stop, step > 0 ? last : first);
        List results;
        for (std::int64_t at = start; step > 0 ? at < stop : at > stop;) {
            results.push_back((*list)[at]);
            if (step > 0 ? stop - at <= step : at - stop <= -step) break;  // the next step might not fit a number
            at += step;
        }
        return keep(std::move(results));
    }

    const Json* compare(std::string_view sign, const Json& left, const Json& right) {
        if (sign == "==") return keep(same(left, right));
        if (sign == "!=") return keep(!same(left, right));
        const auto one = number_of(left), other = number_of(right);
        if (!one || !other) return &nothing;  // only numbers have an order
        return keep(sign == "<"    ? *one < *other
                    : sign == "<=" ? *one <= *other
                    : sign == ">"  ? *one > *other
                                   : *one >= *other);
    }

    // ---- functions ----

    struct Function {
        std::string_view name;
        /// For each argument the types that it may have, by their first letters: "as" is an array or a string, "e" an
        /// expression, "*" anything. An upper-case A wants only numbers or only strings in the array, N only numbers,
        /// S only strings. A + at the end repeats the last one.
        std::string_view wants;
        const Json* (Search::*run)(const std::vector<const Json*>&);
    };
    static const Function functions[];

    static bool fits(char type, const Json& value) {
        const auto* list = list_of(value);
        const auto all = [&](auto test) { return list && std::ranges::all_of(*list, test); };
        const auto number = [](const Json& element) { return number_of(element).has_value(); };
        const auto text = [](const Json& element) { return text_of(element) != nullptr; };
        switch (type) {
            case '*': return true;
            case 'N': return all(number);
            case 'S': return all(text);
            case 'A': return all(number) || all(text);
            case 'n': return number(value);  // "null" begins like it
            default: return type_name(value)[0] == type;
        }
    }

    Result<const Json*> call(const Node& node, const Json& current);
    Result<const Json*> call_with_expression(const Node& node, const Json& current);

    using Arguments = std::vector<const Json*>;
    const Json* abs(const Arguments& given) { return keep(to_number(std::abs(*number_of(*given[0])))); }
    const Json* ceil(const Arguments& given) { return keep(to_number(std::ceil(*number_of(*given[0])))); }
    const Json* floor(const Arguments& given) { return keep(to_number(std::floor(*number_of(*given[0])))); }
    static double total(const Json& numbers) {
        double sum = 0;
        for (const Json& number : *list_of(numbers)) sum += *number_of(number);
        return sum;
    }
    const Json* sum(const Arguments& given) { return keep(to_number(total(*given[0]))); }
    const Json* avg(const Arguments& given) {
        const std::size_t count = list_of(*given[0])->size();
        return count ? keep(total(*given[0]) / static_cast<double>(count)) : &nothing;
    }
    const Json* contains(const Arguments& given) {
        if (const auto* list = list_of(*given[0]))
            return keep(std::ranges::any_of(*list, [&](const Json& element) { return same(element, *given[1]); }));
        const auto* part = text_of(*given[1]);
        return keep(part && text_of(*given[0])->find(*part) != std::string::npos);
    }
    const Json* starts_with(const Arguments& given) {
        return keep(text_of(*given[0])->starts_with(*text_of(*given[1])));
    }
    const Json* ends_with(const Arguments& given) { return keep(text_of(*given[0])->ends_with(*text_of(*given[1]))); }
    const Json* join(const Arguments& given) {
        std::string result;
        for (const Json& text : *list_of(*given[1])) {
            if (&text != list_of(*given[1])->data()) result += *text_of(*given[0]);
            result += *text_of(text);
        }
        return keep(std::move(result));
    }
    const Json* keys(const Arguments& given) {
        List names;
        for (const auto& member : *members_of(*given[0])) names.push_back({member.first});
        return keep(std::move(names));
    }
    const Json* values(const Arguments& given) {
        List values;
        for (const auto& member : *members_of(*given[0])) values.push_back(member.second);
        return keep(std::move(values));
    }
    const Json* length(const Arguments& given) {
        const auto* text = text_of(*given[0]);
        const auto* list = list_of(*given[0]);
        return keep(static_cast<std::int64_t>(text   ? count_characters(*text)
                                              : list ? list->size()
                                                     : members_of(*given[0])->size()));
    }
    const Json* max(const Arguments& given) {
        return best(*list_of(*given[0]), std::ranges::max_element(*list_of(*given[0]), less));
    }
    const Json* min(const Arguments& given) {
        return best(*list_of(*given[0]), std::ranges::min_element(*list_of(*given[0]), less));
    }
    static const Json* best(const List& list, List::const_iterator found) {
        return found == list.end() ? &nothing : &*found;
    }
    const Json* merge(const Arguments& given) {
        Members result;
        for (const Json* object : given)
            for (const auto& [name, member] : *members_of(*object)) result.insert_or_assign(name, member);
        return keep(std::move(result));
    }
    const Json* not_null(const Arguments& given) {
        const auto found = std::ranges::find_if_not(given, [](const Json* value) { return is_null(*value); });
        return found == given.end() ? &nothing : *found;
    }
    const Json* reverse(const Arguments& given) {
        if (const auto* list = list_of(*given[0])) return keep(List(list->rbegin(), list->rend()));
        return keep(reversed_characters(*text_of(*given[0])));
    }
    const Json* sort(const Arguments& given) {
        List sorted = *list_of(*given[0]);
        std::ranges::stable_sort(sorted, less);
        return keep(std::move(sorted));
    }
    const Json* to_array(const Arguments& given) { return list_of(*given[0]) ? given[0] : keep(List{*given[0]}); }
    const Json* to_string(const Arguments& given) {
        return text_of(*given[0]) ? given[0] : keep(record::to_json(*given[0]));
    }
    const Json* to_number_of(const Arguments& given) {
        if (number_of(*given[0])) return given[0];
        const auto number = text_of(*given[0]) ? parse_float(*text_of(*given[0])) : std::nullopt;
        return number && std::isfinite(*number) ? keep(to_number(*number)) : &nothing;
    }
    const Json* type(const Arguments& given) { return keep(std::string(type_name(*given[0]))); }

    std::deque<Json> made;  // what results point to, beside the document and the query
    std::size_t bytes_made = 0;
};

const Search::Function Search::functions[] = {
    {"abs", "n", &Search::abs},
    {"avg", "N", &Search::avg},
    {"ceil", "n", &Search::ceil},
    {"contains", "as,*", &Search::contains},
    {"ends_with", "s,s", &Search::ends_with},
    {"floor", "n", &Search::floor},
    {"join", "s,S", &Search::join},
    {"keys", "o", &Search::keys},
    {"length", "sao", &Search::length},
    {"max", "A", &Search::max},
    {"merge", "o+", &Search::merge},
    {"min", "A", &Search::min},
    {"not_null", "*+", &Search::not_null},
    {"reverse", "as", &Search::reverse},
    {"sort", "A", &Search::sort},
    {"starts_with", "s,s", &Search::starts_with},
    {"sum", "N", &Search::sum},
    {"to_array", "*", &Search::to_array},
    {"to_number", "*", &Search::to_number_of},
    {"to_string", "*", &Search::to_string},
    {"type", "*", &Search::type},
    {"values", "o", &Search::values},
};

Result<const Json*> Search::call(const Node& node, const Json& current) {
    const auto is_by = [&](std::string_view name) { return node.name == name; };
    if (is_by("map") || is_by("max_by") || is_by("min_by") || is_by("sort_by"))
        return call_with_expression(node, current);

    const auto function = std::ranges::find(functions, node.name, &Function::name);
    if (function == std::end(functions)) return Failure{"there is no function " + node.name + "()"};
    const bool more = function->wants.ends_with('+');
    const std::size_t wanted = 1 + std::ranges::count(function->wants, ',');
    if (more ? node.parts.empty() : node.parts.size() != wanted)
        return Failure{node.name + "() takes " + (more ? "at least " : "") + std::to_string(wanted) + " argument" +
                       (wanted == 1 ? "" : "s")};

    Arguments arguments;
    std::string_view wants = function->wants;
    for (const Node& part : node.parts) {
        if (part.kind == Node::reference) return Failure{node.name + "() takes no expression"};
        const Json* argument = TRY(evaluate(part, current));
        const auto types = wants.substr(0, wants.find_first_of(",+"));
        if (std::ranges::none_of(types, [&](char type) { return fits(type, *argument); }))
            return Failure{node.name + "() can't take this " + std::string(type_name(*argument))};
        if (!more && types.size() < wants.size()) wants.remove_prefix(types.size() + 1);
        arguments.push_back(argument);
    }
    return (this->*function->run)(arguments);
}

/// sort_by(list, &key) and its kin.
Result<const Json*> Search::call_with_expression(const Node& node, const Json& current) {
    const bool map = node.name == "map";  // takes the expression first
    if (node.parts.size() != 2 || node.parts[map ? 0 : 1].kind != Node::reference)
        return Failure{node.name + "() takes a list and an expression"};
    const auto* list = list_of(*TRY(evaluate(node.parts[map ? 1 : 0], current)));
    if (!list) return Failure{node.name + "() takes a list"};

    std::vector<std::pair<Json, const Json*>> keyed;  // by what the expression gives for each element
    for (const Json& element : *list)
        keyed.emplace_back(*TRY(evaluate(node.parts[map ? 0 : 1].parts[0], element)), &element);
    List results;
    if (map) {
        for (auto& [result, element] : keyed) results.push_back(std::move(result));
        return keep(std::move(results));
    }
    const bool texts = !keyed.empty() && text_of(keyed[0].first);
    for (const auto& [key, element] : keyed)
        if (texts ? !text_of(key) : !number_of(key))
            return Failure{node.name + "() needs only numbers or only strings to compare"};
    const auto by_key = [](const auto& one, const auto& other) { return less(one.first, other.first); };
    if (node.name == "sort_by") {
        std::ranges::stable_sort(keyed, by_key);
        for (const auto& [key, element] : keyed) results.push_back(*element);
        return keep(std::move(results));
    }
    if (keyed.empty()) return &nothing;
    return (node.name == "max_by" ? std::ranges::max_element(keyed, by_key) : std::ranges::min_element(keyed, by_key))
        ->second;
}

}  // namespace

Result<Json> JmesPath::search(const Json& document) const {
    Search search;  // holds what the result points to
    return *TRY(search.evaluate(*root, document));
}

}  // namespace vorex
