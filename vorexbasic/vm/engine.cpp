#include "vorexbasic/vm/engine.h"

#include "vorexbasic/front/declarations.h"
#include "vorexbasic/vm/built_in.h"

namespace vorex::basic2 {

Engine::Engine() { attach_built_in_functions(*this); }

std::vector<std::string> Engine::declare_host_source(std::string_view text, const std::string& source) {
    return declarations.declare(text, source);
}

std::uint32_t Engine::number_of(Native code) {
    natives.push_back(code);
    return natives.size() - 1;
}

void Engine::attach(std::string_view name, Native code) { declarations.attach(name, {number_of(code)}); }

void Engine::attach_settable(std::string_view name, Native getter, Native setter) {
    declarations.attach(name, {.number = number_of(getter), .setter = number_of(setter)});
}

void Engine::attach_record(std::string_view name, Native getter, Native setter, Native part, Native part_setter) {
    declarations.attach(name, {.number = number_of(getter),
                               .setter = number_of(setter),
                               .part = number_of(part),
                               .part_setter = number_of(part_setter)});
}

void Engine::attach_option(std::string_view name, std::string_view key) {
    const auto answer = [](HostCall& call) { return call.heap().new_map({{call.row<std::string>(), call[0]}}); };
    const std::string& kept = option_keys.emplace_back(key);
    declarations.attach(name, {.number = number_of({answer, &kept}), .option = kept});
}

bool Engine::has_function(std::string_view name) const { return declarations.declarations().functions.contains(name); }

std::shared_ptr<const Executable> Engine::load_program(const HostFiles& files, const std::string& main_path,
                                                       Folds folds) const {
    return lower(compile_program(declarations, files, main_path), folds);
}

}  // namespace vorex::basic2
