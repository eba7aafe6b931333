// Runs the text of a program and shows what became of its variables.
#pragma once
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/system.h"

namespace vorex {

/// A program that has run, with what it reported.
class Played {
public:
    /// The program reaches the files in the folder, and has what `prepare` gives it.
    explicit Played(std::string text, const std::filesystem::path& folder = {},
                    const std::function<void(Program&)>& prepare = {})
        : text(std::move(text)) {
        if (!folder.empty()) program.loader = make_folder_loader(folder);
        if (this->text.empty() || this->text.back() != '\n') this->text += '\n';
        program.system = errors;
        program.server_side = true;
        register_builtins(program);
        if (prepare) prepare(program);
        const ParsedText parsed = classic_grammar().parse(classic::program, this->text);
        if (!parsed) {
            errors->send({.message = "syntax: " + parsed.error().message});
            return;
        }
        context = ExecContext::make(program, nullptr, "main");
        const ExecContext::Running running(*context);
        context->frame_time_ms = 0;
        context->reset_budget();
        run_main(*build_program(program, parsed.pair(), this->text), *context);
        program.end();
    }

    bool failed() const { return !errors->all.empty(); }
    const ProgramError& error() const { return errors->all.at(0); }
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
    GameValue value(std::string_view name) { return context ? context->read_by_name(name) : GameValue(); }

private:
    struct Errors : SystemChannel {
        void send(const ProgramError& error) override {
            std::lock_guard hold(lock);
            all.push_back(error);
        }
        void send_end(std::uint32_t) override {}
        std::mutex lock;
        std::vector<ProgramError> all;
    };

    std::string text;
    std::shared_ptr<Errors> errors = std::make_shared<Errors>();
    Program program;
    std::shared_ptr<ExecContext> context;
};

struct Example {
    std::string text;
    std::string outcome;
};

/// Runs each program on its own, `before` in front of it. Lines are counted from that of the example.
inline void check(std::initializer_list<Example> examples, const std::string& before = {}) {
    const auto lines_before = static_cast<std::size_t>(std::ranges::count(before, '\n'));
    for (const auto& [text, expected] : examples) {
        Played played(before + text);
        std::string outcome = played.outcome();
        if (played.failed() && played.error().line > lines_before)
            outcome = std::to_string(played.error().line - lines_before) + outcome.substr(outcome.find(':'));
        EXPECT_EQ(outcome, expected) << text.substr(0, 1000);
    }
}

}  // namespace vorex
