#include "vorexcore/vorexnet_db/times.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

namespace vorex {

std::string datetime_to_rfc3339(std::chrono::system_clock::time_point time) {
    using namespace std::chrono;
    const auto whole = floor<seconds>(time);
    auto text = fmt::format("{:%Y-%m-%dT%H:%M:%S}", fmt::gmtime(system_clock::to_time_t(whole)));
    if (const auto rest = nanoseconds(time - whole).count()) {
        auto digits = fmt::format(".{:09}", rest);
        while (digits.ends_with("000")) digits.resize(digits.size() - 3);
        text += digits;
    }
    return text + "+00:00";
}

}  // namespace vorex
