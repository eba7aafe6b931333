// Everything that the server declares can be written in a game, and is documented.
#include <fmt/format.h>

#include <algorithm>
#include <sstream>

#include "tests/basic2/playing.h"
#include "tests/support/folders.h"
#include "vorexbasic/compile/compiler.h"
#include "vorexbasic/front/names.h"
#include "vorexcore/basic2/declarations.h"
#include "vorexcore/ops/operation.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

std::shared_ptr<const Executable> compiled(const std::string& text) {
    return game_language().load_program([&](const std::string&) { return Result<std::string>(text); }, "main.vorex");
}

const Basic2Declarations& declared() {
    static const auto empty = compiled("");
    return empty->program->symbols->declarations;
}

/// A 1 for each parameter that needs a value.
std::string arguments_for(std::span<const Parameter> parameters) {
    const std::vector<int> ones(std::ranges::count_if(parameters, &Parameter::required), 1);
    return fmt::to_string(fmt::join(ones, ", "));
}

/// A line for the keyword alone, and one with each of its options; in a block, those of all keywords that it allows.
std::string uses_of(const KeywordBinding& keyword) {
    std::span<const Parameter> parameters = declared().functions.at(keyword.function).parameters;
    if (keyword.form == BindForm::handler || keyword.form == BindForm::text)
        parameters = parameters.first(parameters.size() - 1);
    const std::string words(name_after_last_dot(keyword.name));
    const std::string head = keyword.form == BindForm::async ? "ASYNC len(1)" : words + " " + arguments_for(parameters);
    const std::string end = keyword.opens_block() || keyword.form == BindForm::text ? "END " + words + "\n" : "";

    std::string text = head + "\n";
    for (const std::string& inner : keyword.allow.keywords) text += uses_of(declared().keywords.at(inner));
    text += end;
    for (const std::string& option : keyword.allow.modifiers)
        text += fmt::format("{} !! {}({})\n{}", head, name_after_last_dot(option),
                            arguments_for(declared().functions.at(option).parameters), end);
    return text;
}

TEST(Declarations, EveryKeywordOptionAndFunctionCompiles) {
    std::string text;
    for (const auto& [name, keyword] : declared().keywords)
        if (keyword.path.empty()) text += uses_of(keyword);
    for (const auto& [name, function] : declared().functions) {
        const std::string call = fmt::format("result = {}({})", name, arguments_for(function.parameters));
        text += call + "\n";
        for (const std::string& option : function.allow.modifiers)
            text += fmt::format("{} !! {}({})\n", call, name_after_last_dot(option),
                                arguments_for(declared().functions.at(option).parameters));
    }
    try {
        compiled(text);
    } catch (const VorexError& error) {
        std::istringstream lines(text);
        std::string line;
        for (std::uint64_t number = 0; number < error.line; ++number) std::getline(lines, line);
        FAIL() << debug_text(error) << " at: " << line;
    }
    EXPECT_GT(std::ranges::count(text, '\n'), 2000);
}

TEST(Declarations, EveryOptionFillsAParameterOfWhatAllowsIt) {
    const auto check = [](const FunctionDeclaration& function, const AllowList& allow) {
        for (const std::string& name : allow.modifiers) {
            const std::string& key = declared().functions.at(name).option;
            EXPECT_TRUE(key.empty() || std::ranges::count(function.parameters, key, &Parameter::name)) << name;
        }
    };
    for (const auto& [name, function] : declared().functions) check(function, function.allow);
    for (const auto& [name, keyword] : declared().keywords)
        check(declared().functions.at(keyword.function), keyword.allow);
}

TEST(Declarations, EveryOperationIsThereAndEveryKeywordIsInTheGuide) {
    int of_blocks = 0;
    for (const ops::OpSpec& operation : ops::op_table()) {
        const std::string name(operation.name);
        const bool of_block = declared().functions.contains("ops." + name);
        of_blocks += of_block;
        EXPECT_NE(declared().functions.contains(name), of_block) << name;
    }
    EXPECT_EQ(of_blocks, 8);

    const std::string guide = file_content(source_folder() + "/docs/basic2-games.md") +
                              file_content(source_folder() + "/docs/basic2.md") +
                              file_content(source_folder() + "/docs/operations.md");
    for (const auto& [name, keyword] : declared().keywords) {
        const std::string words = capital_letters(name_after_last_dot(name));
        EXPECT_TRUE(guide.find("`" + words) != guide.npos || guide.find("(" + words + ")") != guide.npos) << words;
    }
}

}  // namespace
}  // namespace vorex::basic2
