#include "vorexrecord/utf8.h"

#include <cstdint>
#include <cstring>

namespace vorex::record {

std::size_t utf8_length(std::string_view text) {
    std::size_t at = 0;
    while (at < text.size()) {
        std::uint64_t eight;
        if (text.size() - at >= 8 && (std::memcpy(&eight, &text[at], 8), !(eight & 0x8080808080808080))) {
            at += 8;
            continue;
        }
        const auto lead = static_cast<unsigned char>(text[at]);
        const int more = lead < 0x80 ? 0 : lead >> 5 == 6 ? 1 : lead >> 4 == 14 ? 2 : lead >> 3 == 30 ? 3 : -1;
        if (more < 0 || text.size() - at <= std::size_t(more)) return at;
        unsigned code = more ? lead & 0x3F >> more : lead;
        for (int i = 1; i <= more; ++i) {
            if ((text[at + i] & 0xC0) != 0x80) return at;
            code = code << 6 | (text[at + i] & 0x3F);
        }
        constexpr unsigned least[] = {0, 0x80, 0x800, 0x10000};
        const bool is_surrogate = code >> 11 == 0xD800 >> 11;
        if (code < least[more] || code > 0x10FFFF || is_surrogate) return at;
        at += more + 1;
    }
    return at;
}

}  // namespace vorex::record
