// Every text with which the engine tells a game's author what went wrong, under a name of its own.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/exec/language.h"
#include "vorexcore/exec/report.h"
#include "vorexerror/result.h"

namespace vorex {

/// Behind each name stand the values that its texts want, in their order. Where a report has several tips the first is
/// the usual one, and it is said when another stands in its place.
enum class Report : std::uint16_t {
    // ---- program ----
    no_yield,  // statements
    python_halted,
    boom,  // value

    // ---- operations ----
    operation_argument_missing,  // operation, argument
    operation_arguments_mixed,   // operation, argument, the statement that it belongs to
    pattern_needs_basic,
    saved_pattern_calls,

    // ---- calls ----
    argument_count,            // function, expected, given, signature, "" or "s", "is" or "are"
    function_undefined,        // function. Tips 1: a method
    function_byref_parameter,  // parameter
    method_missing,            // type, method
    method_receiver_untyped,
    async_halted,   // function
    async_stopped,  // function
    async_aborted,  // function

    // ---- variables ----
    constant_assigned,     // name
    constant_is_variable,  // name

    // ---- values ----
    result_not_finite,          // what, value
    index_out_of_bounds,        // array, indices, bounds. Tips 1: more indices than dimensions
    index_out_of_bounds_plain,  // array, indices. Tips 1: the same
    division_by_zero,
    member_of_nothing,            // member
    member_of_other_kind,         // member, kind
    coordinate_property_unknown,  // member
    index_of_nothing,             // indices
    index_of_other_kind,          // indices, kind
    partial_index_out_of_bounds,  // indices, shape
    member_set_on_element,        // member, array, indices, kind
    member_set_on_key,            // member, object, key, kind
    push_needs_list,              // variable, dimensions, statement

    // ---- database ----
    sql_null,               // block, column, row from 1
    database_unreadable,    // error
    sql_into_without_rows,  // block

    // ---- engine ----
    graphics_error,  // statement, error, what `resource_tips` choose

    // ---- font ----
    font_missing,     // font, fonts in byte order. Tips 1: no font is loaded
    file_unreadable,  // file, error. Tips 0: LOADFONT; 1: LOADPNG
    font_format,      // file, error

    // ---- image ----
    image_missing,              // image
    asimage_data_missing,       // block, error
    asimage_data_short,         // block, error
    framerate_needs_durations,  // image, where
    autobbox_no_boxes,          // image, where
    autobbox_slice_missing,     // slice, image, where, slices. Tips 1: the image has no slices
    base64_image_arguments,     // count
    sheet_size_not_positive,    // width, height
    base64_payload_empty,
    base64_not_png,              // image
    image_tag_needs_aseprite,    // file
    image_slices_need_aseprite,  // file
    image_not_png,               // file
    ase_unreadable,              // file, error
    ase_invalid,                 // file, error
    ase_without_slices,          // file
    sheet_needs_two,
    sheet_source_missing,     // image
    image_size_not_positive,  // width, height
    scale_and_scaleto,
    putimage_map_kind,        // kind
    putimage_map_dimensions,  // dimensions
    asimage_size,
    asimage_count,      // block, count, width, height, pixels
    asimage_color,      // index
    tileset_not_image,  // file, error
    tileset_not_on_server,
    ase_not_parsed,  // error
    ase_without_frames,
    ase_layer_index,        // index, layers, last index, names
    ase_layer_name,         // layer, names
    ase_tag_missing,        // tag, detail
    ase_frame_copy,         // frame, error
    ase_png,                // error
    sheet_too_many_frames,  // image, frames, the most
    image_targets_used_up,  // image

    // ---- shader ----
    shader_missing,  // shader, shaders, defined name. Tips 1: a shader of that name exists in other letter case; 2: no
                     // shader is defined, or SET LAYER SHADER and the graphics side does not know the shader
    shader_compile_failed,  // shader, error
    shader_refused,  // shader, error. Tips 0: its words contain "inconsistent type passed as argument"; 1: they contain
                     // "can't work with"; 2: they contain "invalid field accessor" and the quoted line of code contains
                     // "balpha_out.a"; 3: they contain "invalid field accessor"; 4: otherwise
    shader_name_reserved,       // what, name, suggestion
    shader_setting_twice,       // name
    shader_picture_name_taken,  // name
    shader_too_many_pictures,
    shader_color_default_number,  // name, number
    shader_default_color,         // name
    shader_too_many_settings,     // needed, room
    shader_setting_assigned,      // name
    shader_picture_as_value,      // name
    shader_name_unknown,          // name
    shader_argument_count,        // function, wanted, "" for one value else "s", signature, given
    shader_sample_needs_picture,
    shader_setting_kind,       // shader, setting, wanted, kind
    shader_setting_unknown,    // shader, setting, sorted settings. Tips 1: the shader declares none
    shader_source_unreadable,  // parse message, function
    shader_source_not_one,     // function

