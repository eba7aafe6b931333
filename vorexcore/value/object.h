// Records with named fields.
#pragma once
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "vorexcore/value/spin_lock.h"
#include "vorexcore/value/value.h"

namespace vorex {

/// Fields in the order in which they were first set, shared by all values that refer to the object. Names are compared
/// exactly. Every operation is safe beside others.
class Object : public Counted {
public:
    static constexpr Kind KIND = Kind::OBJECT;
    using Field = std::pair<std::string, GameValue>;

    /// The class name is that of the declared TYPE; empty for all other objects.
    explicit Object(std::string class_name = {}) : class_name(std::move(class_name)) {}
    explicit Object(std::vector<Field> fields, std::string class_name = {}, std::size_t named_by_json = 0);
    ~Object() override;

    const std::string class_name;
    /// So many of the first fields have the names that a JSON text gave them.
    const std::size_t named_by_json = 0;

    std::size_t size() const;
    /// Unset if there is no such field.
    GameValue get(std::string_view name) const;
    /// If no name is exactly the same, takes the first that differs only in the case of its letters.
    GameValue get_any_case(std::string_view name) const;
    void set(std::string_view name, GameValue value);
    /// Replaces the value that get_any_case() finds, or adds one under the name as it is.
    void set_any_case(std::string_view name, GameValue value);
    /// append_if_same() for the value that get_any_case() finds.
    bool append_any_case(std::string_view name, const GameValue& seen, const GameValue& more);
    std::vector<std::string> keys() const;
    std::vector<Field> entries() const;

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Places = std::unordered_map<std::string, std::size_t, Hash, std::equal_to<>>;

    std::unique_lock<SpinLock> guard() const {
        return held_by(1) ? std::unique_lock<SpinLock>() : std::unique_lock(lock);
    }
    std::size_t find(std::string_view name) const;  // the number of fields if there is none
    std::size_t find_any_case(std::string_view name) const;
    void set_at(std::size_t at, std::string_view name, GameValue& value);

    mutable SpinLock lock;
    std::vector<Field> fields;
    bool all_capitals = true;        // no name has a small letter: one in capitals is found without looking at all
    std::unique_ptr<Places> places;  // only once there are too many fields to look through
    mutable std::unique_ptr<Places> places_in_capitals;  // the same, once a name was asked for in another case
};

inline GameValue make_object(std::vector<Object::Field> fields = {}, std::string class_name = {}) {
    return GameValue::make<Object>(std::move(fields), std::move(class_name));
}

}  // namespace vorex
