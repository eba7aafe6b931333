// Images that come from a file's bytes, whether a statement has read them or a function was handed them.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/exec/context.h"
#include "vorexcore/media/image.h"
#include "vorexcore/world/images.h"

namespace vorex {

struct ImageSource {
    std::string name;
    std::string_view bytes;
    std::optional<ImageSize> whole;  // of the picture; a sheet may do without
    std::optional<ImageSize> frame;  // makes it a sprite sheet
    std::string file = {};           // where its pixels can be read again
    ImageInfo details = {};          // durations and slices
};

/// Makes the image known to the world, to the program and to the open scene, and hands it to the screen. The server
/// side of a multiplayer game hands nothing over: each client loads its own. False after a report.
bool load_image(ExecContext& context, std::string_view statement, ImageSource source);

/// The program no longer has the image, nor a number under which it is drawn on.
void forget_image(ExecContext& context, const std::string& name);

/// An image of that name is about to be made, which the open scene takes back.
void note_in_scene(ExecContext& context, const std::string& name);

}  // namespace vorex
