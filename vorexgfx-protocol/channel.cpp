#include "vorexgfx-protocol/channel.h"

namespace vorex {
namespace {

/// The image, font or sheet that a request makes or loads.
const std::string* resource_of(const GfxCommand& request) {
    const std::string* name = nullptr;
    const auto of = [&]<class Case>(std::string Case::*member) {
        if (const auto* one = request.value.get_if<Case>()) name = &(one->*member);
    };
    of(&GfxCommand::LoadTexture::name), of(&GfxCommand::LoadSpriteSheet::name), of(&GfxCommand::LoadFont::name);
    of(&GfxCommand::TextToImage::name), of(&GfxCommand::RasterizeMemoryBuffer::name);
    of(&GfxCommand::ToSpriteSheet::output_name);
    return name;
}

std::optional<std::string> hash_of(const GfxCommand& request) {
    if (const auto* texture = request.value.get_if<GfxCommand::LoadTexture>()) return texture->hash;
    if (const auto* sheet = request.value.get_if<GfxCommand::LoadSpriteSheet>()) return sheet->hash;
    if (const auto* font = request.value.get_if<GfxCommand::LoadFont>()) return font->hash;
    return {};
}

}  // namespace

bool answers(const GfxCommand& request, const GfxEvent& event) {
    using C = GfxCommand;
    if (const auto* error = event.value.get_if<GfxEvent::Error>())
        return !error->operation || *error->operation == C::cases[request.value.index()].name;
    if (const auto* loaded = event.value.get_if<GfxEvent::ResourceLoaded>()) {
        const auto* name = resource_of(request);
        return name && *name == loaded->name;
    }
    if (const auto* missing = event.value.get_if<GfxEvent::CacheMiss>()) return hash_of(request) == missing->hash;
    if (event.value.is_any<GfxEvent::PixelsReady>())
        return request.value.is_any<C::ReadImageData, C::ReadLayerPixels>();
    if (event.value.is_any<GfxEvent::LineInputComplete, GfxEvent::LineInputCancelled>())
        return request.value.is_any<C::StartLineInput>();
    if (event.value.is_any<GfxEvent::Ready>()) return request.value.is_any<C::CreateWindow, C::CreateTextWindow>();
    if (event.value.is_any<GfxEvent::Ack>())
        return request.value.is_any<C::CreateShader, C::SetSpriteShader, C::SetLayerShader>();
    return false;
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
