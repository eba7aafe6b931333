#include "vorexbasic/vm/running_engine.h"

#include <ranges>

#include "vorexerror/ascii.h"

namespace vorex::basic2 {

/// Reserved, but never touched until it is needed.
static constexpr std::size_t room_for_later_globals = 65'536;

RunningEngine::RunningEngine(const Engine& language, std::shared_ptr<const Executable> code)
    : language(language), installed{code}, constant_count(code->constants.size()) {
    const std::size_t size = constant_count + program().global_names.size();
    statics.reserve(size + room_for_later_globals);
    for (const Constant& constant : code->constants | std::views::reverse) statics.push_back(heap.new_value(constant));
    statics.resize(size);
    for (const Operand name : code->member_names)
        names.push_back(reinterpret_cast<Value*>(statics_origin() + name - 1));
}

void RunningEngine::install(std::shared_ptr<const Basic2Program> program) {
    const std::size_t size = constant_count + program->global_names.size();
    if (size > statics.capacity()) fail("push-too-many-variables");
    installed.push_back(lower_again(std::move(program), code()));
    statics.resize(size);
}

std::optional<Value> RunningEngine::global_value(std::string_view name) {
    const std::vector<std::string>& all = program().global_names;
    const auto found = std::ranges::find(all, small_letters(name));
    if (found == all.end()) return std::nullopt;
    return globals()[found - all.begin()];
}

}  // namespace vorex::basic2
