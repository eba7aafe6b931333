// Every operation, command, helper and builtin, called with values of every kind at every place. Nothing may crash,
// hang or trouble a sanitizer.
//
// Each line of plan.txt is one call: a name, "any" or "small", and its arguments. An argument is the word for a value
// that fits ("number", "text", "coordinate", "points", "yes", "shape", "list", "vector", "range", "function"), or "?";
// options have their name and "=" in front. The language makes the call once for each odd value that it can think of,
// in the place of the "?". With "small" it leaves out large numbers, for which the call would rightly take its time.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <set>

#include "languages.h"
#include "tests/support/game.h"
#include "vorexcore/builtins/builtin.h"
#include "vorexcore/exec/debugger.h"
#include "vorexcore/ops/signature.h"
#include "vorexcore/script/entries.h"

namespace vorex {
namespace {

/// The first report would end the program, and a program for each call would take an hour.
struct Forgiving : Debugger {
    void before_statement(ExecContext&, const SourcePosition&) override {}
    void after_statement(ExecContext&, const SourcePosition&) override {}
    bool note_error(ExecContext&, std::string_view) override { return ++reports; }
    bool defer_end(ExecContext&, std::string_view) override { return false; }
    std::atomic<std::size_t> reports = 0;
};

std::string_view fitting(ops::ParamKind kind) {
    using enum ops::ParamKind;
    switch (kind) {
        case Text:
        case TextOrTexts: return "text";
        case Coordinate: return "coordinate";
        case PointsOrMutation: return "points";
        case TrueFalse: return "yes";
        case Mutation: return "shape";
        case List: return "list";
        case Vector: return "vector";
        case Range: return "range";
        case Function: return "function";
        default: return "number";
    }
}

/// The arguments of each call of one entry.
std::vector<std::string> calls_of(const script::Entry& entry) {
    std::vector<std::string> calls;
    if (entry.builtin) {
        const std::size_t count = entry.builtin->parameter_names().size();
        for (const std::string_view other : {" number", " text", " ?"})
            for (std::size_t odd = 0; odd < std::max<std::size_t>(count, 1); ++odd) {
                std::string& call = calls.emplace_back();
                for (std::size_t place = 0; place < std::max(count, odd + 1); ++place)
                    call += place == odd ? " ?" : other;
            }
        return calls;
    }
    const ops::Signature& signature = *entry.signature;
    for (const ops::OpParam& odd : signature.parameters) {
        std::string positional, options;
        bool has_gap = false;
        for (const ops::OpParam& parameter : signature.parameters) {
            const std::string_view value = &parameter == &odd ? "?" : parameter.required ? fitting(parameter.kind) : "";
            if (value.empty())
                has_gap = true;
            else if (has_gap || &parameter >= signature.options().data())
                options += fmt::format(" {}={}", parameter.name, value);
            else
                positional += fmt::format(" {}", value);
        }
        calls.push_back(positional + options);
    }
    std::string one_more;
    for (const ops::OpParam& parameter : signature.positional_parameters())
        one_more += fmt::format(" {}", fitting(parameter.kind));
    calls.push_back(one_more + " ?");
    return calls;
}

std::string plan() {
    const std::set<std::string_view> wait_for_a_person{"pause", "input"};
    const std::set<std::string_view> take_their_time{"delay", "set_yield"};
    std::string lines;
    for (const script::Entry& entry : script::module_entries()) {
        if (entry.variable || entry.is_private || wait_for_a_person.contains(entry.name)) continue;
        for (const std::string& call : calls_of(entry))
            if (!call.ends_with("until=?"))
                lines +=
                    fmt::format("{} {}{}\n", entry.name, take_their_time.contains(entry.name) ? "small" : "any", call);
    }
    return lines;
}

TEST_P(EveryLanguage, survivesEveryCallWithEveryKindOfValue) {
    for (const auto side : {TestGame::alone, TestGame::on_server}) {
        TestGame game(side);
        const auto debugger = std::make_shared<Forgiving>();
        game.program.debugger = debugger;
        game.add_file("plan.txt", plan());
        const ScriptLanguage& language = GetParam();
        EXPECT_EQ(game.play(language.main_file, std::string(language.preamble).append(language.call_everything)), "");
        EXPECT_GT(parse_integer(game.file("out.txt")).value_or(0), 50'000);
        EXPECT_GT(debugger->reports, 1'000u);  // so the calls did get through to the statements
    }
}

}  // namespace
}  // namespace vorex
