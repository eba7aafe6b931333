// What the server tells a client to show.
//
// Colours are palette indices, -1 for transparent, or 0xAARRGGBB (SetColorMode). Images, fonts, shaders and patterns
// go by name, sprites and layers by number. What is absent was not said, and the client keeps what it has.
#pragma once
#include "vorexgfx-protocol/parts.h"

namespace vorex {

struct GfxCommand {
    // Windows and frames

    /// With `letterbox`, what lies outside the screen is barred; otherwise the whole display can be drawn on.
    struct CreateWindow {
        RECORD(CreateWindow)
        uint32_t width = 0, height = 0;
        float scale_x = 0, scale_y = 0;
        std::string title;
        bool native = false, fullscreen = false, letterbox = false;
    };
    /// A grid of characters, 8 by 8 pixels each; `modern` allows Unicode.
    struct CreateTextWindow {
        RECORD(CreateTextWindow)
        uint32_t columns = 0, rows = 0;
        float scale_x = 0, scale_y = 0;
        bool modern = false, letterbox = false;
    };
    struct SetWindowTitle {
        RECORD(SetWindowTitle)
        std::string title;
    };
    /// What is drawn up to EndFrame is shown at once.
    struct BeginFrame {};
    struct EndFrame {};

    // Images

    /// `data` is the file in Base64, left out when the client holds it already; `hash` is the SHA-256 of its bytes.
    struct LoadTexture {
        RECORD(LoadTexture)
        std::string name;
        std::optional<std::string> data, hash;
        std::optional<uint8_t> slot;
    };
    struct LoadSpriteSheet {
        RECORD(LoadSpriteSheet)
        std::string name;
        std::optional<std::string> data;
        uint32_t frame_width = 0, frame_height = 0;
        std::optional<std::string> hash;
        std::optional<uint8_t> slot;
    };
    struct CreateTexture {
        RECORD(CreateTexture)
        std::string name;
        uint32_t width = 0, height = 0;
        int32_t color = 0;
    };
    /// One palette index a pixel, row by row; -1 is transparent.
    struct AsImage {
        RECORD(AsImage)
        std::string name;
        uint32_t width = 0, height = 0;
        std::vector<int32_t> indices;
    };
    struct FreeTexture {
        RECORD(FreeTexture)
        std::string name;
    };
    struct SetTextureFrameSize {
        RECORD(SetTextureFrameSize)
        std::string name;
        uint32_t frame_width = 0, frame_height = 0;
    };
    /// Drawing goes into the image; without one back to the layers.
    struct SetRenderTarget {
        RECORD(SetRenderTarget)
        std::optional<std::string> name;
        std::optional<uint8_t> layer;
    };

    // Layers, scenes and tile maps

