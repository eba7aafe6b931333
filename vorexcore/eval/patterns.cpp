// PATTERN blocks, and patterns from files.
#include "vorexcore/eval/patterns.h"

#include "vorexcore/eval/choices.h"
#include "vorexcore/eval/formula.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/host/sprites/behaviors.h"

namespace vorex {
namespace {

using Step = PatternRunStep;

// ---- steps as they are written ----

/// Literals are constants; all else is worked out each time the step needs it.
class StepBuilder {
public:
    StepBuilder(Builder& b, SourcePosition at) : b(b), at(at) {}

    Step step(Pair pair) {
        if (const Pair wait = pair.find(classic::pattern_waitfor_step)) {
            std::vector<Expr> values = b.expressions(wait);
            Step::WaitFor made{value(std::move(values[0])), {}};
            if (values.size() > 1) made.timeout = value(std::move(values[1]));
            return {std::move(made)};
        }
        if (const Pair given = pair.find(classic::pattern_command_step)) {
            Step::Command made = command(given.child());
            made.when = when(given);
            return {std::move(made)};
        }
        const Pair behavior = pair.find(classic::pattern_behavior_step);
        Step::Behavior made{inside(behavior), {}, when(behavior)};
        if (const Pair duration = behavior.find(classic::pattern_duration_clause)) made.duration = inside(duration);
        return {std::move(made)};
    }

private:
    Step::Command command(Pair pair) {
        using Command = Step::Command;
        switch (pair.rule()) {
            case classic::pattern_show_cmd: return {Command::SHOW};
            case classic::pattern_hide_cmd: return {Command::HIDE};
            case classic::pattern_disable_cmd: return {Command::DISABLE};
            case classic::pattern_solid_cmd: return {Command::SOLID};
            case classic::pattern_ghost_cmd: return {Command::GHOST};
            case classic::pattern_fade_cmd:
                if (!pair.child()) return {Command::FADE};
                return {.kind = Command::FADE, .speed = inside(pair)};
            case classic::pattern_retag_cmd: return {Command::RETAG, inside(pair)};
            case classic::pattern_gotopattern_cmd: return {Command::GOTO_PATTERN, inside(pair)};
            default: return {Command::EVENT, inside(pair), {}, bool(pair.find(classic::pattern_bevent_sync))};
        }
    }

    std::optional<StepValue> when(Pair step) {
        const Pair clause = step.find(classic::pattern_when_clause);
        return clause ? std::optional(inside(clause)) : std::nullopt;
    }
    StepValue inside(Pair pair) { return value(b.expression(pair.child())); }
    StepValue value(Expr value) {
        if (value.kind <= ExprKind::String) return std::move(value.literal);
        const auto made = std::make_shared<Formula>(std::move(value), at, b.program);
        made->vouch();
        return made;
    }

    Builder& b;
    SourcePosition at;
};

struct Line {
    SourcePosition at;
    Step step;
};

struct Definition : StmtDetail {
    Expr name;
    std::vector<Expr> includes;
    Choices<Line> body;
    bool loop = false;
};

void define(const Stmt& s, ExecContext& c) {
    const auto& definition = static_cast<const Definition&>(*s.detail);
    const std::string name = display(definition.name.eval(c));
    const std::vector<std::string> includes = included_names(definition.includes, c);
    std::vector<Step> steps;
    auto take = [&](const Line& line) { steps.emplace_back(line.step).at = &line.at; };
    definition.body.each(c, take);
    c.position = &s.at;
    if (!c.stopped()) define_pattern(c, name, includes, std::move(steps), definition.loop);
}

void build_pattern(Pair pair, Stmt& made, Builder& b) {
    auto definition = std::make_shared<Definition>();
    definition->name = title_node(b.expression(pair.child()));
    definition->includes = b.expressions(pair.find(classic::includes_clause));
    definition->loop = bool(pair.find(classic::pattern_loop_mod));
    auto line = [&](Pair written) {
        const SourcePosition at = b.position(written);
        return Line{at, StepBuilder(b, at).step(written)};
    };
    definition->body = Choices<Line>(pair.find(classic::pattern_body), b, line);
    made.detail = std::move(definition);
    made.run = define;
}

constexpr StatementRule rules[] = {{classic::pattern_def, build_pattern}};

// ---- steps from a file ----

/// Faults in them are reported where the file was loaded.
class FileReader final : public PatternReader {
public:
    FileReader(ExecContext& c, bool is_save) : c(c), at(c.where()), is_save(is_save) {}

    DeferredPointer defer(const saved::Expr& value) override { return read(value); }

    const std::vector<PatternStep>* branch(const PatternStep& step) override {
        if (const auto* choice = step.value.get_if<PatternStep::If>()) {
            for (const PatternBranch& branch : choice->branches)
                if (truthy(now(branch.condition))) return &branch.steps;
            return choice->else_body ? &*choice->else_body : nullptr;
        }
        const auto& select = *step.value.get_if<PatternStep::Select>();
        const GameValue subject = now(select.selector);
        for (const PatternCase& one : select.cases)
            for (const saved::CaseExpr& label : one.labels)
                if (matches(label, subject)) return &one.steps;
        return select.else_body ? &*select.else_body : nullptr;
    }

private:
    std::shared_ptr<const Formula> read(const saved::Expr& value) {
        const auto made = std::make_shared<Formula>(value, at, c.program);
        if (!is_save)
            made->vouch();
        else if (const Symbol* called = made->foreign_call())
            c.report(Report::saved_pattern_calls, {called->name});
        return made;
    }
    GameValue now(const saved::Expr& value) {
        const auto formula = read(value);
        return c.stopped() ? GameValue() : formula->value(c);
    }
    Expr literal(const saved::Expr& value) {
        Expr made{.literal = now(value)};
        choose_evaluator(made);
        return made;
    }

    bool matches(const saved::CaseExpr& label, const GameValue& subject) {
        using Case = saved::CaseExpr;
        if (const auto* one = label.value.get_if<Case::Value>())
            return CaseItem{CaseItem::value, Op::Eq, {literal(one->value)}}.matches(subject, c);
        if (const auto* range = label.value.get_if<Case::Range>())
            return CaseItem{CaseItem::range, Op::Eq, {literal(range->start), literal(range->end)}}.matches(subject, c);
        const auto& is = *label.value.get_if<Case::Is>();
        return is.op >= BinOp::Eq && is.op <= BinOp::Ge &&
               CaseItem{CaseItem::comparison, static_cast<Op>(is.op), {literal(is.expr)}}.matches(subject, c);
    }

    ExecContext& c;
    const SourcePosition at;
    const bool is_save;
};

}  // namespace

const std::span<const StatementRule> pattern_statements = rules;

std::vector<PatternRunStep> load_steps(const SavedPattern& pattern, bool is_save, ExecContext& context) {
    FileReader reader(context, is_save);
    return run_steps(pattern.steps, reader);
}

}  // namespace vorex
