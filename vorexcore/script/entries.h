// The names of the `vorex` module. A language walks them once, and keeps a pointer to the entry behind each function.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "vorexcore/script/answer.h"

namespace vorex {
struct Builtin;
struct PseudoVariable;
namespace ops {
struct OpSpec;
struct Signature;
}  // namespace ops
}  // namespace vorex

namespace vorex::script {

struct Helper;

struct Entry {
    std::string name;  // "set_sprite", "left", "mousex"; a language's reserved words are its own business
    std::string_view doc;
    Gives gives = Gives::value;
    bool is_private = false;  // a part for the language to build on, such as what lies behind `vorex.me`

    // One of these.
    const ops::OpSpec* operation = nullptr;
    const Helper* helper = nullptr;
    const Builtin* builtin = nullptr;          // has no options
    const PseudoVariable* variable = nullptr;  // read without brackets: an Invocation without arguments, each time

    const ops::Signature* signature = nullptr;  // of an operation or a helper

    /// Where the function of a block stands among the arguments: `frame(body)`, `scene(name, body)`. The language keeps
    /// it out of the Invocation, calls it if the answer says so, and then closes the block, whatever has happened.
    std::size_t body_at() const;
    /// What a call with so many arguments gives.
    Gives gives_for(std::size_t arguments) const;
};

/// Operations, helpers, variables and builtins. No name stands twice, and the entries never move.
std::span<const Entry> module_entries();
/// Null if there is none.
const Entry* find_entry(std::string_view name);

}  // namespace vorex::script
