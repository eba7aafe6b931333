// Command lines and values: chains with `##`, bound keywords, calls without brackets, modifiers with `!!`.
#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "vorexbasic/front/names.h"
#include "vorexbasic/front/resolver.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

using Kind = Basic2Expr::Kind;

/// A function with lines has chains of its own.
bool uses_chain_value(Pair pair) {
    if (pair.rule() == rule::closure) return false;
    for (const Pair child : pair.children())
        if (uses_chain_value(child)) return true;
    return pair.rule() == rule::chain_value;
}

/// Whether these atoms are a function written in place, in brackets or not.
bool is_function(Atoms atoms) {
    if (atoms.size() > 1) return has_operator(atoms, 1, "=>");
    if (atoms[0].rule() != rule::paren) return atoms[0].rule() == rule::closure;
    const auto items = children_of(atoms[0]);
    return items.size() == 1 && is_function(children_of(items[0]));
}

bool has_dot(Atoms atoms, std::size_t at) {
    return has_operator(atoms, at, ".") || has_rule(atoms, at, rule::dot_word);
}
bool begins_with_name_and_equals(Atoms atoms) { return has_rule(atoms, 0, rule::ident) && has_operator(atoms, 1, "="); }

/// What the first words might be as a keyword, the longest first: "draw line", "draw".
std::vector<std::string> head_phrases(Atoms atoms) {
    std::vector<std::string> phrases;
    for (std::size_t at = 0; at < 4 && has_rule(atoms, at, rule::ident); ++at)
        phrases.push_back((at == 0 ? "" : phrases.back() + " ") + small_letters(atoms[at].text()));
    std::ranges::reverse(phrases);
    return phrases;
}

std::string shown_keyword(std::string_view name) { return capital_letters(name_after_last_dot(name)); }

/// "`A`, `B` or `c`": the keywords and functions inside which a keyword can be used.
std::string blocks_allowing(const Basic2Declarations& table, std::string_view words) {
    std::vector<std::string> places;
    const auto note = [&](const AllowList& allow, const std::string& name) {
        const std::string shown = "`" + name + "`";
        if (std::ranges::count(allow.keywords, words, name_after_last_dot) > 0 &&
            (places.empty() || places.back() != shown))
            places.push_back(shown);
    };
    for (const auto& [name, binding] : table.keywords) note(binding.allow, shown_keyword(name));
    for (const auto& [name, function] : table.functions) note(function.allow, function.spelled);
    if (places.empty()) return "a block that allows it";
    if (places.size() == 1) return places[0];
    return fmt::format("{} or {}", fmt::join(places.begin(), places.end() - 1, ", "), places.back());
}

}  // namespace

Resolver::WrittenChain Resolver::split_chain(Pair chain) {
    WrittenChain stages;
    for (const Pair pair : chain.children()) {
        WrittenStage& stage = stages.emplace_back(WrittenStage{pair});
        for (const Pair part : pair.children()) {
            if (part.rule() == rule::expr)
                stage.expressions.push_back(children_of(part));
            else
                stage.modifiers = children_of(part);
        }
    }
    return stages;
}

Chain Resolver::resolve_value(Pair pair) {
    WrittenChain written = split_chain(pair);
    Chain chain;
    chain.push_back(value_stage(written[0]));
    add_later_stages(chain, written);
    return chain;
}

Basic2Stage Resolver::value_stage(const WrittenStage& stage) {
    if (uses_chain_value(stage.pair)) fail_at(line, "chain-value-without-previous");
    if (auto async = async_stage(stage)) return std::move(*async);
    if (stage.expressions.size() > 1) fail_at(line, "single-expression-expected");
    Basic2Stage resolved = expression_stage(builder.expression(stage.head()));
    if (stage.modifiers.empty()) return resolved;

    const Basic2Expr& value = resolved.arguments[0];
    const auto* function =
        value.kind == Kind::call ? table.find_function(path(), dotted_name(value.operands[0])) : nullptr;
    if (!function) fail_at(line, "single-expression-expected");
    resolved.modifiers = function_modifiers(stage, *function);
    return resolved;
}

