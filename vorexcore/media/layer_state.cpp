#include "vorexcore/media/layer_state.h"

namespace vorex {

using C = GfxCommand;

void LayerState::apply(const GfxCommand& command) {
    if (command.value.get_if<C::CreateLayer>()) *this = {.clip = clip};
    if (const auto* set = command.value.get_if<C::SetLayerPlane>()) plane = *set;
    const auto* set = command.value.get_if<C::SetLayer>();
    if (!set) return;
    const auto take = [](auto& to, const auto& from) {
        if (from) to = from;
    };
    take(visible, set->visible), take(alpha, set->alpha);
    take(wrap_x, set->wrap_x), take(wrap_y, set->wrap_y);
    if (set->clip_x1 && set->clip_y1 && set->clip_x2 && set->clip_y2)
        clip = {*set->clip_x1, *set->clip_y1, *set->clip_x2, *set->clip_y2};
    else if (set->clip_clear)
        clip.reset();
}

}  // namespace vorex
