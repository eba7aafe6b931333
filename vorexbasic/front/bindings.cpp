// What can only be settled when all files are declared: BIND lines, ALLOW lists and the names of types.
#include <algorithm>

#include "vorexbasic/front/declarations.h"
#include "vorexbasic/front/names.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

using Names = std::vector<std::string>;

/// What stands in a namespace itself, not in one inside it or in a type; nothing if that is nothing.
template <class Sorted>
std::optional<Names> directly_in(const Sorted& all, const std::string& space) {
    // The names are sorted, so all that start with the prefix stand together, beginning at the
    // lower bound.
    const std::string prefix = space + ".";
    Names found;
    // A further dot or colon means that the name lies deeper. In `a`, `a.b` counts, but `a.b.c`
    // and `a.t:m` don't.
    for (auto next = all.lower_bound(prefix); next != all.end() && key_of(*next).starts_with(prefix); ++next)
        if (key_of(*next).find_first_of(".:", prefix.size()) == std::string::npos) found.push_back(key_of(*next));
    if (found.empty()) return {};
    return found;
}

/// Adds a name once. Answers false if a line would write another of the list in the same way.
bool admit(Names& allowed, const std::string& name) {
    // A line writes only the last part of a name. After `a.x`, a second `a.x` is accepted without
    // being added again, while `b.x` is refused.
    const auto alike = std::ranges::find(allowed, name_after_last_dot(name), name_after_last_dot);
    if (alike != allowed.end()) return *alike == name;
    allowed.push_back(name);
    return true;
}

// Checks and completes a filled table in place: first the pending keywords, which move into the
// table of keywords, then the functions, then the fields of types. The first problem throws, so a
// table is complete only if run returns.
class FinishingPass {
public:
    // Names are gathered before anything is finished, because run moves the pending bindings away
    // one by one.
    FinishingPass(Basic2Declarations& table, Declarer declarer) : table(table), declarer(declarer) {
        for (const auto& [name, binding] : table.keywords) keywords.insert(name);
        for (const KeywordBinding& binding : table.pending_keywords) keywords.insert(binding.name);
    }

    void run() {
        // The file name is copied, since finish moves the binding into the table while in_file
        // still holds on to the name.
        for (KeywordBinding& binding : table.pending_keywords)
            in_file(std::string(binding.file), [&] { finish(binding); });
        // What is left here has been moved from, and must not be finished again by a later pass.
        table.pending_keywords.clear();
        for (auto& entry : table.functions) in_file(entry.second.file, [&] { finish(entry.second); });
        for (const auto& entry : table.types)
            for (const auto& field : entry.second.fields)
                in_file(entry.second.file, [&] { check_type(field.type, entry.second, field.line); });
    }

private:
    const FunctionDeclaration& bound_function(const KeywordBinding& binding, const std::string& name) const {
        // Searches from the place of the BIND line, so the name may be written short; callers take
        // the full name from the declaration they get.
        if (const auto* function = table.find_function(binding.path, name)) return *function;
        fail_at(binding.line, "bind-unknown-function", {{"bind", binding.spelled}, {"name", name}});
    }

    // Checks the binding against its function and moves it into the table as the last step, so a
    // binding that fails a check is never entered.
    void finish(KeywordBinding& binding) {
        const FunctionDeclaration& function = bound_function(binding, binding.function);
        work_out(binding.allow, binding, binding.spelled);

        std::span<const Parameter> parameters = function.parameters;
        if (binding.form == BindForm::handler || binding.form == BindForm::text || binding.form == BindForm::async) {
            // The last one gets the block, the text or the call.
            if (parameters.empty() || parameters.back().rest)
                fail_at(binding.line, "handler-needs-parameter",
                        {{"bind", binding.spelled}, {"name", binding.function}});
            // A function with 3 parameters leaves 2 for the arguments of the line. A rest
            // parameter can't take the reserved place, as it would gather several values.
            parameters = parameters.first(parameters.size() - 1);
        }
        if (!binding.closer.empty()) binding.closer = bound_function(binding, binding.closer).name;
        if (binding.list) check_list(binding, parameters);

        const std::string name = binding.name;
        // Bindings enter the table one at a time, so this finds a clash with an earlier pass as
        // well as one between two pending lines. Pushed code may bind a keyword anew.
        if (table.keywords.contains(name) && declarer != Declarer::push)
            fail_at(binding.line, "keyword-bound-twice", {{"keyword", capital_letters(name_after_last_dot(name))}});
        // Changed to the full name only now, because the messages above quote the name as it was
        // written.
        binding.function = function.name;
        table.keywords[name] = std::move(binding);
    }

