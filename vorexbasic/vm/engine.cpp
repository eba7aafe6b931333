/*
 * Joins the host's declarations with the code behind them, and compiles programs against both.
 * Declarations refer to code by numbers, which are indexes into one list of natives. A function
 * has to be declared before it is attached, because attaching looks it up and fails if it isn't
 * there.
 */
#include "vorexbasic/vm/engine.h"

#include <algorithm>

#include "vorexbasic/front/declarations.h"
#include "vorexbasic/vm/built_in.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {

Engine::Engine() : declarations(std::make_shared<Basic2Declarations>()) { attach_built_in_functions(*this); }

std::vector<std::string> Engine::declare_host_source(std::string_view text, const std::string& source) {
    return declare_file(*declarations, ParsedSource({source, std::string(text)}), Declarer::host);
}

std::optional<std::uint32_t> Engine::number_of(Native code) {
    // Without code there is no number, so a missing setter stays recognizable as missing.
    if (!code.run) return {};
    natives.push_back(code);
    return natives.size() - 1;
}

FunctionDeclaration& Engine::attach(std::string_view name, Native code, Native setter, Native part,
                                    Native part_setter) {
    // The look-up uses small letters, so the case in which the host writes the name doesn't
    // matter.
    const auto found = declarations->functions.find(small_letters(name));
    if (found == declarations->functions.end()) throw VorexError{"host-declaration-shape", {}, "host", 1};
    FunctionDeclaration& function = found->second;
    const auto has_default = [](const Parameter& parameter) { return parameter.default_value.has_value(); };
    // This holds for an empty parameter list as well, so a function without parameters can be read
    // without brackets. A mark set earlier is kept.
    function.value |= std::ranges::all_of(function.parameters, has_default);
    function.host_number = number_of(code);
    function.setter_number = number_of(setter);
    function.part_number = number_of(part);
    function.part_setter_number = number_of(part_setter);
    return function;
}

void Engine::attach_option(std::string_view name, std::string_view key) {
    const auto answer = [](HostCall& call) { return call.heap().new_map({{call.row<std::string>(), call[0]}}); };
    // The native keeps a pointer to this string. A deque leaves its elements in place when it
    // grows, so earlier pointers stay good.
    const std::string& kept = option_keys.emplace_back(key);
    attach(name, {answer, &kept}).option = kept;
}

bool Engine::has_function(std::string_view name) const { return declarations->functions.contains(name); }

std::shared_ptr<const Executable> Engine::load_program(const HostFiles& files, const std::string& main_path,
                                                       Folds folds) const {
    return lower(compile_program(*declarations, files, main_path), folds);
}

Messages Engine::messages() const { return program_messages(*declarations); }

}  // namespace vorex::basic2
