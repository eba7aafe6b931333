#include "vorexcore/media/layer_state.h"

namespace vorex {

void LayerState::apply(const GfxCommand::SetLayer& command) {
    const auto take = [](auto& to, const auto& from) {
        if (from) to = from;
    };
    take(visible, command.visible);
    take(alpha, command.alpha);
    take(wrap_x, command.wrap_x);
    take(wrap_y, command.wrap_y);
    if (command.clip_x1 && command.clip_y1 && command.clip_x2 && command.clip_y2)
        clip = {*command.clip_x1, *command.clip_y1, *command.clip_x2, *command.clip_y2};
    else if (command.clip_clear)
        clip.reset();
}

void LayerState::remade() {
    LayerState fresh;
    fresh.clip = clip;
    *this = fresh;
}

}  // namespace vorex
