#include "vorexgfx-protocol/channel.h"

namespace vorex {

bool answers(const GfxCommand& request, const GfxEvent& event) {
    using E = GfxEvent;
    return request.value.get_if<GfxCommand::StartLineInput>() &&
           event.value.is_any<E::LineInputComplete, E::LineInputCancelled, E::Error>();
}

std::optional<GfxCommand> broadcastable_command(const GfxCommand& command) {
    using C = GfxCommand;
    // A pattern's definition goes along, or players would be told of patterns that they don't know.
    if (command.value
            .is_any<C::EnableSprite, C::DisableSprite, C::SetSprite, C::MoveSprite, C::HideSprite, C::ShowSprite,
                    C::SetSpriteTag, C::SetSpriteAlpha, C::SetSpritePattern, C::DeleteSpritePattern, C::SetSpriteShader,
                    C::UpdateSpriteShaderParams, C::DefinePattern>())
        return command;
    if (const auto* update = command.value.get_if<C::SpriteStateUpdate>())
        return update->updates.empty() ? std::nullopt : std::optional(command);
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
