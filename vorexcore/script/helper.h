// What scripts have in place of BASIC's blocks and loops. Each helper is a row, whose arguments are matched and checked
// like an operation's.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/ops/op_args.h"
#include "vorexcore/script/answer.h"
#include "vorexcore/script/caller.h"
#include "vorexcore/script/intake.h"

namespace vorex::script {

/// What a helper sees of one call. Required parameters are there, and all are of their kinds.
class HelperCall {
public:
    HelperCall(Caller& caller, const ops::OpArgs& arguments, std::span<const GameValue> more)
        : caller(caller),
          session(caller.session),
          context(caller.context),
          program(caller.context.program),
          name(arguments.signature.name),
          arguments(arguments),
          more(more) {}

    /// Unset if it isn't given.
    GameValue operator[](std::string_view parameter) const;
    std::optional<GameValue> optional(std::string_view parameter) const;
    /// Any value, as PRINT shows it.
    std::string text(std::string_view parameter, std::string_view otherwise = "") const;
    std::optional<std::string> optional_text(std::string_view parameter) const;
    bool flag(std::string_view parameter, bool otherwise = false) const;
    /// The elements of a list; a single value is a list of one.
    std::vector<GameValue> list(std::string_view parameter) const;
    std::vector<std::string> texts(std::string_view parameter) const;
    /// The fields of a record. An empty list passes for one, since Luau can't tell them apart.
    Result<std::vector<Object::Field>> fields(std::string_view parameter) const;

    /// False, after a report, inside a MEMORYBUFFER block.
    bool may_run(std::string_view statement) const;

    Caller& caller;
    Session& session;
    ExecContext& context;
    Program& program;
    const std::string_view name;
    const ops::OpArgs& arguments;
    const std::span<const GameValue> more;  // by position, beyond the signature
};

struct Helper {
    ops::Signature signature;
    Answer (*run)(HelperCall&);
    Gives gives = Gives::value;
    std::string_view statement = {};         // how a MEMORYBUFFER block refuses it; empty: it may run there
    Expected::Form reads = Expected::plain;  // its parameters of the kind Value
    bool takes_more = false;
    bool is_private = false;
};

/// A signature whose parameters may all be given by position, or only the first so many.
constexpr ops::Signature takes(std::string_view name, std::span<const ops::OpParam> parameters, std::string_view doc,
                               std::optional<std::size_t> positional = {}) {
    return {name, doc, parameters, positional.value_or(parameters.size())};
}
constexpr bool required = true;
/// A row that isn't for games, but for a language to build on.
constexpr Helper hidden(Helper helper) {
    helper.is_private = true;
    return helper;
}

// The families, a file each in helpers/.
std::span<const Helper> behavior_helpers();
std::span<const Helper> pattern_helpers();
std::span<const Helper> block_helpers();
std::span<const Helper> function_helpers();
std::span<const Helper> player_helpers();
std::span<const Helper> query_helpers();
std::span<const Helper> console_helpers();
std::span<const Helper> file_helpers();
std::span<const Helper> database_helpers();
std::span<const Helper> value_helpers();
std::span<const Helper> basic_helpers();

}  // namespace vorex::script
