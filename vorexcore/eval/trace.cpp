#include "vorexcore/eval/trace.h"

#include <algorithm>
#include <cstddef>
#include <map>
#include <mutex>

#include "vorexcore/exec/loader.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {
namespace {

void collect_names(const Expr& expression, std::vector<std::string_view>& names) {
    const bool is_name = expression.kind == ExprKind::Var || expression.kind == ExprKind::Named;
    if (is_name && !std::ranges::count(names, expression.symbol->name)) names.push_back(expression.symbol->name);
    for (const Expr& item : expression.items) collect_names(item, names);
}

std::string names_in(const Stmt& statement) {
    std::vector<std::string_view> names;
    if (statement.slot >= 0) names.push_back(statement.symbol->name);
    for (const Expr& argument : statement.args) collect_names(argument, names);
    if (names.empty()) return {};
    std::string text;
    for (const auto name : names) (text += text.empty() ? " {" : ", ") += name;
    return text + "}";
}

/// The lines of the program's files, each read once.
class Sources {
public:
    explicit Sources(std::shared_ptr<FileLoader> loader) : loader(std::move(loader)) {}

    std::string line(const SourcePosition& at) {
        if (!at.file || !loader || at.line == 0) return {};
        std::lock_guard hold(lock);
        const auto [file, is_new] = files.try_emplace(*at.file);
        if (is_new)
            if (const auto text = loader->read_text(*at.file)) file->second = *text;
        std::string_view rest = file->second;
        for (std::uint32_t line = 1; line < at.line && !rest.empty(); ++line)
            rest.remove_prefix(std::min(rest.find('\n'), rest.size() - 1) + 1);
        return std::string(rest.substr(0, rest.find('\n')));
    }

private:
    const std::shared_ptr<FileLoader> loader;
    std::mutex lock;
    std::map<std::string, std::string> files;
};

}  // namespace

void describe_statements(Program& program) {
    static_assert(std::is_standard_layout_v<Stmt>, "a statement is found by its position");
    program.describe = [sources = std::make_shared<Sources>(program.loader)](const SourcePosition& at) {
        const auto* statement =
            reinterpret_cast<const Stmt*>(reinterpret_cast<const std::byte*>(&at) - offsetof(Stmt, at));
        return names_in(*statement) + " | " + sources->line(at);
    };
}

}  // namespace vorex
