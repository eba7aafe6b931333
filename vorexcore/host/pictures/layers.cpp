// Screen layers: making them, how they show, their scrolling, and their end.
#include "vorexcore/host/pictures/layers.h"

#include <numbers>

#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/images.h"
#include "vorexcore/host/pictures/shader_settings.h"
#include "vorexcore/net/net_state.h"

namespace vorex {
namespace {

using C = GfxCommand;
using N = Name;

std::optional<std::uint8_t> layer_number(Call& call, Name name) {
    return expect_layer_number(call.value(name).value_or(0), call.statement.name, call.context);
}

/// Sends a command about a layer to the program's own screen. The host of a multiplayer game has none: its commands go
/// to the players in the room, and are kept for those who come later.
bool send_layer_command(Call& call, GfxCommand command) {
    if (side_of(call.program) == Side::HOST) call.program.net->send_layer_command(layer_room(call.context), command);
    return send_graphics(call, std::move(command));
}

void create_layer(Call& call) {
    const auto layer = layer_number(call, N::id);
    if (!layer) return;
    const auto size = expect_size(call, *call.value(N::width), *call.value(N::height));
    if (!size) return;
    if (!size->width || !size->height) {
        call.refuse(Report::layer_size_zero, {*layer, size->width, size->height});
        return;
    }
    note_in_scene(call.context, *layer);
    if (!send_layer_command(call, C::CreateLayer{*layer, size->width, size->height})) return;
    if (!call.flag(N::visible, true)) send_layer_command(call, C::SetLayer{.id = *layer, .visible = false});
}

// ---- SET LAYER ----

constexpr std::string_view shader_statement = "SET LAYER SHADER";

/// Adds a command for what the statement says of visibility, opacity, wrapping and clipping. False after a report.
bool read_settings(Call& call, std::uint8_t layer, std::vector<GfxCommand>& commands) {
    C::SetLayer set{.id = layer, .alpha = call.optional_float32(N::alpha)};
    for (const auto& [name, field] :
         {std::pair(N::visible, &set.visible), {N::wrap_x, &set.wrap_x}, {N::wrap_y, &set.wrap_y}})
        if (call.given(name)) *field = call.flag(name);
    if (call.flag(N::clear_clip)) set.clip_clear = true;
    if (call.given(N::clip)) {
        const auto clip = call.range(N::clip);
        if (!clip) return false;
        std::tie(set.clip_x1, set.clip_x2) = std::minmax({std::max(clip->x1, 0), std::max(clip->x2, 0)});
        std::tie(set.clip_y1, set.clip_y2) = std::minmax({std::max(clip->y1, 0), std::max(clip->y2, 0)});
    }
    if (set.visible || set.alpha || set.wrap_x || set.wrap_y || set.clip_clear || set.clip_x1) commands.push_back(set);
    return true;
}

C::SetLayerPlane read_plane(Call& call, std::uint8_t layer) {
    enum Mode : std::uint32_t { FLAT, AFFINE, PERSPECTIVE };
    const auto plane = call.word(N::plane);
    if (plane == "affine") return {layer, AFFINE, call.optional_float32(N::zoom)};
    if (plane != "perspective") return {layer, FLAT};
    return {layer, PERSPECTIVE, {}, call.optional_float32(N::horizon), call.optional_float32(N::height)};
}

void put_shader(Call& call, const C::SetLayerShader& command) {
    GraphicsBus& bus = *call.program.graphics;
    call.program.scenes->note(call.context, {Scenes::Thing::SHADER, command.id}, [&] {
        return [&bus, before = bus.layer_shader(command.id)](ExecContext&) { (void)bus.set_layer_shader(before); };
    });
    if (const auto put = bus.set_layer_shader(command); !put) call.refuse(put.error(), {}, shader_statement);
}

/// Scripts may give new numbers to the shader that a layer wears.
std::optional<C::UpdateLayerShaderParams> read_shader_update(Call& call, std::uint8_t layer) {
    const auto worn = call.program.graphics->layer_shader(layer);
    if (!worn.shader) return call.refuse(Report::layer_has_no_shader, {layer}), std::nullopt;
    auto params = read_shader_params(call, *worn.shader, N::shader_params, call.statement.name);
    if (!params) return {};
    if (!params->images.empty()) return call.refuse(Report::layer_shader_params_numeric), std::nullopt;
    return C::UpdateLayerShaderParams{layer, std::move(params->numbers)};
}

void set_layer(Call& call) {
    const std::size_t options = call.operands.size() - 1;
    if (options == 0 && refuse_on_server(call.context, call.statement.name, Report::layer_chosen_on_server)) return;
    call.evaluate_all();
    const auto layer = layer_number(call, N::id);
    std::vector<GfxCommand> commands;
    if (!layer || !read_settings(call, *layer, commands)) return;
    if (call.given(N::plane)) commands.push_back(read_plane(call, *layer));

    std::optional<C::SetLayerShader> shader;
    std::optional<C::UpdateLayerShaderParams> update;
    if (call.given(N::shader)) {
        const std::string name = call.text(N::shader);
        auto params = read_shader_params(call, name, N::shader_params, shader_statement);
        if (!params) return;
        shader = {*layer, name, std::move(params->numbers), std::move(params->images)};
    } else if (call.flag(N::clear_shader)) {
        shader = {*layer};
    } else if (!call.pairs(N::shader_params).empty() && !(update = read_shader_update(call, *layer))) {
        return;
    }

    const bool only_shown_or_hidden = options == 1 && call.given(N::visible);
    if (!on_game_server(call.program) && !only_shown_or_hidden) call.context.drawing.current_layer = *layer;
    for (GfxCommand& command : commands)
        if (!send_layer_command(call, std::move(command))) return;
    // What concerns shaders finds its way to the players from the bus.
    if (shader) put_shader(call, *shader);
    if (update) send_graphics(call, *std::move(update));
}

// ---- the rest ----

void set_scroll(Call& call) {
    const auto to = call.given(N::y) ? Point{call.number(N::x), call.number(N::y)} : call.point(N::x);
    if (!to || !fit_floats({to->x, to->y}, call.statement.name, call.context)) return;
    const C::SetScroll scroll{static_cast<float>(to->x), static_cast<float>(to->y), call.context.drawing.current_layer,
                              call.float32(N::angle) * static_cast<float>(std::numbers::pi / 180)};
    if (!call.program.graphics->is_redundant(scroll)) draw(call, scroll);
}

void free_layer(Call& call) {
    const auto layer = layer_number(call, N::name);
    if (!layer) return;
    if (*layer == 0) {
        call.refuse(Report::layer_zero_freed);
        return;
    }
    remove_own_sprites(call.context, call.program.world->sprites_on_layer(*layer));
    send_layer_command(call, C::FreeLayer{*layer});
}

void reset_layers(Call& call) {
    if (side_of(call.program) == Side::HOST) call.program.net->clear_tilemap_records();
    send_graphics(call, C::ResetLayers{});
    call.context.drawing.current_layer = 0;
}

constexpr Statement rows[] = {
    {.name = "CREATE LAYER", .operation = "create_layer", .run = create_layer, .eager = true},
    {"SET LAYER", "set_layer", set_layer},
    {.name = "SET SCROLL", .operation = "set_scroll", .run = set_scroll, .eager = true},
    {"FREE LAYER", "free_layer", free_layer},
    {"RESET LAYERS", "reset_layers", reset_layers},
};

}  // namespace

std::string layer_room(const ExecContext& context) {
    const auto room = context.with_room();
    return room && !room->empty() ? *room : std::string(RoomScenes::everywhere);
}

void note_in_scene(const ExecContext& context, std::uint8_t layer) {
    const std::string room = layer_room(context);
    context.program.scenes->note(context, {Scenes::Thing::LAYER, layer, room}, [&] {
        return [layer, room](ExecContext& context) {
            const Program& program = context.program;
            (void)program.graphics->send(C::DestroyLayer{layer});
            if (side_of(program) == Side::HOST) program.net->send_layer_command(room, C::DestroyLayer{layer});
        };
    });
}

const std::span<const Statement> layer_statements = rows;

}  // namespace vorex
