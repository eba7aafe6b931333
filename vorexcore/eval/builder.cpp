#include "vorexcore/eval/builder.h"

#include <algorithm>

#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/context.h"
#include "vorexerror/ascii.h"

namespace vorex {
namespace {

/// A statement that stores into the name of its FUNCTION.
struct OwnValue : StmtDetail {
    explicit OwnValue(Stmt storing) : storing(std::move(storing)) {}
    const Stmt storing;
};

Stmt noting_own_value(Stmt storing) {
    Stmt made{.at = storing.at, .unbuffered = storing.unbuffered};
    made.run = [](const Stmt& s, ExecContext& c) {
        const Stmt& storing = static_cast<const OwnValue&>(*s.detail).storing;
        storing.run(storing, c);
        c.control.frame->has_value = true;
    };
    made.detail = std::make_shared<OwnValue>(std::move(storing));
    return made;
}

}  // namespace

Builder::Builder(Program& program, Names& top_level, std::string_view text, std::span<const SourceLine> origins)
    : program(program), origins(origins), lines(text), main_body{top_level, {}, nullptr} {
    for (Symbol* name : top_level.list) main_body.slots.emplace(name, std::ssize(main_body.slots));
}

// ---- names and literals ----

std::string Builder::name(Pair ident) { return capital_letters(ident.text()); }

std::string Builder::unquoted(Pair string) {
    const std::string_view written = string.text();
    std::string text;
    for (std::size_t at = 1; at + 1 < written.size(); at += written.substr(at, 2) == "\"\"" ? 2 : 1)
        text += written[at];
    return text;
}

std::uint8_t Builder::handle(Pair file_handle) {
    const auto number = parse_integer(file_handle.text().substr(1));
    return number && *number <= 255 ? static_cast<std::uint8_t>(*number) : 0;
}

int Builder::slot(Symbol* name) {
    const auto [found, fresh] = body->slots.try_emplace(name, static_cast<int>(body->names.list.size()));
    if (fresh) body->names.list.push_back(name);
    if (body->mentioned) body->mentioned->push_back(found->second);
    return found->second;
}

Symbol* Builder::in_space(const std::string& name) {
    return space.empty() || name.find('.') != std::string::npos ? nullptr : program.intern(space + "." + name);
}

bool Builder::is_by_reference(const Expr& variable) const {
    const Function* function = body->function;
    return function && function->any_by_reference && static_cast<std::size_t>(variable.slot) < function->parameters &&
           function->by_reference[static_cast<std::size_t>(variable.slot)];
}

// ---- statements ----

SourcePosition Builder::position(Pair pair) {
    const auto [line, column] = lines.find(pair.begin());
    if (line > origins.size()) return {nullptr, line, column};
    return {origins[line - 1].file, origins[line - 1].line, column};
}

void Builder::build(Pair pair, Stmt& made) {
    const StatementRule& rule = statement_rule(pair.rule());
    if (!rule.build) return build(pair.child(), made);  // a group of statements
    made.unbuffered = rule.unbuffered;
    const std::size_t own = body->own.size();
    const bool outside = std::exchange(body->stores_own, false);
    rule.build(pair, made, *this);
    body->own.resize(own);
    if (std::exchange(body->stores_own, outside)) made = noting_own_value(std::move(made));
}

Block Builder::block(Pair pair) {
    Block built;
    if (!pair) return built;
    built.statements.reserve(static_cast<std::size_t>(std::ranges::distance(pair.children())));
    for (Pair statement : pair.children()) {
        if (statement.rule() != classic::statement) continue;
        Stmt& made = built.statements.emplace_back();
        made.at = position(statement);
        const Pair inner = statement.child();
        build(inner, made);
        if (inner.rule() == classic::control_stmt && inner.child().rule() == classic::label_stmt)
            built.labels.emplace_back(made.symbol, built.statements.size() - 1);
    }
    return built;
}

Block Builder::block(Pair pair, std::vector<int>& mentioned) {
    std::vector<int>* const outside = std::exchange(body->mentioned, &mentioned);
    Block built = block(pair);
    body->mentioned = outside;
    std::ranges::sort(mentioned);
    const auto twice = std::ranges::unique(mentioned);
    mentioned.erase(twice.begin(), twice.end());
    if (outside) outside->insert(outside->end(), mentioned.begin(), mentioned.end());
    return built;
}

Block Builder::single(Pair inline_statement) {
    Block built;
    Stmt& made = built.statements.emplace_back();
    made.at = position(inline_statement);
    build(inline_statement.child(), made);
    return built;
}

Block Builder::main(Pair program) {
    Block built = block(program);
    if (front.empty()) return built;
    const std::size_t moved = front.size();
    for (auto& [name, place] : built.labels) place += moved;
    std::ranges::move(built.statements, std::back_inserter(front));
    built.statements = std::move(front);
    return built;
}

std::shared_ptr<Function> Builder::procedure(Symbol* name, std::span<const Parameter> parameters, Pair block,
                                             SourcePosition at) {
    auto made = std::make_shared<Function>();
    made->name = name;
    made->parameters = parameters.size();
    made->defined_at = at;
    for (const Parameter& parameter : parameters) {
        made->names.list.push_back(parameter.name);  // one that is named twice has two slots: the last is read
        made->by_reference.push_back(parameter.by_reference);
        made->any_by_reference |= parameter.by_reference;
    }
    Body inside{made->names, {}, made.get(), {made->names.list.begin(), made->names.list.end()}};
    for (std::size_t i = 0; i < parameters.size(); ++i) inside.slots[parameters[i].name] = static_cast<int>(i);
    Body* const outside = std::exchange(body, &inside);
    std::string_view own = name->name;
    own.remove_prefix(own.find_last_of(":.") + 1);  // no such sign: npos + 1 is 0
    made->own_slot = slot(program.intern(own));
    if (name->name.find("::") != std::string::npos) made->self_slot = slot(program.intern("SELF"));
    made->body = this->block(block);
    body = outside;
    return made;
}

}  // namespace vorex