    struct CreateLayer {
        RECORD(CreateLayer)
        uint8_t id = 0;
        uint32_t width = 0, height = 0;
    };
    /// What is absent stays as it is.
    struct SetLayer {
        RECORD(SetLayer)
        uint8_t id = 0;
        std::optional<bool> visible;
        std::optional<float> alpha;
        std::optional<bool> wrap_x, wrap_y;
        std::optional<uint32_t> clip_x1, clip_y1, clip_x2, clip_y2;
        std::optional<bool> clip_clear;
    };
    /// Where the layer is scrolled to; on a plane, where the camera stands and looks.
    struct SetScroll {
        RECORD(SetScroll)
        float x = 0, y = 0;
        uint8_t layer = 0;
        float angle = 0;
    };
    /// `mode` is 0 for flat, 1 for affine with `zoom`, 2 for perspective with `horizon` and `height`.
    struct SetLayerPlane {
        RECORD(SetLayerPlane)
        uint8_t layer = 0;
        uint32_t mode = 0;
        std::optional<float> zoom, horizon, height;
    };
    /// The layer shows the others in turn.
    struct SetLayerAnimation {
        RECORD(SetLayerAnimation)
        uint8_t layer_id = 0;
        std::vector<uint8_t> frame_layer_ids;
        uint32_t frame_time = 0;
    };
    /// Its sprites are disabled. Layer 0 always stays.
    struct FreeLayer {
        RECORD(FreeLayer)
        uint8_t id = 0;
    };
    struct ResetLayers {};
    struct DestroyLayer {
        RECORD(DestroyLayer)
        uint8_t id = 0;
    };
    /// The client keeps its layers aside and goes on with a blank screen, until SceneRestore.
    struct SceneSnapshot {};
    /// The same for settings and tiles only; the layers stay.
    struct SceneSnapshotFast {};
    struct SceneRestore {};
    /// Tiles row by row; 0 is an empty cell. `speed_fps` overrides the animations' own times unless it is 0.
    struct CreateTilemap {
        RECORD(CreateTilemap)
        uint8_t layer_id = 0;
        uint32_t width = 0, height = 0, tile_width = 0, tile_height = 0;
        std::string tileset;
        std::vector<int32_t> tiles;
        std::vector<GfxTileAnimation> animations;
        float speed_fps = 0;
        bool wrap_x = false, wrap_y = false;
    };
    struct DestroyTilemap {
        RECORD(DestroyTilemap)
        uint8_t layer_id = 0;
    };

    // Drawing

    struct Pset {
        RECORD(Pset)
        int32_t x = 0, y = 0, color = 0;
        std::optional<uint8_t> layer;
    };
    /// With `is_box` the rectangle with these corners.
    struct Line {
        RECORD(Line)
        int32_t x1 = 0, y1 = 0, x2 = 0, y2 = 0, color = 0;
        bool is_box = false;
        std::optional<int32_t> fill;
        std::optional<uint8_t> layer;
    };
    struct Circle {
        RECORD(Circle)
        int32_t x = 0, y = 0, radius = 0, color = 0;
        std::optional<int32_t> fill;
        std::optional<uint8_t> layer;
    };
    struct Polygon {
        RECORD(Polygon)
        std::vector<GfxPolygonVertex> vertices;
        int32_t color = 0;
        std::optional<int32_t> fill;
        std::optional<std::string> texture;
        std::optional<uint8_t> layer;
    };
    /// A polygon that stays, with a number of its own beside those of sprites.
    struct SetPolygon {
        RECORD(SetPolygon)
        uint32_t id = 0;
        std::vector<Point2F> vertices;
        int32_t color = 0;
        std::optional<int32_t> fill;
        std::optional<std::string> texture;
        std::optional<std::vector<Point2F>> uvs;
        std::optional<uint8_t> layer;
        std::optional<int32_t> z_order;
    };
    /// Clears to a colour, or passes over to it or to an image in an effect.
    struct Cls {
        RECORD(Cls)
        std::optional<int32_t> color;
        std::optional<uint8_t> layer;
        std::optional<std::string> target_image;
        std::optional<GfxTransitionEffect> effect;
        std::optional<std::string> custom_shader;
        std::optional<uint32_t> block_size, speed;
    };
    /// Makes an image from recorded drawing, on top of `seed_from`.
    struct RasterizeMemoryBuffer {
        RECORD(RasterizeMemoryBuffer)
        std::string name;
        uint32_t width = 0, height = 0;
        std::vector<GfxBufferOp> ops;
        std::optional<std::string> seed_from;
    };
    struct ReadImageData {
        RECORD(ReadImageData)
        std::string name;
    };
    struct ReadLayerPixels {
        RECORD(ReadLayerPixels)
        uint8_t layer = 0;
    };
    /// `scale_to` is a size in pixels; `map` draws the frames of a sheet as tiles.
    struct PutImage {
        RECORD(PutImage)
        int32_t x = 0, y = 0;
        std::string texture;
        std::optional<uint32_t> frame;
        std::optional<float> alpha;
        std::optional<Point2F> scale, scale_to;
        std::optional<float> rotate;
        std::optional<Point2F> rotate_origin;
        bool flip_x = false, flip_y = false;
        std::optional<Rect4I> region;
        std::optional<std::vector<std::vector<int32_t>>> map;
        std::optional<uint8_t> layer;
    };
    struct GetImage {
        RECORD(GetImage)
        int32_t x1 = 0, y1 = 0, x2 = 0, y2 = 0;
        std::string name;
        std::optional<uint8_t> layer;
    };
    struct TextToImage {
        RECORD(TextToImage)
        std::string text, name;
        uint32_t font_size = 0;
        std::optional<std::string> font_name;
        int32_t color = 0;
    };
    /// Joins images of equal size, each becoming a frame.
    struct ToSpriteSheet {
        RECORD(ToSpriteSheet)
        std::string output_name;
        std::vector<std::string> source_images;
    };

