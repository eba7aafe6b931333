// What the syntax lines of a function say of its parameters.
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vorex::reference {

struct CallForm {
    std::vector<std::string> names;  // as scripts spell them
    std::size_t required = 0;        // so many of the first can't be left out

    bool operator==(const CallForm&) const = default;
};

/// Of lines such as `MID$(s$, start [, length])`: the names of the longest, and as few required as any line has. Lines
/// without a call don't count. Nothing if no line has one, or if one has `...` or anything but different plain names.
std::optional<CallForm> call_form(std::string_view syntax);

/// `spriteId` is sprite_id, and `name$` is name.
std::string snake_case_name(std::string_view name);

}  // namespace vorex::reference
