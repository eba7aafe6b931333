// Which side of a multiplayer game a program is on, and what it may therefore do.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/report.h"

namespace vorex {

enum class Side : std::uint8_t { SINGLE, HOST, PLAYER, CLIENT };
Side side_of(const Program& program);
std::string_view name_of(Side side);

/// Refuse a statement on one side and report it there: Report::file_io_on_client, Report::audio_on_server and so on.
/// Nothing is refused outside a multiplayer game.
bool refuse_on_client(ExecContext& context, std::string_view statement, Report why);
bool refuse_on_server(ExecContext& context, std::string_view statement, Report why);
bool refuse_file_writing(ExecContext& context, std::string_view statement);

/// GUARD(...): the sides on which a handler may run, if any are named, and whether its runs may overlap.
struct Guard {
    std::vector<Side> sides;
    bool once = false, fails = false;
    std::optional<Report> fault;  // of the first word that made no sense, which is only reported when the guard is met
    std::string faulty_word;

    /// From the words between the parentheses, in any letter case.
    static Guard parse(std::span<const std::string_view> words, bool fails);
    bool admits(Side side) const;
    std::string sides_text() const;
};

/// What a guard says about a registration. Whoever runs the handler holds an OnceRun with its lock.
struct Admission {
    bool admitted = false;
    Once once = {};
    explicit operator bool() const { return admitted; }
};
Admission check_guard(ExecContext& context, std::string_view statement, const Guard* guard);
/// The same for a plain CALL, where all calls of one name share a lock.
Admission check_call_guard(ExecContext& context, std::string_view name, const Guard* guard);

}  // namespace vorex
