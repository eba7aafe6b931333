#include "vorexgfx-protocol/channel.h"

#include "vorexgfx-protocol/touches.h"

namespace vorex {

bool answers(const GfxCommand& request, const GfxEvent& event) {
    using E = GfxEvent;
    return request.value.get_if<GfxCommand::StartLineInput>() &&
           event.value.is_any<E::LineInputComplete, E::LineInputCancelled>();
}

std::optional<GfxCommand> broadcastable_command(const GfxCommand& command) {
    using C = GfxCommand;
    if (const auto* update = command.value.get_if<C::SpriteStateUpdate>())
        return update->updates.empty() ? std::nullopt : std::optional(command);
    const auto way = touch_of(command).way;
    if (way == Touch::SPRITE || way == Touch::ALL) return command;
    const auto* batch = command.value.get_if<C::Batch>();
    if (!batch) return {};
    C::Batch kept;
    for (const auto& inner : batch->commands)
        if (auto one = broadcastable_command(inner)) kept.commands.push_back(std::move(*one));
    if (kept.commands.empty()) return {};
    if (kept.commands.size() == 1) return std::move(kept.commands[0]);
    return kept;
}

}  // namespace vorex