Basic2Statement Resolver::command_statement(WrittenChain written) {
    Basic2Statement statement{Basic2Statement::Kind::chain, line};
    const Basic2Stage& first = statement.value.emplace_back(resolve_stage(written[0], true, statement.bound_names));
    if (first.kind == Basic2Stage::Kind::keyword && table.keywords.at(first.name).opens_block()) {
        if (written.size() > 1) fail_at(line, "block-header-chained");
        statement.kind = Basic2Statement::Kind::keyword;
    }
    add_later_stages(statement.value, written);
    return statement;
}

void Resolver::add_later_stages(Chain& chain, WrittenChain& written) {
    for (WrittenStage& next : std::span(written).subspan(1)) {
        std::vector<std::string> bound_names;
        const Basic2Stage& stage = chain.emplace_back(resolve_stage(next, false, bound_names));
        if (stage.kind == Basic2Stage::Kind::keyword && table.keywords.at(stage.name).opens_block())
            fail_at(line, "block-in-chain", {{"keyword", shown_keyword(stage.name)}});
    }
}

Basic2Stage Resolver::resolve_stage(WrittenStage& stage, bool first, std::vector<std::string>& bound_names) {
    const Atoms head = stage.head();
    if (!first && stage.is_one_expression() && is_function(head)) {
        Arguments chain_value(1, {Kind::chain_value});
        return expression_stage(make_call(builder.expression(head), std::move(chain_value), line));
    }
    if (uses_chain_value(stage.pair) == first)
        fail_at(line, first ? "chain-value-without-previous" : "stage-ignores-chain-value");
    if (auto async = async_stage(stage)) return std::move(*async);

    const auto phrases = head_phrases(head);
    for (auto phrase = phrases.begin(); phrase != phrases.end(); ++phrase) {
        const std::size_t words = phrases.end() - phrase;
        // With a dot behind it, the last word is something that has members.
        const KeywordBinding* binding = has_dot(head, words) ? nullptr : visible_keyword(*phrase);
        if (!binding) continue;
        auto for_future = words > 1 ? stage_for_future(stage, phrase[1]) : std::vector<Basic2Stage>();
        Basic2Stage resolved = keyword_stage(stage, *binding, bound_names);
        resolved.for_future = std::move(for_future);
        return resolved;
    }
    if (phrases.empty() || has_dot(head, 1)) return plain_stage(stage, first);

    const FunctionDeclaration* function = table.find_function(path(), phrases.back());
    if (!function) refuse_hidden_keyword(phrases);
    const bool uses_result = has_rule(head, 1, rule::paren) && (has_dot(head, 2) || has_rule(head, 2, rule::paren));
    return function && !uses_result ? call_stage(stage, *function) : plain_stage(stage, first);
}

std::optional<Basic2Stage> Resolver::async_stage(const WrittenStage& stage) {
    if (stage.modifiers.empty() || stage.expressions.size() > 1 || !has_operator(stage.head(), 0, "async")) return {};
    const auto binding = table.keywords.find("async");
    if (binding == table.keywords.end()) fail_at(line, "async-takes-no-modifiers");
    Basic2Stage resolved = expression_stage(builder.expression(stage.head()));
    if (resolved.arguments[0].kind != Kind::async) fail_at(line, "async-needs-call");
    resolved.kind = Basic2Stage::Kind::async_call;
    resolved.name = binding->first;
    resolved.modifiers = resolve_modifiers(stage, binding->second.allow, "ASYNC");
    return resolved;
}

