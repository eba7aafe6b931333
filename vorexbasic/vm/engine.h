// The language with a host's functions in it. It is put together once, and then loads any number of programs.
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/compile/load.h"
#include "vorexbasic/lower/routine.h"
#include "vorexbasic/vm/host_call.h"

namespace vorex::basic2 {

/// Everything here throws VorexError.
class Engine {
public:
    /// Has ERROR, ISERROR, RESOLVE, TYPEOF, SCOPE, PUSH, QUEUE, POP and DEQUEUE.
    Engine();

    /// TYPEs, NAMESPACEs, BIND lines, and FUNCTION lines whose code comes with `attach`. Answers those functions'
    /// names.
    std::vector<std::string> declare_host_source(std::string_view text, const std::string& source = "host");

    /// Names are written in full and in small letters.
    void attach(std::string_view name, Native code);
    /// `name(...) = value` calls the setter, with the value first.
    void attach_settable(std::string_view name, Native getter, Native setter);
    /// The same for a record: `part` and `part_setter` read and write one field, see Attachment.
    void attach_record(std::string_view name, Native getter, Native setter, Native part, Native part_setter);
    /// The function is a modifier that answers `{key: its one argument}`. Most calls of it are compiled away.
    void attach_option(std::string_view name, std::string_view key);

    bool has_function(std::string_view name) const;

    std::shared_ptr<const Executable> load_program(const HostFiles& files, const std::string& main_path,
                                                   Folds folds = Folds::on) const;
    /// The words for the errors of a load that failed.
    Messages messages() const { return declarations.messages(); }
    const Native& native(std::uint32_t number) const { return natives[number]; }

private:
    std::uint32_t number_of(Native code);

    HostDeclarations declarations;
    std::vector<Native> natives;
    std::deque<std::string> option_keys;
};

}  // namespace vorex::basic2
