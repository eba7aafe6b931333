// Everything that the host and a program declare, known before any statement is resolved.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/errors/messages.h"
#include "vorexbasic/front/tree.h"
#include "vorexbasic/read/parse.h"
#include "vorexbasic/read/rewrite.h"
#include "vorexbasic/read/text_blocks.h"

namespace vorex::basic2 {

using NameSet = std::set<std::string, std::less<>>;
template <class Value>
using ByName = std::map<std::string, Value, std::less<>>;

struct Declaration {
    std::string name;     // qualified; a method's has "::" behind that of its type
    std::string spelled;  // the same with the capitals of its own line
    std::string path;     // the namespace of that line
    std::string file;
    std::uint32_t line = 0;
    bool host = false;
};

/// An `ALLOW(...)`.
struct AllowList {
    std::vector<std::string> items;  // as written
    std::string rest_target;         // the parameter that takes all other modifiers as a map
    // What the items come to, by qualified names, once the declarations are finished.
    std::vector<std::string> modifiers, keywords;
};

struct FunctionDeclaration : Declaration {
    std::vector<Parameter> parameters;
    std::string result_type;
    AllowList allow;

    std::optional<std::string> deprecation;
    bool accepts_errors = false, accepts_futures = false;
    bool value = false;      // read without brackets
    bool passes_on = false;  // given one argument, it answers that

    // What the host attached.
    std::optional<std::uint32_t> host_number, setter_number, part_number, part_setter_number;
    std::string option;  // of a modifier, see Engine::attach_option
};

struct TypeDeclaration : Declaration {
    struct Field {
        std::string name, type;  // the type as written
        std::optional<Basic2Expr> default_value;
        std::uint32_t line;
    };
    std::vector<Field> fields;
};

enum class BindForm : std::uint8_t { plain, block, scope, handler, text, async };

/// A BIND line of any form. Its `name` is the keyword's words behind the namespace, its `spelled` "BIND DRAW LINE".
struct KeywordBinding : Declaration {
    BindForm form = BindForm::plain;
    std::string function, closer;  // as written, and qualified once the declarations are finished
    /// For each of the function's first parameters a fixed value, or an open place for an argument of the keyword.
    std::optional<std::vector<std::optional<Basic2Expr>>> list;
    AllowList allow;
    std::vector<std::string> gives;

    bool opens_block() const { return form == BindForm::block || form == BindForm::scope || form == BindForm::handler; }
};

struct DeclaredError {
    std::string message;
    std::optional<std::string> tip;
    std::string function, file;
    std::uint32_t line;
};

/// What a name can call: a function, or the constructor of a type.
struct Callee {
    const FunctionDeclaration* function = nullptr;
    const TypeDeclaration* type = nullptr;

    explicit operator bool() const { return function || type; }
    bool is_host() const { return function ? function->host : type && type->host; }
};

struct Basic2Declarations {
    ByName<FunctionDeclaration> functions;
    ByName<TypeDeclaration> types;
    ByName<KeywordBinding> keywords;
    std::vector<KeywordBinding> pending_keywords;
    ByName<DeclaredError> errors;
    /// Variables, by their qualified names, that take a name of the host's wherever they can be seen.
    NameSet shadowed;
    TextKeywords text_keywords;
    RewriteRules rewrite_rules;

    /// What a name means in a namespace, or null.
    const FunctionDeclaration* find_function(std::string_view path, std::string_view name) const;
    /// A type of the program's comes before a function of the host's.
    Callee find_callable(std::string_view path, std::string_view name) const;
    /// Where only a type can stand, no variable hides it.
    const TypeDeclaration* find_type(std::string_view path, std::string_view name) const;
};

/// Whose lines are declared. The host has nothing but declarations; pushed code may replace what there is.
enum class Declarer { host, program, push };

/// Enters what a file declares. Answers the names of its functions.
std::vector<std::string> declare_file(Basic2Declarations& table, const ParsedSource& source, Declarer declarer);
/// After all files: binds the keywords, works out the ALLOW lists and checks the names of types.
void finish_declarations(Basic2Declarations& table, Declarer declarer);

/// The engine's messages with the declared errors.
Messages program_messages(const Basic2Declarations& table);
/// A function that is read without brackets can't need arguments.
void make_value_function(FunctionDeclaration& function);
/// Of a FUNCTION line: "Unit::Heal".
std::string written_function_name(Pair line);
/// Whether a line is an IMPORT, opens a NAMESPACE, TYPE or FUNCTION, or binds a keyword.
bool is_declaration(Pair line);

}  // namespace vorex::basic2