Basic2Stage Resolver::keyword_stage(WrittenStage& stage, const KeywordBinding& binding,
                                    std::vector<std::string>& bound_names) {
    const std::string shown = shown_keyword(binding.name);
    drop_words(stage, std::ranges::count(shown, ' ') + 1, shown);
    if (binding.form == BindForm::block || binding.form == BindForm::scope)
        bound_names = take_bound_names(stage, shown);
    if (binding.form == BindForm::scope && bound_names.size() > 1)
        fail_at(line, "scope-takes-one-name", {{"keyword", shown}});

    Basic2Stage resolved{Basic2Stage::Kind::keyword, binding.name, arguments_of(stage)};
    resolved.modifiers = resolve_modifiers(stage, binding.allow, shown);
    if (binding.form == BindForm::text) {
        const auto& blocks = source.file().text_blocks;
        const auto block = blocks.find(source.line_of(stage.pair));
        if (block == blocks.end()) fail_at(line, "text-block-missing", {{"keyword", shown}});
        resolved.text_block = block->second;
    }
    return resolved;
}

Basic2Stage Resolver::call_stage(WrittenStage& stage, const FunctionDeclaration& function) {
    std::vector<Modifier> modifiers = function_modifiers(stage, function);
    const Atoms head = stage.head();
    const bool in_brackets = stage.expressions.size() == 1 && head.size() == 2 && has_rule(head, 1, rule::paren);
    Basic2Expr callee = make_name(small_letters(head[0].text()));
    if (!in_brackets) drop_words(stage, 1, capital_letters(function.name));
    Arguments arguments = in_brackets ? builder.arguments(head[1]) : arguments_of(stage);
    Basic2Stage resolved = expression_stage(make_call(std::move(callee), std::move(arguments), line));
    resolved.name = function.name;
    resolved.modifiers = std::move(modifiers);
    return resolved;
}

Basic2Stage Resolver::plain_stage(const WrittenStage& stage, bool first) {
    const Atoms head = stage.head();
    const bool goes_on = has_rule(head, 1, rule::paren) || has_rule(head, 1, rule::op) ||
                         has_rule(head, 1, rule::word_op) || has_dot(head, 1);
    if (has_rule(head, 0, rule::ident) && !goes_on) {
        const bool is_hidden = table.functions.contains(small_letters(head[0].text()));
        fail_at(line, is_hidden ? "word-hidden" : "unknown-word", {{"word", head[0].text()}});
    }
    if (!stage.is_one_expression()) fail_at(line, "arguments-need-keyword");
    Basic2Expr value = builder.expression(head);
    if (first && value.kind != Kind::call && value.kind != Kind::async) fail_at(line, "statement-does-nothing");
    return expression_stage(std::move(value));
}

void Resolver::drop_words(WrittenStage& stage, std::size_t count, const std::string& shown) const {
    auto& head = stage.expressions[0];
    head.erase(head.begin(), head.begin() + count);
    if (!head.empty()) return;
    if (stage.expressions.size() > 1) fail_at(line, "comma-after-keyword", {{"keyword", shown}});
    stage.expressions.clear();
}

/// The one or two names of `FOR key, value = table`.
std::vector<std::string> Resolver::take_bound_names(WrittenStage& stage, const std::string& shown) const {
    std::vector<std::string> names;
    auto& expressions = stage.expressions;
    if (expressions.size() > 1 && expressions[0].size() == 1 && has_rule(expressions[0], 0, rule::ident) &&
        begins_with_name_and_equals(expressions[1])) {
        names.push_back(small_letters(expressions[0][0].text()));
        expressions.erase(expressions.begin());
    }
    if (!expressions.empty() && begins_with_name_and_equals(expressions[0])) {
        auto& head = expressions[0];
        names.push_back(small_letters(head[0].text()));
        head.erase(head.begin(), head.begin() + 2);
        if (head.empty()) fail_at(line, "binder-needs-source", {{"keyword", shown}});
    }
    return names;
}

Arguments Resolver::arguments_of(const WrittenStage& stage) {
    Arguments arguments;
    for (const auto& atoms : stage.expressions) arguments.push_back(builder.argument(atoms));
    return arguments;
}

