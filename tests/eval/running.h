// Runs the text of a program and shows what became of its variables.
#pragma once
#include <gtest/gtest.h>

#include <filesystem>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/system.h"

namespace vorex {

/// A program that has run, with what it reported.
class Played {
public:
    /// The program reaches the files in the folder.
    explicit Played(std::string text, const std::filesystem::path& folder = {}) : text(std::move(text)) {
        if (!folder.empty()) program.loader = make_folder_loader(folder);
        if (this->text.empty() || this->text.back() != '\n') this->text += '\n';
        program.system = errors;
        program.server_side = true;
        register_builtins(program);
        const ParsedText parsed = classic_grammar().parse(classic::program, this->text);
        if (!parsed) {
            ADD_FAILURE() << parsed.error().text;
            return;
        }
        context = ExecContext::make(program, nullptr, "main");
        const ExecContext::Running running(*context);
        context->frame_time_ms = 0;
        context->reset_budget();
        run_main(*build_program(program, parsed.pair(), this->text), *context);
        if (!failed()) program.end();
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
    /// The kind and text of a variable: "FLOAT 3.5".
    std::string operator[](std::string_view name) {
        const GameValue value = context->read_by_name(name);
        return std::string(kind_name(value)) + " " + display(value);
    }

private:
    struct Errors : SystemChannel {
        void send(const ProgramError& error) override { all.push_back(error); }
        void send_end(std::uint32_t) override {}
        std::vector<ProgramError> all;
    };

    std::string text;
    std::shared_ptr<Errors> errors = std::make_shared<Errors>();
    Program program;
    std::shared_ptr<ExecContext> context;
};

}  // namespace vorex
