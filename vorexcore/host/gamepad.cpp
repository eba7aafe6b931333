// The gamepad on the player's screen, the real ones in their hands, and rumble. The client knows the names of buttons.
#include <algorithm>

#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using N = Name;
using C = GfxCommand;

float fraction(double value) { return static_cast<float>(std::clamp(value, 0.0, 1.0)); }

std::string button_of(Call& call) { return upper_case(call.text(N::button)); }

/// For rows whose forms have names of their own.
void send_as(Call& call, std::string_view statement, GfxCommand command) {
    if (const auto sent = call.program.graphics->send(std::move(command)); !sent)
        call.context.report_resource(statement, sent.error());
}

template <class Command, bool on>
void turn(Call& call) {
    send_graphics(call, Command{on});
}

void reset(Call& call) { send_graphics(call, C::GamepadResetMappings{}); }

void dpad(Call& call) {
    const std::string mode = call.word(N::mode).value_or("");
    send_as(call, "GAMEPAD DPAD " + upper_case(mode), C::GamepadDpadMode{mode});
}

void map(Call& call) { send_graphics(call, C::GamepadMapButton{button_of(call), upper_case(call.text(N::key))}); }

void alpha(Call& call) { send_graphics(call, C::GamepadSetAlpha{fraction(call.number(N::alpha))}); }

void set_image(Call& call) {
    std::string button = button_of(call);
    if (auto image = call.image(N::image))
        send_graphics(call, C::GamepadSetButtonImage{std::move(button), std::move(*image)});
}

void button(Call& call) {
    std::string button = button_of(call);
    if (!call.given(N::at)) {
        const bool on = call.flag(N::enabled);
        return send_as(call, on ? "GAMEPAD BUTTON ON" : "GAMEPAD BUTTON OFF",
                       C::GamepadSetButtonEnabled{std::move(button), on});
    }
    constexpr std::string_view form = "GAMEPAD BUTTON AT";
    if (const auto at = call.point(N::at, form))
        send_as(call, form, C::GamepadSetButtonPosition{std::move(button), fraction(at->x), fraction(at->y)});
}

/// STOP gives neither strength nor duration, so all are 0.
void rumble(Call& call) {
    const auto player = static_cast<std::uint8_t>(std::clamp<std::int64_t>(call.integer(N::player), 0, UINT8_MAX));
    const double both = call.number(N::strength);
    send_graphics(call,
                  C::GamepadRumble{
                      player, fraction(call.number(N::low, both)), fraction(call.number(N::high, both)),
                      static_cast<std::uint32_t>(std::clamp<std::int64_t>(call.integer(N::duration), 0, UINT32_MAX))});
}

constexpr Statement rows[] = {
    {"GAMEPAD ON", "gamepad_on", turn<C::VirtualGamepadVisible, true>},
    {"GAMEPAD OFF", "gamepad_off", turn<C::VirtualGamepadVisible, false>},
    {"GAMEPAD PHYSICAL ON", "gamepad_physical_on", turn<C::PhysicalGamepadEnabled, true>},
    {"GAMEPAD PHYSICAL OFF", "gamepad_physical_off", turn<C::PhysicalGamepadEnabled, false>},
    {"GAMEPAD RESET", "gamepad_reset", reset},
    {"GAMEPAD DPAD", "gamepad_dpad", dpad},
    {"GAMEPAD MAP", "gamepad_map", map},
    {"GAMEPAD ALPHA", "gamepad_alpha", alpha},
    {"GAMEPAD SETIMAGE", "gamepad_setimage", set_image},
    {"GAMEPAD BUTTON", "gamepad_button", button},
    {"RUMBLE", "rumble", rumble},
};

}  // namespace

const std::span<const Statement> gamepad_statements = rows;

}  // namespace vorex