std::vector<Modifier> Resolver::function_modifiers(const WrittenStage& stage, const FunctionDeclaration& function) {
    if (stage.modifiers.empty()) return {};
    const std::string shown = capital_letters(function.name);
    if (function.allow.modifiers.empty() && function.allow.rest_target.empty())
        fail_at(line, "function-takes-no-modifiers", {{"function", shown}});
    return resolve_modifiers(stage, function.allow, shown);
}

std::vector<Modifier> Resolver::resolve_modifiers(const WrittenStage& stage, const AllowList& allow,
                                                  const std::string& shown) {
    std::vector<Modifier> modifiers;
    for (const Pair pair : stage.modifiers) {
        const Pair written = pair.child();
        const std::string name =
            written.rule() == rule::path ? joined_words(written, ".") : small_letters(written.text());
        const auto refuse = [&](std::string_view code) {
            fail_at(source.line_of(pair), code, {{"modifier", name}, {"keyword", shown}});
        };

        const FunctionDeclaration* meant = table.find_function(path(), name);
        auto allowed = meant ? std::ranges::find(allow.modifiers, meant->name) : allow.modifiers.end();
        if (allowed == allow.modifiers.end()) allowed = std::ranges::find(allow.modifiers, name, name_after_last_dot);
        if (allowed != allow.modifiers.end()) {
            modifiers.push_back({*allowed, builder.arguments(pair.find(rule::paren))});
            continue;
        }

        if (allow.rest_target.empty() || name.find('.') != name.npos) refuse("modifier-not-allowed");
        Arguments values = builder.arguments(pair.find(rule::paren));
        if (values.size() > 1) refuse("modifier-takes-one-value");
        if (!values.empty() &&
            (values[0].spread || begins_with_name_and_equals(children_of(pair.find(rule::paren).child()))))
            refuse("modifier-takes-one-value");
        for (const Modifier& earlier : modifiers)
            if (!earlier.rest_target.empty() && earlier.name == name) refuse("modifier-given-twice");
        modifiers.push_back({name, std::move(values), allow.rest_target});
    }
    return modifiers;
}

/// Of a line that has only one word more than a keyword that takes a future; that word may have an index.
std::vector<Basic2Stage> Resolver::stage_for_future(const WrittenStage& stage, const std::string& keyword) {
    const KeywordBinding* binding = visible_keyword(keyword);
    const Atoms rest = stage.head().subspan(std::ranges::count(keyword, ' ') + 1);
    const bool is_variable = rest.size() == 1 || (rest.size() == 2 && rest[1].rule() == rule::paren);
    if (!binding || !stage.is_one_expression() || !is_variable) return {};
    const auto& parameters = table.functions.at(binding->function).parameters;
    if (parameters.empty() || !is_word(parameters[0].type, "future")) return {};
    return {{Basic2Stage::Kind::keyword, binding->name, {builder.expression(rest)}}};
}

const KeywordBinding* Resolver::visible_keyword(std::string_view words) const {
    for (const Frame& frame : frames | std::views::reverse) {
        if (!frame.allow) continue;
        const auto& allowed = frame.allow->keywords;
        if (const auto name = std::ranges::find(allowed, words, name_after_last_dot); name != allowed.end())
            return &table.keywords.at(*name);
        if (frame.runs_apart()) break;
    }
    const auto everywhere = table.keywords.find(words);
    return everywhere == table.keywords.end() ? nullptr : &everywhere->second;
}

void Resolver::refuse_hidden_keyword(const std::vector<std::string>& phrases) const {
    for (const std::string& phrase : phrases)
        for (const auto& [name, binding] : table.keywords)
            if (name.ends_with(phrase) && name_after_last_dot(name) == phrase)
                fail_at(line, "keyword-outside-block",
                        {{"keyword", capital_letters(phrase)}, {"blocks", blocks_allowing(table, phrase)}});
}

}  // namespace vorex::basic2
