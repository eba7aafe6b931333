// Texts of Vorex BASIC that a program runs while it is under way, in whatever language it is written.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "vorexcore/exec/context.h"
#include "vorexerror/result.h"

namespace vorex {

/// Each text runs at the top level, so its variables, SUBs and handles stay for the next. Keep this until the program's
/// threads have ended; any of them may use it.
class Snippets {
public:
    /// Before the program has a second thread.
    explicit Snippets(Program& program);

    /// Defines the text's SUBs and runs its statements; the same text is built only once. All its lines count as the
    /// place where it was first run. A failure is the parser's text, and nothing has happened then.
    Result<> run(std::string_view text, ExecContext& context);

private:
    struct Built;
    Result<std::shared_ptr<const Built>> build(std::string_view text, const ExecContext& context);

    Program& program;
    std::mutex lock;
    std::map<std::string, std::shared_ptr<const Built>, std::less<>> built;
    std::size_t passing = 0;  // how many of them may be forgotten
};

}  // namespace vorex
