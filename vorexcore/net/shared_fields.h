// The data that a game declares for a player or for the host.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/exec/shared_reads.h"
#include "vorexcore/records/outbound.h"
#include "vorexcore/records/settings.h"
#include "vorexcore/value/value.h"

namespace vorex {

/// What a field of this type makes of a value, with storage of its own. What can't be shared becomes unset, which is 0
/// for programs and null for clients.
GameValue shared_form(const GameValue& value, FieldType type);

/// The declared fields, each at the zero of its type at first. What a field holds is never changed where it lies, so
/// any number of threads can look at it; whoever gives it to a program copies it. Nothing long is done under the lock.
class SharedFields {
    struct Held;

public:
    explicit SharedFields(std::span<const DataField> declared);

    /// Unset if there is no such field. The reader notes what it has got.
    GameValue get(std::string_view name, SharedReads* reader = nullptr) const;
    /// In the order in which they were declared.
    std::vector<std::pair<std::string, GameValue>> all() const;

    enum class Set : std::uint8_t { undeclared, same, changed, gave_way };
    /// Stores what the field's type makes of the value. A name without $ also finds the field that has one.
    Set set(std::string_view name, const GameValue& value, const SharedWriter* writer = nullptr);

    /// What the fields hold at one moment.
    using Moment = std::vector<Held>;
    Moment now() const;
    /// As clients get them. Writing that down can take long, but is done only once for each value.
    std::map<std::string, NetValue> net_values(Moment then) const;

private:
    struct Held {
        GameValue value;  // a shared_form()
        std::uint64_t version = 0;
        std::shared_ptr<const std::string> written = {};  // as clients get it, once one did; none for numbers
    };
    struct Field {
        std::string name;
        FieldType type;
        mutable Held held;
    };
    const Field* find(std::string_view name) const;
    Held look_at(const Field& field) const {
        const std::lock_guard hold(lock);
        return field.held;
    }
    NetValue net_value(const Field& field, Held held) const;

    mutable std::mutex lock;  // guards what the fields hold
    std::vector<Field> fields;
};

}  // namespace vorex