    // Sprites

    struct OneSprite {
        RECORD(OneSprite)
        uint32_t id = 0;
    };
    struct EnableSprite : OneSprite {};
    /// Removes the sprite; its number starts afresh.
    struct DisableSprite : OneSprite {};
    /// The whole state of a sprite. `bbox`, `origin` and `rotate_origin` are fractions of its size.
    struct SetSprite {
        RECORD(SetSprite)
        uint32_t id = 0;
        float x = 0, y = 0;
        std::string texture;
        std::optional<uint32_t> frame;
        std::optional<float> alpha;
        std::optional<Point2F> scale, scale_to;
        std::optional<float> rotate;
        std::optional<Point2F> rotate_origin;
        bool flip_x = false, flip_y = false;
        std::optional<uint8_t> layer;
        std::optional<int32_t> z_order;
        bool visible = false, solid = false;
        std::optional<Rect4F> bbox;
        std::optional<float> elevation;
        std::optional<Point2F> origin;
    };
    struct MoveSprite {
        RECORD(MoveSprite)
        uint32_t id = 0;
        float x = 0, y = 0;
    };
    struct HideSprite : OneSprite {};
    struct ShowSprite : OneSprite {};
    struct SetSpriteTag {
        RECORD(SetSpriteTag)
        uint32_t id = 0;
        std::string tag;
    };

    // Colours

    struct SetPalette {
        RECORD(SetPalette)
        uint32_t index = 0;
        uint8_t r = 0, g = 0, b = 0, a = 0;
    };
    /// Colours are 0xAARRGGBB from now on, or again indices of the palette.
    struct SetColorMode {
        RECORD(SetColorMode)
        bool direct = false;
    };
    struct SetSpriteAlpha {
        RECORD(SetSpriteAlpha)
        uint32_t id = 0;
        float alpha = 0;
    };

    // Patterns and particles

    struct DefinePattern {
        RECORD(DefinePattern)
        std::string name;
        std::vector<GfxPatternStep> steps;
        bool is_loop = false;
    };
    struct SetSpritePattern {
        RECORD(SetSpritePattern)
        uint32_t id = 0;
        std::string pattern;
    };
    struct DeleteSpritePattern : OneSprite {};
    /// Lives for so many ticks; `pattern` may be empty.
    struct EmitParticle {
        RECORD(EmitParticle)
        float x = 0, y = 0;
        std::string image, tag, pattern;
        uint32_t ticks_to_live = 0;
        bool solid = false;
    };

    // Shaders

