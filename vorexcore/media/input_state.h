// What a program's player does: keys, pointer, gamepads, and what their screen is like.
#pragma once
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "vorexgfx-protocol/events.h"

namespace vorex {

struct Pointer {
    std::int32_t x = 0, y = 0;
    std::int32_t press_x = 0, press_y = 0;  // where the first button went down
    std::uint8_t buttons = 0;               // a bit for each
};

struct Gamepad {
    bool connected = false;
    std::array<float, 8> axes{};
    std::uint32_t buttons = 0;

    bool holds(unsigned button) const { return button < 32 && (buttons >> button & 1); }
};

struct ScreenFacts {
    std::uint32_t width = 0, height = 0;
    RealAreaRect real;  // the whole display, where the screen is letterboxed
    float fps = 0;
    bool is_mobile = false, is_console = false;
};

/// One for each program, so that a program hears its own player only. Messages of the client fill it; any thread of the
/// program reads. The host's, who has no client, stays empty.
class InputState {
public:
    static constexpr std::size_t most_gamepads = 4;
    /// What goes down stays down for so long, or a game that looks once in each frame would miss a short tap.
    static constexpr std::chrono::milliseconds shortest_press{50};

    /// Takes an event of the client; false when it is none that tells of input.
    bool apply(const GfxEvent& event);

    bool key_down(std::string_view key) const;  // in upper case
    /// The key that was pressed last, as it was typed, until somebody sets `taken`.
    struct Typed {
        std::string text;
        std::shared_ptr<std::atomic<bool>> taken;  // never null
    };
    Typed last_key() const;
    /// Waits for a key that goes down while no other is held, and takes it as read; false when a stop came first.
    bool wait_for_key(const std::stop_token& stop);

    Pointer pointer() const;
    enum class Wheel : std::uint8_t { horizontal, vertical };
    /// Whole notches since the last call; a turn counts for 200 ms.
    std::int64_t take_wheel(Wheel axis);
    Gamepad gamepad(std::size_t number) const;  // an unconnected one past the fourth

    ScreenFacts screen() const;
    void set_screen_size(std::uint32_t width, std::uint32_t height);

    bool typing() const;
    void set_typing(bool running);
    std::string transition(std::uint8_t layer) const;  // its name while it runs

private:
    void press(const std::string& text, std::uint32_t scancode);
    void release(std::string_view key, std::uint32_t scancode);
    void point(std::int32_t x, std::int32_t y);
    void button(std::uint8_t number, bool pressed);

    mutable std::mutex lock;
    std::condition_variable_any pressed;
    // Of a key while none was held; counted, since a tap may be over before anyone looks.
    std::uint64_t first_presses = 0;
    using Time = std::chrono::steady_clock::time_point;
    struct Key {
        std::string name;
        std::uint32_t scancode;  // 0: the client doesn't know
        Time counts_until;       // at the earliest
        bool is_held = true;

        bool is_down() const { return is_held || std::chrono::steady_clock::now() < counts_until; }
    };
    std::vector<Key> keys;
    std::array<Time, 8> button_pressed{};
    Typed typed{{}, std::make_shared<std::atomic<bool>>(false)};
    Pointer pointing;
    std::array<std::int64_t, 2> wheel{};
    std::chrono::steady_clock::time_point wheel_turned;
    std::array<Gamepad, most_gamepads> gamepads;
    ScreenFacts facts;
    bool is_typing = false;
    std::map<std::uint8_t, std::string> transitions;
};

}  // namespace vorex
