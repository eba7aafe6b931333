// Texts of classic BASIC that run as if they stood where a thread has stopped.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "vorexcore/exec/context.h"
#include "vorexerror/result.h"

namespace vorex::debug {

/// A text sees and changes the variables of the innermost call. New names become that call's, or the program's at the
/// top level. What is built stays for as long as this does, since the program may have taken SUBs from it.
class PushedCode {
public:
    struct Built;
    enum class Form { statements, expression };

    /// For the innermost frame as it is now. A failure is the parser's text.
    Result<const Built*> build(Form form, std::string_view text, ExecContext& context);
    /// Gives an expression's value.
    static GameValue run(const Built& code, ExecContext& context);

private:
    using Key = std::tuple<Form, std::string, const Function*, std::vector<Symbol*>>;
    std::mutex lock;
    std::map<Key, std::shared_ptr<const Built>> built;  // a condition is asked for again and again
};

/// The names that have slots in a frame, in their order.
const std::vector<Symbol*>& slot_names(const Frame& frame, const Program& program);

}  // namespace vorex::debug
