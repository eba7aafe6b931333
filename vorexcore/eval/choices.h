// The body of a BEHAVIOR or PATTERN block: lines, and IFs and SELECTs that choose among them when the block runs.
#pragma once
#include <algorithm>
#include <optional>
#include <variant>
#include <vector>

#include "vorexcore/eval/cases.h"
#include "vorexcore/exec/context.h"

namespace vorex {

template <class Line>
class Choices {
public:
    Choices() = default;

    /// `line` makes a Line of each pair that is neither a comment nor part of a choice.
    template <class Build>
    Choices(Pair body, Builder& b, Build& line) {
        for (Pair child : body.children()) add(child, b, line);
    }

    /// Calls `take` with each line that counts now, in order.
    template <class Take>
    void each(ExecContext& c, Take& take) const {
        for (const auto& item : items) {
            if (c.stopped()) return;
            if (const Line* line = std::get_if<Line>(&item))
                take(*line);
            else if (const Choices* chosen = std::get<Choice>(item).chosen(c))
                chosen->each(c, take);
        }
    }

private:
    struct Choice {
        SourcePosition at;
        std::vector<Expr> tests;  // the conditions of an IF, or what a SELECT looks at
        std::optional<std::vector<std::vector<CaseItem>>> cases;
        std::vector<Choices> bodies;  // one for each condition or case, then that of ELSE

        const Choices* chosen(ExecContext& c) const {
            c.position = &at;
            std::size_t i = 0;
            if (cases) {
                const GameValue subject = tests[0].eval(c);
                const auto fits = [&](const CaseItem& item) { return item.matches(subject, c); };
                while (i < cases->size() && !std::ranges::any_of((*cases)[i], fits)) ++i;
            } else {
                while (i < tests.size() && !truthy(tests[i].eval(c))) ++i;
            }
            return i < bodies.size() ? &bodies[i] : nullptr;
        }
    };

    template <class Build>
    void add(Pair pair, Builder& b, Build& line) {
        const RuleNumber rule = pair.rule();
        const bool selects = rule == classic::behavior_select || rule == classic::pattern_select;
        if (selects || rule == classic::behavior_if || rule == classic::pattern_if) {
            Choice choice{.at = b.position(pair)};
            if (selects) choice.cases.emplace();
            fill(choice, pair, b, line);
            items.emplace_back(std::move(choice));
        } else if (rule != classic::block_comment) {
            items.emplace_back(line(pair));
        }
    }

    /// Tests and bodies stand in their order, however the clauses wrap them.
    template <class Build>
    static void fill(Choice& choice, Pair pair, Builder& b, Build& line) {
        for (Pair child : pair.children()) switch (child.rule()) {
                case classic::expression: choice.tests.push_back(b.expression(child)); break;
                case classic::case_expr_list: choice.cases->push_back(case_items(child, b)); break;
                case classic::behavior_body:
                case classic::pattern_body: choice.bodies.emplace_back(child, b, line); break;
                case classic::behavior_command:
                case classic::pattern_step: choice.bodies.emplace_back().add(child, b, line); break;
                default: fill(choice, child, b, line);
            }
    }

    std::vector<std::variant<Line, Choice>> items;
};

/// The texts of the expressions of an INCLUDES clause.
inline std::vector<std::string> included_names(const std::vector<Expr>& includes, ExecContext& context) {
    std::vector<std::string> names;
    for (const Expr& include : includes) names.push_back(display(include.eval(context)));
    return names;
}

}  // namespace vorex
