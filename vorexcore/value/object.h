// Records with named fields.
#pragma once
#include <atomic>
#include <memory>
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
    GameValue get_any_case(std::string_view name) const {
        auto hold = guard();
        const auto at = find_any_case(name);
        return at != nowhere ? fields[at].second : GameValue::unset();
    }
    void set(std::string_view name, GameValue value);
    /// Replaces the value that get_any_case() finds, or adds one under the name as it is.
    void set_any_case(std::string_view name, GameValue value) { exchange_any_case(name, value); }
    /// The same, and hands back what was there: whoever holds a lock lets it die later.
    void exchange_any_case(std::string_view name, GameValue& value) {
        auto hold = guard();
        set_at(find_any_case(name), name, value);
    }
    /// append_if_same() for the value that get_any_case() finds.
    bool append_any_case(std::string_view name, const GameValue& seen, const GameValue& more);
    std::vector<std::string> keys() const;
    std::vector<Field> entries() const;

    /// Where the field of some name was found last, in any object: most others have it there, too.
    using Habit = std::atomic<std::uint32_t>;
    /// The fields where they lie. Nobody else changes them while this lives, so its owner must neither wait nor let a
    /// value die meanwhile.
    class InPlace {
    public:
        explicit InPlace(Object& object) : hold(object.guard()), object(object) {}
        /// What get_any_case() would copy, or null.
        GameValue* find(std::string_view name, Habit& habit) const {
            const std::size_t at = object.find_by_habit(name, habit);
            return at != nowhere ? &object.fields[at].second : nullptr;
        }

    private:
        const HeldLock hold;
        Object& object;
    };

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Places = std::unordered_map<std::string, std::size_t, Hash, std::equal_to<>>;

    HeldLock guard() const { return HeldLock(held_by(1) ? nullptr : &lock); }
    static constexpr auto nowhere = std::numeric_limits<std::size_t>::max();
    std::size_t find(std::string_view name) const {
        if (places) return find_among_many(name);
        std::size_t at = 0;
        for (const Field& field : fields) {
            if (is_same(field.first, name)) return at;
            ++at;
        }
        return nowhere;
    }
    std::size_t find_by_habit(std::string_view name, Habit& habit) const {
        const std::size_t last = habit.load(std::memory_order_relaxed);
        const Field* const there = fields.data() + last;
        if (there < fields.data() + fields.size() && is_same(there->first, name)) [[likely]]
            return last;
        return find_anew(name, habit);
    }
    std::size_t find_anew(std::string_view name, Habit& habit) const;
    /// Most names are so short that no call is needed.
    static bool is_same(std::string_view one, std::string_view other) {
        const std::size_t size = one.size();
        if (size != other.size()) return false;
        if (size > 3) return one.front() == other.front() && one == other;
        return size == 0 || (one[0] == other[0] && one[size / 2] == other[size / 2] && one.back() == other.back());
    }
    std::size_t find_any_case(std::string_view name) const {
        const auto at = find(name);
        return at != nowhere ? at : find_in_capitals(name);
    }
    std::size_t find_among_many(std::string_view name) const;
    std::size_t find_in_capitals(std::string_view name) const;
    void set_at(std::size_t at, std::string_view name, GameValue& value) {
        if (at != nowhere)
            fields[at].second.swap(value);
        else
            add(name, value);
    }
    void add(std::string_view name, GameValue& value);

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