    // ---- behavior ----
    pattern_missing,             // pattern, patterns. Tips 1: no pattern is defined
    behavior_missing,            // behavior, behaviors. Tips 1: no behaviour is defined
    pattern_include_unknown,     // pattern, included
    behavior_parameter_kind,     // parameter, kind
    collision_block_waits,       // statement, block, behavior
    path_variable_kind,          // name
    behavior_parameter_type,     // parameter, wanted, behavior, given
    sprite_already_animated,     // sprite, behavior there, new behavior
    behavior_include_unknown,    // behavior, included
    behavior_has_animates,       // behavior, count
    orbit_decay_without_speed,   // behavior
    variance_impossible,         // behavior
    rig_file_unreadable,         // error
    rig_file_invalid,            // file, error
    rig_file_newer,              // file, version, newest
    rig_file_unwritable,         // error
    rig_file_without_tree,       // file
    rig_file_without_patterns,   // file
    rig_file_without_behaviors,  // file
    rig_too_few_sprites,         // file
    rig_not_serialized,          // "rig", "pattern" or "behavior"; error
    saved_sprite_missing,        // sprite
    saved_behavior_missing,      // behavior
    saved_pattern_missing,       // pattern
    saved_pattern_foreign,       // pattern
    behavior_animates_twice,     // behavior, count
    behavior_rate_range,         // rate, lowest, highest

    // ---- sprite ----
    sprite_missing,  // statement, sprite
    sprite_region_option,
    sprite_map_option,
    sprite_not_enabled,       // sprite
    sprite_not_yours,         // sprite
    sprite_modified_missing,  // sprite
    sprite_reset_missing,     // sprite
    sprite_bbox,              // kind
    sprite_placed_partly,     // sprite
    sprite_without_image,     // sprite
    sprite_parent_ring,       // sprite, parent
    number_out_of_range,      // what it numbers, the number, the highest

    // ---- music ----
    song_pattern_missing,     // song, pattern, detail
    track_index_range,        // index, pattern, song, detail
    generator_missing,        // generator
    generator_parameters,     // generator, parameters
    generator_result_kind,    // generator, kind
    generator_result_empty,   // generator
    generator_steps,          // song, steps, most
    music_setting_minimum,    // setting, minimum, value
    track_instrument_range,   // value
    track_channel_range,      // value
    track_pan_range,          // value
    track_volume_range,       // value
    song_not_in_bank,         // song
    arrangement_index_range,  // index, song, detail
    song_pattern_exists,      // song, pattern
    music_audio_handle,
    music_audio_volume,         // value
    music_audio_pan,            // value
    music_audio_section_start,  // start
    music_audio_section_end,    // start, end
    music_audio_offset,         // value
    song_arranges_unknown,      // song, pattern
    music_file_unreadable,      // file, error
    music_file_invalid,         // file, error
    music_not_rendered,         // error
    music_bank_not_loaded,      // file, error
    music_bank_invalid,         // file, error
    music_text_invalid,         // error
    song_layer_range,           // index, step, song, detail

    // ---- roles ----
    file_io_on_client,
    bound_polygon_on_server,
    render_on_server,
    layer_chosen_on_server,
    resource_load_on_server,
    audio_on_server,

    // ---- multiplayer ----
    call_player_needs_multiplayer,
    call_host_needs_multiplayer,
    call_player_unfit,  // what is wrong
    call_host_unfit,    // what is wrong
    me_set_on_client,
    me_field_unknown,  // field
    players_set_on_client,
    players_field_unknown,  // field, slot
    players_set_by_other,   // own slot (-1 without one), slot
    host_set_by_other,
    host_field_unknown,  // field
    event_sync_target,   // target
    event_from_server,
    with_player_sync_self,
    event_server_other_slot,  // own slot (-1 without one), slot
    event_servers_host_only,
    event_servers_room_host_only,
    event_client_other_slot,  // own slot (-1 without one), slot
    event_clients_host_only,
    event_clients_room_host_only,
    with_client_sync_host,
    with_client_no_slot,
    event_argument,    // event, number from 1, reason
    event_slot_kind,   // kind
    event_slot_range,  // slot
    room_set_on_client,
    room_set_on_host,
    player_number_range,    // number
    player_missing_single,  // number, 1

    // ---- control flow ----
    goto_label_missing,         // label
    sort_needs_array,           // kind
    sort_needs_one_dimension,   // dimensions
    state_sub_missing,          // STATE
    state_is_builtin,           // STATE
    for_each_needs_collection,  // kind

