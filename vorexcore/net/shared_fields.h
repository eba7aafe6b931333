// The data that a game declares for a player or for the host.
#pragma once
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/records/outbound.h"
#include "vorexcore/records/settings.h"
#include "vorexcore/value/value.h"

namespace vorex {

/// An OBJECT with the declared fields, each at the zero of its type.
class SharedFields {
public:
    explicit SharedFields(std::span<const DataField> declared);

    enum class Set : std::uint8_t { undeclared, same, changed };
    /// Stores what the field's type makes of the value. A name without $ also finds the field that has one.
    Set set(std::string_view name, const GameValue& value);
    /// As clients get them.
    std::map<std::string, NetValue> net_values() const;

    const GameValue object;

private:
    struct Field {
        FieldType type;
        /// A copy that no program holds: one that has changed an array of HOST where it lies, and then assigns it, has
        /// changed something. Unset for what can't be shared, which is 0 for programs and null for clients.
        GameValue assigned;
    };
    mutable std::mutex lock;
    std::map<std::string, Field, std::less<>> fields;
};

}  // namespace vorex