    // The entries of the list fill the parameters from the front. With 3 parameters, a list of 2
    // is fine if the third isn't required, and a list of 4 is refused.
    static void check_list(const KeywordBinding& binding, std::span<const Parameter> parameters) {
        if (binding.list->size() > parameters.size())
            fail_at(binding.line, "bind-too-many-arguments",
                    {{"bind", binding.spelled}, {"name", binding.function}, {"count", parameters.size()}});
        // The check above has to come first: subspan may not start beyond the end.
        for (const Parameter& parameter : parameters.subspan(binding.list->size()))
            if (parameter.required())
                fail_at(binding.line, "bind-missing-parameter", {{"bind", binding.spelled}, {"name", parameter.name}});
    }

    void finish(FunctionDeclaration& function) {
        AllowList& allow = function.allow;
        // Items that are all full names of functions are taken as they stand, without a search. An
        // empty list passes this test too and gives no modifiers.
        if (std::ranges::all_of(allow.items, [&](const std::string& item) { return table.functions.contains(item); }))
            allow.modifiers = allow.items;
        else
            work_out(allow, function, "FUNCTION " + function.spelled);
        // The target must be one of the function's own parameters, and not one that is itself a
        // rest parameter.
        const auto takes_rest = [&](const Parameter& one) { return one.name == allow.rest_target && !one.rest; };
        if (!allow.rest_target.empty() && std::ranges::none_of(function.parameters, takes_rest))
            fail_at(function.line, "allow-rest-unknown", {{"function", function.spelled}, {"name", allow.rest_target}});

        // A wrong type of a parameter or result is reported at the line of the function.
        for (const Parameter& parameter : function.parameters) check_type(parameter.type, function, function.line);
        check_type(function.result_type, function, function.line);
    }

    Names modifiers_named(const std::string& item, std::string_view path) const {
        // A function of that name wins. Otherwise the item is taken for a namespace, and stands
        // for all functions directly in it.
        if (const auto* function = table.find_function(path, item)) return {function->name};
        const auto inside = [&](const std::string& space) { return directly_in(table.functions, space); };
        return search_outwards(path, item, inside).value_or(Names());
    }

    /// Keywords outside all namespaces need no ALLOW.
    Names keywords_named(const std::string& item, std::string_view path) const {
        const auto itself_or_inside = [&](const std::string& name) -> std::optional<Names> {
            // A keyword without a dot isn't matched here, but the same word may still name a
            // namespace that holds keywords.
            if (name.find('.') != name.npos && keywords.contains(name)) return Names{name};
            return directly_in(keywords, name);
        };
        return search_outwards(path, item, itself_or_inside).value_or(Names());
    }

    // Turns the written items into full names. An item may stand for modifiers, for keywords or
    // for both, and fails only when it stands for neither.
    void work_out(AllowList& allow, const Declaration& owner, const std::string& shown) const {
        // Emptied first, since run goes over all functions of the table, and an earlier pass may
        // have filled these lists.
        allow.modifiers.clear();
        allow.keywords.clear();
        for (const std::string& item : allow.items) {
            const Names its_modifiers = modifiers_named(item, owner.path),
                        its_keywords = keywords_named(item, owner.path);
            if (its_modifiers.empty() && its_keywords.empty())
                fail_at(owner.line, "bind-unknown-modifier", {{"bind", shown}, {"name", item}});
            // Two keywords that end in the same word clash even when they come from different
            // items, because a line inside the block couldn't tell them apart.
            for (const std::string& name : its_keywords)
                if (!admit(allow.keywords, name))
                    fail_at(owner.line, "bind-keywords-clash",
                            {{"bind", shown}, {"keyword", capital_letters(name_after_last_dot(name))}});
            for (const std::string& name : its_modifiers)
                if (!admit(allow.modifiers, name))
                    fail_at(owner.line, "bind-modifiers-clash", {{"bind", shown}, {"name", name_after_last_dot(name)}});
        }
    }

    void check_type(const std::string& written, const Declaration& owner, std::uint32_t line) const {
        constexpr std::string_view built_in[] = {"any",        "boolean", "integer", "float", "string",
                                                 "coordinate", "vector",  "range",   "array", "map",
                                                 "function",   "future",  "error"};
        // No type was written, so there is nothing to look up.
        if (written.empty()) return;
        const std::string name = small_letters(written);
        // Types are searched from around the owner outwards and in small letters, while the
        // message shows the name as it was written.
        if (std::ranges::count(built_in, name) == 0 && !table.find_type(path_around(owner.name), name))
            fail_at(line, "unknown-type", {{"name", written}});
    }

    Basic2Declarations& table;
    // Decides whether a keyword that is bound already may be bound again.
    const Declarer declarer;
    NameSet keywords;  // bound or pending: an ALLOW list may name those of later lines
};

}  // namespace

void finish_declarations(Basic2Declarations& table, Declarer declarer) { FinishingPass(table, declarer).run(); }

}  // namespace vorex::basic2
