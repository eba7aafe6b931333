// BEHAVIOR blocks.
#include "vorexcore/host/sprites/behaviors.h"

#include <fmt/format.h>

#include "vorexcore/eval/behavior_commands.h"
#include "vorexcore/eval/choices.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

/// An ONCOLLISION or AFTERCOLLISION block. It becomes a SUB, named after the behaviour, when that is defined.
struct Handler {
    CollisionPhase phase;
    std::shared_ptr<Function> body;
    std::string_view waits = {};  // the first statement in it that would
    SourcePosition waits_at = {};

    std::string_view keyword() const { return phase == CollisionPhase::On ? "ONCOLLISION" : "AFTERCOLLISION"; }
};

struct Line {
    SourcePosition at;
    std::variant<CommandPiece, Handler> what;
};

struct Section {
    SourcePosition at;
    Expr name;
    std::vector<Expr> includes;
    Choices<Line> body = {};
    std::vector<WrittenParameter> parameters = {};  // of all lines, whether or not they will be chosen
};

struct Sections : StmtDetail {
    std::vector<Section> all;
};

// ---- running ----

/// Nothing of it counts unless all of it does.
void define(const Section& section, ExecContext& c) {
    c.position = &section.at;
    const std::string name = display(section.name.eval(c));
    const std::vector<std::string> includes = included_names(section.includes, c);

    std::vector<BehaviorCmd> commands;
    std::vector<std::pair<std::string, const Function*>> handlers;
    auto take = [&](const Line& line) {
        c.position = &line.at;
        const auto* handler = std::get_if<Handler>(&line.what);
        if (!handler) return commands.push_back(convert_behavior_command(std::get<CommandPiece>(line.what), c));
        if (!handler->waits.empty()) {
            c.position = &handler->waits_at;
            return c.report(handler->keyword(), Report::collision_block_waits,
                            {handler->waits, handler->keyword(), name});
        }
        std::string sub = fmt::format("__BEH_{}_{}_{}", upper_case(name), handler->keyword(), handlers.size());
        commands.push_back(BehaviorCmd::Collision{handler->phase, sub});
        handlers.emplace_back(std::move(sub), handler->body.get());
    };
    section.body.each(c, take);

    BehaviorParams defaults;
    for (const WrittenParameter& parameter : section.parameters) {
        if (c.stopped()) return;
        c.position = &parameter.at;
        if (auto value = behavior_param_value(parameter.name, parameter.default_.eval(c), "BEHAVIOR", c))
            defaults.emplace(parameter.name, *std::move(value));
    }
    if (c.stopped()) return;

    c.position = &section.at;
    if (!define_behavior(c, name, includes, std::move(commands), std::move(defaults))) return;
    for (const auto& [sub, body] : handlers) c.program.intern(sub)->function.store(body, std::memory_order_release);
}

void define_behaviors(const Stmt& s, ExecContext& c) {
    for (const Section& section : static_cast<const Sections&>(*s.detail).all)
        if (!c.stopped()) define(section, c);
    c.position = &s.at;
}

// ---- building ----

Pair first_wait(Pair pair) {
    const RuleNumber rule = pair.rule();
    if (rule == classic::pause_stmt || rule == classic::delay_stmt || rule == classic::yield_stmt) return pair;
    if (rule != classic::expression)
        for (Pair child : pair.children())
            if (const Pair found = first_wait(child)) return found;
    return {};
}

Handler build_handler(Pair pair, Builder& b) {
    Handler made{pair.rule() == classic::behavior_oncollision ? CollisionPhase::On : CollisionPhase::After, {}};
    const SourcePosition at = b.position(pair);
    if (const Pair wait = first_wait(pair)) {
        made.waits = wait.rule() == classic::pause_stmt   ? "PAUSE"
                     : wait.rule() == classic::yield_stmt ? "YIELD"
                     : wait.find(classic::delay_until)    ? "DELAY UNTIL"
                                                          : "DELAY";
        made.waits_at = b.position(wait);
    }
    made.body = b.procedure(b.program.intern(made.keyword()), {}, pair.find(classic::block), at);
    return made;
}

Section build_section(Pair pair, Builder& b) {
    Section made{b.position(pair), title_node(b.expression(pair.child())),
                 b.expressions(pair.find(classic::includes_clause))};
    auto line = [&](Pair written) -> Line {
        const SourcePosition at = b.position(written);
        if (written.rule() == classic::behavior_collision) return {at, build_handler(written.child(), b)};
        return {at, build_behavior_command(written.child(), b, made.parameters)};
    };
    made.body = Choices<Line>(pair.find(classic::behavior_body), b, line);
    return made;
}

void build_behavior(Pair pair, Stmt& made, Builder& b) {
    auto sections = std::make_shared<Sections>();
    if (pair.child().rule() == classic::expression) sections->all.push_back(build_section(pair, b));
    for (Pair child : pair.children())
        if (child.rule() == classic::behavior_named_block) sections->all.push_back(build_section(child, b));
    made.detail = std::move(sections);
    made.run = define_behaviors;
}

constexpr StatementRule rules[] = {{classic::behavior_def, build_behavior}};

}  // namespace

const std::span<const StatementRule> behavior_statements = rules;

}  // namespace vorex
