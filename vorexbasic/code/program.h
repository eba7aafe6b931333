// A compiled program. It never changes and holds no values, so all programs of a game share it.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vorexbasic/code/instruction.h"
#include "vorexbasic/errors/messages.h"

namespace vorex::basic2 {

struct Symbols;

/// Describes a value, which each running program makes for itself.
struct Constant {
    /// A range, coordinate or vector is all zeros, an array or map is empty: they are the items of sized arrays.
    enum class Kind : std::uint8_t {
        null,
        absent,
        integer,
        real,
        text,
        function,
        range,
        coordinate,
        vector,
        array,
        map
    };
    Kind kind = Kind::null;
    std::int64_t integer = 0;  // also the number of a function
    double real = 0;
    std::string text;
};

struct Basic2Function {
    std::string name;                          // as messages spell it
    std::vector<std::string> parameters;       // a method's begin with "self", a setter's with " value"
    std::vector<std::string> local_names;      // of every local: parameters, captured values, its own; " x" is hidden
    std::string namespace_path;                // in which its body looks for names: "game.ui.draw"
    std::uint32_t required = 0;                // of the parameters, up to the last that has no default
    std::optional<std::uint32_t> rest_index;   // the parameter that takes what is left
    std::optional<std::uint32_t> host_number;  // the operand of Host, if that is its body
    bool accepts_errors = false, accepts_futures = false;  // of a host function
    std::uint32_t entry = 0, end = 0;                      // its code; both 0 for a number that has no function
    std::uint32_t line = 0;                                // of its FUNCTION line; 0 for the host's
};

struct Basic2Type {
    std::string name;                 // as its TYPE line spells it
    std::vector<std::string> fields;  // in the order of an object's values
    /// By a name's place in `member_names`: the field's position, the method's function. -1 or past the end: none.
    std::vector<std::int32_t> field_of, method_of;
    std::uint32_t number = 0, constructor = 0;
};

/// The parameter in that local gets that constant if no argument was given for it.
struct ParameterDefault {
    std::uint32_t slot, constant;
};

/// Code that is compiled into a running program gives a copy with more in it: every number keeps its meaning.
struct Basic2Program {
    std::vector<Instr> code;  // the main program from 0 to `main_end`, then the functions
    std::vector<std::uint32_t> instruction_lines, instruction_files;  // beside `code`; line 0: nobody wrote it
    std::vector<std::string> file_names;                              // the main file first
    std::uint32_t main_end = 0;
    std::vector<std::string> main_local_names;

    // What operands point into.
    std::vector<Constant> constants;
    std::vector<Basic2Function> functions;
    std::vector<std::shared_ptr<const Basic2Type>> types;
    std::vector<std::string> global_names, member_names;
    std::vector<std::vector<bool>> remap_table;        // for each entry of a BIND list: is it fixed?
    std::vector<std::vector<bool>> fixed_flags_table;  // for each parameter: does the call give it itself?
    std::vector<std::vector<ParameterDefault>> defaults_table;

    std::vector<VorexError> warnings;

    /// The script's functions and those of the host's that it names, by qualified names in small letters.
    std::map<std::string, std::uint32_t, std::less<>> function_numbers;

    std::shared_ptr<const Symbols> symbols;  // what the compiler needs to add code later
    std::shared_ptr<const Messages> messages;
};

}  // namespace vorex::basic2
