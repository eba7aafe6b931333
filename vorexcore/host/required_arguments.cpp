#include "vorexcore/host/required_arguments.h"

#include <algorithm>
#include <array>

namespace vorex {
namespace {

using N = Name;

struct Row {
    std::string_view operation;
    std::array<Name, 5> names;  // `none` behind the last
};

// clang-format off
constexpr Row rows[] = {
    {"add_arrangement", {N::song, N::pattern}},
    {"apply_instrument", {N::number}},
    {"apply_music", {N::song}},
    {"asimage", {N::pixels, N::name, N::width, N::height}},
    {"boundary_add", {N::tag, N::area}},
    {"boundary_add_from", {N::file}},
    {"boundary_add_from_layer", {N::tag, N::layer}},
    {"boundary_delete", {N::tag}},
    {"call_event", {N::callback, N::event}},
    {"call_host", {N::callback, N::id}},
    {"call_player", {N::callback, N::id}},
    {"call_render", {N::callback}},
    {"call_thread", {N::callback}},
    {"call_timer", {N::callback, N::interval}},
    {"circle", {N::center, N::radius}},
    {"color", {N::fg}},
    {"create_instrument_layer", {N::number}},
    {"create_layer", {N::id, N::width, N::height}},
    {"create_map", {N::source}},
    {"create_music_pattern", {N::song, N::pattern}},
    {"create_track", {N::song, N::pattern}},
    {"delete_arrangement", {N::song, N::index}},
    {"delete_instrument", {N::number}},
    {"delete_instrument_layer", {N::number, N::index}},
    {"delete_music", {N::song}},
    {"delete_music_pattern", {N::song, N::pattern}},
    {"delete_track", {N::song, N::pattern, N::index}},
    {"destroy_polygon", {N::id}},
    {"disable_sprite", {N::id}},
    {"emitparticle", {N::at, N::source, N::tag, N::motion, N::ticks}},
    {"enable_sprite", {N::id}},
    {"event", {N::name}},
    {"fademp3", {N::direction, N::name, N::duration}},
    {"fademusic", {N::direction, N::song, N::duration}},
    {"free_image", {N::name}},
    {"free_layer", {N::name}},
    {"free_mp3", {N::name}},
    {"free_wav", {N::name}},
    {"gamepad_alpha", {N::alpha}},
    {"gamepad_button", {N::button}},
    {"gamepad_dpad", {N::mode}},
    {"gamepad_map", {N::button, N::key}},
    {"gamepad_setimage", {N::button, N::image}},
    {"getimage", {N::region, N::name}},
    {"hide_polygon", {N::id}},
    {"hide_sprite", {N::id}},
    {"insert_arrangement", {N::song, N::index, N::pattern}},
    {"instrument", {N::number}},
    {"instrumentmode", {N::mode}},
    {"line", {N::span}},
    {"load_behavior", {N::filename}},
    {"load_pattern", {N::filename}},
    {"load_rig", {N::filename}},
    {"loadfont", {N::filename, N::name}},
    {"loadimg", {N::filename, N::name}},
    {"loadmp3", {N::filename, N::name}},
    {"loadvideo", {N::filename, N::name}},
    {"loadwav", {N::filename, N::name}},
    {"move_sprite", {N::id, N::at}},
    {"music", {N::song}},
    {"mute_track", {N::song, N::pattern, N::index}},
    {"newimage", {N::width, N::height, N::color, N::name}},
    {"palette", {N::index, N::r}},
    {"pausevideo", {N::name}},
    {"play", {N::mml}},
    {"playmp3", {N::name}},
    {"playmusic", {N::song}},
    {"playvideo", {N::name}},
    {"playwav", {N::name}},
    {"polygon", {N::points, N::color}},
    {"preset", {N::at}},
    {"pset", {N::at}},
    {"purchase_new", {N::product}},
    {"putimage", {N::at, N::name}},
    {"resumevideo", {N::name}},
    {"save_behavior", {N::name, N::filename}},
    {"save_pattern", {N::name, N::filename}},
    {"save_rig", {N::sprite, N::filename}},
    {"saveinstruments", {N::filename}},
    {"savejson", {N::filename, N::text}},
    {"savetext", {N::filename, N::text}},
    {"screen_text", {N::columns, N::rows}},
    {"seekvideo", {N::name, N::seconds}},
    {"set_arrangement", {N::song, N::patterns}},
    {"set_audio", {N::name}},
    {"set_behavior_rate", {N::rate}},
    {"set_image", {N::name}},
    {"set_instrument", {N::number}},
    {"set_instrument_layer", {N::number, N::index}},
    {"set_layer", {N::id}},
    {"set_music", {N::song}},
    {"set_music_pattern", {N::song, N::pattern, N::length}},
    {"set_mutation_behavior", {N::shape}},
    {"set_mutationpoint", {N::shape, N::index, N::at}},
    {"set_palette", {N::on}},
    {"set_polygon", {N::id}},
    {"set_room", {N::room}},
    {"set_scroll", {N::x}},
    {"set_sprite", {N::id}},
    {"set_state", {N::name}},
    {"set_track", {N::song, N::pattern, N::index}},
    {"set_yield", {N::ms}},
    {"setfont", {N::size}},
    {"setinstrumentwav", {N::instrument, N::handle}},
    {"show_polygon", {N::id}},
    {"show_sprite", {N::id}},
    {"solo_track", {N::song, N::pattern, N::index}},
    {"sound", {N::frequency, N::duration}},
    {"sprite_reset", {N::id}},
    {"stop_host", {N::id}},
    {"stop_player", {N::id}},
    {"stopvideo", {N::name}},
    {"texttoimage", {N::text, N::name}},
    {"tilemap", {N::name}},
    {"tospritesheet", {N::name, N::images}},
    {"update_map", {N::name}},
    {"waitvideo", {N::name}},
};
// clang-format on

}  // namespace

std::vector<Name> required_arguments(std::string_view operation) {
    const Row* row = std::ranges::find(rows, operation, &Row::operation);
    if (row == std::end(rows)) return {};
    return {row->names.begin(), std::ranges::find(row->names, N::none)};
}

}  // namespace vorex