    /// `param_slots` and `image_bindings` say where in the shader each parameter stands.
    struct CreateShader {
        RECORD(CreateShader)
        std::string name, wgsl;
        std::map<std::string, uint32_t> param_slots, image_bindings;
        std::map<std::string, float> defaults;
    };
    /// Without a name the shader is taken off.
    struct SetSpriteShader {
        RECORD(SetSpriteShader)
        uint32_t id = 0;
        std::optional<std::string> shader;
        std::map<std::string, float> params;
        std::map<std::string, std::string> image_params;
    };
    struct UpdateSpriteShaderParams {
        RECORD(UpdateSpriteShaderParams)
        uint32_t id = 0;
        std::map<std::string, float> params;
        uint32_t tick = 0;
    };
    struct SetLayerShader {
        RECORD(SetLayerShader)
        uint8_t id = 0;
        std::optional<std::string> shader;
        std::map<std::string, float> params;
        std::map<std::string, std::string> image_params;
    };
    struct UpdateLayerShaderParams {
        RECORD(UpdateLayerShaderParams)
        uint8_t id = 0;
        std::map<std::string, float> params;
        uint32_t tick = 0;
    };

    // Text

    struct LoadFont {
        RECORD(LoadFont)
        std::string name;
        std::optional<std::string> data, hash;
        std::optional<uint8_t> slot;
    };
    struct SetFont {
        RECORD(SetFont)
        std::string name;
        uint32_t size = 0;
    };
    /// The client makes these characters ready before they are needed.
    struct EnsureGlyphs {
        RECORD(EnsureGlyphs)
        std::string chars, font_name;
        uint32_t font_size = 0;
    };
    struct SetTextWindow {
        RECORD(SetTextWindow)
        int32_t x1 = 0, y1 = 0, x2 = 0, y2 = 0;
        std::optional<uint8_t> layer;
    };
    struct ResetTextWindow {
        RECORD(ResetTextWindow)
        std::optional<uint8_t> layer;
    };
    struct Locate {
        RECORD(Locate)
        std::optional<int32_t> row, col, cursor, origin_x, origin_y;
        std::optional<uint8_t> layer;
    };
    /// `rate` types the text out, with so many milliseconds a character.
    struct Print {
        RECORD(Print)
        std::string text;
        std::optional<int32_t> x, y;
        bool no_newline = false, word_wrap = false;
        std::optional<uint32_t> rate;
        std::optional<uint8_t> layer;
        std::optional<int32_t> window_x1, window_y1, window_x2, window_y2;
        std::string font_name;
        float font_size = 0;
        int32_t fg_color = 0;
        std::optional<int32_t> bg_color;
        int32_t char_width = 0, line_height = 0;
    };
    struct PrintAt {
        RECORD(PrintAt)
        int32_t x = 0, y = 0;
        std::string text;
        std::optional<uint8_t> layer;
        std::string font_name;
        float font_size = 0;
        int32_t fg_color = 0;
        std::optional<int32_t> bg_color;
    };
    struct SetCursor {
        RECORD(SetCursor)
        std::optional<std::string> texture;
        std::optional<int32_t> hotspot_x, hotspot_y;
    };

    // Boundaries and shapes

    /// Sprites collide when they enter the rectangle, or with `enclosure` when they leave it.
    struct AddBoundary {
        RECORD(AddBoundary)
        std::string tag;
        float x1 = 0, y1 = 0, x2 = 0, y2 = 0;
        std::optional<uint32_t> layer;
        bool solid = false, enclosure = false;
    };
    struct DeleteBoundary {
        RECORD(DeleteBoundary)
        std::string tag;
    };
    struct ClearBoundaries {};
    /// Without a name all behaviours of the shape are meant.
    struct SetMutationBehavior {
        RECORD(SetMutationBehavior)
        std::string var_name;
        std::optional<std::string> behavior_name;
        bool delete_ = false;
    };
    struct RegisterMutationCoords {
        RECORD(RegisterMutationCoords)
        std::string var_name;
        std::vector<Point2F> coords;
    };

    // Many at once

    struct Batch {
        RECORD(Batch)
        std::vector<GfxCommand> commands;
    };
    /// What moved or changed in a step of the world.
    struct SpriteStateUpdate {
        RECORD(SpriteStateUpdate)
        std::vector<GfxSpriteUpdate> updates;
    };

    // Gamepads

