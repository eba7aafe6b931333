// Runs the text of a program and shows what became of its variables.
#pragma once
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "tests/support/basic.h"
#include "vorexcore/exec/loader.h"

namespace vorex {

/// A program that has run to its end without waiting for frames, with what it reported.
class Played {
public:
    /// The program reaches the files in the folder, and has what `prepare` gives it.
    explicit Played(std::string text, const std::filesystem::path& folder = {},
                    const std::function<void(Program&)>& prepare = {}, bool assigns_plainly = false) {
        basic.assigns_plainly = assigns_plainly;
        if (!folder.empty()) basic.program.loader = make_folder_loader(folder);
        basic.program.server_side = true;
        basic.context->frame_time_ms = 0;
        if (prepare) prepare(basic.program);
        const std::string answer = basic.run(std::move(text));
        basic.program.end();
        errors = basic.errors();
        if (errors.empty() && !answer.empty()) errors.push_back({.message = "syntax: " + answer});
    }

    bool failed() const { return !errors.empty(); }
    const ProgramError& error() const { return errors.at(0); }
    /// "3:5 STATEMENT: message"; empty if nothing was reported.
    std::string fault() const {
        if (!failed()) return {};
        const ProgramError& first = error();
        return std::to_string(first.line) + ":" + std::to_string(first.column) + " " +
               (first.statement ? *first.statement + ": " : "") + first.message;
    }
    /// What went wrong, or else what the program has left in R.
    std::string outcome() { return failed() ? fault() : (*this)["R"]; }
    /// The kind and text of a variable: "FLOAT 3.5".
    std::string operator[](std::string_view name) {
        return std::string(kind_name(value(name))) + " " + display(value(name));
    }
    GameValue value(std::string_view name) { return basic.context->read_by_name(name); }

private:
    TestBasic basic;
    std::vector<ProgramError> errors;
};

struct Example {
    std::string text;
    std::string outcome;
};

/// Runs each program on its own, `before` in front of it. Lines are counted from that of the example. No program may
/// notice in which way its assignments are carried out.
inline void check(std::initializer_list<Example> examples, const std::string& before = {}) {
    const auto lines_before = static_cast<std::size_t>(std::ranges::count(before, '\n'));
    for (const auto& [text, expected] : examples) {
        Played played(before + text);
        std::string outcome = played.outcome();
        if (played.failed() && played.error().line > lines_before)
            outcome = std::to_string(played.error().line - lines_before) + outcome.substr(outcome.find(':'));
        EXPECT_EQ(outcome, expected) << text.substr(0, 1000);
        EXPECT_EQ(Played(before + text, {}, {}, true).outcome(), played.outcome()) << text.substr(0, 1000);
    }
}

}  // namespace vorex
