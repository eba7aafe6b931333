// What a player's client reports: input, answers to commands, and what went wrong.
#pragma once
#include "vorexgfx-protocol/points.h"

namespace vorex {

struct CacheEntry {
    RECORD(CacheEntry)
    std::string name, asset_type;
    uint64_t size = 0, cached_at = 0;
};

struct RealAreaRect {
    RECORD(RealAreaRect)
    int32_t x = 0, y = 0;
    uint32_t width = 0, height = 0;
};

struct GfxEvent {
    /// The client shows the game's window now. `cache_manifest` lists the files that it holds already.
    struct Ready {
        RECORD(Ready)
        std::optional<uint32_t> width, height;
        std::optional<bool> is_mobile, is_console;
        std::optional<std::map<std::string, CacheEntry>> cache_manifest;
        std::optional<RealAreaRect> real_area;
    };
    struct WindowClosed {};
    struct WindowResized {
        RECORD(WindowResized)
        uint32_t width = 0, height = 0;
    };
    /// The part of the display that can be drawn on, in pixels of the screen.
    struct RealArea {
        RECORD(RealArea)
        int32_t x = 0, y = 0;
        uint32_t width = 0, height = 0;
    };
    struct MobileDetected {
        RECORD(MobileDetected)
        bool is_mobile = false;
    };
    struct KeyDown {
        RECORD(KeyDown)
        std::string key;
        uint32_t scancode = 0, modifiers = 0;
    };
    struct KeyUp {
        RECORD(KeyUp)
        std::string key;
        uint32_t scancode = 0, modifiers = 0;
    };
    struct MouseMove {
        RECORD(MouseMove)
        int32_t x = 0, y = 0;
    };
    struct MouseDown {
        RECORD(MouseDown)
        uint8_t button = 0;
        int32_t x = 0, y = 0;
    };
    struct MouseUp {
        RECORD(MouseUp)
        uint8_t button = 0;
        int32_t x = 0, y = 0;
    };
    struct MouseWheel {
        RECORD(MouseWheel)
        int32_t delta_x = 0, delta_y = 0;
    };
    struct TypingStarted {};
    struct TypingFinished {};
    struct TransitionStarted {
        RECORD(TransitionStarted)
        uint8_t layer = 0;
        std::string effect;
    };
    struct TransitionFinished {
        RECORD(TransitionFinished)
        uint8_t layer = 0;
    };
    struct FpsUpdate {
        RECORD(FpsUpdate)
        float fps = 0;
    };
    struct GamepadConnected {
        RECORD(GamepadConnected)
        uint8_t id = 0;
    };
    struct GamepadDisconnected {
        RECORD(GamepadDisconnected)
        uint8_t id = 0;
    };
    struct GamepadAxis {
        RECORD(GamepadAxis)
        uint8_t id = 0, axis = 0;
        float value = 0;
    };
    struct GamepadButton {
        RECORD(GamepadButton)
        uint8_t id = 0, button = 0;
        bool pressed = false;
    };
    struct MutationUpdate {
        RECORD(MutationUpdate)
        std::string var_name;
        std::vector<Point2F> coords;
    };
    struct CacheManifest {
        RECORD(CacheManifest)
        std::map<std::string, CacheEntry> assets;
    };
    /// A file was left out of a command, but the client doesn't hold it after all.
    struct CacheMiss {
        RECORD(CacheMiss)
        std::string hash;
    };
    struct ResourceLoaded {
        RECORD(ResourceLoaded)
        std::string name;
        std::optional<uint32_t> width, height;
    };
    struct LineInputComplete {
        RECORD(LineInputComplete)
        std::string text;
    };
    struct LineInputCancelled {};
    struct PixelsReady {
        RECORD(PixelsReady)
        uint64_t request_id = 0;
        uint32_t width = 0, height = 0;
        std::vector<uint8_t> pixels;
    };
    struct Ack {};
    struct Error {
        RECORD(Error)
        std::string message;
        std::optional<std::string> friendly_message, operation, hint;
    };

    UNION(GfxEvent, Ready, WindowClosed, WindowResized, RealArea, MobileDetected, KeyDown, KeyUp, MouseMove, MouseDown,
          MouseUp, MouseWheel, TypingStarted, TypingFinished, TransitionStarted, TransitionFinished, FpsUpdate,
          GamepadConnected, GamepadDisconnected, GamepadAxis, GamepadButton, MutationUpdate, CacheManifest, CacheMiss,
          ResourceLoaded, LineInputComplete, LineInputCancelled, PixelsReady, Ack, Error)
};

}  // namespace vorex
