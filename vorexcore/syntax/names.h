// The names by which statements know their arguments, whatever language wrote them.
#pragma once
#include <cstdint>
#include <iterator>
#include <string_view>

namespace vorex {

/// `X(identifier, text)` for each name: the text is what grammar labels and script languages write.
#define VOREX_ARGUMENT_NAMES(X)                         \
    X(marker_param, "@param")                           \
    X(marker_variance, "@variance")                     \
    X(marker_varianceint, "@varianceint")               \
    X(a, "a")                                           \
    X(absolute, "absolute")                             \
    X(absolute_x, "absolute_x")                         \
    X(absolute_y, "absolute_y")                         \
    X(absolute_z, "absolute_z")                         \
    X(after, "after")                                   \
    X(alpha, "alpha")                                   \
    X(amp_x, "amp_x")                                   \
    X(amp_y, "amp_y")                                   \
    X(amp_z, "amp_z")                                   \
    X(amplitude, "amplitude")                           \
    X(angle, "angle")                                   \
    X(area, "area")                                     \
    X(args, "args")                                     \
    X(arrangement, "arrangement")                       \
    X(at, "at")                                         \
    X(attack, "attack")                                 \
    X(audio, "audio")                                   \
    X(author, "author")                                 \
    X(auto_bbox, "auto_bbox")                           \
    X(axis, "axis")                                     \
    X(b, "b")                                           \
    X(background, "background")                         \
    X(base, "base")                                     \
    X(basemap, "basemap")                               \
    X(basenote, "basenote")                             \
    X(basepitch, "basepitch")                           \
    X(bbox, "bbox")                                     \
    X(bbox_corners, "bbox_corners")                     \
    X(behavior, "behavior")                             \
    X(behavior_params, "behavior_params")               \
    X(bg, "bg")                                         \
    X(bind, "bind")                                     \
    X(blend, "blend")                                   \
    X(box, "box")                                       \
    X(button, "button")                                 \
    X(callback, "callback")                             \
    X(cell, "cell")                                     \
    X(center, "center")                                 \
    X(center_sprite, "center_sprite")                   \
    X(channel, "channel")                               \
    X(clear_behaviors, "clear_behaviors")               \
    X(clear_clip, "clear_clip")                         \
    X(clear_ik, "clear_ik")                             \
    X(clear_limit, "clear_limit")                       \
    X(clear_max_acceleration, "clear_max_acceleration") \
    X(clear_max_velocity, "clear_max_velocity")         \
    X(clear_parent, "clear_parent")                     \
    X(clear_pattern, "clear_pattern")                   \
    X(clear_pin, "clear_pin")                           \
    X(clear_shader, "clear_shader")                     \
    X(clip, "clip")                                     \
    X(clockwise, "clockwise")                           \
    X(col, "col")                                       \
    X(color, "color")                                   \
    X(columns, "columns")                               \
    X(crossfade, "crossfade")                           \
    X(cutoff, "cutoff")                                 \
    X(decay, "decay")                                   \
    X(default_, "default")                              \
    X(delay, "delay")                                   \
    X(depth, "depth")                                   \
    X(description, "description")                       \
    X(detune, "detune")                                 \
    X(direction, "direction")                           \
    X(distance, "distance")                             \
    X(duration, "duration")                             \
    X(duty, "duty")                                     \
    X(effect, "effect")                                 \
    X(effect_shader, "effect_shader")                   \
    X(elevation, "elevation")                           \
    X(enabled, "enabled")                               \
    X(enclosure, "enclosure")                           \
    X(envelope, "envelope")                             \
    X(event, "event")                                   \
    X(events_on, "events_on")                           \
    X(face_entry, "face_entry")                         \
    X(feedback, "feedback")                             \
    X(fg, "fg")                                         \
    X(file, "file")                                     \
    X(filename, "filename")                             \
    X(fill, "fill")                                     \
    X(filter, "filter")                                 \
    X(filterenvelope, "filterenvelope")                 \
    X(fixedfreq, "fixedfreq")                           \
    X(flip_x, "flip_x")                                 \
    X(flip_y, "flip_y")                                 \
    X(fmdepth, "fmdepth")                               \
    X(fmenvelope, "fmenvelope")                         \
    X(fmtarget, "fmtarget")                             \
    X(font, "font")                                     \
    X(frame, "frame")                                   \
    X(frame_option, "frame_option")                     \
    X(framerate, "framerate")                           \
    X(framerate_of_sprite, "framerate_of_sprite")       \
    X(frames, "frames")                                 \
    X(framesize, "framesize")                           \
    X(frequency, "frequency")                           \
    X(from_, "from")                                    \
    X(g, "g")                                           \
    X(generator, "generator")                           \
    X(ghost, "ghost")                                   \
    X(guard, "guard")                                   \
    X(guard_fails, "guard_fails")                       \
    X(handle, "handle")                                 \
    X(harmonics, "harmonics")                           \
    X(height, "height")                                 \
    X(high, "high")                                     \
    X(horizon, "horizon")                               \
    X(hotspot, "hotspot")                               \
    X(id, "id")                                         \
    X(ik_bend, "ik_bend")                               \
    X(ik_iterations, "ik_iterations")                   \
    X(ik_length, "ik_length")                           \
    X(ik_mix, "ik_mix")                                 \
    X(ik_target, "ik_target")                           \
    X(image, "image")                                   \
    X(images, "images")                                 \
    X(index, "index")                                   \
    X(instrument, "instrument")                         \
    X(interval, "interval")                             \
    X(into, "into")                                     \
    X(key, "key")                                       \
    X(layer, "layer")                                   \
    X(layer_to, "layer_to")                             \
    X(layers, "layers")                                 \
    X(length, "length")                                 \
    X(letterbox, "letterbox")                           \
    X(limit_axis, "limit_axis")                         \
    X(limit_x, "limit_x")                               \
    X(limit_y, "limit_y")                               \
    X(lines, "lines")                                   \
    X(local, "local")                                   \
    X(location, "location")                             \
    X(loop, "loop")                                     \
    X(loopmode, "loopmode")                             \
    X(low, "low")                                       \
    X(map, "map")                                       \
    X(map_area, "map_area")                             \
    X(map_layers, "map_layers")                         \
    X(max_acceleration, "max_acceleration")             \
    X(max_velocity, "max_velocity")                     \
    X(meta, "meta")                                     \
    X(meta_key, "meta_key")                             \
    X(mml, "mml")                                       \
    X(mode, "mode")                                     \
    X(modern, "modern")                                 \
    X(morph, "morph")                                   \
    X(motion, "motion")                                 \
    X(ms, "ms")                                         \
    X(mute, "mute")                                     \
    X(muted, "muted")                                   \
    X(name, "name")                                     \
    X(native, "native")                                 \
    X(noloop, "noloop")                                 \
    X(nonzero, "nonzero")                               \
    X(notes, "notes")                                   \
    X(number, "number")                                 \
    X(octave, "octave")                                 \
    X(off, "off")                                       \
    X(offset, "offset")                                 \
    X(on, "on")                                         \
    X(one_way, "one_way")                               \
    X(onto, "onto")                                     \
    X(origin, "origin")                                 \
    X(own_tag, "own_tag")                               \
    X(pan, "pan")                                       \
    X(param, "param")                                   \
    X(params, "params")                                 \
    X(parent, "parent")                                 \
    X(parent_polygon, "parent_polygon")                 \
    X(path, "path")                                     \
    X(pattern, "pattern")                               \
    X(pattern_params, "pattern_params")                 \
    X(patterns, "patterns")                             \
    X(peak, "peak")                                     \
    X(percussion, "percussion")                         \
    X(persistent, "persistent")                         \
    X(phase, "phase")                                   \
    X(phaserandom, "phaserandom")                       \
    X(pin_mix, "pin_mix")                               \
    X(pin_target, "pin_target")                         \
    X(pingpong, "pingpong")                             \
    X(pitchenvelope, "pitchenvelope")                   \
    X(pitchmode, "pitchmode")                           \
    X(pixels, "pixels")                                 \
    X(plane, "plane")                                   \
    X(player, "player")                                 \
    X(points, "points")                                 \
    X(position, "position")                             \
    X(product, "product")                               \
    X(r, "r")                                           \
    X(radius, "radius")                                 \
    X(rate, "rate")                                     \
    X(region, "region")                                 \
    X(relative, "relative")                             \
    X(release, "release")                               \
    X(remove_behavior, "remove_behavior")               \
    X(repeat, "repeat")                                 \
    X(reset, "reset")                                   \
    X(resonance, "resonance")                           \
    X(rigid, "rigid")                                   \
    X(room, "room")                                     \
    X(rotate, "rotate")                                 \
    X(rotate_origin, "rotate_origin")                   \
    X(row, "row")                                       \
    X(rows, "rows")                                     \
    X(sample, "sample")                                 \
    X(scale, "scale")                                   \
    X(scale_to, "scale_to")                             \
    X(scale_x, "scale_x")                               \
    X(scale_y, "scale_y")                               \
    X(seconds, "seconds")                               \
    X(section, "section")                               \
    X(seed, "seed")                                     \
    X(seek_first, "seek_first")                         \
    X(shader, "shader")                                 \
    X(shader_params, "shader_params")                   \
    X(shape, "shape")                                   \
    X(size, "size")                                     \
    X(slices, "slices")                                 \
    X(slope, "slope")                                   \
    X(slot, "slot")                                     \
    X(solid, "solid")                                   \
    X(soloed, "soloed")                                 \
    X(song, "song")                                     \
    X(source, "source")                                 \
    X(span, "span")                                     \
    X(speed, "speed")                                   \
    X(spread, "spread")                                 \
    X(sprite, "sprite")                                 \
    X(sprites, "sprites")                               \
    X(spritesheet, "spritesheet")                       \
    X(start, "start")                                   \
    X(start_angle, "start_angle")                       \
    X(start_x, "start_x")                               \
    X(start_y, "start_y")                               \
    X(stop, "stop")                                     \
    X(strength, "strength")                             \
    X(sustain, "sustain")                               \
    X(sync, "sync")                                     \
    X(sync_room, "sync_room")                           \
    X(tag, "tag")                                       \
    X(target, "target")                                 \
    X(tempo, "tempo")                                   \
    X(text, "text")                                     \
    X(texture, "texture")                               \
    X(ticks, "ticks")                                   \
    X(tiles, "tiles")                                   \
    X(tileset, "tileset")                               \
    X(tilesize, "tilesize")                             \
    X(time, "time")                                     \
    X(timeout, "timeout")                               \
    X(timesig, "timesig")                               \
    X(title, "title")                                   \
    X(to_, "to")                                        \
    X(to_image, "to_image")                             \
    X(to_x, "to_x")                                     \
    X(to_y, "to_y")                                     \
    X(track_name, "track_name")                         \
    X(tracks, "tracks")                                 \
    X(tremolo, "tremolo")                               \
    X(type, "type")                                     \
    X(unison, "unison")                                 \
    X(unit, "unit")                                     \
    X(until, "until")                                   \
    X(uv, "uv")                                         \
    X(uv_offset, "uv_offset")                           \
    X(uv_rotate, "uv_rotate")                           \
    X(uv_rotate_origin, "uv_rotate_origin")             \
    X(uv_scale, "uv_scale")                             \
    X(uv_scale_to, "uv_scale_to")                       \
    X(velocity, "velocity")                             \
    X(vibrato, "vibrato")                               \
    X(visible, "visible")                               \
    X(voices, "voices")                                 \
    X(volume, "volume")                                 \
    X(wave, "wave")                                     \
    X(wavetable, "wavetable")                           \
    X(width, "width")                                   \
    X(with_, "with")                                    \
    X(with_list, "with_")                               \
    X(wrap_x, "wrap_x")                                 \
    X(wrap_y, "wrap_y")                                 \
    X(x, "x")                                           \
    X(y, "y")                                           \
    X(z, "z")                                           \
    X(z_order, "z_order")                               \
    X(zoom, "zoom")

enum class Name : std::uint16_t {
    none,
#define X(identifier, text) identifier,
    VOREX_ARGUMENT_NAMES(X)
#undef X
};

inline constexpr std::string_view name_texts[] = {"",
#define X(identifier, text) text,
                                                  VOREX_ARGUMENT_NAMES(X)
#undef X
};

constexpr std::string_view text_of(Name name) { return name_texts[static_cast<std::size_t>(name)]; }

/// Name::none if no statement knows it.
constexpr Name find_name(std::string_view text) {
    for (std::size_t i = 1; i < std::size(name_texts); ++i)
        if (name_texts[i] == text) return static_cast<Name>(i);
    return Name::none;
}

}  // namespace vorex
