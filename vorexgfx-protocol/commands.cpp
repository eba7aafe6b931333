#include "vorexgfx-protocol/commands.h"

#include <cmath>
#include "vorexrecord/binary.h"

namespace vorex {

using namespace record;

// Older clients know the scroll offset only as whole numbers, in fields 1 and 2.
struct ScrollPayload {
    RECORD(ScrollPayload)
    int32_t whole_x = 0, whole_y = 0;
    uint8_t layer = 0;
    float angle = 0, x = 0, y = 0;
};
TABLE(ScrollPayload, FIELD(whole_x, 1), FIELD(whole_y, 2), FIELD(layer, 3), FIELD(angle, 4), FIELD(x, 5, always),
      FIELD(y, 6, always));

static int32_t whole(float value) {
    return std::isnan(value) ? 0 : int32_t(std::clamp(double(value), -2147483648.0, 2147483647.0));
}

static void scroll_twice(BinaryWriter& out, const void* from) {
    const auto& [x, y, layer, angle] = *static_cast<const GfxCommand::SetScroll*>(from);
    out.message(ScrollPayload{whole(x), whole(y), layer, angle, x, y});
}

TABLE(GfxCommand::CreateWindow, FIELD(width, 1), FIELD(height, 2), FIELD(scale_x, 3), FIELD(scale_y, 4),
      FIELD(title, 5), FIELD(native, 6), FIELD(fullscreen, 7), FIELD(letterbox, 8, always));
TABLE(GfxCommand::CreateTextWindow, FIELD(columns, 1), FIELD(rows, 2), FIELD(scale_x, 3), FIELD(scale_y, 4),
      FIELD(modern, 5), FIELD(letterbox, 6, always));
TABLE(GfxCommand::SetWindowTitle, FIELD(title, 1));
TABLE(GfxCommand::LoadTexture, FIELD(name, 1), FIELD(data, 2, omit), FIELD(hash, 3, omit), FIELD(slot, 4, omit));
TABLE(GfxCommand::LoadSpriteSheet, FIELD(name, 1), FIELD(data, 2, omit), FIELD(frame_width, 3), FIELD(frame_height, 4),
      FIELD(hash, 5, omit), FIELD(slot, 6, omit));
TABLE(GfxCommand::CreateTexture, FIELD(name, 1), FIELD(width, 2), FIELD(height, 3), FIELD(color, 4));
TABLE(GfxCommand::AsImage, FIELD(name, 1), FIELD(width, 2), FIELD(height, 3), FIELD(indices, 4));
TABLE(GfxCommand::FreeTexture, FIELD(name, 1));
TABLE(GfxCommand::SetTextureFrameSize, FIELD(name, 1), FIELD(frame_width, 2), FIELD(frame_height, 3));
TABLE(GfxCommand::SetRenderTarget, FIELD(name, 1), FIELD(layer, 2));
TABLE(GfxCommand::CreateLayer, FIELD(id, 1), FIELD(width, 2), FIELD(height, 3));
TABLE(GfxCommand::SetLayer, FIELD(id, 1), FIELD(visible, 10), FIELD(alpha, 2), FIELD(wrap_x, 3), FIELD(wrap_y, 4),
      FIELD(clip_x1, 5), FIELD(clip_y1, 6), FIELD(clip_x2, 7), FIELD(clip_y2, 8), FIELD(clip_clear, 9));
TABLE(GfxCommand::SetScroll, FIELD(x, 5, always), FIELD(y, 6, always), FIELD(layer, 3), FIELD(angle, 4))
    .binary_by(scroll_twice);
TABLE(GfxCommand::SetLayerPlane, FIELD(layer, 1), FIELD(mode, 2), FIELD(zoom, 3), FIELD(horizon, 4), FIELD(height, 5));
TABLE(GfxCommand::SetLayerAnimation, FIELD(layer_id, 1), FIELD(frame_layer_ids, 2), FIELD(frame_time, 3));
TABLE(GfxCommand::FreeLayer, FIELD(id, 1));
TABLE(GfxCommand::DestroyLayer, FIELD(id, 1));
TABLE(GfxCommand::CreateTilemap, FIELD(layer_id, 1), FIELD(width, 2), FIELD(height, 3), FIELD(tile_width, 4),
      FIELD(tile_height, 5), FIELD(tileset, 6), FIELD(tiles, 7), FIELD(animations, 8), FIELD(speed_fps, 9),
      FIELD(wrap_x, 10), FIELD(wrap_y, 11));
TABLE(GfxCommand::DestroyTilemap, FIELD(layer_id, 1));
TABLE(GfxCommand::Pset, FIELD(x, 1), FIELD(y, 2), FIELD(color, 3), FIELD(layer, 4));
TABLE(GfxCommand::Line, FIELD(x1, 1), FIELD(y1, 2), FIELD(x2, 3), FIELD(y2, 4), FIELD(color, 5), FIELD(is_box, 6),
      FIELD(fill, 7), FIELD(layer, 8));
TABLE(GfxCommand::Circle, FIELD(x, 1), FIELD(y, 2), FIELD(radius, 3), FIELD(color, 4), FIELD(fill, 5), FIELD(layer, 6));
TABLE(GfxCommand::Polygon, FIELD(vertices, 1), FIELD(color, 2), FIELD(fill, 3), FIELD(texture, 4), FIELD(layer, 5));
TABLE(GfxCommand::SetPolygon, FIELD(id, 1), FIELD(vertices, 2), FIELD(color, 3), FIELD(fill, 4), FIELD(texture, 5),
      FIELD(uvs, 6), FIELD(layer, 7), FIELD(z_order, 8));
TABLE(GfxCommand::Cls, FIELD(color, 1), FIELD(layer, 2), FIELD(target_image, 6), FIELD(effect, 3),
      FIELD(custom_shader, 5), FIELD(block_size, 7), FIELD(speed, 4));
TABLE(GfxCommand::RasterizeMemoryBuffer, FIELD(name, 1), FIELD(width, 2), FIELD(height, 3), FIELD(ops, 4),
      FIELD(seed_from, 5));
TABLE(GfxCommand::ReadImageData, FIELD(name, 1));
TABLE(GfxCommand::ReadLayerPixels, FIELD(layer, 1));
TABLE(GfxCommand::PutImage, FIELD(x, 1), FIELD(y, 2), FIELD(texture, 3), FIELD(frame, 4), FIELD(alpha, 5),
      FIELD(scale, 6), FIELD(scale_to, 13), FIELD(rotate, 7), FIELD(rotate_origin, 8), FIELD(flip_x, 9),
      FIELD(flip_y, 10), FIELD(region, 11), FIELD(map, 14), FIELD(layer, 12));
TABLE(GfxCommand::GetImage, FIELD(x1, 1), FIELD(y1, 2), FIELD(x2, 3), FIELD(y2, 4), FIELD(name, 5), FIELD(layer, 6));
TABLE(GfxCommand::TextToImage, FIELD(text, 1), FIELD(name, 2), FIELD(font_size, 3), FIELD(font_name, 4),
      FIELD(color, 5));
TABLE(GfxCommand::ToSpriteSheet, FIELD(output_name, 1), FIELD(source_images, 2));
TABLE(GfxCommand::OneSprite, FIELD(id, 1));
TABLE(GfxCommand::SetSprite, FIELD(id, 1), FIELD(x, 2), FIELD(y, 3), FIELD(texture, 4), FIELD(frame, 5),
      FIELD(alpha, 6), FIELD(scale, 7), FIELD(scale_to, 16), FIELD(rotate, 8), FIELD(rotate_origin, 17),
      FIELD(flip_x, 9), FIELD(flip_y, 10), FIELD(layer, 11), FIELD(z_order, 12), FIELD(visible, 13), FIELD(solid, 14),
      FIELD(bbox, 15), FIELD(elevation, 18), FIELD(origin, 19));
TABLE(GfxCommand::MoveSprite, FIELD(id, 1), FIELD(x, 2), FIELD(y, 3));
TABLE(GfxCommand::SetSpriteTag, FIELD(id, 1), FIELD(tag, 2));
TABLE(GfxCommand::SetPalette, FIELD(index, 1), FIELD(r, 2), FIELD(g, 3), FIELD(b, 4), FIELD(a, 5));
TABLE(GfxCommand::SetColorMode, FIELD(direct, 1));
TABLE(GfxCommand::SetSpriteAlpha, FIELD(id, 1), FIELD(alpha, 2));
TABLE(GfxCommand::DefinePattern, FIELD(name, 1), FIELD(steps, 2), FIELD(is_loop, 3));
TABLE(GfxCommand::SetSpritePattern, FIELD(id, 1), FIELD(pattern, 2));
TABLE(GfxCommand::EmitParticle, FIELD(x, 1), FIELD(y, 2), FIELD(image, 3), FIELD(tag, 4), FIELD(pattern, 5),
      FIELD(ticks_to_live, 6), FIELD(solid, 7));
TABLE(GfxCommand::CreateShader, FIELD(name, 1), FIELD(wgsl, 2), FIELD(param_slots, 3), FIELD(image_bindings, 4),
      FIELD(defaults, 5));
TABLE(GfxCommand::SetSpriteShader, FIELD(id, 1), FIELD(shader, 2), FIELD(params, 3), FIELD(image_params, 4));
TABLE(GfxCommand::UpdateSpriteShaderParams, FIELD(id, 1), FIELD(params, 2), FIELD(tick, 3));
TABLE(GfxCommand::SetLayerShader, FIELD(id, 1), FIELD(shader, 2), FIELD(params, 3), FIELD(image_params, 4));
TABLE(GfxCommand::UpdateLayerShaderParams, FIELD(id, 1), FIELD(params, 2), FIELD(tick, 3));
TABLE(GfxCommand::LoadFont, FIELD(name, 1), FIELD(data, 2, omit), FIELD(hash, 3, omit), FIELD(slot, 4, omit));
TABLE(GfxCommand::SetFont, FIELD(name, 1), FIELD(size, 2));
TABLE(GfxCommand::EnsureGlyphs, FIELD(chars, 1), FIELD(font_name, 2), FIELD(font_size, 3));
TABLE(GfxCommand::SetTextWindow, FIELD(x1, 1), FIELD(y1, 2), FIELD(x2, 3), FIELD(y2, 4), FIELD(layer, 5));
TABLE(GfxCommand::ResetTextWindow, FIELD(layer, 1));
TABLE(GfxCommand::Locate, FIELD(row, 1), FIELD(col, 2), FIELD(cursor, 3), FIELD(origin_x, 4), FIELD(origin_y, 5),
      FIELD(layer, 6));
TABLE(GfxCommand::Print, FIELD(text, 1), FIELD(x, 2), FIELD(y, 3), FIELD(no_newline, 4), FIELD(word_wrap, 5),
      FIELD(rate, 6), FIELD(layer, 7), FIELD(window_x1, 8), FIELD(window_y1, 9), FIELD(window_x2, 10),
      FIELD(window_y2, 11), FIELD(font_name, 12), FIELD(font_size, 13), FIELD(fg_color, 14), FIELD(bg_color, 15),
      FIELD(char_width, 16), FIELD(line_height, 17));
TABLE(GfxCommand::PrintAt, FIELD(x, 1), FIELD(y, 2), FIELD(text, 3), FIELD(layer, 4), FIELD(font_name, 5),
      FIELD(font_size, 6), FIELD(fg_color, 7), FIELD(bg_color, 8));
TABLE(GfxCommand::SetCursor, FIELD(texture, 1), FIELD(hotspot_x, 2), FIELD(hotspot_y, 3));
TABLE(GfxCommand::AddBoundary, FIELD(tag, 1), FIELD(x1, 2), FIELD(y1, 3), FIELD(x2, 4), FIELD(y2, 5), FIELD(layer, 6),
      FIELD(solid, 7), FIELD(enclosure, 8));
TABLE(GfxCommand::DeleteBoundary, FIELD(tag, 1));
TABLE(GfxCommand::SetMutationBehavior, FIELD(var_name, 1), FIELD(behavior_name, 2), FIELD_AS("delete", delete_, 3));
TABLE(GfxCommand::RegisterMutationCoords, FIELD(var_name, 1), FIELD(coords, 2));
TABLE(GfxCommand::Batch, FIELD(commands, 1));
TABLE(GfxCommand::SpriteStateUpdate, FIELD(updates, 1));
TABLE(GfxCommand::VirtualGamepadVisible, FIELD(visible, 1));
TABLE(GfxCommand::GamepadMapButton, FIELD(button, 1), FIELD(key, 2));
TABLE(GfxCommand::PhysicalGamepadEnabled, FIELD(enabled, 1));
TABLE(GfxCommand::GamepadRumble, FIELD(player, 1), FIELD(low, 2), FIELD(high, 3), FIELD(duration_ms, 4));
TABLE(GfxCommand::GamepadDpadMode, FIELD(mode, 1));
TABLE(GfxCommand::GamepadSetButtonImage, FIELD(button, 1), FIELD(texture, 2));
TABLE(GfxCommand::GamepadSetAlpha, FIELD(alpha, 1));
TABLE(GfxCommand::GamepadSetButtonEnabled, FIELD(button, 1), FIELD(enabled, 2));
TABLE(GfxCommand::GamepadSetButtonPosition, FIELD(button, 1), FIELD(x, 2), FIELD(y, 3));
TABLE(GfxCommand::StartLineInput, FIELD(prompt, 1), FIELD(x, 2), FIELD(y, 3), FIELD(cursor_char, 4), FIELD(layer, 5),
      FIELD(font_name, 6), FIELD(font_size, 7), FIELD(fg_color, 8), FIELD(bg_color, 9), FIELD(char_width, 10),
      FIELD(line_height, 11));
TABLE(GfxCommand::VideoFrame, FIELD(layer, 1), FIELD(width, 2), FIELD(height, 3), FIELD(data, 4), FIELD(order, 5));
CASES(GfxCommand, CASE(CreateWindow, 1), CASE(CreateTextWindow, 2), CASE(SetWindowTitle, 3), CASE(BeginFrame, 4),
      CASE(EndFrame, 5), CASE(LoadTexture, 6), CASE(LoadSpriteSheet, 7), CASE(CreateTexture, 8), CASE(AsImage, 95),
      CASE(FreeTexture, 9), CASE(SetTextureFrameSize, 10), CASE(SetRenderTarget, 11), CASE(CreateLayer, 12),
      CASE(SetLayer, 13), CASE(SetScroll, 14), CASE(SetLayerPlane, 92), CASE(SetLayerAnimation, 15),
      CASE(FreeLayer, 79), CASE(ResetLayers, 16), CASE(DestroyLayer, 75), CASE(SceneSnapshot, 84),
      CASE(SceneSnapshotFast, 88), CASE(SceneRestore, 85), CASE(CreateTilemap, 76), CASE(DestroyTilemap, 77),
      CASE(Pset, 17), CASE(Line, 18), CASE(Circle, 19), CASE(Polygon, 20), CASE(SetPolygon, 94), CASE(Cls, 21),
      CASE(RasterizeMemoryBuffer, 89), CASE(ReadImageData, 90), CASE(ReadLayerPixels, 96), CASE(PutImage, 22),
      CASE(GetImage, 23), CASE(TextToImage, 24), CASE(ToSpriteSheet, 25), CASE(EnableSprite, 26),
      CASE(DisableSprite, 27), CASE(SetSprite, 28), CASE(MoveSprite, 29), CASE(HideSprite, 30), CASE(ShowSprite, 31),
      CASE(SetSpriteTag, 32), CASE(SetPalette, 33), CASE(SetColorMode, 91), CASE(SetSpriteAlpha, 37),
      CASE(DefinePattern, 39), CASE(SetSpritePattern, 40), CASE(DeleteSpritePattern, 41), CASE(EmitParticle, 42),
      CASE(CreateShader, 70), CASE(SetSpriteShader, 71), CASE(UpdateSpriteShaderParams, 72), CASE(SetLayerShader, 73),
      CASE(UpdateLayerShaderParams, 74), CASE(LoadFont, 43), CASE(SetFont, 44), CASE(EnsureGlyphs, 82),
      CASE(SetTextWindow, 46), CASE(ResetTextWindow, 47), CASE(Locate, 48), CASE(Print, 49), CASE(PrintAt, 50),
      CASE(SetCursor, 51), CASE(AddBoundary, 52), CASE(DeleteBoundary, 53), CASE(ClearBoundaries, 54),
      CASE(SetMutationBehavior, 55), CASE(RegisterMutationCoords, 56), CASE(Batch, 60), CASE(SpriteStateUpdate, 61),
      CASE(VirtualGamepadVisible, 62), CASE(GamepadMapButton, 63), CASE(GamepadResetMappings, 64),
      CASE(PhysicalGamepadEnabled, 65), CASE(GamepadRumble, 93), CASE(GamepadDpadMode, 66),
      CASE(GamepadSetButtonImage, 78), CASE(GamepadSetAlpha, 80), CASE(GamepadSetButtonEnabled, 86),
      CASE(GamepadSetButtonPosition, 87), CASE(StartLineInput, 67), CASE(CancelLineInput, 68), CASE(VideoFrame, 81),
      CASE(Shutdown, 69))
    .tagged("cmd");

}  // namespace vorex
