#include "vorexgfx-protocol/touches.h"

namespace vorex {
namespace {

using C = GfxCommand;

template <class Command, class... Some>
concept one_of = (std::is_same_v<Command, Some> || ...);

// ---- the rows: a command without one doesn't compile ----

Touch row(const one_of<C::BeginFrame, C::EndFrame, C::LoadTexture, C::LoadSpriteSheet, C::CreateTexture, C::AsImage,
                       C::SetRenderTarget, C::SetLayerAnimation, C::Pset, C::Line, C::Circle, C::Polygon, C::Cls,
                       C::RasterizeMemoryBuffer, C::ReadImageData, C::ReadLayerPixels, C::PutImage, C::GetImage,
                       C::TextToImage, C::ToSpriteSheet, C::EmitParticle, C::LoadFont, C::SetFont, C::EnsureGlyphs,
                       C::SetTextWindow, C::ResetTextWindow, C::Locate, C::Print, C::PrintAt, C::AddBoundary,
                       C::DeleteBoundary, C::ClearBoundaries, C::SetMutationBehavior, C::RegisterMutationCoords,
                       C::Batch, C::GamepadRumble, C::StartLineInput, C::CancelLineInput, C::VideoFrame> auto&) {
    return {};
}

// The screen, its colours and what plays on it
Touch row(const one_of<C::CreateWindow, C::CreateTextWindow, C::FreeTexture, C::ResetLayers, C::SceneSnapshot,
                       C::SceneSnapshotFast, C::SceneRestore> auto&) {
    return {.way = Touch::LAYERS, .anew = true};
}
Touch row(const one_of<C::SetWindowTitle, C::SetCursor, C::VirtualGamepadVisible, C::PhysicalGamepadEnabled,
                       C::GamepadDpadMode, C::GamepadSetAlpha> auto&) {
    return {.lasts = true};
}
Touch row(const one_of<C::SetPalette, C::SetColorMode, C::GamepadResetMappings> auto&) {
    return {.lasts = true, .anew = true};
}
Touch row(const C::Shutdown&) { return {.anew = true}; }
Touch row(const C::SetTextureFrameSize& c) { return {.name = c.name, .lasts = true}; }
Touch row(const one_of<C::GamepadMapButton, C::GamepadSetButtonImage, C::GamepadSetButtonEnabled,
                       C::GamepadSetButtonPosition> auto& c) {
    return {.name = c.button, .lasts = true};
}

// Layers
Touch row(const C::CreateLayer& c) { return {.way = Touch::LAYERS, .layer = c.id}; }
Touch row(const one_of<C::FreeLayer, C::DestroyLayer> auto& c) {
    return {.way = Touch::LAYERS, .layer = c.id, .frees = true};
}
Touch row(const one_of<C::CreateTilemap, C::DestroyTilemap> auto& c) {
    return {.way = Touch::LAYERS, .layer = c.layer_id};
}
Touch row(const C::SetScroll& c) { return {.way = Touch::LAYERS, .layer = c.layer, .lasts = true}; }
Touch row(const C::SetLayer& c) { return {.layer = c.id, .lasts = !c.clip_clear}; }
Touch row(const C::SetLayerPlane& c) { return {.layer = c.layer, .lasts = true}; }

// Sprites. Of polygons a step tells the others.
Touch row(const one_of<C::EnableSprite, C::SetSprite, C::MoveSprite, C::HideSprite, C::ShowSprite, C::SetSpriteAlpha,
                       C::SetSpriteShader> auto& c) {
    return {.way = Touch::SPRITE, .sprite = c.id, .lasts = true};
}
Touch row(const one_of<C::DisableSprite, C::SetSpriteTag, C::SetSpritePattern, C::DeleteSpritePattern,
                       C::UpdateSpriteShaderParams> auto& c) {
    return {.way = Touch::SPRITE, .sprite = c.id};
}
Touch row(const C::SpriteStateUpdate& c) {
    if (c.updates.size() != 1) return {};
    return {.way = Touch::SPRITE, .sprite = c.updates[0].id};
}
Touch row(const C::SetPolygon& c) { return {.sprite = c.id, .lasts = true}; }

// Definitions: all make the same, and whoever is told of a pattern must know it
Touch row(const C::DefinePattern&) { return {.way = Touch::ALL}; }
Touch row(const C::CreateShader&) { return {.way = Touch::SHADER}; }
Touch row(const one_of<C::SetLayerShader, C::UpdateLayerShaderParams> auto& c) {
    return {.way = Touch::SHADER, .layer = c.id};
}

}  // namespace

Touch touch_of(const GfxCommand& command) {
    return command.value.visit([](const auto& one) { return row(one); });
}

}  // namespace vorex
