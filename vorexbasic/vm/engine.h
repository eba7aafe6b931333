// The language with a host's functions in it. It is put together once, and then loads any number of programs.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/compile/load.h"
#include "vorexbasic/lower/routine.h"
#include "vorexbasic/vm/host_call.h"

namespace vorex::basic2 {

struct FunctionDeclaration;

/// Everything here throws VorexError.
class Engine {
public:
    /// Has ERROR, ISERROR, RESOLVE, TYPEOF, SCOPE, PUSH, QUEUE, POP and DEQUEUE.
    Engine();

    Engine(Engine&&) = default;

    /// FUNCTION lines without bodies, TYPEs, NAMESPACEs and BIND lines, in any order. Answers the functions among them,
    /// by their full names in small letters. Only those that a game names become part of its program.
    std::vector<std::string> declare_host_source(std::string_view text, const std::string& source = "host");

    /// Gives a declared function its code. A game that names one without gets "host-function-unattached". If its
    /// parameters all have defaults, it can be read without brackets. `name(...) = value` calls the setter, with the
    /// value first.
    ///
    /// The last two are for a record whose parts are read and written one by one: `name(...).part` calls the first with
    /// the part's name in front, and goes on with the map that it answers; `name(...).part = value` calls the second,
    /// with the value before that. Behind the name it gets 1 if the value is what the part held and something more, -1
    /// if that holds for numbers alone, since something was taken away as well, and otherwise 0.
    FunctionDeclaration& attach(std::string_view name, Native code, Native setter = {}, Native part = {},
                                Native part_setter = {});
    /// The function is a modifier that answers `{key: its one argument}`. Most calls of it are compiled away.
    void attach_option(std::string_view name, std::string_view key);

    bool has_function(std::string_view name) const;

    std::shared_ptr<const Executable> load_program(const HostFiles& files, const std::string& main_path,
                                                   Folds folds = Folds::on) const;
    /// The words for the errors of a load that failed.
    Messages messages() const;
    const Native& native(std::uint32_t number) const { return natives[number]; }

private:
    std::optional<std::uint32_t> number_of(Native code);

    std::shared_ptr<Basic2Declarations> declarations;
    std::vector<Native> natives;
    std::deque<std::string> option_keys;
};

}  // namespace vorex::basic2
