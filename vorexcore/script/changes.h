// Where a game's code changes a field from what it reads there: `host.hits += 1`. An engine tells only of the reading,
// and then of the writing.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "vorexcore/syntax/symbol.h"

namespace vorex::script {

/// One such statement, or several that begin on one line.
struct Change {
    std::uint32_t last = 0;  // its last line
};

/// Found by their texts, once for all programs of a game. Whose field it is shows only when the code runs, so there are
/// some of other objects among them.
class Changes {
public:
    void look_through(const std::string& file, std::string_view text);

    /// Whether there are any of that field, in small letters; of any field, if it has no name.
    bool any_of(std::string_view field) const {
        return any_computed || (field.empty() ? !fields.empty() : fields.contains(field));
    }
    /// The one that stands there; null for none.
    const Change* at(const SourcePosition& place) const;

private:
    std::map<std::string, std::map<std::uint32_t, Change>> files;  // by their first lines
    std::set<std::string, std::less<>> fields;
    bool any_computed = false;  // such as `host[name] += 1`
};

}  // namespace vorex::script