    struct VirtualGamepadVisible {
        RECORD(VirtualGamepadVisible)
        bool visible = false;
    };
    struct GamepadMapButton {
        RECORD(GamepadMapButton)
        std::string button, key;
    };
    struct GamepadResetMappings {};
    struct PhysicalGamepadEnabled {
        RECORD(PhysicalGamepadEnabled)
        bool enabled = false;
    };
    struct GamepadRumble {
        RECORD(GamepadRumble)
        uint8_t player = 0;
        float low = 0, high = 0;
        uint32_t duration_ms = 0;
    };
    /// "joystick", "buttons" or "drag".
    struct GamepadDpadMode {
        RECORD(GamepadDpadMode)
        std::string mode;
    };
    struct GamepadSetButtonImage {
        RECORD(GamepadSetButtonImage)
        std::string button, texture;
    };
    struct GamepadSetAlpha {
        RECORD(GamepadSetAlpha)
        float alpha = 0;
    };
    struct GamepadSetButtonEnabled {
        RECORD(GamepadSetButtonEnabled)
        std::string button;
        bool enabled = false;
    };
    /// Fractions of the window.
    struct GamepadSetButtonPosition {
        RECORD(GamepadSetButtonPosition)
        std::string button;
        float x = 0, y = 0;
    };

    // Line input, video and the end

    /// Opens a field; the client answers LineInputComplete or LineInputCancelled.
    struct StartLineInput {
        RECORD(StartLineInput)
        std::optional<std::string> prompt;
        std::optional<int32_t> x, y;
        std::optional<std::string> cursor_char;
        std::optional<uint8_t> layer;
        std::string font_name;
        float font_size = 0;
        int32_t fg_color = 0;
        std::optional<int32_t> bg_color;
        int32_t char_width = 0, line_height = 0;
    };
    struct CancelLineInput {};
    /// Four bytes a pixel.
    struct VideoFrame {
        RECORD(VideoFrame)
        uint32_t layer = 0, width = 0, height = 0;
        record::Bytes data;
        GfxPixelOrder order = {};
    };
    struct Shutdown {};

    UNION(GfxCommand, CreateWindow, CreateTextWindow, SetWindowTitle, BeginFrame, EndFrame, LoadTexture,
          LoadSpriteSheet, CreateTexture, AsImage, FreeTexture, SetTextureFrameSize, SetRenderTarget, CreateLayer,
          SetLayer, SetScroll, SetLayerPlane, SetLayerAnimation, FreeLayer, ResetLayers, DestroyLayer, SceneSnapshot,
          SceneSnapshotFast, SceneRestore, CreateTilemap, DestroyTilemap, Pset, Line, Circle, Polygon, SetPolygon, Cls,
          RasterizeMemoryBuffer, ReadImageData, ReadLayerPixels, PutImage, GetImage, TextToImage, ToSpriteSheet,
          EnableSprite, DisableSprite, SetSprite, MoveSprite, HideSprite, ShowSprite, SetSpriteTag, SetPalette,
          SetColorMode, SetSpriteAlpha, DefinePattern, SetSpritePattern, DeleteSpritePattern, EmitParticle,
          CreateShader, SetSpriteShader, UpdateSpriteShaderParams, SetLayerShader, UpdateLayerShaderParams, LoadFont,
          SetFont, EnsureGlyphs, SetTextWindow, ResetTextWindow, Locate, Print, PrintAt, SetCursor, AddBoundary,
          DeleteBoundary, ClearBoundaries, SetMutationBehavior, RegisterMutationCoords, Batch, SpriteStateUpdate,
          VirtualGamepadVisible, GamepadMapButton, GamepadResetMappings, PhysicalGamepadEnabled, GamepadRumble,
          GamepadDpadMode, GamepadSetButtonImage, GamepadSetAlpha, GamepadSetButtonEnabled, GamepadSetButtonPosition,
          StartLineInput, CancelLineInput, VideoFrame, Shutdown)
};

}  // namespace vorex
