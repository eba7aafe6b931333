// A program of the rig as a fixture: the test itself is its main thread.
#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "tests/support/program.h"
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
    void define(std::string_view name, std::size_t parameters, TestProgram::Body body) {
        rig.define(name, parameters, std::move(body));
    }
    void save(std::string_view name, std::string_view content) const { rig.add_file(name, content); }
    std::string load(std::string_view name) const { return rig.file(name); }
    /// "STATEMENT: message" of the errors so far.
    std::vector<std::string> errors() const {
        std::vector<std::string> all;
        for (const ProgramError& error : rig.errors())
            all.push_back(error.statement.value_or("") + ": " + error.message);
        return all;
    }

    TestProgram rig;
    const std::filesystem::path folder = rig.folder();
    Program& program = rig.program;
    ExecContext& context = *rig.context;
    std::optional<ExecContext::Running> running{std::in_place, context};
};

}  // namespace vorex
