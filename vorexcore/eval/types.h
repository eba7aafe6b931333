// Declared types: what DIM, TYPE and AS make of a value.
#pragma once
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"
#include "vorexcore/value/array.h"

namespace vorex {

struct DeclaredType {
    enum Kind : std::uint8_t { INTEGER, FLOAT, STRING, BOOLEAN, MUTATION, COORDINATE, OBJECT, USER };

    explicit DeclaredType(std::string_view written);

    Kind kind;
    std::string name;  // of a USER type, in capitals
};

struct TypeField {
    std::string name;
    DeclaredType type;
    std::optional<Shape> shape;  // of an array
};

/// The TYPE blocks that a program has run.
class TypeTable {
public:
    using Fields = std::shared_ptr<const std::vector<TypeField>>;

    void define(std::string name, std::vector<TypeField> fields) {
        std::lock_guard hold(lock);
        types[std::move(name)] = std::make_shared<const std::vector<TypeField>>(std::move(fields));
    }
    /// Null if there is no such type.
    Fields find(const std::string& name) const {
        std::lock_guard hold(lock);
        const auto found = types.find(name);
        return found == types.end() ? nullptr : found->second;
    }

private:
    mutable std::mutex lock;
    std::unordered_map<std::string, Fields> types;
};

/// What a variable of a type holds at first.
GameValue default_of(const DeclaredType& type, ExecContext& context);
/// An object with all fields of its type. Unset after a report when a type isn't known.
GameValue new_instance(const std::string& type, ExecContext& context);

/// `value AS type(dimensions)`, with the type as it was written; unset after a report.
GameValue convert_to_type(GameValue value, const std::string& type, std::span<const Expr> dimensions,
                          ExecContext& context);

}  // namespace vorex
