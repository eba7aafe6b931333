// Finds the shapes that a mouth makes in a recording of speech.
#pragma once
#include <span>
#include <stop_token>
#include <string_view>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

/// From this moment on the mouth has this shape: X closed, A open ("ah"), B round ("oh"), C wide ("ee"), D lip and
/// teeth ("f", "s"), E slightly open, F puckered ("oo").
struct MouthCue {
    float seconds = 0;
    char shape = 'X';
    bool operator==(const MouthCue&) const = default;
};

/// One cue for each change of shape; none for a recording shorter than 1024 samples. The higher the sensitivity, from 0
/// to 1, the quieter the sounds that open the mouth. A stop ends it early, with the cues so far.
Result<std::vector<MouthCue>> analyse_lipsync(std::string_view file, float sensitivity,
                                              const std::stop_token& stop = {});

/// From the shape of every frame to the changes that last long enough to be seen.
std::vector<MouthCue> smooth_mouth_shapes(std::span<const MouthCue> frames);

}  // namespace vorex
