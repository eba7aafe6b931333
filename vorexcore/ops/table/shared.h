// What the tables of several families have in common.
#pragma once
#include <algorithm>
#include <array>

#include "vorexcore/ops/given.h"
#include "vorexcore/ops/records.h"

namespace vorex::ops::table {

using K = ParamKind;
using N = Name;

// REQUIRED and OPTIONAL name the bool that follows an option's doc text. An entry that lists its
// choices after that bool has to write OPTIONAL out to reach their place, as `ik_bend` does;
// others can leave it off.
inline constexpr bool REQUIRED = true, OPTIONAL = false, IN_MEMORYBUFFER = true;

/// Values for the @parameters of a behaviour, a pattern or a shader, under any names.
inline constexpr RecordSpec values_record{{}, "{option} is a dict of parameter values, not {kind}", {}};

/// The lists, one after the other.
template <class Item, std::size_t... sizes>
constexpr auto joined(const Item (&... lists)[sizes]) {
    // The length is the sum of the lists' lengths, known at compile time: lists of 2, 3 and 4
    // items give an array of 9. Item has to be default-constructible, because the array is filled
    // with empty items before the real ones are assigned.
    std::array<Item, (sizes + ...)> all{};
    // Each copy returns the place where it stopped, and the next list starts there: after a list
    // of 2, the following one begins at index 2. The comma fold runs from left to right, so the
    // items keep the order in which the lists are passed.
    auto next = all.begin();
    ((next = std::ranges::copy(lists, next).out), ...);
    return all;
}

// ---- parameters ----

/// An option that is a record; with the kind List, a list of them.
constexpr OpParam takes_record(std::string_view name, ParamKind kind, const RecordSpec& record, std::string_view doc) {
    // Only the address of the record is kept. It needs static storage, as `values_record` has: a
    // constexpr option can't point to anything else, and a temporary would leave the pointer
    // dangling.
    return {.name = name, .kind = kind, .doc = doc, .record = &record};
}

inline constexpr std::string_view directions[] = {"in", "out"};

inline constexpr OpParam loaded_name_param{"name", K::Text, "The name it is used by.", REQUIRED};
inline constexpr OpParam alpha_param{"alpha", K::Number, "Opacity, 0-1."};
inline constexpr OpParam which_one_param{"name", K::Value, "Which one.", REQUIRED};
inline constexpr OpParam filename_param{"filename", K::Text, "The file.", REQUIRED};
inline constexpr OpParam rotate_origin_param{"rotate_origin", K::Coordinate,
                                             "The point it turns about, 0-1 across its extent."};
inline constexpr OpParam tag_param{
    "tag", K::Text,
    "A name for the kind of thing it is (\"wall\", \"coin\"), shared by as many sprites as you like: another sprite "
    "collides with it by listing this tag in its `sprites`, and collision handlers, `spritetag`, `spritecollision` and "
    "`spritetouching` give or match it (`TAG`)."};
inline constexpr OpParam reset_param{"reset", K::TrueFalse,
                                     "Clear velocity, acceleration, pose, behaviors and pattern (`RESET`)."};
inline constexpr OpParam one_way_param{
    "one_way", K::Value, R"(Solid from one side only: "top", "bottom", "left" or "right"; off for `ONEWAY OFF`.)"};

// Groups like this one are plain arrays, so that `joined` can deduce their length and splice them
// whole into a longer list. An option added here turns up wherever the group is spliced in, but a
// rule about it has to be added to those tables' refusals separately.
inline constexpr OpParam behavior_options[] = {
    {"behavior", K::Text, "Attach a behavior."},
    takes_record("behavior_params", K::Value, values_record, "Values for the behavior's `@parameters`, by name."),
    {"remove_behavior", K::TextOrTexts,
     "Remove a behavior, or a list of them (`BEHAVIOR DELETE`). Removed before `behavior=` is added."},
    {"clear_behaviors", K::TrueFalse, "Remove every behavior (`BEHAVIOR NONE`)."},
};
inline constexpr OpParam pattern_options[] = {
    {"pattern", K::Text, "Run a pattern."},
    takes_record("pattern_params", K::Value, values_record, "Values for the pattern's `@parameters`, by name."),
    {"clear_pattern", K::TrueFalse, "Stop its pattern."},
};
// `rigid` only qualifies an attachment, while the other three each choose a parent or drop it.
// `one_parent` and `rigid_needs_parent` rest on that split.
inline constexpr OpParam parent_options[] = {
    {"parent", K::Number, "Attach to a sprite."},
    {"parent_polygon", K::Number, "Attach to a bound polygon (`PARENT POLYGON`)."},
    {"rigid", K::TrueFalse, "Orbit and turn with the parent, not just follow it."},
    {"clear_parent", K::TrueFalse, "Detach from the parent (`PARENT NONE`)."},
};
// A cap is taken away by its own clear_ option, not by a special value, so each of the two pairs
// has a refusal for being given together.
inline constexpr OpParam speed_options[] = {
    {"velocity", K::Coordinate, "Set its velocity: `(vx, vy)`."},
    {"max_velocity", K::Coordinate, "Cap its speed per axis: `(x, y)`."},
    {"clear_max_velocity", K::TrueFalse, "Remove its speed cap (`MAXVELOCITY NONE`)."},
    {"max_acceleration", K::Coordinate, "Cap its acceleration per axis: `(x, y)`."},
    {"clear_max_acceleration", K::TrueFalse, "Remove its acceleration cap (`MAXACCELERATION NONE`)."},
};
inline constexpr OpParam shader_options[] = {
    {"shader", K::Text, "Run a shader over it."},
    takes_record(
        "shader_params", K::Value, values_record,
        "Values for the shader's `@parameters`, by name: a number for a USE NUMBER, three or four numbers from 0 to 1 "
        "for a USE COLOR, a picture's name for a USE IMAGE. A name the shader doesn't have is an error."),
    {"clear_shader", K::TrueFalse, "Remove its shader (`SHADER NONE`)."},
};
inline constexpr OpParam sync_options[] = {
    {"sync", K::TrueFalse,
     "Multiplayer: players in every room see it move when on (`SYNC`). Off (`NOSYNC`), others see it where statements "
     "put it. In a room's block, leave it out: it would take it out of the room."},
    {"sync_room", K::Text, R"(Multiplayer: broadcast it only within this room (`SYNC("room")`).)"},
};

// ---- refusals ----

inline constexpr Refusal scale_to_is_pair{no_pair<N::scale_to>, "scale_to is an (x, y) pair"};
// The order of the two names matters: the first is the option that can't do without the second.
// `rotate` alone passes; `rotate_origin` alone is refused.
inline constexpr Refusal pivot_needs_rotate{without<N::rotate_origin, N::rotate>, "rotate_origin goes with rotate="};
inline constexpr Refusal pivot_is_pair{no_pair<N::rotate_origin>, "rotate_origin is an (x, y) pair"};
// `behavior` together with `remove_behavior` passes, so one call can swap one behavior for
// another. `clear_behaviors` with nothing but `behavior_params` passes here as well, and is caught
// by `behavior_params_need_behavior`.
inline constexpr Refusal clear_behaviors_stands_alone{
    [](const Given& given) { return given[N::clear_behaviors] && (given[N::behavior] || given[N::remove_behavior]); },
    "clear_behaviors stands alone: it removes every behavior, so give it without behavior or remove_behavior"};
inline constexpr Refusal behavior_params_need_behavior{without<N::behavior_params, N::behavior>,
                                                       "behavior_params go with behavior="};
inline constexpr Refusal pattern_or_clear{both<N::pattern, N::clear_pattern>,
                                          "pattern and clear_pattern are alternatives: give one"};
inline constexpr Refusal pattern_params_need_pattern{without<N::pattern_params, N::pattern>,
                                                     "pattern_params go with pattern="};
inline constexpr Refusal one_parent{[](const Given& given) {
                                        // `parent` with `clear_parent` counts 2 and is refused;
                                        // any one of the three counts 1 and passes. `rigid` is
                                        // left out of the count because it accompanies a parent.
                                        return given.count({N::parent, N::parent_polygon, N::clear_parent}) > 1;
                                    },
                                    "parent, parent_polygon and clear_parent are alternatives: give one"};
// `clear_parent` doesn't satisfy this rule: `rigid` with `clear_parent` is still refused, while
// `rigid` with `parent_polygon` passes.
inline constexpr Refusal rigid_needs_parent{
    [](const Given& given) { return given[N::rigid] && !given[N::parent] && !given[N::parent_polygon]; },
    "rigid goes with parent= or parent_polygon="};
inline constexpr Refusal max_velocity_or_clear{both<N::max_velocity, N::clear_max_velocity>,
                                               "max_velocity= and clear_max_velocity= are alternatives: give one"};
inline constexpr Refusal max_acceleration_or_clear{
    both<N::max_acceleration, N::clear_max_acceleration>,
    "max_acceleration= and clear_max_acceleration= are alternatives: give one"};
inline constexpr Refusal one_way_names_a_side{
    [](const Given& given) {
        // Judges texts only: "middle" is refused here, while a number falls through to
        // `one_way_is_text_or_no`. The option named after the message is the one whose text fills
        // `{text}`, so it has to be the one tested.
        return given.is(N::one_way, K::Text) && !given.word(N::one_way, {"top", "bottom", "left", "right"});
    },
    R"(one_way is "top", "bottom", "left" or "right", not "{text}")", N::one_way};
// The other half of the check on `one_way`. A text passes here whatever it says, since the refusal
// above has judged it, and False passes as the way to switch it off; a number such as 3 is
// refused.
inline constexpr Refusal one_way_is_text_or_no{
    [](const Given& given) { return given[N::one_way] && !given.is(N::one_way, K::Text) && !given.no(N::one_way); },
    R"(one_way is "top", "bottom", "left", "right" or False)"};
inline constexpr Refusal shader_params_need_shader{without<N::shader_params, N::shader>,
                                                   "shader_params go with shader="};
inline constexpr Refusal shader_or_clear{both<N::shader, N::clear_shader>,
                                         "shader= and clear_shader= are alternatives: give one"};
// Only an explicit `sync=False` contradicts a room. `sync_room` on its own passes, and so does
// `sync_room` with `sync=True`.
inline constexpr Refusal room_needs_sync{[](const Given& given) { return given[N::sync_room] && given.no(N::sync); },
                                         "sync=False and sync_room= contradict: NOSYNC has no room"};

}  // namespace vorex::ops::table
