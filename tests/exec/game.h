// A program to test with: it has a folder of its own, remembers its errors, and its functions are C++.
#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "tests/support/scratch.h"
#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/exec/threads.h"

namespace vorex {
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

class Game : public testing::Test {
public:
    using Body = std::function<GameValue(ExecContext&, std::vector<GameValue>)>;

    Game() {
        program.loader = make_folder_loader(folder);
        program.system = system;
    }
    ~Game() override {
        running.reset();
        program.end();
    }

    void define(std::string_view name, std::size_t parameters, Body body) {
        struct Native : HostFunction {
            std::size_t parameters;
            Body body;
            std::optional<std::size_t> arity() const override { return parameters; }
            bool keeps_own_frame() const override { return false; }
            GameValue call(ExecContext& context, std::vector<GameValue> arguments, const CallWith&) override {
                return body(context, std::move(arguments));
            }
        };
        auto native = std::make_shared<Native>();
        native->parameters = parameters;
        native->body = std::move(body);
        program.define_host_function(name, std::move(native));
    }
    void save(std::string_view name, std::string_view content) const {
        std::filesystem::create_directories((folder / name).parent_path());
        std::ofstream(folder / name, std::ios::binary) << content;
    }
    std::string load(std::string_view name) const { return file_content(folder / name); }
    /// "STATEMENT: message" of the errors so far.
    std::vector<std::string> errors() const {
        std::lock_guard hold(system->lock);
        return system->errors;
    }

    struct System : SystemChannel {
        void send(const ProgramError& error) override {
            std::lock_guard hold(lock);
            errors.push_back(error.statement.value_or("") + ": " + error.message);
            last = error;
        }
        void send_end(std::uint32_t code) override {
            std::lock_guard hold(lock);
            ends.push_back(code);
        }
        std::mutex lock;
        std::vector<std::string> errors;
        std::vector<std::uint32_t> ends;
        ProgramError last;
    };

    const ScratchFolder outside;
    const std::filesystem::path folder = outside / "game";
    const std::shared_ptr<System> system = std::make_shared<System>();
    Program program;
    const std::shared_ptr<ExecContext> main = ExecContext::make(program, nullptr, "main");
    ExecContext& context = *main;
    std::optional<ExecContext::Running> running{std::in_place, context};
};

}  // namespace vorex
