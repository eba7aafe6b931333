// A BASIC program in whose middle operations are called, and all that can be seen of it afterwards.
#pragma once
#include <functional>
#include <string>

#include "tests/ops/written.h"

namespace vorex::ops {

struct Performance {
    /// BASIC, in which `CALL SCRIPT()` stands for `script`. What it leaves in `seen$` or `result` is shown, too.
    std::string program;
    std::function<Result<GameValue>(ExecContext&)> script = {};
    bool on_server = false;  // as the host, with two players; the first is in the room "cave"
};

struct Outcome {
    std::string refusal;  // the script's failure
    std::string reports;
    std::string seen;   // seen$
    std::string state;  // the commands that were sent, the files that were written, the world for some ticks
    bool operator==(const Outcome&) const = default;
};

/// The game's folder has hero.png (32 x 16), hero.ase, level.map.json (3 x 2, two layers), small.ttf, walls.json,
/// shot.wav and film.mp4. The shader "Glow" takes `amount`.
Outcome perform(const Performance& performance);

/// Runs the calls, up to the first that is refused, and answers as the last did.
Result<GameValue> call_all(const std::vector<Written>& calls, ExecContext& context);

}  // namespace vorex::ops
