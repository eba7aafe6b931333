#include "vorexcore/exec/reports.h"

#include <array>
#include <cassert>

namespace vorex {
namespace {

struct Row {
    Report report;
    std::string_view statement, message;  // {0} is the first value
    std::array<std::string_view, 5> tips{};
    std::array<std::string_view, 3> elsewhere{};  // in place of the same tips, for all languages but classic BASIC
};

/// Only the host reaches all programs. Whatever else a player's program on the server tried would throw its player out.
constexpr std::string_view ask_the_host =
    "A player's program asks the host by a field of its own PLAYER DATA: it sets `wish` in ME, say, and the host's "
    "loop finds that in PLAYERS and does the rest.";

constexpr std::string_view too_many_indices =
    "It has fewer dimensions than that. A list in a list takes brackets of its own: `rows(1)(0)`. `DIM rows(3, 3) AS "
    "INTEGER` makes an array that takes `rows(1, 0)`.";

/// In languages that run operations.
constexpr std::string_view clients_only =
    "Only the players' clients can do this, and they run the game as well. Do it where `isclient` holds in ME, or let "
    "WITH CLIENT run a function there.";

// clang-format off
constexpr Row rows[] = {
    // program
    {Report::no_yield, "YIELD", "Program executed too many statements without yielding ({0} stmts since last yield)", {"FOR, WHILE and DO yield by themselves. Look for a loop made with GOTO, for deep recursion, or a very long run of straight-line code, and put a `YIELD` where it repeats."}},
    {Report::python_halted, "*", "the program was halted"},
    {Report::boom, "BOOM", "{0}"},
    // operations
    {Report::operation_argument_missing, "*", "{0}() is missing its \"{1}\" argument"},
    {Report::operation_arguments_mixed, "*", "{0}(): {1}= belongs to {2}, a statement of its own: give it without other arguments"},
    {Report::pattern_needs_basic, "*", "The pattern holds expressions, which this program can't work out"},
    {Report::saved_pattern_calls, "LOAD PATTERN", "A saved pattern calls {0}, which no PATTERN of this game calls", {"A save may have come from anybody, so it can only call what the game's own patterns do. Put the file into the game's folder if it is yours."}},
    // calls
    {Report::argument_count, "", "Wrong number of arguments for '{0}': expected {1}, got {2}\n  Expected signature: {3}", {"Check the function signature above - it shows exactly what {1} argument{4} {5} needed!"}},
    {Report::function_undefined, "FUNCTION", "Undefined function or subroutine: '{0}'", {"Check the spelling. A `SUB` or `FUNCTION` may stand anywhere in the program.", "Define it with `SUB TypeName::MethodName(...)` (or FUNCTION), and check the spelling."}},
    {Report::function_byref_parameter, "FUNCTION", "BYREF is not allowed in FUNCTION parameters (parameter '{0}'). Use SUB if you need pass-by-reference.", {"FUNCTION parameters are always pass-by-value to prevent side effects"}},
    {Report::method_missing, "CALL", "type '{0}' has no method '{1}'", {"Define it with `SUB TypeName::MethodName(...)` (or FUNCTION), and check the spelling."}},
    {Report::method_receiver_untyped, "CALL", "the receiver of a method call is not a typed object", {"`CALL x.Method()` requires x to be an instance of a TYPE (e.g. from `DIM x AS SomeType`). Untyped objects and other values have no methods."}},
    {Report::async_halted, "*", "async '{0}' halted (see prior diagnostic)"},
    {Report::async_stopped, "*", "async '{0}' was stopped"},
    {Report::async_aborted, "*", "async '{0}' aborted before start"},
    // variables
    {Report::constant_assigned, "CONST", "Cannot assign to constant '{0}'", {"Constants are set in stone! If you need a value that changes, use a regular variable instead."}},
    {Report::constant_is_variable, "CONST", "Cannot make '{0}' a constant — it is already a variable", {"You can't have it both ways! A name is either a variable you can change or a constant you can't. Pick a different name for the constant, or drop the CONST and keep assigning to it."}},
    // values
    {Report::result_not_finite, "*", "{0} gave a result that is {1}", {"Vorex numbers must be finite. Check the inputs: LOG needs a number above 0, ASIN and ACOS need -1 to 1, and EXP, POW or ^ of a large number, or a product of two huge ones, is too large to hold."}},
    {Report::index_out_of_bounds, "", "Array index out of bounds: {0}({1}) - valid bounds are ({2})", {"You can check array size with `UBOUND()` first: `IF i <= UBOUND(arr) THEN value = arr(i)`", too_many_indices}},
    {Report::index_out_of_bounds_plain, "", "Array index out of bounds: {0}({1})", {"You can check array size with `UBOUND()` first: `IF i <= UBOUND(arr) THEN value = arr(i)`", too_many_indices}},
    {Report::division_by_zero, "", "Division by zero", {"Try checking first: `IF divisor <> 0 THEN result = value / divisor`"}, {"Make sure that the divisor isn't 0 before dividing."}},
    {Report::member_of_nothing, "DIM", "Cannot access '.{0}' - variable is not initialized as an object or array", {"Use DIM to declare the variable with a type, e.g., DIM myVar AS Object"}},
    {Report::member_of_other_kind, "DIM", "Cannot access '.{0}' - expected an object but got {1}", {"Make sure the variable is declared as an Object or array type"}},
    {Report::coordinate_property_unknown, "COORDINATE", "Coordinate has no property '.{0}' - valid properties are .X, .Y, .Z, .W"},
    {Report::index_of_nothing, "DIM", "Cannot index with ({0}) - variable is not initialized as an array", {"Use DIM to declare the array, e.g., DIM myArray(10) AS Integer"}},
    {Report::index_of_other_kind, "DIM", "Cannot index with ({0}) - expected an array but got {1}", {"Make sure the variable is declared as an array"}},
    {Report::partial_index_out_of_bounds, "ARRAY", "Partial index ({0}) out of bounds for array shape ({1})", {"Check the outer-dimension index against the array's declared shape"}},
    {Report::member_set_on_element, "DIM", "Cannot set '.{0}' on {1}({2}) - that element holds {3}, not an object", {"Only objects have properties. Declare the array with a TYPE to give its elements fields, e.g. `DIM units(4) AS Unit`."}},
    {Report::member_set_on_key, "DIM", "Cannot set '.{0}' on {1}({2}) - that key holds {3}, not an object", {"Only objects have properties. Assign an object to that key first."}},
    {Report::push_needs_list, "*", "'{0}' is a {1}-dimensional array; {2} only works on 1-dimensional arrays (lists)", {"PUSH/POP/QUEUE/DEQUEUE treat a 1D array as a stack or queue. Multi-dimensional arrays have a fixed shape — resize them with REDIM instead."}},
    // database
    {Report::sql_null, "CALL SQL", "SQL \"{0}\" returned NULL for column `{1}` (row {2})", {"A missing {1} and a {1} of zero are different facts, and once I picked one for you there would be no way to tell them apart again. Three ways to say what you mean: give it a value in the query — IFNULL({1}, 0) AS {1}; declare it once in the block — NULLS {1} = 0; or keep them distinct — {1} IS NULL AS {1}Missing, which comes back as 1 or 0."}, {"A missing {1} and a {1} of zero are different facts, and once I picked one for you there would be no way to tell them apart again. Three ways to say what you mean: give it a value in the query — IFNULL({1}, 0) AS {1}; say once what it reads as — `nulls` in define_sql(), or a line NULLS {1} = 0 in a SQL block; or keep them distinct — {1} IS NULL AS {1}Missing, which comes back as 1 or 0."}},
    {Report::database_unreadable, "OPEN DATABASE", "{0}", {"A read expects the database to exist — check the name, and that it is bundled in the cart. To create one, open it FOR OUTPUT."}, {"A read expects the database to exist — check the name, and that it is bundled in the cart. To create one, open it for writing."}},
    {Report::sql_into_without_rows, "CALL SQL", "\"{0}\" returns no rows, so INTO has nothing to receive", {"Drop the INTO clause. After a write, SQLROWSAFFECTED and SQLLASTID hold the result."}},
    // engine
    {Report::graphics_error, "*", "Graphics error in {0}: {1}", {"{2}"}},
    // font
    {Report::font_missing, "*", "Font '{0}' not found", {"Available fonts: {1}", "Load a font first with: LOADFONT \"path/to/font.ttf\", \"Name\""}, {"", "Load a font first, with loadfont(\"path/to/font.ttf\", \"Name\")."}},
    {Report::file_unreadable, "*", "Cannot read '{0}': {1}", {"Check that the font file path is correct", "Check that the file path is correct and the file exists"}},
    {Report::font_format, "LOADFONT", "Cannot use '{0}': {1}", {"Supported formats are TTF, OTF and WOFF2"}},
    // image
    {Report::image_missing, "*", "image \"{0}\" not found", {"Nothing has registered the handle \"{0}\". Load it with LOADIMG, or create it with NEWIMAGE / TEXTTOIMAGE / GETIMAGE / ASIMAGE, before drawing with it — and check the name against the one you created. Handles are case-insensitive, so only spelling matters. In multiplayer, the host and each player load their own."}},
    {Report::asimage_data_missing, "ASIMAGE", "DATA block '{0}' not found: {1}", {"Ensure the DATA block is defined before using ASIMAGE"}},
    {Report::asimage_data_short, "ASIMAGE", "Failed to read pixel data from '{0}': {1}", {"Ensure DATA block has enough values for width * height pixels"}},
    {Report::framerate_needs_durations, "*", "FRAMERATE OFSPRITE needs per-frame durations, but '{0}' wasn't loaded from an .ase/.aseprite file{1}", {"Load the sprite from an Aseprite file (LOADIMG \"foo.ase\", \"FOO\"), or give FRAMERATE an explicit fps."}, {"Load the sprite from an Aseprite file, or give `framerate` the frames a second."}},
    {Report::autobbox_no_boxes, "*", "AUTOBBOX found no slice bounding boxes for '{0}'{1}", {"AUTOBBOX needs an Aseprite (.ase) image with at least one slice. Add a slice in Aseprite, or drop AUTOBBOX and set BBOX manually."}, {"AUTOBBOX needs an Aseprite (.ase) image with at least one slice. Add a slice in Aseprite, or leave it out and give the sprite a `bbox`."}},
    {Report::autobbox_slice_missing, "*", "AUTOBBOX slice '{0}' not found on '{1}'{2}", {"Available slices: {3}.", "Load the sprite from an .ase file that has slices, or drop AUTOBBOX."}},
    {Report::base64_image_arguments, "BASE64TOIMG", "BASE64TOIMG takes 2 args (base64, name) or 4 args (base64, name, sheet_w, sheet_h); got {0}", {"Example: BASE64TOIMG(data$, \"sprite\") or BASE64TOIMG(data$, \"sheet\", 16, 16)"}, {"Example: base64toimg(data, \"sprite\") or base64toimg(data, \"sheet\", 16, 16)"}},
    {Report::sheet_size_not_positive, "BASE64TOIMG", "sprite-sheet dimensions must be positive (got {0}x{1})", {"Pass the frame width and height in pixels, e.g. BASE64TOIMG(data$, \"sheet\", 16, 16)"}, {"Pass the frame width and height in pixels, e.g. base64toimg(data, \"sheet\", 16, 16)"}},
    {Report::base64_payload_empty, "*", "base64 payload is empty", {"Pass the base64-encoded contents of a PNG image, e.g. from FETCH(...)"}},
    {Report::base64_not_png, "BASE64TOIMG", "Cannot parse dimensions for '{0}' — payload is not a valid PNG", {"Make sure the base64 string is a PNG image. JPEG/WEBP/etc. aren't supported by this path."}},
    {Report::image_tag_needs_aseprite, "LOADPNG", "TAG requires an Aseprite (.ase/.aseprite) file, but '{0}' is not one", {"Load an .ase file that has animation tags, or remove the TAG clause."}, {"Load an .ase file that has animation tags, or leave out `tag`."}},
    {Report::image_slices_need_aseprite, "LOADPNG", "SLICES requires an Aseprite (.ase/.aseprite) file, but '{0}' is not one", {"Load an .ase file to read per-frame slice bounding boxes, or remove the SLICES clause."}, {"Load an .ase file to read per-frame slice bounding boxes, or leave out `slices`."}},
    {Report::image_not_png, "LOADPNG", "Cannot parse dimensions for '{0}'", {"The file may not be a valid PNG image"}},
    {Report::ase_unreadable, "LOADPNG", "Cannot read ASE file '{0}': {1}", {"Check that the file path is correct"}},
    {Report::ase_invalid, "LOADPNG", "Cannot load ASE file '{0}': {1}", {"Check that the ASE file is valid"}},
    {Report::ase_without_slices, "LOADPNG", "ASE file '{0}' has no slices to fill SLICES array", {"Add a slice in Aseprite (Slice tool) to define per-frame bounding boxes, or remove the SLICES clause."}, {"Add a slice in Aseprite (Slice tool) to define per-frame bounding boxes, or leave out `slices`."}},
    {Report::sheet_needs_two, "TOSPRITESHEET", "At least 2 source images are required", {"Usage: TOSPRITESHEET outputName, image1, image2 [, ...]"}, {"Give it a name, and then at least two images."}},
    {Report::sheet_source_missing, "TOSPRITESHEET", "Source image \"{0}\" not loaded — cannot derive frame dimensions", {"Make sure each source image is loaded with LOADIMG / NEWIMAGE before combining."}},
    {Report::image_size_not_positive, "NEWIMAGE", "image dimensions must be positive, got {0} x {1}", {"NEWIMAGE width, height, color, name$ — width and height must both be at least 1."}, {"It takes a width, a height, a color and a name: width and height must both be at least 1."}},
    {Report::scale_and_scaleto, "*", "SCALE and SCALETO are alternatives: give one", {"SCALE(sx, sy) multiplies the size; SCALETO(width, height) sets it. Use the one you mean."}, {"`scale` multiplies the size; `scale_to` sets it. Use the one you mean."}},
    {Report::putimage_map_kind, "PUTIMAGE", "MAP argument must be a 2-D array of tile indices, got {0}", {"Pass an array variable: PUTIMAGE (x,y), \"tiles\" MAP(map, x1, y1, x2, y2)"}, {"Give it a grid: lists of tile numbers in a list, all the same length."}},
    {Report::putimage_map_dimensions, "PUTIMAGE", "MAP array must be 2-dimensional (rows x cols), got {0}-D", {"Give it a grid of rows, all the same length: `(rows, columns):INTEGER` (in BASIC 1.x, DIM map(rows, cols) AS INTEGER)."}, {"Give it a grid: lists of tile numbers in a list, all the same length."}},
    {Report::asimage_size, "ASIMAGE", "Dimensions must be positive"},
    {Report::asimage_count, "ASIMAGE", "{0} has {1} values but {2}x{3} image requires {4} pixels", {"Ensure the pixel count matches the image dimensions (width * height)"}},
    {Report::asimage_color, "ASIMAGE", "Color index out of range: {0} (must be -1 or greater)", {"Color indices must be -1 (transparent) or 0+"}},
    {Report::tileset_not_image, "*", "'{0}' is not a readable image: {1}"},
    {Report::tileset_not_on_server, "*", "it is not an image file, and a server holds no other pixels"},
    {Report::ase_not_parsed, "*", "Cannot parse ASE file: {0}"},
    {Report::ase_without_frames, "*", "ASE file has no frames"},
    {Report::ase_layer_index, "*", "LAYERS: layer index {0} is out of range — this file has {1} layer(s), valid indices 0..{2}. Available layers: {3}"},
    {Report::ase_layer_name, "*", "LAYERS: layer \"{0}\" not found in the .ase file. Available layers: {1}"},
    {Report::ase_tag_missing, "*", "animation tag '{0}' not found — {1}"},
    {Report::ase_frame_copy, "*", "Failed to copy frame {0}: {1}"},
    {Report::ase_png, "*", "Cannot encode PNG: {0}"},
    {Report::sheet_too_many_frames, "*", "\"{0}\" would have {1} frames, and a sprite sheet has at most {2}", {"Check the frame size: it is given in pixels, as (width, height)."}},
    {Report::image_targets_used_up, "SETIMAGE", "can't draw into \"{0}\": this program has drawn into too many different images", {"Each name takes one of the layer numbers from 100 to 255 for good. Draw into the same names again."}},
    // shader
    {Report::shader_missing, "*", "Shader '{0}' not found", {"Available shaders: {1}", "There is a shader called '{2}': a shader's name has to be given exactly as it was defined.", "Define a shader first with: SHADER \"Name\" ... END SHADER"}, {"", "", "Define the shader first."}},
    {Report::shader_compile_failed, "SHADER", "Shader compilation failed for '{0}': {1}", {"Check your SHADER block for syntax errors. Make sure all variables are defined and functions exist."}},
    {Report::shader_refused, "SHADER", "Failed to create shader '{0}': {1}", {"A function was given values of different sizes: a color and a number, say, or a place and a color. Every value a function takes is the same size, except MIX's last, which can be a number: CLAMP(c, VEC4(0.0, 0.0, 0.0, 0.0), VEC4(1.0, 1.0, 1.0, 1.0)), or CLAMP(c.r, 0.0, 1.0) on one part.", "A sum puts together values of different sizes: a color (four parts) and a place (two), say. A vector goes with a number or with a vector its own size; make them match with a swizzle (c.rg) or VEC2 / VEC4.", "SET COLOR wants a color, four parts, and this has fewer: use RGBA(r, g, b, a), RGB(r, g, b), or a color's .rgba.", "A swizzle names a part the value doesn't have, or mixes the two sets of letters: UV has only .x and .y, and a swizzle is all from rgba or all from xyzw.", "The graphics chip wouldn't run this shader, and its words above are about the code made from yours. Look for values of different sizes in one function or sum, a swizzle of a part that isn't there, or SET COLOR given something other than four parts. If it's none of those, it's my mistake: please report it, with the shader."}},
    {Report::shader_name_reserved, "*", "{0} can't be called {1}: the graphics chip keeps that name for itself. Call it something else, like my_{2}"},
    {Report::shader_setting_twice, "*", "there are two settings called {0}"},
    {Report::shader_picture_name_taken, "*", "a picture setting can't be called {0}: that name is taken"},
    {Report::shader_too_many_pictures, "*", "a shader takes up to 4 USE IMAGE settings"},
    {Report::shader_color_default_number, "*", "{0}'s DEFAULT is a color, like RGB(1.0, 0.5, 0.0), not the number {1}"},
    {Report::shader_default_color, "*", "{0}'s DEFAULT is a color, but {0} is not a USE COLOR"},
    {Report::shader_too_many_settings, "*", "its settings need {0} numbers, and a shader has room for {1} (a USE NUMBER is one, a USE COLOR four)"},
    {Report::shader_setting_assigned, "*", "{0} is one of the shader's settings, which it can read but not change: give the new value a name of its own"},
    {Report::shader_picture_as_value, "*", "{0} is a picture: read it with SAMPLE({0}, uv), which gives its color at uv"},
    {Report::shader_name_unknown, "*", "there's no {0} here: a variable has to be set (name = ...) on a line before it's used, and a setting needs a USE line"},
    {Report::shader_argument_count, "*", "{0} takes {1} value{2}, {3}, and got {4}"},
    {Report::shader_sample_needs_picture, "*", "SAMPLE's first value is the name of a USE IMAGE setting; for the shader's own picture, use OWNTEXTURE(uv)"},
    {Report::shader_setting_kind, "*", "shader '{0}''s setting {1} takes {2}, not {3}"},
    {Report::shader_setting_unknown, "*", "shader '{0}' has no setting called {1}", {"Its settings are: {2}.", "'{0}' takes no settings: it has no USE lines."}},
    {Report::shader_source_unreadable, "SHADER", "{0}", {"{1}'s source is the body of a SHADER block: USE lines, then WHEN DRAWING ... END WHEN."}},
    {Report::shader_source_not_one, "*", "{0}(): the source is the body of one SHADER block"},
    // behavior
    {Report::pattern_missing, "*", "Pattern \"{0}\" is not defined", {"Defined patterns: {1}. A PATTERN block is not hoisted, so it must appear BEFORE the code that uses it — including code called from a SUB or FUNCTION, which is hoisted.", "Define it first with: PATTERN \"Name\" ... END PATTERN"}, {"Defined patterns: {1}. A pattern must be defined before the code that uses it runs.", "Define the pattern first: that must run before the code that uses it."}},
    {Report::behavior_missing, "*", "Behavior \"{0}\" is not defined", {"Defined behaviors: {1}. A BEHAVIOR block is not hoisted, so it must appear BEFORE the code that uses it — including code called from a SUB or FUNCTION, which is hoisted.", "Define it first with: BEHAVIOR \"Name\" ... END BEHAVIOR"}, {"Defined behaviors: {1}. A behavior must be defined before the code that uses it runs.", "Define the behavior first: that must run before the code that uses it."}},
    {Report::pattern_include_unknown, "PATTERN", "PATTERN \"{0}\" includes unknown pattern \"{1}\"", {"Make sure the included pattern is defined before this one"}},
    {Report::behavior_parameter_kind, "*", "@{0} was given {1}, which cannot be a behavior parameter", {"A parameter carries a NUMBER, a STRING (an image or shader name) or a COORDINATE."}},
    {Report::collision_block_waits, "*", "{0} cannot be used inside an {1} block (in BEHAVIOR \"{2}\")", {"Collision handlers run inline on the behavior tick loop, so blocking there freezes every sprite in the game. Set state here instead and let a behavior, pattern step, or CALL TIMER act on it — anything you change takes effect from the next tick."}},
    {Report::path_variable_kind, "PATH", "@{0} must be an array of coordinates or a mutation", {"Example: waypoints = [(10,20), (30,40), (50,60)]"}},
    {Report::behavior_parameter_type, "*", "@{0} is a {1} parameter of behavior \"{2}\", but was given {3}", {"A parameter's kind comes from the default written in the BEHAVIOR; pass a value of that kind."}},
    {Report::sprite_already_animated, "*", "sprite {0} is already animated by BEHAVIOR \"{1}\", and BEHAVIOR \"{2}\" has an ANIMATE too", {"A sprite shows one frame at a time, so only one ANIMATE can drive it — two would each overwrite the other's frame. Remove \"{1}\" from the sprite before adding \"{2}\"."}},
    {Report::behavior_include_unknown, "BEHAVIOR", "BEHAVIOR \"{0}\" includes unknown behavior \"{1}\"", {"Make sure the included behavior is defined before this one"}},
    {Report::behavior_has_animates, "ANIMATE", "BEHAVIOR \"{0}\" has {1} ANIMATEs (counting any its INCLUDES bring)", {"Put each ANIMATE in a behavior of its own and swap them on the sprite."}},
    {Report::orbit_decay_without_speed, "BORBIT", "BEHAVIOR \"{0}\" gives DECAY without SPEED", {"DECAY pulls the orbit inward; SPEED is what moves the sprite around it. Add a SPEED to say how fast it should travel while it closes in."}},
    {Report::variance_impossible, "BEHAVIOR", "BEHAVIOR \"{0}\" has a VARIANCEINT with NONZERO that could only give 0", {"Widen its range, or leave NONZERO out."}},
    {Report::rig_file_unreadable, "*", "{0}", {"Check that the file path is correct and the file exists."}},
    {Report::rig_file_invalid, "*", "'{0}' is not a valid rig file: {1}"},
    {Report::rig_file_newer, "*", "'{0}' is format version {1}, newer than this player supports ({2})", {"Update VorexPlayer to load this file."}},
    {Report::rig_file_unwritable, "*", "{0}", {"Check the file path is writable."}},
    {Report::rig_file_without_tree, "LOAD RIG", "'{0}' has no sprite tree (it is a behavior/pattern file)", {"Use LOAD RIG without ONTO to register its definitions, or load a rig file saved with SAVE RIG."}, {"Leave out `onto` to register its definitions, or load a rig file saved with SAVE RIG."}},
    {Report::rig_file_without_patterns, "LOAD PATTERN", "'{0}' contains no patterns", {"This file may be a behavior or rig file — use the matching LOAD verb."}},
    {Report::rig_file_without_behaviors, "LOAD BEHAVIOR", "'{0}' contains no behaviors", {"This file may be a pattern or rig file — use the matching LOAD verb."}},
    {Report::rig_too_few_sprites, "LOAD RIG", "too few sprite numbers are free for the sprites of '{0}'", {"DISABLE sprites that the game no longer needs."}},
    {Report::rig_not_serialized, "*", "could not serialize {0}: {1}"},
    {Report::saved_sprite_missing, "SAVE RIG", "sprite {0} does not exist", {"Create the sprite (and its children) before saving its rig."}},
    {Report::saved_behavior_missing, "SAVE BEHAVIOR", "behavior \"{0}\" is not defined", {"Define it with a BEHAVIOR block before saving it."}, {"Define it before saving it."}},
    {Report::saved_pattern_missing, "SAVE PATTERN", "pattern \"{0}\" is not defined", {"Define it with a PATTERN block before saving it."}, {"Define it before saving it."}},
    {Report::saved_pattern_foreign, "SAVE PATTERN", "pattern \"{0}\" has a step written in another language, which cannot be saved as BASIC", {"Only patterns whose conditions, durations and names are BASIC can be saved."}, {"Only a pattern without functions in its steps can be saved."}},
    {Report::behavior_animates_twice, "*", "BEHAVIOR \"{0}\" has {1} ANIMATEs", {"A sprite shows one frame at a time, so only one ANIMATE can drive it — two would each overwrite the other's frame."}},
    {Report::behavior_rate_range, "SET BEHAVIOR RATE", "{0} ticks per second is out of range ({1}..{2})", {"The default is 60. Try a lower rate for a calm title screen or a higher one for faster motion — but everything authored in ticks (velocities, ticksToLive) scales with it."}},
    // sprite
    {Report::sprite_missing, "*", "{0} queried sprite {1}, which doesn't exist", {"Guard with `IF SPRITEENABLED({1}) THEN ...` before reading its position. If this is an emitted particle, its TTL may have expired before the query — increase the TTL or use `BEVENT \"...\" SYNC` so the handler runs before cleanup."}, {"Ask spriteenabled({1}) before reading its position. An emitted particle may be gone already: give it more ticks."}},
    {Report::sprite_region_option, "*", "REGION applies only to PUTIMAGE", {"PUTIMAGE draws immediately and can crop its source; a retained sprite is one quad with no source rect. To draw part of a sheet, cut it into frames (NEWIMAGE ... AS SPRITESHEET or LOADIMG ... AS SPRITESHEET) and pick one with FRAME."}},
    {Report::sprite_map_option, "*", "MAP applies only to PUTIMAGE", {"MAP stamps a grid of tiles in one call, and a sprite is a single quad. For a retained grid of tiles use TILEMAP to declare it and CREATE MAP to put it on a screen layer."}},
    {Report::sprite_not_enabled, "*", "sprite {0} is not enabled", {"Use ENABLE SPRITE n (or SET SPRITE n, x, y, ...) before referencing the sprite."}, {"Enable the sprite first, or place it with x, y and image."}},
    {Report::sprite_not_yours, "*", "Cannot modify sprite {0}: not owned by this player", {"Sprites are assigned to players in multiplayer mode. The host changes a player's by WITH PLAYER, or by an event of that player's program. RESERVE SPRITE gives you a free number."}, {"Sprites are assigned to players in multiplayer mode. The host changes a player's by WITH PLAYER, or by an event of that player's program. reserve_sprite() gives you a free number."}},
    {Report::sprite_modified_missing, "SET SPRITE", "Sprite {0} doesn't exist yet — you can't modify it with just modifiers", {"Use `SET SPRITE id, x, y, \"image\"` first to create the sprite, then modify it"}, {"Give it x, y and image together first, which creates the sprite, then modify it"}},
    {Report::sprite_reset_missing, "SPRITE RESET", "Sprite {0} doesn't exist yet — you can't reset a sprite that hasn't been created", {"Use `SET SPRITE` to create the sprite first"}, {"Give it x, y and image first, which creates the sprite"}},
    {Report::sprite_bbox, "SET SPRITE", "BBOX expects a 2-D Range value like (x1,y1)-(x2,y2), got {0}", {"Pass a relative-0–1 Range, e.g. BBOX boxes(curFrame) from LOADIMG … SLICES, or use the 4-arg form BBOX(x1,y1,x2,y2)."}},
    {Report::sprite_placed_partly, "SET SPRITE", "Sprite {0} isn't enabled or placed yet, so it needs x, y and image together", {"ENABLE SPRITE it first, or place it with all three. After that, any of them can change on its own"}, {"Place it with all three at first. After that, any of them can change on its own"}},
    {Report::sprite_without_image, "SET SPRITE", "Sprite {0} has no image yet, so it needs one", {"Give it an image; its x and y can come later, or from where it already is"}},
    {Report::sprite_parent_ring, "SET SPRITE PARENT", "sprite {1} can't be the parent of sprite {0}, since it hangs on sprite {0} itself", {"Take it off first with SET SPRITE {1} PARENT NONE."}, {"Take it off first: set clear_parent on sprite {1}."}},
    {Report::number_out_of_range, "*", "{0} {1} is out of range", {"Use a number from 0 to {2}."}},
    // music
    {Report::song_pattern_missing, "*", "song \"{0}\" has no pattern \"{1}\"{2}"},
    {Report::track_index_range, "*", "track index {0} is out of range for pattern \"{1}\" of song \"{2}\" ({3})"},
    {Report::generator_missing, "*", "GENERATOR \"{0}\" names a function that doesn't exist"},
    {Report::generator_parameters, "*", "generator function \"{0}\" takes {1} parameters; a generator receives at most 3 (pattern$, track, repeat)"},
    {Report::generator_result_kind, "*", "generator function \"{0}\" must return a string of MML notes, got {1}"},
    {Report::generator_result_empty, "*", "generator function \"{0}\" returned an empty string (did it RETURN its MML?)"},
    {Report::generator_steps, "*", "the generators of song \"{0}\" would make {1} steps, and they can make at most {2}: lower the REPEAT of the steps that play them"},
    {Report::music_setting_minimum, "*", "{0} must be at least {1} (got {2})"},
    {Report::track_instrument_range, "*", "INSTRUMENT must not be negative (got {0})"},
    {Report::track_channel_range, "*", "CHANNEL must be 1 to 16 (got {0})"},
    {Report::track_pan_range, "*", "PAN must be -1.0 to 1.0 (got {0})"},
    {Report::track_volume_range, "*", "VOLUME must be 0 to 100 (got {0})"},
    {Report::song_not_in_bank, "*", "song \"{0}\" is not in the music bank"},
    {Report::arrangement_index_range, "*", "arrangement index {0} is out of range for song \"{1}\" ({2})"},
    {Report::song_pattern_exists, "*", "song \"{0}\" already has a pattern named \"{1}\""},
    {Report::music_audio_handle, "*", "AUDIO needs the handle of a clip loaded with LOADMP3 or LOADWAV (got \"\")"},
    {Report::music_audio_volume, "*", "AUDIO VOLUME must be 0 to 100 (got {0})"},
    {Report::music_audio_pan, "*", "AUDIO PAN must be -1.0 to 1.0 (got {0})"},
    {Report::music_audio_section_start, "*", "AUDIO SECTION start must not be negative (got {0})"},
    {Report::music_audio_section_end, "*", "AUDIO SECTION end must be after its start (got {0} to {1})"},
    {Report::music_audio_offset, "*", "AUDIO OFFSET must not be negative (got {0})"},
    {Report::song_arranges_unknown, "*", "song \"{0}\" arranges pattern \"{1}\", which it doesn't define"},
    {Report::music_file_unreadable, "LOADMUSIC", "could not read {0}: {1}", {"Check the path is relative to your game folder and the file is in your bundle."}},
    {Report::music_file_invalid, "LOADMUSIC", "{0} {1}", {"Music banks are .vbm files written by the IDE's Music Editor."}},
    {Report::music_not_rendered, "LOADMUSIC", "{0}", {"Check the song name matches one in the bank; MUSICEXISTS() tells you."}},
    {Report::music_bank_not_loaded, "*", "{0} could not be loaded: {1}"},
    {Report::music_bank_invalid, "*", "{0} is not a valid music bank: {1}"},
    {Report::music_text_invalid, "*", "not a valid music bank: {0}"},
    {Report::song_layer_range, "*", "layer index {0} is out of range for step {1} of song \"{2}\" ({3})"},
    // roles
    {Report::file_io_on_client, "*", "File I/O is not allowed on the client side in multiplayer.", {"Persistent storage is server-authoritative. From a client, fire `EVENT HOST \"Save\"` (or `EVENT SERVER \"Save\"` for the calling player's player-server) and have a `GUARD(HOST)` / `GUARD(PLAYER)` handler do the OPEN/SAVETEXT/SAVEJSON. The server writes once; clients render the result."}},
    {Report::bound_polygon_on_server, "*", "Bound polygons are client-only and cannot be created on the server side in multiplayer.", {"Move this call into an `IF ME.ISCLIENT THEN ... END IF` block. The polygon's mutation + behavior tick locally on each client and render there; to share a shape, replicate the data driving the mutation via PLAYER DATA / HOST DATA and draw it client-side."}, {clients_only}},
    {Report::render_on_server, "*", "Render-only statements are not allowed on the server side in multiplayer.", {"Layer / screen rendering is client-side. Update server-authoritative state (HOST DATA, scores, etc.), then fire `EVENT CLIENT ME.SLOT \"RefreshHud\"` (or from the host `EVENT CLIENTS \"RefreshHud\"`) and have a `GUARD(CLIENT)` handler paint the HUD using that state. The client's framebuffer is the only one that ever matters."}, {clients_only}},
    {Report::layer_chosen_on_server, "*", "Render-only statements are not allowed on the server side in multiplayer.", {"What stands between `WITH LAYER 1` and `END WITH` is for that layer, also here: `SET SCROLL (x, y)`, say, for a camera that follows its player."}, {"A block chooses the layer for what stands inside, also here: `with_layer` in a script, and WITH LAYER in Vorex BASIC 2. So SET SCROLL makes a camera that follows its player."}},
    {Report::resource_load_on_server, "*", "Resource loads are not allowed on the server side in multiplayer.", {"Move this call into an `IF ME.ISCLIENT THEN ... END IF` block. Only the client renderer can load textures, fonts, audio, or video; server-side code should reference resources by name once clients have loaded them."}, {clients_only}},
    {Report::audio_on_server, "*", "Audio statements are not allowed on the server side in multiplayer.", {"Audio is client-side. Fire an `EVENT CLIENT ME.SLOT \"PlayMySound\"` from the server and have the client's handler call the audio statement, wrapped in `IF ME.ISCLIENT THEN ... END IF` if shared with server-side code."}, {clients_only}},
    // multiplayer
    {Report::call_player_needs_multiplayer, "CALL PLAYER", "CALL PLAYER requires multiplayer mode"},
    {Report::call_host_needs_multiplayer, "CALL HOST", "CALL HOST requires multiplayer mode"},
    {Report::call_player_unfit, "CALL PLAYER", "{0}", {"Write CALL PLAYER OnJoin() AS \"id\" and give the SUB one parameter: the runtime passes it the player object (.SLOT, .NAME$, .JOINED, ...)."}, {"Give it a function with one parameter, which gets the player's record (slot, name, joined, ...)."}},
    {Report::call_host_unfit, "CALL HOST", "{0}", {"Write CALL HOST OnBecameHost() AS \"id\" with a SUB that takes no parameters: the runtime calls it when this player becomes the host."}, {"Give it a function without parameters, which is called when this player becomes the host."}},
    {Report::me_set_on_client, "ME assignment", "Local-client interpreters can't mutate ME.<field> — PLAYER DATA is server-authoritative", {"Move the assignment into an `IF ME.ISSERVER AND NOT ME.ISHOST THEN ... END IF` block, or fire an EVENT SERVER from the client and let the player-server interpreter do the write."}},
    {Report::me_field_unknown, "ME assignment", "\"{0}\" is not declared in the VOREXNET PLAYER DATA block", {"Add the field to the PLAYER DATA section of your VOREXNET block, e.g. `score AS INTEGER`."}, {"Add the field to `playerData` in vorexnet.json, e.g. \"playerData\": {\"score\": \"integer\"}."}},
    {Report::players_set_on_client, "PLAYERS() assignment", "Local-client interpreters can't mutate PLAYERS(n).<field> — PLAYER DATA is server-authoritative", {"Move the assignment to the server side, or fire an EVENT SERVER from the client."}},
    {Report::players_field_unknown, "PLAYERS() assignment", "\"{0}\" is not declared in the VOREXNET PLAYER DATA block, or slot {1} doesn't exist", {"Add the field to the PLAYER DATA section of your VOREXNET block, and check the slot is currently connected (PLAYERS(n).CONNECTED)."}, {"Add the field to `playerData` in vorexnet.json, and check that somebody is in this slot."}},
    {Report::players_set_by_other, "PLAYERS() assignment", "Player-server interpreter (slot {0}) can't write to PLAYERS({1}) — only the host may mutate other players' PLAYER DATA", {ask_the_host}},
    {Report::host_set_by_other, "HOST assignment", "Only the headless host (slot 0, server-side) may mutate HOST.<field>", {ask_the_host}},
    {Report::host_field_unknown, "HOST assignment", "\"{0}\" is not declared in the VOREXNET HOST DATA block", {"Add the field to the HOST DATA section of your VOREXNET block, e.g. `gameMode$ AS STRING`."}, {"Add the field to `hostData` in vorexnet.json, e.g. \"hostData\": {\"mode\": \"string\"}."}},
    {Report::event_sync_target, "EVENT", "SYNC dispatch is not supported for this event target ({0}) — only WITH PLAYER n SYNC and WITH CLIENT SYNC produce sync events", {"This is a build-pipeline bug; SYNC should reach only ServerSlot or ClientsAuto via the WITH hoist. Report it."}},
    {Report::event_from_server, "EVENT", "EVENT SERVER (no slot) / EVENT HOST can only be fired from a local-client interpreter", {"The host calls its SUB itself, or fires EVENT SERVERS to reach every player's program. A player's program asks the host by a field of its own PLAYER DATA: it sets `wish` in ME, say, and the host's loop finds that in PLAYERS."}, {"The host calls its function itself, or fires the event with the target \"servers\" to reach every player's program. A player's program asks the host by a field of its own `playerData`: it sets `wish` in ME, say, and the host's loop finds that in PLAYERS."}},
    {Report::with_player_sync_self, "WITH PLAYER n SYNC", "WITH PLAYER n SYNC is host-only — a player-server can't SYNC-target itself without deadlocking its own pattern-tick", {"This program is that player's own: run the statements without WITH PLAYER."}},
    {Report::event_server_other_slot, "EVENT SERVER n", "Player-server interpreter (slot {0}) can't EVENT SERVER {1} — only the host may target other slots", {ask_the_host}},
    {Report::event_servers_host_only, "EVENT SERVERS", "EVENT SERVERS is host-only — only slot 0 may broadcast to every player-server", {ask_the_host}},
    {Report::event_servers_room_host_only, "EVENT SERVERS ROOM", "EVENT SERVERS ROOM is host-only", {ask_the_host}},
    {Report::event_client_other_slot, "EVENT CLIENT n", "Player-server interpreter (slot {0}) can't EVENT CLIENT {1} — only the host may target other slots' clients", {ask_the_host}},
    {Report::event_clients_host_only, "EVENT CLIENTS", "EVENT CLIENTS is host-only — only slot 0 may broadcast to every connected client", {"For the program's own player, use EVENT CLIENT with the slot in ME. To reach everybody, ask the host by a field of your PLAYER DATA: set `wish` in ME, say, and the host's loop finds that in PLAYERS and fires the event."}, {"For the program's own player, use the target \"client\" with the slot in ME. To reach everybody, ask the host by a field of your `playerData`: set `wish` in ME, say, and the host's loop finds that in PLAYERS and fires the event."}},
    {Report::event_clients_room_host_only, "EVENT CLIENTS ROOM", "EVENT CLIENTS ROOM is host-only", {ask_the_host}},
    {Report::with_client_sync_host, "WITH CLIENT SYNC", "WITH CLIENT SYNC is illegal on the host — broadcast-and-wait-for-all has no coherent ack semantic", {"Use WITH CLIENT SEND (async) for host-side broadcasts. If you need confirmation from every client, have each client fire an EVENT HOST, and count those."}, {"Leave out `sync`. If you need confirmation from every client, have each one fire an event with the target \"host\", and count those."}},
    {Report::with_client_no_slot, "WITH CLIENT", "player-server interpreter has no slot assigned — can't route WITH CLIENT to own client"},
    {Report::event_argument, "EVENT", "'{0}' argument #{1}: {2}", {"EVENT CLIENT* args accept Integer, Float, String, Coordinate, Mutation, Array (1D), and Object of those types."}},
    {Report::event_slot_kind, "*", "slot must be a numeric (0..255), got {0}", {"Pass a slot number, e.g. EVENT CLIENT 2 \"Toast\"."}},
    {Report::event_slot_range, "*", "slot {0} is out of range (0..255)"},
    {Report::room_set_on_client, "SET ROOM", "SET ROOM can only be called from a player-server interpreter (or in single-player)", {"Wrap this in `IF ME.ISSERVER AND NOT ME.ISHOST THEN ... END IF` for multiplayer. The room move is an authoritative state change — the local-client interpreter would just stomp it."}},
    {Report::room_set_on_host, "SET ROOM", "SET ROOM is not legal on the host (slot 0)", {"The host is omnipresent across rooms. Author per-room sprites with `SET SPRITE n SYNC(\"RoomName\")` instead of trying to put the host in a room."}, {"The host is in all rooms. Give a sprite its room with `sync_room`, or in a WITH ROOM block."}},
    {Report::player_number_range, "*", "there is no player {0}"},
    {Report::player_missing_single, "PLAYERS() assignment", "There is no player {0} in a single-player game", {"A single-player game has one player, slot {1}: write ME.<field> or PLAYERS({1}).<field>."}},
    // control flow
    {Report::goto_label_missing, "GOTO", "GOTO target '{0}' not found in current scope", {"Labels must be defined in the same function or main program block"}},
    {Report::sort_needs_array, "BEGIN SORT", "expected an array to sort, got {0}", {"BEGIN SORT sorts a one-dimensional array, e.g. `BEGIN SORT scores AS a, b`."}},
    {Report::sort_needs_one_dimension, "BEGIN SORT", "expected a one-dimensional array, got {0} dimensions", {"Only 1-D arrays can be sorted. Index into a multi-dimensional array to get a 1-D slice first."}},
    {Report::state_sub_missing, "SET STATE", "No SUB named '{0}' found for SET STATE", {"Define a SUB with the state name before using SET STATE"}},
    {Report::state_is_builtin, "SET STATE", "SET STATE requires a BASIC SUB, not native function: '{0}'", {"Define the state handler as a SUB"}},
    {Report::for_each_needs_collection, "FOR EACH", "Expected an array or object, got {0}", {"FOR EACH iterates over arrays or objects: FOR EACH item IN myArray, FOR EACH key, value IN myObj"}},
    // files
    {Report::handle_in_use, "OPEN", "Handle #{0} is already open as {1}", {"Files, DATA blocks and databases share one handle space, so a number can only be one thing at a time. CLOSE it first, or use a different number."}},
    {Report::read_end_of_file, "READ", "End of file"},
    // declarations
    {Report::array_lower_bound, "*", "array '{0}' uses a lower bound of {1} — Vorex BASIC arrays are zero-based, so the lower bound must be 0", {"Use DIM arr(N) AS INTEGER for N elements indexed 0..N-1, or be explicit with DIM arr(0 TO N-1) AS INTEGER. Non-zero lower bounds (e.g. `1 TO 5`) are not supported."}},
    {Report::dim_type_unknown, "DIM", "'{0}' is not a known type — '{0}' is not a built-in type and no `TYPE {0} ... END TYPE` is declared above this DIM", {"Declare the type with `TYPE name ... END TYPE` before using it in DIM, or use a built-in type (INTEGER, FLOAT, STRING, BOOLEAN, OBJECT, COORDINATE, MUTATION). Types must be defined before use, like SUBs."}},
    {Report::field_type_unknown, "TYPE", "field '{0}' is declared AS '{1}', which is not a known type — '{1}' is not a built-in type and no `TYPE {1} ... END TYPE` was declared before this instance was created", {"Declare the field's type with `TYPE name ... END TYPE`, or use a built-in type (INTEGER, FLOAT, STRING, BOOLEAN, OBJECT, COORDINATE, MUTATION)."}},
    {Report::redim_refused, "REDIM", "cannot resize array '{0}': {1}", {"REDIM may change each dimension's size but not the number of dimensions, and cannot resize a sliced array view."}},
    {Report::as_dimensions_need_array, "AS", "AS {0}(...) builds an array, and this is {1}", {"Give it an array literal, or a LOADJSON / DESERIALIZE$ result."}},
    {Report::as_builtin_needs_array, "AS", "AS {0} gives an array its element type, and this is {1}", {"Use `= [[...], ...] AS INTEGER(w, h)` for arrays; convert a single value with INT(), VAL() or STR$()."}},
    {Report::as_list_mixed, "AS", "a list at depth {0} mixes lists and single values", {"Every row must be the same length, and every level must be rows of the same shape."}},
    {Report::as_list_uneven, "AS", "a list at depth {0} has {1} elements where the first had {2}", {"Every row must be the same length, and every level must be rows of the same shape."}},
    {Report::as_list_ends_early, "AS", "a list at depth {0} ends early", {"Every row must be the same length, and every level must be rows of the same shape."}},
    {Report::as_not_rectangular, "AS", "the array's nesting is not rectangular", {"Every row must be the same length."}},
    {Report::as_dimension_negative, "AS", "dimension {0} is negative", {"Dimensions are element counts, like DIM's."}},
    {Report::as_shape_differs, "AS", "the data is ({0}) but AS {1} asked for ({2})", {"Dimensions are written as the array is indexed — AS INTEGER(width, height) for rows of `width` values, `height` rows."}},
    {Report::as_element_needs_object, "AS", "AS {0} needs an object for every element, but one is {1}", {"Each element becomes an instance of the TYPE, so each must be an object."}},
    {Report::as_type_unknown, "AS", "'{0}' is not a known type — no `TYPE {0} ... END TYPE` was declared before this assignment", {"Declare the type with `TYPE name ... END TYPE` before coercing into it. Types must be declared before use, like SUBs."}},
    {Report::as_needs_object, "AS", "only an object can be given a type, and this is {0}", {"`AS typename` rebuilds an OBJECT as an instance of a TYPE — a JSON literal, a LOADJSON result, a DESERIALIZE$ result."}},
    {Report::as_field_needs_object, "AS", "field '{0}' is declared AS {1}, so it needs an object, but was given {2}", {"Give the field a nested object, or leave it out of the source and let the type's default stand."}},
    // events
    {Report::timer_guard_once, "CALL TIMER", "GUARD(ONCE) has no meaning on a timer", {"A timer's ticks run one after another and never overlap, so there is nothing for ONCE to skip. Leave it out; ONCE is for CALL, CALL RENDER, CALL EVENT and the VorexNet handlers, whose runs can overlap."}},
    {Report::callback_is_builtin, "CALL", "{0} requires a BASIC SUB, not native function: {1}", {"Define {2} as a SUB"}, {"Give it a function of your own."}},
    {Report::callback_undefined, "CALL", "Undefined SUB for {0}: {1}", {"Make sure the SUB is defined before {0}"}, {"Give it the function itself, not its name."}},
    {Report::event_handler_is_builtin, "EVENT", "Event handler '{0}' must be a SUB, not a native function", {"Define a SUB to handle this event"}},
    {Report::event_handler_missing, "EVENT", "No SUB named '{0}' found for event '{1}'", {"Define the SUB before registering it as an event handler"}},
    {Report::event_handler_takes_nothing, "BEVENT", "BEVENT passes the sprite ID to '{0}', but it takes no parameters", {"BEVENT automatically passes the sprite ID as an argument. Define your handler as: SUB {0}(spriteId)"}, {"Give the function that handles '{0}' a parameter, for the number of the sprite."}},
    // guard
    {Report::guard_flag_unknown, "*", "Unknown GUARD flag: {0}", {"GUARD flags: SINGLE (solo only), HOST, PLAYER, CLIENT (combinable, OR-matched), and ONCE (invocation lock)."}},
    {Report::guard_flag_twice, "*", "GUARD({0}) listed twice", {"GUARD flags: SINGLE (solo only), HOST, PLAYER, CLIENT (combinable, OR-matched), and ONCE (invocation lock)."}},
    {Report::guard_not_satisfied, "*", "GUARD({0}) failed — this interpreter doesn't satisfy any listed context", {"Drop FAILS to make this a silent no-op on non-matching interpreters, or list the missing context (e.g. add SINGLE for solo, HOST for the headless host)."}, {"Leave out `guard_fails` to make this a silent no-op on non-matching interpreters, or list the missing context (e.g. add SINGLE for solo, HOST for the headless host)."}},
    {Report::guard_not_satisfied_call, "CALL", "GUARD({0}) failed for CALL {1} — this interpreter doesn't satisfy any listed context", {"Drop FAILS to make this a silent no-op on non-matching interpreters, or list the missing context (e.g. add SINGLE for solo, HOST for the headless host)."}},
    {Report::guard_overlap, "*", "GUARD(ONCE) FAILS: '{0}' invoked while a previous invocation is still in flight", {"The previous handler hasn't returned yet. Either drop FAILS to silently skip overlapping invocations, or shorten the handler's runtime so it finishes before the next tick."}, {"The previous handler hasn't returned yet. Either leave out `guard_fails` to silently skip overlapping invocations, or shorten the handler's runtime so it finishes before the next tick."}},
    // polygon
    {Report::polygon_target_not_mutation, "SET POLYGON", "{0} target '{1}' is not a mutation (got {2})", {"The BIND and UV targets must each hold a MUTATION — BIND's coords are the polygon's vertices, UV's are its per-vertex texture coordinates (0..1)."}},
    {Report::particle_uv_not_mutation, "EMITPARTICLE", "UV target '{0}' is not a mutation (got {1})", {"The UV target must hold a MUTATION: its coords are the polygon's per-vertex texture coordinates (0..1)."}},
    {Report::polygon_oneway_needs_collider, "SET POLYGON", "ONEWAY({0}) needs a collider — this shape isn't SOLID, so nothing collides with it", {"Add SOLID: SET POLYGON n SOLID BOX ONEWAY({0})."}, {"Give it `solid`, too."}},
    {Report::polygon_frame, "SET POLYGON", "FRAME has no meaning on a polygon", {"A shape is drawn from its own points, not from a sheet, so it has no frames to pick. Animate it by moving the points (a BEHAVIOR, or SET MUTATIONPOINT), or give it a TEXTURE and animate the UVs."}},
    {Report::shape_bbox, "*", "BBOX takes four numbers or a 2-D Range, got {0}", {"BBOX(x1, y1, x2, y2), or a Range such as a LOADIMG … SLICES box, in 0-1 coordinates across the shape."}},
    {Report::polygon_not_bound, "SET POLYGON", "Polygon {0} isn't bound yet — you can't change how it looks with just modifiers", {"Bind a shape first with `SET POLYGON id BIND myShape`, then modify it. (SOLID, GHOST, BEHAVIOR and the pose modifiers work on an unbound slot; COLOR, FILL, TEXTURE, LAYER and ZORDER need something to draw.)"}, {"Bind a shape first with `bind`, then modify it. How it moves and collides can be set before that."}},
    // map
    {Report::mapdata_needs_range, "FOR MAPDATA", "Expected range expression (x1,y1)-(x2,y2)"},
    {Report::map_array_not_global, "CREATE MAP", "{0} {1}: array must be globally scoped", {"DIM the array outside any SUB."}},
    {Report::map_file_layer_by_name, "CREATE MAP", "\"{0}\" is a map file, and a file's layers are chosen by number, not by name (\"{1}\")", {"Write LAYER 0 (or LAYER 0 TO 2), or declare a TILEMAP over the file (BASEMAP) to name its layers."}, {"Give the number of the layer, or make a TILEMAP over the file, as its `basemap`, to name its layers."}},
    {Report::tilemap_missing, "*", "no TILEMAP named \"{0}\" registered", {"Define one with TILEMAP \"name\" ... END TILEMAP before referencing it, or pass a .map.json file path.", "UPDATE MAP only refreshes maps defined with TILEMAP (or that have been CREATE MAP'd from a name). For file-loaded maps, just CREATE MAP the file again."}, {"Define the tilemap first, or name a .map.json file."}},
    {Report::tile_layer_name_missing, "CREATE MAP", "tile layer \"{0}\" not found on this TILEMAP", {"Check the AS \"name\" handles you declared in the TILEMAP block, or use the positional index form."}, {"Check the names that the TILEMAP gives its layers, or use a layer's number."}},
    {Report::tile_range_needs_screen_range, "CREATE MAP", "tile-layer range needs a matching screen-layer range", {"Use AS LAYER X TO Y to spread the tile layers across multiple screen layers."}, {"Give `layer_to` a range as well: one screen layer for each tile layer."}},
    {Report::tile_range_size, "CREATE MAP", "tile layer range ({0} TO {1}) and screen layer range ({2} TO {3}) have different sizes", {"Both ranges must cover the same number of layers."}},
    {Report::map_from_one_layer, "CREATE MAP", "AS LAYER {0} TO {1} asks for {2} screen layers, and FROM builds a map with one layer", {"A screen-layer range spreads a map's LAYERS across it, and a single array is a single layer. Write AS LAYER <n>. For a real multi-layer map, declare it with TILEMAP and one TILES clause per layer (TILES 0 ..., TILES 1 ...) — each layer can then have its own size — then CREATE MAP \"name\" LAYER 0 TO 1 AS LAYER 0 TO 1."}},
    {Report::map_array_kind, "*", "'{0}' is not an array", {"DIM the variable as a 2D INTEGER array (e.g. DIM tiles(0 TO 99, 0 TO 59) AS INTEGER) before binding it to TILES.", "DIM the variable as a 2D STRING array (DIM grid$(0 TO w-1, 0 TO h-1) AS STRING)."}},
    {Report::map_array_not_2d, "CREATE MAP", "'{0}' must be a 2D array"},
    {Report::map_layer_needs_one_screen, "CREATE MAP", "One map layer ({0}) cannot fill screen layers {1} TO {2}", {"Give a map layer range of the same size (LAYER a TO b), or a single screen layer."}, {"Give as many map layers as `layer_to` has screen layers, or a single screen layer."}},
    {Report::map_range_needs_screen_range, "CREATE MAP", "A range of map layers needs a range of screen layers to go on", {"Write CREATE MAP(\"file\", 0 TO 2) AS LAYER 5 TO 7: one screen layer for each map layer."}, {"Give `layer_to` a range as well: one screen layer for each map layer."}},
    {Report::map_range_size, "CREATE MAP", "Map layer range ({0} TO {1}) has {2} layers but render layer range ({3} TO {4}) has {5}", {"Both ranges must have the same number of layers"}},
    {Report::tile_layer_index_missing, "CREATE MAP", "tile layer index {0} doesn't exist on this TILEMAP", {"Check the indexes you declared with TILES — they're 0-based and contiguous."}},
    {Report::tilemap_array_gone, "TILEMAP", "global array '{0}' is no longer defined", {"The TILEMAP that bound this layer was registered earlier; the global it references has since been ERASEd or never re-DIMed. DIM it again and run the TILEMAP once more."}},
    {Report::tiles_not_2d, "TILEMAP", "'{0}' is a {1}D array; TILES requires a 2D array", {"Use DIM <name>(0 TO width-1, 0 TO height-1) AS INTEGER."}, {"Give it a grid as large as the map."}},
    {Report::tiles_shape, "TILEMAP", "'{0}' shape {1}x{2} doesn't match TILEMAP SIZE {3}x{4}", {"Resize the array (or the TILEMAP SIZE) so they agree."}},
    {Report::meta_shape, "TILEMAP", "META array '{0}' must be a 2D array shaped {1}x{2}", {"Use DIM <name>$(0 TO width-1, 0 TO height-1) AS STRING."}, {"Give it a grid of texts, as large as the map."}},
    {Report::tiles_index_negative, "TILEMAP", "TILES index must be non-negative, got {0}", {"Tile-layer indexes are z-order positions starting at 0."}},
    {Report::tilemap_tiles_need_names, "TILEMAP", "TILEMAP \"{0}\": TILES clause needs AS \"name\" — required when the block has multiple tile layers", {}, {"Give each of its tile layers a `name`."}},
    {Report::tilemap_tiles_name_twice, "TILEMAP", "TILEMAP \"{0}\": duplicate TILES name \"{1}\""},
    {Report::tilemap_meta_name_twice, "TILEMAP", "TILEMAP: duplicate META name \"{0}\""},
    {Report::tilemap_into_needs_basemap, "TILEMAP", "TILEMAP \"{0}\": INTO requires BASEMAP — INTO populates a new global from the base map's data, so a base map must be declared"},
    {Report::tilemap_needs_tileset, "TILEMAP", "TILEMAP \"{0}\": TILESET is required when BASEMAP is not set"},
    {Report::tilemap_needs_tilesize, "TILEMAP", "TILEMAP \"{0}\": TILESIZE is required when BASEMAP is not set"},
    {Report::tilemap_needs_size, "TILEMAP", "TILEMAP \"{0}\": SIZE is required when BASEMAP is not set"},
    {Report::basemap_unreadable, "TILEMAP", "BASEMAP \"{0}\" could not load: {1}", {"Check that the file path is correct and the JSON parses cleanly."}},
    {Report::tilesize_missing, "TILEMAP", "TILESIZE is required when no BASEMAP is set"},
    {Report::basemap_image_unreadable, "TILEMAP", "BASEMAP \"{0}\" names a tile-set image that could not be loaded: {1}", {"The tile-set path inside a .map.json is relative to the map file, so the image has to sit where the map says it does. Move it there, or name the image yourself with TILESET after loading it with LOADIMG."}},
    {Report::size_missing, "TILEMAP", "SIZE is required when no BASEMAP is set"},
    {Report::tilemap_size_invalid, "TILEMAP", "TILEMAP \"{0}\" SIZE {1}x{2} is invalid"},
    {Report::tiles_index_twice, "TILEMAP", "duplicate tile-layer index {0}", {"Each TILES clause needs a unique index — they're z-order positions and can't collide."}},
    {Report::tiles_index_start, "TILEMAP", "TILES indexes start at {0} but TILEMAP \"{1}\" has no BASEMAP — the lowest index must be 0", {"Renumber so the lowest TILES is 0, add a TILES 0 declaration, or load a BASEMAP that fills in the lower layers."}},
    {Report::tiles_index_gap, "TILEMAP", "TILES index {0} skips a slot — {1} tile layers exist via BASEMAP, the next allowed index is {2}", {"Indexes must form a contiguous range from 0. Fill the gap or renumber."}},
    {Report::tiles_from_not_global, "TILEMAP", "TILES FROM {0}: array must be globally scoped (declared outside any SUB)", {"DIM the array at the top of main.bas, not inside a SUB. TILEMAP bindings outlive their declaration scope."}},
    {Report::tiles_from_kind, "TILEMAP", "TILES FROM <expression>: expected an array, got {0}", {"The FROM expression must resolve to an array. For higher-D arrays use a partial index like `Rooms(level)` to get a 2D view."}, {"Give it a grid of tile numbers."}},
    {Report::tiles_into_kind, "TILEMAP", "TILES INTO <expression>: expected an array, got {0}", {"The INTO target must resolve to a 2D integer array (or a partial-index view onto one)."}, {"Give it a grid, to be filled with tile numbers."}},
    {Report::tiles_into_shape, "TILEMAP", "TILES INTO target shape ({0}) doesn't match TILEMAP SIZE ({1}, {2})", {"The target slice must be exactly width × height, (x, y) like every array. For `INTO Rooms(0)` with SIZE w, h, declare Rooms as `DIM Rooms(R, w, h)`."}, {"Give it a grid as large as the map."}},
    {Report::meta_from_not_global, "TILEMAP", "META FROM {0}: array must be globally scoped (declared outside any SUB)", {"DIM the metadata array at the top of main.bas, not inside a SUB."}},
    {Report::meta_from_kind, "TILEMAP", "META FROM <expression>: expected an array, got {0}", {"The FROM expression must resolve to a string array."}, {"Give it a grid of texts."}},
    {Report::meta_into_kind, "TILEMAP", "META INTO <expression>: expected a string array, got {0}", {"The INTO target must resolve to a 2D string array (or a partial-index view onto one)."}, {"Give it a grid, to be filled with texts."}},
    {Report::meta_into_shape, "TILEMAP", "META INTO target shape ({0}) doesn't match TILEMAP SIZE ({1}, {2})"},
    {Report::update_map_not_mounted, "UPDATE MAP", "\"{0}\" has not been mounted on any screen layer yet", {"Call CREATE MAP \"name\" AS LAYER N before UPDATE MAP can push changes to the renderer."}, {"Put it on a screen layer with CREATE MAP first."}},
    {Report::update_map_layer_name, "UPDATE MAP", "tile layer \"{0}\" not found on \"{1}\"", {"Use the AS \"name\" handle declared in the TILEMAP block, the numeric index, or LAYER N TO M for a range."}, {"Use the name that the TILEMAP gives the layer, its number, or a range of numbers."}},
    {Report::update_map_range, "UPDATE MAP", "no tile-layer index in {0}..={1} on \"{2}\" is mounted on any screen layer", {"Range-form UPDATE MAP only refreshes mounted layers; widen the range, or mount the layers first via CREATE MAP."}},
    {Report::update_map_layer, "UPDATE MAP", "tile-layer index {0} on \"{1}\" isn't mounted on any screen layer", {"Only tile layers that have been CREATE MAP'd onto a screen layer can be refreshed. Mount this layer first, or pick one that's already mounted."}},
    {Report::map_file_unreadable, "*", "Failed to read map file '{0}': {1}"},
    {Report::map_file_not_json, "*", "Failed to parse map JSON '{0}': {1}"},
    {Report::map_file_layer_missing, "*", "Map layer index {0} not found in map data (only {1} tile layers)"},
    {Report::map_image_unreadable, "*", "cannot read tile-set image \"{0}\": {1}"},
    {Report::map_image_not_loaded, "*", "tile-set image \"{0}\" could not be loaded: {1}"},
    {Report::map_too_large, "*", "a map of {0}x{1} tiles in {2} layer(s) is too large: it may have {3} tiles a side, {4} layers and {5} tiles in all"},
    {Report::tile_too_large, "*", "tiles of {0}x{1} pixels are too large: they may have {2} pixels a side"},
    // memory buffer
    {Report::memorybuffer_name_empty, "MEMORYBUFFER", "buffer name must be a non-empty string", {"Syntax: BEGIN MEMORYBUFFER \"name\" [, width, height]"}, {"Give it a name, by which its picture is drawn."}},
    {Report::memorybuffer_size_not_positive, "MEMORYBUFFER", "buffer dimensions must be positive (got {0}x{1})", {"Pass explicit positive width and height, e.g. BEGIN MEMORYBUFFER \"icon\", 32, 32. With no size given, a SCREEN must be active so the size can default to the screen resolution."}, {"Give it a width and a height of 1 or more. Without them it takes the size of the screen, which SCREEN must have set."}},
    {Report::memorybuffer_too_large, "MEMORYBUFFER", "buffer dimensions {0}x{1} exceed the {2}x{2} maximum", {"Memory buffers are CPU-rasterized; keep them within 8192x8192."}},
    {Report::memorybuffer_from_on_server, "MEMORYBUFFER", "BEGIN MEMORYBUFFER ... FROM reads image pixels and is client-only", {"Wrap it in IF ME.ISCLIENT THEN ... END IF — the server holds no pixel data to seed from. Server-side code can reference the result by name once a client builds it."}, {clients_only}},
    {Report::memorybuffer_from_with_size, "MEMORYBUFFER", "FROM sizes the buffer from its source; remove the explicit width/height", {"Use BEGIN MEMORYBUFFER \"name\" FROM \"source\" (sized to the source) OR BEGIN MEMORYBUFFER \"name\", w, h (blank), not both."}, {"Give either the source or the width and height."}},
    {Report::memorybuffer_from_empty, "MEMORYBUFFER", "FROM source must be a non-empty image name", {"Syntax: BEGIN MEMORYBUFFER \"name\" FROM \"source\""}, {"Name the image that it is made from."}},
    {Report::memorybuffer_from_unreadable, "MEMORYBUFFER", "FROM source '{0}' could not be read: {1}", {"The FROM source must already be loaded (LOADIMG / TEXTTOIMAGE / NEWIMAGE / another MEMORYBUFFER) before this block."}},
    {Report::memorybuffer_nested, "MEMORYBUFFER", "MEMORYBUFFER blocks cannot be nested", {"Finish the current buffer with END MEMORYBUFFER before starting another."}, {"Let the first buffer end before you begin another."}},
    {Report::memorybuffer_statement, "MEMORYBUFFER", "{0} is not allowed inside a MEMORYBUFFER block", {"Only primitive drawing (PSET, PRESET, LINE, CIRCLE, POLYGON, CLS), control flow (IF/FOR/WHILE/DO), and variable assignment are permitted between BEGIN MEMORYBUFFER and END MEMORYBUFFER."}, {"Only PSET, PRESET, LINE, CIRCLE, POLYGON and CLS can draw into a memory buffer. Do everything else before or after it."}},
    {Report::memorybuffer_textured_polygon, "MEMORYBUFFER", "a textured POLYGON can't be drawn into a MEMORYBUFFER — texture mapping is GPU-only", {"Draw the textured polygon directly to a layer or the screen (outside the buffer), where the GPU does the sampling. Inside a MEMORYBUFFER, use a solid color and/or fill color instead."}},
    {Report::position_missing, "*", "{0} requires a position", {"Use {0}(x, y) or {0}(coord)"}},
    {Report::point_outside_memorybuffer, "POINT", "POINT is only valid inside a BEGIN MEMORYBUFFER ... FROM block", {"Reading a texture's pixels elsewhere is unsupported. Sample inside the block, e.g. idx = POINT(x, y) between BEGIN MEMORYBUFFER \"out\" FROM \"src\" and END MEMORYBUFFER."}, {"Read pixels in a MEMORYBUFFER that is made from the image."}},
    {Report::pointrgb_outside_memorybuffer, "POINTRGB", "POINTRGB is only valid inside a BEGIN MEMORYBUFFER ... FROM block", {"Sample inside the block, e.g. col = POINTRGB(x, y) between BEGIN MEMORYBUFFER \"out\" FROM \"src\" and END MEMORYBUFFER."}, {"Read pixels in a MEMORYBUFFER that is made from the image."}},
    // purchase
    {Report::purchase_on_server, "*", "IAP commands cannot be initiated from the server side in multiplayer.", {"Wrap this call in `IF ME.ISCLIENT THEN ... END IF`. The client initiates the purchase; the server-side interpreter reacts via the `purchase` event handler once the IAP server records the result."}, {clients_only}},
    {Report::purchase_login_error, "*", "Login error: {0}"},
    {Report::purchase_restore_error, "*", "Restore error: {0}"},
    {Report::purchase_error, "*", "Purchase error: {0}"},
    // operands
    {Report::coordinate_expected, "*", "expected a coordinate (x, y), got {0}", {"Use the coordinate syntax: (x, y) — e.g. PSET (10, 20), 15", "Use the coordinate syntax: (x, y)"}},
    {Report::range_dimensions, "*", "range must have at least 2 components per side, got {0}-D start and {1}-D end", {"Use the 2-D range syntax: (x1, y1)-(x2, y2)"}},
    {Report::range_expected, "*", "expected a coordinate range like (x1, y1)-(x2, y2), got {0}", {"Use the range syntax: (x1, y1)-(x2, y2)", "Use the Range syntax: BOUNDARY ADD \"tag\", (x1, y1)-(x2, y2) ..."}},
    {Report::color_not_numeric, "*", "color must be a numeric value, got {0}", {"Use a palette index (0+), or -1 for transparent.", "Direct-color mode is on (SET PALETTE OFF): pass a 0xAARRGGBB value, e.g. &HFFFF8800."}, {"", "Direct-color mode is on (SET PALETTE OFF): pass a 0xAARRGGBB value, e.g. 0xFFFF8800."}},
    // particle
    {Report::particle_pool_full, "EMITPARTICLE", "no free particle slot — {0} particles are currently live", {"Particles free their slot when ticksToLive runs out, so a full pool means they are being emitted faster than they expire, or something is holding them alive. Emit fewer per burst, give them a shorter ticksToLive, or check that the frame loop is still ticking."}},
    {Report::particle_ghost, "EMITPARTICLE", "GHOST has no meaning on a particle", {"A particle starts with no collider unless you write SOLID. Drop the GHOST."}},
    {Report::particle_oneway_off, "EMITPARTICLE", "ONEWAY OFF has no meaning on a particle", {"A particle is only one-way if you give it a face: ONEWAY(TOP). Drop the ONEWAY OFF."}},
    {Report::particle_tag, "EMITPARTICLE", "TAG is already the third argument", {"EMITPARTICLE takes its tag positionally: EMITPARTICLE (x, y), shape, \"tag\", \"behavior\", ttl."}},
    {Report::particle_location, "EMITPARTICLE", "LOCATION has no meaning on a particle", {"A particle is emitted at the coordinate in its first argument."}},
    {Report::particle_visibility, "EMITPARTICLE", "SHOW / HIDE has no meaning on a particle", {"A particle is visible for its whole life; end it sooner with a shorter ticksToLive."}},
    {Report::particle_reset, "EMITPARTICLE", "RESET has no meaning on a particle", {"There is nothing to reset on a particle that is being created."}},
    {Report::particle_parent, "EMITPARTICLE", "PARENT has no meaning on a particle", {"A particle outlives the statement that emitted it and is reaped by the engine, so it has no parent to outlive too. Emit it where the parent is instead."}},
    {Report::particle_sync, "EMITPARTICLE", "SYNC / NOSYNC has no meaning on a particle", {"Particle replication is a room setting: put PARTICLES in the VOREXNET block. A polygon particle is client-only either way."}},
    {Report::particle_motion_missing, "EMITPARTICLE", "no BEHAVIOR or PATTERN named '{0}' has been defined", {"A particle's fourth argument names the BEHAVIOR or PATTERN that moves it. Define it before emitting, or pass \"\" for a particle that just sits there."}},
    {Report::particle_needs_mutation, "EMITPARTICLE", "{0} applies only to a particle emitted from a MUTATION", {"This particle was emitted from an image name, so it draws as a sprite. Pass a MUTATION instead of the image to emit a polygon particle, which takes the SET POLYGON modifiers."}},
    {Report::particle_frame, "EMITPARTICLE", "FRAME has no meaning on a polygon particle", {"This particle was emitted from a MUTATION, so it draws as a shape and has no sheet to pick a frame from. Emit it from an image name if you want a frame."}},
    {Report::particle_oneway_needs_solid, "EMITPARTICLE", "ONEWAY({0}) needs SOLID on a shape particle — without a collider nothing collides with it", {"Add SOLID: ... SOLID BOX ONEWAY({0})."}, {"Give it `solid`, too."}},
    // screen
    {Report::screen_mode_unknown, "SCREEN", "Unknown screen mode {0}", {"Valid modes: 0, 1, 2, 7, 8, 9, 10, 11, 12, 13 or use SCREEN width, height"}, {"Valid modes: 0, 1, 2, 7, 8, 9, 10, 11, 12 and 13. Or give a width and a height."}},
    {Report::cls_size, "CLS", "SIZE must be at least 1 pixel, got {0}", {"SIZE sets the BLOCK effect's block size in pixels, e.g. CLS EFFECT(BLOCK) SIZE 16"}, {"It is how large the blocks of the \"block\" effect are, in pixels."}},
    // palette
    {Report::palette_index_negative, "PALETTE", "Index must be 0 or greater, got {0}"},
    {Report::palette_component_count, "PALETTE", "Expected 1, 3, or 4 color components, got {0}", {"Use PALETTE index, r, g, b or PALETTE index, rgb_value"}, {"Give the index and then r, g and b, or the index and one number for the whole color."}},
    {Report::palette_file_unreadable, "*", "Failed to read palette file '{0}': {1}"},
    {Report::palette_file_not_json, "*", "Failed to parse palette JSON: {0}"},
    {Report::palette_file_without_colors, "*", "Palette file must have a 'colors' array"},
    // drawing
    {Report::circle_radius, "CIRCLE", "radius out of range: {0} (valid 0..={1})", {"Check the argument order: CIRCLE center, radius, color, fill. A negative or huge radius is usually a color/sentinel value typed into the radius slot."}},
    {Report::points_object_fields, "POLYGON", "array element object is missing .{0} / .{1} fields", {"Each element needs both coordinate fields, e.g. p.x and p.y."}},
    {Report::points_pair_broken, "POLYGON", "sub-array element is not a 2-number pair"},
    {Report::points_element_kind, "POLYGON", "array element is not a coordinate, object, or 2-number pair (got {0})", {"Use an array of coordinates ((x,y)), objects (.x/.y), or 2-element sub-arrays."}},
    {Report::points_rows_broken, "POLYGON", "malformed Nx2 coordinate array"},
    {Report::points_shape, "POLYGON", "expected a 1D coordinate array or an Nx2 array, got shape {0}", {"Build the points as a 1D array of coordinates, or a DIM pts(N, 2) numeric array."}, {"Give it a list of points."}},
    {Report::points_kind, "POLYGON", "{0} '{1}' is not a mutation or coordinate array (got {2})"},
    // layer
    {Report::layer_size_zero, "CREATE LAYER", "Layer {0} dimensions cannot be zero (got {1}x{2})", {"If using MAPWIDTH(layer)/MAPHEIGHT(layer), make sure CREATE MAP is called before CREATE LAYER"}},
    {Report::layer_has_no_shader, "SET LAYER", "layer {0} has no shader to give shader_params to", {"Put a shader on the layer first, with shader(\"name\") and its shader_params together; after that, shader_params can change its numbers on its own."}},
    {Report::layer_shader_params_numeric, "SET LAYER", "shader_params without shader= accepts numeric values only", {"To change an image binding, give shader= with shader_params=. Numeric parameters can update an existing shader on their own."}},
    {Report::layer_zero_freed, "FREE LAYER", "Cannot free layer 0 (default screen layer)", {"Use FREE LAYER with layer IDs 1 or higher"}},
    // instrument
    {Report::instrument_number_negative, "*", "instrument number must be 0 or greater (got {0})"},
    {Report::instrument_layer_negative, "*", "layer index must be 0 or greater (got {0})"},
    {Report::instrument_missing, "*", "there is no instrument {0}. Built-in instruments are 0 to 66; define a higher number with INSTRUMENT {0} ... END INSTRUMENT first", {"{1}"}},
    {Report::instrument_layer_missing, "*", "instrument {0} has no layer {1} (it has {2} layer(s), so valid indices are 0 to {3})"},
    {Report::instrument_last_layer, "*", "instrument {0} has only one layer; an instrument must keep at least one. Use DELETE INSTRUMENT {0} to remove it entirely"},
    {Report::instrument_fm_shifted, "*", ". Removing layer {0} shifted the layers after it; re-point FMTARGET before deleting"},
    {Report::instrument_nothing_to_delete, "*", "instrument {0} was never defined or changed by this program, so there is nothing to delete"},
    {Report::instrument_file_unreadable, "*", "could not read {0}: {1}. Check the path is relative to your game folder and the file is in your bundle"},
    {Report::instrument_file_merge, "*", "{0} {1}"},
    {Report::instrument_file_lacks, "*", "{0} does not contain instrument {1}"},
    {Report::instrument_nothing_to_save, "*", "instrument {0} was never defined or changed by this program, so there is nothing to save. A bank records the instruments you made, not the built-in ones you inherited"},
    {Report::bank_nothing_to_save, "*", "nothing to save"},
    {Report::instrument_sample_without_file, "*", "instrument {0} layer {1} plays a sample with no file behind it (bound to a handle loaded with BASE64TOWAV or BASE64TOMP3), and a .vbi stores a path to its audio. Load that sample from a file if you want to save this instrument"},
    {Report::bank_not_written, "*", "could not write the bank: {0}"},
    {Report::instrument_word_unknown, "*", "\"{0}\" is not a {1}. Valid values: {2}"},
    {Report::fmtarget_range, "*", "FMTARGET must be a layer index, 0 or greater, or -1 for an audible layer (got {0})"},
    {Report::basenote_range, "*", "BASENOTE must be a MIDI note 0 to 127 (got {0})"},
    {Report::loop_point_negative, "*", "LOOP points are sample frames and cannot be negative"},
    {Report::loop_points_order, "*", "LOOP end ({0}) must be after LOOP start ({1})"},
    {Report::framesize_range, "*", "FRAMESIZE must be greater than 0 (got {0})"},
    {Report::unison_voices_range, "*", "UNISON VOICES must be 1 to 16 (got {0})"},
    {Report::bank_invalid, "*", "{0} is not a valid instrument bank: {1}"},
    {Report::bank_text_invalid, "*", "could not be read: {0}"},
    {Report::bank_key_not_number, "*", "instrument key \"{0}\" is not a number; instruments are addressed by number"},
    // audio
    {Report::audio_missing, "*", "Audio not available", {"This player was started without an audio engine (the command-line interpreter has none); run the game in VorexPlayer"}},
    {Report::play_at_kind, "PLAYWAV", "AT expects a coordinate (x, y), got {0}", {"Use AT(x, y) or AT(coord)"}},
    {Report::clip_not_loaded, "*", "sound \"{0}\" not loaded", {"Load it first with LOADWAV / LOADMP3, or check that the handle name matches what you passed at load time."}},
    {Report::mp3_section, "PLAYMP3", "SECTION({0}, {1}) is invalid", {"SECTION needs 0 <= start < end, in seconds"}},
    {Report::instrument_mode_unknown, "INSTRUMENTMODE", "unknown mode '{0}'", {"Expected \"modern\" or \"retro\"."}},
    {Report::instrument_wav_number, "SETINSTRUMENTWAV", "instrument number must be 0–255 (got {0})", {"Use the same instrument numbers as your PLAY/MML statements (e.g. @5 → 5)."}},
    {Report::bank_file_unreadable, "*", "Failed to read instrument bank file '{0}': {1}"},
    {Report::audio_file_unreadable, "*", "Failed to read audio file '{0}': {1}"},
    {Report::audio_format_unsupported, "*", "Unsupported audio format: {0}"},
    {Report::lipsync_format, "*", "Failed to detect audio format: {0}"},
    {Report::lipsync_no_track, "*", "No audio tracks found"},
    {Report::lipsync_no_rate, "*", "Unknown sample rate"},
    {Report::lipsync_no_decoder, "*", "Failed to create decoder: {0}"},
    {Report::lipsync_decode, "*", "Decode error: {0}"},
    {Report::lipsync_empty, "*", "No audio samples decoded"},
    // video
    {Report::video_missing, "*", "Video playback is not available", {"No VorexVideo engine is connected. Video requires a video service to be configured.", "No VorexVideo engine is connected. On a server, put this into an `IF ME.ISCLIENT THEN ... END IF` block."}, {"", clients_only}},
    {Report::video_load_failed, "LOADVIDEO", "Failed to load video '{0}': {1}", {"Check that the video file exists and is in a supported format (MP4, WebM)"}},
    {Report::video_play_failed, "PLAYVIDEO", "Failed to play video '{0}': {1}"},
    {Report::video_pause_failed, "PAUSEVIDEO", "Failed to pause video '{0}': {1}"},
    {Report::video_resume_failed, "RESUMEVIDEO", "Failed to resume video '{0}': {1}"},
    {Report::video_seek_failed, "SEEKVIDEO", "Failed to seek video '{0}': {1}"},
    {Report::video_stop_failed, "STOPVIDEO", "Failed to stop video '{0}': {1}"},
    {Report::video_wait_failed, "WAITVIDEO", "Error waiting for video '{0}': {1}"},
    {Report::video_file_unreadable, "*", "Failed to read video file '{0}': {1}"},
    {Report::video_answer_unexpected, "*", "Unexpected response to LoadVideo: {0}"},
    // boundary
    {Report::boundary_face_entry, "BOUNDARY ADD", "face_entry needs a one-way slope.", {"Combine face_entry with solid, slope and one_way; omit it for normal diagonal entry."}},
    {Report::boundary_oneway_needs_solid, "BOUNDARY ADD", "ONEWAY needs SOLID — it names the one face of a solid boundary that stops sprites.", {"Write BOUNDARY ADD \"tag\", (x1, y1)-(x2, y2) SOLID ONEWAY({0})."}, {"Give it `solid`, too."}},
    {Report::boundary_oneway_enclosure, "BOUNDARY ADD", "ONEWAY and ENCLOSURE can't be combined — an enclosure keeps sprites inside it, so it has no one face to be solid on.", {"Use a SOLID ONEWAY boundary for each wall instead."}},
    {Report::boundary_oneway_slope, "BOUNDARY ADD", "ONEWAY must face the empty side of the slope.", {"Use TOP for SE/SW ramps, BOTTOM for NE/NW ceilings, LEFT for NE/SE, or RIGHT for NW/SW."}},
    {Report::boundary_enclosure_slope, "BOUNDARY ADD", "ENCLOSURE and SLOPE are mutually exclusive — a boundary can't be both an enclosure (sprite kept inside) and a slope (sprite kept outside a diagonal half-plane).", {"Pick one: SOLID ENCLOSURE for screen-edge containment, or SOLID SLOPE <NE|NW|SE|SW> for a diagonal wall."}},
    {Report::boundaries_unreadable, "BOUNDARY ADD FROM", "could not read boundaries file '{0}': {1}", {"Check the filename and that the file is in the game directory."}},
    {Report::boundaries_invalid, "BOUNDARY ADD FROM", "'{0}' is not a valid boundaries map file: {1}", {"Expected IDE-exported JSON: { \"boundaries\": [ { \"tag\", \"rect\": [x1,y1,x2,y2], \"solid\", \"enclosure\", \"slope\", \"layer\" } ] }."}},
    {Report::boundaries_slope, "BOUNDARY ADD FROM", "boundary '{0}' has an invalid slope '{1}'", {"Slope must be one of NE, NW, SE, SW (or null)."}},
    {Report::boundaries_enclosure_slope, "BOUNDARY ADD FROM", "boundary '{0}' is both ENCLOSURE and SLOPE, which are mutually exclusive", {"An enclosure keeps a sprite inside a rectangle; a slope cuts a diagonal half-plane. Pick one."}},
    {Report::boundary_layer_range, "BOUNDARY ADD FROM LAYER", "layer {0} is out of range", {"Layers are numbered 0 to 255."}},
    {Report::boundary_cell_small, "BOUNDARY ADD FROM LAYER", "CELL {0} is too small", {"CELL is a size in pixels: 1 or more."}},
    {Report::boundary_tileset_unreadable, "BOUNDARY ADD FROM LAYER", "could not read the tileset \"{0}\" of the map on layer {1}: {2}", {"The map's tileset must be an image file in the game (LOADIMG or the map's own tileset)."}},
    {Report::boundary_layer_on_server, "BOUNDARY ADD FROM LAYER", "layer {0} is not a map, and a drawn layer's pixels exist only on a client", {"Wrap it in IF ME.ISCLIENT THEN ... END IF, or generate from a map layer, which works on a server too."}, {"Trace a map's layer, which works on the server, too."}},
    {Report::boundary_layer_unreadable, "BOUNDARY ADD FROM LAYER", "could not read layer {0}: {1}"},
    {Report::boundary_map_too_large, "BOUNDARY ADD FROM LAYER", "the map on layer {0} is too large to trace: {1}x{2} pixels in cells of {3}", {"Give a larger CELL, or cut the world into smaller maps."}},
};
// clang-format on

constexpr bool in_order() {
    for (std::size_t i = 0; i < std::size(rows); ++i)
        if (rows[i].report != static_cast<Report>(i)) return false;
    return true;
}
static_assert(in_order(), "rows stand in the order of their names");

/// Nothing if a place has no value.
std::optional<std::string> filled(std::string_view text, ReportValues values) {
    std::string out;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::size_t place =
            i + 2 < text.size() && text[i] == '{' ? static_cast<std::size_t>(text[i + 1] - '0') : 10;
        if (place > 9 || text[i + 2] != '}') {
            out += text[i];
            continue;
        }
        if (place >= values.size()) return {};
        out += values.begin()[place].text;
        i += 2;
    }
    return out;
}

}  // namespace

ReportValue::ReportValue(const std::vector<std::string>& names) {
    for (const auto& name : names) (text += text.empty() ? "" : ", ") += name;
}

Wording worded(Report report, ReportValues values, std::size_t tip, LanguageKind language) {
    const Row& row = rows[static_cast<std::size_t>(report)];
    const auto message = filled(row.message, values);
    assert(message && "a report is given every value that its message wants");
    Wording wording{row.statement, message.value_or(std::string(row.message)), {}};
    std::string_view text = tip < row.tips.size() ? row.tips[tip] : "";
    if (language != LanguageKind::VorexBasic && tip < row.elsewhere.size() && !row.elsewhere[tip].empty())
        text = row.elsewhere[tip];
    if (!text.empty()) wording.tip = filled(text, values);
    return wording;
}

Failure failure(Report report, ReportValues values) { return {worded(report, values).message}; }

}  // namespace vorex
