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
    std::string name;  // in capitals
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
/// Whether so many values of a type may be made; if not, that has been reported.
bool has_room(const DeclaredType& type, std::size_t count, std::string_view statement, ExecContext& context);

/// `value AS type(dimensions)`; unset after a report.
GameValue convert_to_type(GameValue value, const DeclaredType& type, std::span<const Expr> dimensions,
                          ExecContext& context);

}  // namespace vorex
