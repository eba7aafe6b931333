// What BEGIN SCENE has to undo at its end.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "vorexcore/exec/text_settings.h"

namespace vorex {

/// One open BEGIN SCENE. What the thread makes or changes meanwhile is noted in the innermost one, see
/// ExecContext::scene().
struct Scene {
    std::string name;
    std::uint8_t layer_at_begin = 0;
    TextLayers text_at_begin;
    std::function<void()> restore_sprites;  // as they were before
    std::vector<std::string> threads, timers, renders, events;
};

}  // namespace vorex
