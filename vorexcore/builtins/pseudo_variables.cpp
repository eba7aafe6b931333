#include "vorexcore/builtins/pseudo_variables.h"

#include <openssl/rand.h>
#include <time.h>

#include <numbers>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/random.h"
#include "vorexerror/version.h"

namespace vorex {

namespace {

/// A random identifier of version 4.
GameValue identifier(ExecContext&) {
    std::array<unsigned char, 16> bytes;
    if (RAND_bytes(bytes.data(), bytes.size()) != 1) throw std::runtime_error("the system gives no random numbers");
    bytes[6] = (bytes[6] & 0x0F) | 0x40;
    bytes[8] = (bytes[8] & 0x3F) | 0x80;
    std::string text;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
        text += "0123456789abcdef"[bytes[i] >> 4];
        text += "0123456789abcdef"[bytes[i] & 15];
    }
    return text;
}

struct LocalTime {
    LocalTime() {
        clock_gettime(CLOCK_REALTIME, &now);
        localtime_r(&now.tv_sec, &parts);
    }
    GameValue written(const char* format) const {
        char text[16];
        return std::string_view(text, std::strftime(text, sizeof text, format, &parts));
    }
    double since_midnight() const {
        return parts.tm_hour * 3600 + parts.tm_min * 60 + parts.tm_sec + static_cast<double>(now.tv_nsec) / 1e9;
    }
    timespec now;
    tm parts;
};

constexpr PseudoVariable rows[] = {
    {"RND", [](ExecContext& context) -> GameValue { return context.program.random->next(); },
     "A random number from 0 up to, but not including, 1."},
    {"PI", [](ExecContext&) -> GameValue { return std::numbers::pi; }, "The number pi."},
    {"TRUE", [](ExecContext&) -> GameValue { return 1; }, "Yes.", Builtin::YES_NO | Builtin::NOT_IN_BASIC2},
    {"FALSE", [](ExecContext&) -> GameValue { return 0; }, "No.", Builtin::YES_NO | Builtin::NOT_IN_BASIC2},
    {"UUID", identifier,
     "A new random identifier of 32 hexadecimal digits in five groups, such as 1b9d6bcd-bbfd-4b2d-9b5d-ab8dfbbd4bed."},
    {"TIME$", [](ExecContext&) { return LocalTime().written("%H:%M:%S"); }, "The time of day, such as 09:05:00."},
    {"DATE$", [](ExecContext&) { return LocalTime().written("%m/%d/%Y"); },
     "The date, month first, such as 02/03/2027."},
    {"TIMER", [](ExecContext&) -> GameValue { return LocalTime().since_midnight(); }, "Seconds since midnight."},
    {"INSTATE$", [](ExecContext& context) -> GameValue { return context.in_state(); },
     "Whether the state whose SUB is running is still the current one, so that its loop may go on.", Builtin::YES_NO},
    {"VERSION$", [](ExecContext&) -> GameValue { return product_version; }, "The version of the language."},
};

}  // namespace

const std::span<const PseudoVariable> program_variables = rows;

std::span<const PseudoVariable* const> all_pseudo_variables() {
    static const auto all = [] {
        std::vector<const PseudoVariable*> variables;
        for (const auto family : {program_variables, input_variables, purchase_variables, multiplayer_variables})
            for (const PseudoVariable& variable : family) variables.push_back(&variable);
        return variables;
    }();
    return all;
}

}  // namespace vorex