    // ---- files ----
    handle_in_use,  // handle, kind
    read_end_of_file,

    // ---- declarations ----
    array_lower_bound,         // array, lower bound
    dim_type_unknown,          // type
    field_type_unknown,        // field, type
    redim_refused,             // array, reason
    as_dimensions_need_array,  // type, kind
    as_builtin_needs_array,    // type, kind
    as_list_mixed,             // depth
    as_list_uneven,            // depth, count, first count
    as_list_ends_early,        // depth
    as_not_rectangular,
    as_dimension_negative,    // dimension
    as_shape_differs,         // data shape, type, dimensions
    as_element_needs_object,  // type, kind
    as_type_unknown,          // type
    as_needs_object,          // kind
    as_field_needs_object,    // field, type, kind

    // ---- events ----
    timer_guard_once,
    callback_is_builtin,          // statement, name, role
    callback_undefined,           // statement, name
    event_handler_is_builtin,     // handler
    event_handler_missing,        // handler, event
    event_handler_takes_nothing,  // handler

    // ---- guard ----
    guard_flag_unknown,        // FLAG
    guard_flag_twice,          // FLAG
    guard_not_satisfied,       // flags
    guard_not_satisfied_call,  // flags, SUB
    guard_overlap,             // handler or id

    // ---- polygon ----
    polygon_target_not_mutation,    // BIND or UV, name, kind
    particle_uv_not_mutation,       // name, kind
    polygon_oneway_needs_collider,  // face
    polygon_frame,
    shape_bbox,         // kinds
    polygon_not_bound,  // polygon

    // ---- map ----
    mapdata_needs_range,
    map_array_not_global,     // FROM or META, variable
    map_file_layer_by_name,   // file, layer
    tilemap_missing,          // name. Tips 0: CREATE MAP; 1: UPDATE MAP
    tile_layer_name_missing,  // layer
    tile_range_needs_screen_range,
    tile_range_size,             // first tile layer, last tile layer, first screen layer, last screen layer
    map_from_one_layer,          // first, last, count
    map_array_kind,              // variable. Tips 0: TILES; 1: META
    map_array_not_2d,            // variable
    map_layer_needs_one_screen,  // map layer, first, last
    map_range_needs_screen_range,
    map_range_size,              // first, last and count of the map layers, then of the screen layers
    tile_layer_index_missing,    // index
    tilemap_array_gone,          // variable
    tiles_not_2d,                // variable, dimensions
    tiles_shape,                 // variable, width, height, map width, map height
    meta_shape,                  // variable, width, height
    tiles_index_negative,        // index
    tilemap_tiles_need_names,    // tilemap
    tilemap_tiles_name_twice,    // tilemap, name
    tilemap_meta_name_twice,     // name
    tilemap_into_needs_basemap,  // tilemap
    tilemap_needs_tileset,       // tilemap
    tilemap_needs_tilesize,      // tilemap
    tilemap_needs_size,          // tilemap
    basemap_unreadable,          // file, error
    tilesize_missing,
    basemap_image_unreadable,  // file, error
    size_missing,
    tilemap_size_invalid,    // tilemap, width, height
    tiles_index_twice,       // index
    tiles_index_start,       // lowest index, tilemap
    tiles_index_gap,         // index, layers of the base map, next index
    tiles_from_not_global,   // variable
    tiles_from_kind,         // kind
    tiles_into_kind,         // kind
    tiles_into_shape,        // shape, width, height
    meta_from_not_global,    // variable
    meta_from_kind,          // kind
    meta_into_kind,          // kind
    meta_into_shape,         // shape, width, height
    update_map_not_mounted,  // name
    update_map_layer_name,   // layer, map
    update_map_range,        // first, last, map
    update_map_layer,        // index, map
    map_file_unreadable,     // file, error
    map_file_not_json,       // file, error
    map_file_layer_missing,  // index, layers
    map_image_unreadable,    // file, error
    map_image_not_loaded,    // image, error
    map_too_large,           // width, height, layers, the longest side, the most layers, the most tiles
    tile_too_large,          // width, height, the longest side

    // ---- memory buffer ----
    memorybuffer_name_empty,
    memorybuffer_size_not_positive,  // width, height
    memorybuffer_too_large,          // width, height, 8192
    memorybuffer_from_on_server,
    memorybuffer_from_with_size,
    memorybuffer_from_empty,
    memorybuffer_from_unreadable,  // source, error
    memorybuffer_nested,
    memorybuffer_statement,  // statement
    memorybuffer_textured_polygon,
    position_missing,  // function
    point_outside_memorybuffer,
    pointrgb_outside_memorybuffer,

    // ---- purchase ----
    purchase_on_server,
    purchase_login_error,    // error
    purchase_restore_error,  // error
    purchase_error,          // error

