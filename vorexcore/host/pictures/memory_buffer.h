// BEGIN MEMORYBUFFER and its end: what is drawn between them goes to the player in one piece, and becomes an image.
#pragma once
#include <optional>

#include "vorexcore/exec/context.h"

namespace vorex {

struct BufferArguments {
    GameValue name;
    std::optional<GameValue> width, height;  // without them, the screen's
    std::optional<GameValue> from;           // an image to start from, which also gives the size
};

/// False after a report: no buffer was opened.
bool begin_memory_buffer(ExecContext& context, const BufferArguments& arguments);
/// Makes the image, unless the program was stopped meanwhile.
void end_memory_buffer(ExecContext& context);

}  // namespace vorex
