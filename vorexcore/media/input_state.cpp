#include "vorexcore/media/input_state.h"

#include <algorithm>
#include <cmath>

#include "vorexchannel/wait.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

// A client may name any key it likes: what it can make the server keep is bounded.
constexpr std::size_t most_keys = 256, longest_key = 64;
constexpr std::int64_t notch = 120;
constexpr auto wheel_lasts = std::chrono::milliseconds(200);

/// Any other number would end the program that reads it.
float finite_or_zero(float number) { return std::isfinite(number) ? number : 0; }

}  // namespace

bool InputState::apply(const GfxEvent& event) {
    using E = GfxEvent;
    const auto& value = event.value;
    if (const auto* key = value.get_if<E::KeyDown>()) return press(key->key, key->scancode), true;
    if (const auto* key = value.get_if<E::KeyUp>()) return release(upper_case(key->key), key->scancode), true;

    std::lock_guard hold(lock);
    if (const auto* move = value.get_if<E::MouseMove>())
        point(move->x, move->y);
    else if (const auto* down = value.get_if<E::MouseDown>())
        point(down->x, down->y), button(down->button, true);
    else if (const auto* up = value.get_if<E::MouseUp>())
        point(up->x, up->y), button(up->button, false);
    else if (const auto* turn = value.get_if<E::MouseWheel>())
        wheel[0] += turn->delta_x, wheel[1] += turn->delta_y, wheel_turned = std::chrono::steady_clock::now();
    else if (const auto* ready = value.get_if<E::Ready>()) {
        if (ready->width && ready->height) facts.width = *ready->width, facts.height = *ready->height;
        if (ready->real_area) facts.real = *ready->real_area;
        facts.is_mobile = ready->is_mobile.value_or(facts.is_mobile);
        facts.is_console = ready->is_console.value_or(facts.is_console);
    } else if (const auto* size = value.get_if<E::WindowResized>())
        facts.width = size->width, facts.height = size->height;
    else if (const auto* area = value.get_if<E::RealArea>())
        facts.real = {area->x, area->y, area->width, area->height};
    else if (const auto* mobile = value.get_if<E::MobileDetected>())
        facts.is_mobile = mobile->is_mobile;
    else if (const auto* frames = value.get_if<E::FpsUpdate>())
        facts.fps = finite_or_zero(frames->fps);
    else if (value.get_if<E::TypingStarted>())
        is_typing = true;
    else if (value.get_if<E::TypingFinished>())
        is_typing = false;
    else if (const auto* begun = value.get_if<E::TransitionStarted>())
        transitions[begun->layer] = begun->effect.size() <= longest_key ? begun->effect : "";
    else if (const auto* over = value.get_if<E::TransitionFinished>())
        transitions.erase(over->layer);
    else if (const auto* pad = value.get_if<E::GamepadConnected>()) {
        if (pad->id < gamepads.size()) gamepads[pad->id] = {.connected = true};
    } else if (const auto* gone = value.get_if<E::GamepadDisconnected>()) {
        if (gone->id < gamepads.size()) gamepads[gone->id] = {};
    } else if (const auto* axis = value.get_if<E::GamepadAxis>()) {
        if (axis->id < gamepads.size() && axis->axis < 8)
            gamepads[axis->id].axes[axis->axis] = finite_or_zero(axis->value);
    } else if (const auto* pressed = value.get_if<E::GamepadButton>()) {
        if (pressed->id < gamepads.size() && pressed->button < 32) {
            auto& buttons = gamepads[pressed->id].buttons;
            const auto bit = std::uint32_t(1) << pressed->button;
            buttons = pressed->pressed ? buttons | bit : buttons & ~bit;
        }
    } else
        return false;
    return true;
}

void InputState::press(const std::string& text, std::uint32_t scancode) {
    if (text.empty() || text.size() > longest_key) return;
    Key key{upper_case(text), scancode, std::chrono::steady_clock::now() + shortest_press};
    std::lock_guard hold(lock);
    typed = {text, std::make_shared<std::atomic<bool>>(false)};
    std::erase_if(keys, [](const Key& other) { return !other.is_down(); });
    bool is_first = true;
    for (const Key& other : keys) {
        if (!other.is_held) continue;
        if (other.name == key.name && other.scancode == scancode) return;  // the client repeats a key that is held
        is_first = false;
    }
    if (is_first) ++first_presses, pressed.notify_all();
    if (keys.size() < most_keys) keys.push_back(std::move(key));
}

/// With another key held it may have another name by now: what went down as a 1 comes up as a ! when Shift has come.
void InputState::release(std::string_view name, std::uint32_t scancode) {
    std::lock_guard hold(lock);
    for (Key& key : keys)
        if (key.name == name || (scancode && key.scancode == scancode)) key.is_held = false;
}

void InputState::point(std::int32_t x, std::int32_t y) { pointing.x = x, pointing.y = y; }

void InputState::button(std::uint8_t number, bool pressed) {
    const auto bit = static_cast<std::uint8_t>(1u << number % 8);
    if (pressed && !pointing.buttons) pointing.press_x = pointing.x, pointing.press_y = pointing.y;
    if (pressed) button_pressed[number % 8] = std::chrono::steady_clock::now();
    pointing.buttons = static_cast<std::uint8_t>(pressed ? pointing.buttons | bit : pointing.buttons & ~bit);
}

bool InputState::key_down(std::string_view key) const {
    std::lock_guard hold(lock);
    return std::ranges::any_of(keys, [&](const Key& one) { return one.name == key && one.is_down(); });
}

InputState::Typed InputState::last_key() const {
    std::lock_guard hold(lock);
    return {*typed.taken ? "" : typed.text, typed.taken};
}

bool InputState::wait_for_key(const std::stop_token& stop) {
    std::unique_lock hold(lock);
    const std::uint64_t before = first_presses;
    hold.unlock();
    const bool came = channel_blocking([&] {
        std::unique_lock waiting(lock);
        return pressed.wait(waiting, stop, [&] { return first_presses != before; });
    });
    if (came) *last_key().taken = true;
    return came;
}

Pointer InputState::pointer() const {
    std::lock_guard hold(lock);
    Pointer now = pointing;
    const auto since = std::chrono::steady_clock::now() - shortest_press;
    for (unsigned button = 0; button < 8; ++button)
        if (button_pressed[button] > since) now.buttons = static_cast<std::uint8_t>(now.buttons | 1u << button);
    return now;
}

std::int64_t InputState::take_wheel(Wheel axis) {
    std::lock_guard hold(lock);
    if (std::chrono::steady_clock::now() - wheel_turned > wheel_lasts) return wheel = {}, 0;
    auto& turned = wheel[static_cast<std::size_t>(axis)];
    const auto notches = turned / notch;
    turned %= notch;
    return notches;
}

Gamepad InputState::gamepad(std::size_t number) const {
    std::lock_guard hold(lock);
    return number < gamepads.size() ? gamepads[number] : Gamepad{};
}

ScreenFacts InputState::screen() const {
    std::lock_guard hold(lock);
    return facts;
}

void InputState::set_screen_size(std::uint32_t width, std::uint32_t height) {
    std::lock_guard hold(lock);
    facts.width = width, facts.height = height;
}

bool InputState::typing() const {
    std::lock_guard hold(lock);
    return is_typing;
}

void InputState::set_typing(bool running) {
    std::lock_guard hold(lock);
    is_typing = running;
}

std::string InputState::transition(std::uint8_t layer) const {
    std::lock_guard hold(lock);
    const auto found = transitions.find(layer);
    return found == transitions.end() ? "" : found->second;
}

}  // namespace vorex