    // ---- operands ----
    coordinate_expected,  // kind. Tips 0: pixels to draw at; 1: every other position
    range_dimensions,     // start parts, end parts
    range_expected,       // kind. Tips 1: BOUNDARY ADD
    color_not_numeric,    // kind. Tips 1: after SET PALETTE OFF

    // ---- particle ----
    particle_pool_full,  // live particles
    particle_ghost,
    particle_oneway_off,
    particle_tag,
    particle_location,
    particle_visibility,
    particle_reset,
    particle_parent,
    particle_sync,
    particle_motion_missing,  // name
    particle_needs_mutation,  // modifier
    particle_frame,
    particle_oneway_needs_solid,  // face

    // ---- screen ----
    screen_mode_unknown,  // mode
    cls_size,             // size

    // ---- palette ----
    palette_index_negative,   // index
    palette_component_count,  // count
    palette_file_unreadable,  // file, error
    palette_file_not_json,    // error
    palette_file_without_colors,

    // ---- drawing ----
    circle_radius,         // radius, 65536
    points_object_fields,  // first field, second field
    points_pair_broken,
    points_element_kind,  // kind
    points_rows_broken,
    points_shape,  // shape
    points_kind,   // label, variable, kind

    // ---- layer ----
    layer_size_zero,      // layer, width, height
    layer_has_no_shader,  // layer
    layer_shader_params_numeric,
    layer_zero_freed,

    // ---- instrument ----
    instrument_number_negative,    // number
    instrument_layer_negative,     // index
    instrument_missing,            // number, why the game's own instrument file could not be used
    instrument_layer_missing,      // number, index, layers, last index
    instrument_last_layer,         // number
    instrument_fm_shifted,         // index
    instrument_nothing_to_delete,  // number
    instrument_file_unreadable,    // file, error
    instrument_file_merge,         // file, error
    instrument_file_lacks,         // file, number
    instrument_nothing_to_save,    // number
    bank_nothing_to_save,
    instrument_sample_without_file,  // number, layer
    bank_not_written,                // error
    instrument_word_unknown,         // text, what, words
    fmtarget_range,                  // value
    basenote_range,                  // value
    loop_point_negative,
    loop_points_order,    // end, start
    framesize_range,      // value
    unison_voices_range,  // value
    bank_invalid,         // file, error
    bank_text_invalid,    // error
    bank_key_not_number,  // key

    // ---- audio ----
    audio_missing,
    play_at_kind,              // kind
    clip_not_loaded,           // handle
    mp3_section,               // start, end
    instrument_mode_unknown,   // mode
    instrument_wav_number,     // number
    bank_file_unreadable,      // file, error
    audio_file_unreadable,     // file, error
    audio_format_unsupported,  // ending
    lipsync_format,            // error
    lipsync_no_track,
    lipsync_no_rate,
    lipsync_no_decoder,  // error
    lipsync_decode,      // error
    lipsync_empty,

    // ---- video ----
    video_missing,            // Tips 0: LOADVIDEO; 1: PLAYVIDEO
    video_load_failed,        // file, error
    video_play_failed,        // video, error
    video_pause_failed,       // video, error
    video_resume_failed,      // video, error
    video_seek_failed,        // video, error
    video_stop_failed,        // video, error
    video_wait_failed,        // video, error
    video_file_unreadable,    // file, error
    video_answer_unexpected,  // answer

    // ---- boundary ----
    boundary_face_entry,
    boundary_oneway_needs_solid,  // face
    boundary_oneway_enclosure,
    boundary_oneway_slope,
    boundary_enclosure_slope,
    boundaries_unreadable,        // file, error
    boundaries_invalid,           // file, error
    boundaries_slope,             // tag, slope
    boundaries_enclosure_slope,   // tag
    boundary_layer_range,         // layer
    boundary_cell_small,          // size
    boundary_tileset_unreadable,  // tileset, layer, error
    boundary_layer_on_server,     // layer
    boundary_layer_unreadable,    // layer, error
    boundary_map_too_large,       // layer, width, height, cell
};

/// A report in its words, its values filled in.
struct Wording {
    std::string_view statement;  // under whose name it is reported; "*" is that of the statement that runs
    std::string message;
    std::optional<std::string> tip;  // without one the default tips choose
};
/// A tip that wants more values than are given is left out. Where it names a statement's own form, languages that run
/// operations hear another one.
Wording worded(Report report, ReportValues values = {}, std::size_t tip = 0,
               LanguageKind language = LanguageKind::VorexBasic);
/// Only its message, to hand back to whoever asked.
Failure failure(Report report, ReportValues values = {});

}  // namespace vorex
