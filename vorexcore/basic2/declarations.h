// Everything that a game in Vorex BASIC 2 can call, joined to the code that runs it.
//
// To add a family: write its FUNCTION and BIND lines into one of the .vorex files or compose them from rows, give it a
// file with its rows, and name it below and in the list of declarations.cpp.
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "vorexbasic/vm/engine.h"

namespace vorex::basic2 {

/// The language with all of the server's functions in it, put together at first use. Throws if they don't fit.
const Engine& game_language();

/// The code of a function that a .vorex file declares.
struct NativeRow {
    enum Sort : std::uint8_t {
        plain,    // only reads its arguments and makes values
        in_game,  // may use `context_of(call)`: it isn't run after a stop, and its reports name the calling line
        option,   // has no code: it fills the parameter that is named like it, or `key`
        options,  // the name is a namespace, and each function in it that no earlier row names is an option
    };
    std::string_view name;  // in full and in small letters
    Sort sort;
    Value (*run)(HostCall&) = nullptr;
    Value (*set)(HostCall&) = nullptr;  // for `name(...) = value`
    // What tells it from others with the same code.
    std::string_view key = {}, block = {};
    Value (*part)(HostCall&) = nullptr;      // for `name(...).part`, see Engine::attach
    Value (*set_part)(HostCall&) = nullptr;  // for `name(...).part = value`
};

struct Family {
    std::span<const NativeRow> rows;
    /// Declares what follows from other tables. A name that the engine has already is taken.
    void (*compose)(Engine& engine) = nullptr;
};
extern const Family basics_family, files_family, operations_family, blocks_family, helpers_family, timers_family,
    mutations_family, players_family, behaviors_family, patterns_family, tilemaps_family, songs_family,
    instruments_family, builtins_family;

/// A name that isn't a word of the language: "end" is "finish", "type" is "type_".
std::string basic2_safe_identifier(std::string_view name);
bool is_keyword(std::string_view name);

}  // namespace vorex::basic2
