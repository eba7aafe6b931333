// What the program's own player does, and what their screen is like. The host, who has no player, reads zeros.
#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

namespace {

InputState& input(const ExecContext& context) { return *context.program.input; }
InputState& input(const BuiltinCall& call) { return input(call.context); }

// ---- keys and the pointer ----

GameValue key_down(const BuiltinCall& call) { return input(call).key_down(upper_case(call.text(0))); }

GameValue mouse_down(const BuiltinCall& call) {
    const auto button = call.count() ? call.integer(0) & 7 : 0;
    return input(call).pointer().buttons >> button & 1;
}

template <auto axis>
GameValue touch(const BuiltinCall& call) {
    const Pointer pointer = input(call).pointer();
    return pointer.buttons ? pointer.*axis : -1;
}

GameValue tap(const BuiltinCall& call) {
    constexpr std::int64_t slack = 6;
    const Pointer pointer = input(call).pointer();
    return (pointer.buttons & 1) && std::abs(std::int64_t(pointer.x) - pointer.press_x) < slack &&
           std::abs(std::int64_t(pointer.y) - pointer.press_y) < slack;
}

template <auto now, auto pressed, auto size>
GameValue drag(const BuiltinCall& call) {
    const Pointer pointer = input(call).pointer();
    const std::uint32_t across = input(call).screen().*size;
    if (!pointer.buttons || !across) return 0.0;
    const auto moved = static_cast<float>(std::int64_t(pointer.*now) - pointer.*pressed);
    return double(std::clamp(moved / static_cast<float>(across), -1.0f, 1.0f));
}

template <InputState::Wheel axis>
GameValue wheel(const BuiltinCall& call) {
    return input(call).take_wheel(axis);
}

// ---- gamepads ----

/// The one that an argument names, else the first.
Gamepad gamepad(const BuiltinCall& call, std::size_t place) {
    return input(call).gamepad(call.count() > place ? static_cast<std::size_t>(call.integer(place)) : 0);
}

GameValue joy_connected(const BuiltinCall& call) {
    if (call.count()) return gamepad(call, 0).connected;
    int connected = 0;
    for (std::size_t number = 0; number < InputState::most_gamepads; ++number)
        connected += input(call).gamepad(number).connected;
    return connected;
}

GameValue joy_axis(const BuiltinCall& call) {
    if (!call.count()) return 0.0;
    const Gamepad pad = gamepad(call, 1);
    const auto axis = static_cast<std::uint8_t>(call.integer(0));
    // The d-pad is four buttons to the client and two axes to a game.
    enum { UP = 12, DOWN, LEFT, RIGHT };
    if (axis == 4) return double(pad.holds(RIGHT) - pad.holds(LEFT));
    if (axis == 5) return double(pad.holds(DOWN) - pad.holds(UP));
    return axis < pad.axes.size() ? double(pad.axes[axis]) : 0.0;
}

GameValue joy_button(const BuiltinCall& call) {
    return call.count() && gamepad(call, 1).holds(static_cast<std::uint8_t>(call.integer(0)));
}

// ---- the screen and the program ----

GameValue transition(const BuiltinCall& call) {
    return input(call).transition(call.count() ? static_cast<std::uint8_t>(call.integer(0))
                                               : call.context.drawing.current_layer);
}

GameValue exists(const BuiltinCall& call) {
    const Program& program = call.context.program;
    const Shown name = call.text(0);
    return program.graphics->has_image(name) ||
           (program.loader && channel_blocking([&] { return program.loader->exists(name); }));
}

GameValue in_state(const BuiltinCall& call) {
    return upper_case(call.text(0)) == upper_case(call.context.state.value_or(""));
}

/// The whole screen as long as the client hasn't told of another area.
RealAreaRect real_area(const ExecContext& context) {
    const ScreenFacts screen = input(context).screen();
    if (screen.real.width && screen.real.height) return screen.real;
    return {.width = screen.width, .height = screen.height};
}

GameValue real_start(ExecContext& context) {
    const RealAreaRect area = real_area(context);
    return coordinate(area.x, area.y);
}

GameValue last_key(ExecContext& context) {
    if (!context.program.graphics->has_window()) return "";
    InputState::Typed key = input(context).last_key();
    context.set_at_wait = std::move(key.taken);  // a program may compare it several times in a round
    return std::move(key.text);
}

/// In tenths, so that 59.8 doesn't read as 59.79999923706055.
GameValue frames_a_second(ExecContext& context) { return std::round(input(context).screen().fps * 10.0) / 10; }

constexpr Builtin rows[] = {
    {"KEYDOWN", "key", key_down, "Whether a key is held down.", "Input", Builtin::YES_NO},
    {"MOUSEDOWN", "button?", mouse_down, "Whether a mouse button is held down; the main one (0) when none is given.",
     "Input", Builtin::YES_NO},
    {"MOUSEX", "", [](const BuiltinCall& call) -> GameValue { return input(call).pointer().x; },
     "Where the pointer is, across.", "Input", Builtin::NOT_IN_SCRIPTS | Builtin::NOT_IN_BASIC2},
    {"MOUSEY", "", [](const BuiltinCall& call) -> GameValue { return input(call).pointer().y; },
     "Where the pointer is, down.", "Input", Builtin::NOT_IN_SCRIPTS | Builtin::NOT_IN_BASIC2},
    {"MOUSEWHEEL", "", wheel<InputState::Wheel::vertical>,
     "How many notches the wheel has turned since it was last asked.", "Input"},
    {"MOUSEWHEELX", "", wheel<InputState::Wheel::horizontal>,
     "How many notches the wheel has turned sideways since it was last asked.", "Input"},
    {"ISMOBILE", "", [](const BuiltinCall& call) -> GameValue { return input(call).screen().is_mobile; },
     "Whether the game is played on a phone or tablet.", "Input", Builtin::YES_NO},
    {"ISCONSOLE", "", [](const BuiltinCall& call) -> GameValue { return input(call).screen().is_console; },
     "Whether the game is played on a games console.", "Input", Builtin::YES_NO},
    {"JOYCONNECTED", "pad?", joy_connected, "Whether a gamepad (0 to 3) is connected; without a number, how many are.",
     "Input", Builtin::YES_NO | Builtin::COUNTS_ALL},
    {"JOYAXIS", "axis, pad?", joy_axis,
     "Where one of a gamepad's axes stands: 4 and 5 are the d-pad, across and down; gamepad 0 when none is given.",
     "Input"},
    {"JOYBUTTON", "button, pad?", joy_button,
     "Whether one of a gamepad's buttons is held down; gamepad 0 when none is given.", "Input", Builtin::YES_NO},
    {"TAP", "", tap, "Whether the pointer is pressed and has hardly moved since.", "Input", Builtin::YES_NO},
    {"DRAGX", "", drag<&Pointer::x, &Pointer::press_x, &ScreenFacts::width>,
     "How far the pointer has been dragged across since it was pressed, from -1 to 1 of the screen.", "Input"},
    {"DRAGY", "", drag<&Pointer::y, &Pointer::press_y, &ScreenFacts::height>,
     "How far the pointer has been dragged down since it was pressed, from -1 to 1 of the screen.", "Input"},
    {"TOUCHX", "", touch<&Pointer::x>, "Where the pointer is pressed, across, or -1 when it is not.", "Input"},
    {"TOUCHY", "", touch<&Pointer::y>, "Where the pointer is pressed, down, or -1 when it is not.", "Input"},
    {"TRANSITION$", "layer?", transition,
     "The name of the transition that runs on a layer, or an empty text; the current layer when none is given.",
     "Graphics"},
    {"TRANSITION", "layer?", transition,
     "The name of the transition that runs on a layer, or an empty text; the current layer when none is given.",
     "Graphics"},
    {"TYPING", "", [](const BuiltinCall& call) -> GameValue { return input(call).typing(); },
     "Whether text is still being typed out letter by letter.", "Graphics",
     Builtin::YES_NO | Builtin::NOT_IN_SCRIPTS | Builtin::NOT_IN_BASIC2},
    {"EXISTS", "resource", exists, "Whether a loaded resource or a file of the game has this name.", "Functions",
     Builtin::YES_NO},
    {"INSTATE$", "state", in_state, "Whether the program is in this state.", "Control Flow",
     Builtin::YES_NO | Builtin::NOT_IN_SCRIPTS | Builtin::NOT_IN_BASIC2},
};

constexpr PseudoVariable variables[] = {
    {"INKEY$", last_key,
     "The last key pressed, as it was typed, until the program has read it and then waits; else an empty text."},
    {"MOUSEX", [](ExecContext& context) -> GameValue { return input(context).pointer().x; },
     "Where the pointer is, across."},
    {"MOUSEY", [](ExecContext& context) -> GameValue { return input(context).pointer().y; },
     "Where the pointer is, down."},
    {"SCREENWIDTH", [](ExecContext& context) -> GameValue { return input(context).screen().width; },
     "How wide the screen is."},
    {"SCREENHEIGHT", [](ExecContext& context) -> GameValue { return input(context).screen().height; },
     "How high the screen is."},
    {"REALWIDTH", [](ExecContext& context) -> GameValue { return real_area(context).width; },
     "How wide the part of the window is that the game can use."},
    {"REALHEIGHT", [](ExecContext& context) -> GameValue { return real_area(context).height; },
     "How high the part of the window is that the game can use."},
    {"REALSTART", real_start, "Where the part of the window that the game can use begins: its top-left corner."},
    {"TYPING", [](ExecContext& context) -> GameValue { return input(context).typing(); },
     "Whether text is still being typed out letter by letter.", Builtin::YES_NO},
    {"FPS", frames_a_second, "Frames a second."},
};

}  // namespace

const std::span<const Builtin> input_builtins = rows;
const std::span<const PseudoVariable> input_variables = variables;

}  // namespace vorex
