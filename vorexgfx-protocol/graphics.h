// What the server sends and reads: graphics.
#pragma once
#include "vorexrecord/json.h"

namespace vorex {

struct GfxCommand;
struct SignalValueProto;
struct SignalObjectEntry;

enum class GfxTransitionEffect : uint8_t { Fade, Melt, Block, Dissolve, WipeX, WipeY };
NAMES(GfxTransitionEffect, "fade", "melt", "block", "dissolve", "wipex", "wipey");

enum class GfxPixelOrder : uint8_t { Rgba, Bgra };
NAMES(GfxPixelOrder, "rgba", "bgra");

struct Point2F {
    RECORD(Point2F)
    float x = 0, y = 0;
};

struct Rect4I {
    RECORD(Rect4I)
    int32_t x1 = 0, y1 = 0, x2 = 0, y2 = 0;
};

struct Rect4F {
    RECORD(Rect4F)
    float x1 = 0, y1 = 0, x2 = 0, y2 = 0;
};

struct GfxPolygonVertex {
    RECORD(GfxPolygonVertex)
    float x = 0, y = 0;
    std::optional<float> u, v;
};

struct GfxTileAnimation {
    RECORD(GfxTileAnimation)
    int32_t base_tile = 0;
    std::vector<int32_t> frames;
    uint32_t frame_time_ms = 0;
};

struct GfxBufferOpCases {
    struct Pset {
        RECORD(Pset)
        int32_t x = 0, y = 0, color = 0;
    };
    struct Line {
        RECORD(Line)
        int32_t x1 = 0, y1 = 0, x2 = 0, y2 = 0, color = 0;
        bool is_box = false;
        std::optional<int32_t> fill;
    };
    struct Circle {
        RECORD(Circle)
        int32_t x = 0, y = 0, radius = 0, color = 0;
        std::optional<int32_t> fill;
    };
    struct Polygon {
        RECORD(Polygon)
        std::vector<GfxPolygonVertex> vertices;
        int32_t color = 0;
        std::optional<int32_t> fill;
    };
    struct Cls {
        RECORD(Cls)
        std::optional<int32_t> color;
    };
};
struct GfxBufferOp : GfxBufferOpCases {
    UNION(GfxBufferOp)
    record::OneOf<GfxBufferOp, Pset, Line, Circle, Polygon, Cls> value;
};

struct GfxStepModeCases {
    struct Duration {
        RECORD(Duration)
        uint64_t ticks = 0;
    };
    struct Completion {};
    struct When {
        RECORD(When)
        std::string condition;
    };
};
struct GfxStepMode : GfxStepModeCases {
    UNION(GfxStepMode)
    record::OneOf<GfxStepMode, Duration, Completion, When> value;
};

struct GfxPatternActionCases {
    struct Show {};
    struct Hide {};
    struct Disable {};
    struct Solid {};
    struct Ghost {};
    struct Fade {
        RECORD(Fade)
        std::optional<double> speed;
    };
    struct Retag {
        RECORD(Retag)
        std::string tag;
    };
    struct GotoPattern {
        RECORD(GotoPattern)
        std::string name;
    };
};
struct GfxPatternAction : GfxPatternActionCases {
    UNION(GfxPatternAction)
    record::OneOf<GfxPatternAction, Show, Hide, Disable, Solid, Ghost, Fade, Retag, GotoPattern> value;
};

struct GfxPatternStepCases {
    struct Behavior {
        RECORD(Behavior)
        std::string name;
        GfxStepMode mode;
    };
    struct Command {
        RECORD(Command)
        GfxPatternAction cmd;
        std::optional<std::string> when_condition;
    };
};
struct GfxPatternStep : GfxPatternStepCases {
    UNION(GfxPatternStep)
    record::OneOf<GfxPatternStep, Behavior, Command> value;
};

/// The binary form has no `scale_to`.
struct GfxSpriteUpdate {
    RECORD(GfxSpriteUpdate)
    std::optional<bool> interpolate;
    uint32_t id = 0;
    float x = 0, y = 0;
    std::optional<float> alpha;
    std::optional<Point2F> scale, scale_to;
    std::optional<float> rotation;
    std::optional<Point2F> rotate_origin;
    std::optional<bool> flip_x, flip_y, visible;
    std::optional<uint32_t> frame;
    std::optional<std::string> texture;
    std::optional<Point2F> origin;
    std::optional<uint8_t> layer;
    std::optional<float> elevation;
    std::optional<std::vector<Point2F>> polygon_vertices, polygon_uvs;
};

struct GfxCommandCases {
    struct CreateWindow {
        RECORD(CreateWindow)
        uint32_t width = 0, height = 0;
        float scale_x = 0, scale_y = 0;
        std::string title;
        bool native = false, fullscreen = false, letterbox = false;
    };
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
    struct BeginFrame {};
    struct EndFrame {};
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
    struct SetRenderTarget {
        RECORD(SetRenderTarget)
        std::optional<std::string> name;
        std::optional<uint8_t> layer;
    };
    struct CreateLayer {
        RECORD(CreateLayer)
        uint8_t id = 0;
        uint32_t width = 0, height = 0;
    };
    struct SetLayer {
        RECORD(SetLayer)
        uint8_t id = 0;
        std::optional<bool> visible;
        std::optional<float> alpha;
        std::optional<bool> wrap_x, wrap_y;
        std::optional<uint32_t> clip_x1, clip_y1, clip_x2, clip_y2;
        std::optional<bool> clip_clear;
    };
    /// The binary form also carries `x` and `y` as int32 in fields 1 and 2, cut towards zero
    /// and held within the range, NaN as 0.
    struct SetScroll {
        RECORD(SetScroll)
        float x = 0, y = 0;
        uint8_t layer = 0;
        float angle = 0;
    };
    struct SetLayerPlane {
        RECORD(SetLayerPlane)
        uint8_t layer = 0;
        uint32_t mode = 0;
        std::optional<float> zoom, horizon, height;
    };
    struct SetLayerAnimation {
        RECORD(SetLayerAnimation)
        uint8_t layer_id = 0;
        std::vector<uint8_t> frame_layer_ids;
        uint32_t frame_time = 0;
    };
    struct FreeLayer {
        RECORD(FreeLayer)
        uint8_t id = 0;
    };
    struct ResetLayers {};
    struct DestroyLayer {
        RECORD(DestroyLayer)
        uint8_t id = 0;
    };
    struct SceneSnapshot {};
    struct SceneSnapshotFast {};
    struct SceneRestore {};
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
    struct Pset {
        RECORD(Pset)
        int32_t x = 0, y = 0, color = 0;
        std::optional<uint8_t> layer;
    };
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
    /// Binary fields 6 and 7 are taken and never written.
    struct Polygon {
        RECORD(Polygon)
        std::vector<GfxPolygonVertex> vertices;
        int32_t color = 0;
        std::optional<int32_t> fill;
        std::optional<std::string> texture;
        std::optional<uint8_t> layer;
    };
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
    struct Cls {
        RECORD(Cls)
        std::optional<int32_t> color;
        std::optional<uint8_t> layer;
        std::optional<std::string> target_image;
        std::optional<GfxTransitionEffect> effect;
        std::optional<std::string> custom_shader;
        std::optional<uint32_t> block_size, speed;
    };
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
    struct ToSpriteSheet {
        RECORD(ToSpriteSheet)
        std::string output_name;
        std::vector<std::string> source_images;
    };
    struct EnableSprite {
        RECORD(EnableSprite)
        uint32_t id = 0;
    };
    struct DisableSprite {
        RECORD(DisableSprite)
        uint32_t id = 0;
    };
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
    struct HideSprite {
        RECORD(HideSprite)
        uint32_t id = 0;
    };
    struct ShowSprite {
        RECORD(ShowSprite)
        uint32_t id = 0;
    };
    struct SetSpriteTag {
        RECORD(SetSpriteTag)
        uint32_t id = 0;
        std::string tag;
    };
    struct SetPalette {
        RECORD(SetPalette)
        uint32_t index = 0;
        uint8_t r = 0, g = 0, b = 0, a = 0;
    };
    struct SetColorMode {
        RECORD(SetColorMode)
        bool direct = false;
    };
    struct SetSpriteAlpha {
        RECORD(SetSpriteAlpha)
        uint32_t id = 0;
        float alpha = 0;
    };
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
    struct DeleteSpritePattern {
        RECORD(DeleteSpritePattern)
        uint32_t id = 0;
    };
    struct EmitParticle {
        RECORD(EmitParticle)
        float x = 0, y = 0;
        std::string image, tag, pattern;
        uint32_t ticks_to_live = 0;
        bool solid = false;
    };
    struct CreateShader {
        RECORD(CreateShader)
        std::string name, wgsl;
        std::map<std::string, uint32_t> param_slots, image_bindings;
        std::map<std::string, float> defaults;
    };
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
    struct Batch {
        RECORD(Batch)
        std::vector<GfxCommand> commands;
    };
    struct SpriteStateUpdate {
        RECORD(SpriteStateUpdate)
        std::vector<GfxSpriteUpdate> updates;
    };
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
    struct GamepadSetButtonPosition {
        RECORD(GamepadSetButtonPosition)
        std::string button;
        float x = 0, y = 0;
    };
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
    struct VideoFrame {
        RECORD(VideoFrame)
        uint32_t layer = 0, width = 0, height = 0;
        record::Bytes data;
        GfxPixelOrder order = {};
    };
    struct Shutdown {};
};
struct GfxCommand : GfxCommandCases {
    UNION(GfxCommand)
    record::OneOf<GfxCommand, CreateWindow, CreateTextWindow, SetWindowTitle, BeginFrame, EndFrame, LoadTexture,
                  LoadSpriteSheet, CreateTexture, AsImage, FreeTexture, SetTextureFrameSize, SetRenderTarget,
                  CreateLayer, SetLayer, SetScroll, SetLayerPlane, SetLayerAnimation, FreeLayer, ResetLayers,
                  DestroyLayer, SceneSnapshot, SceneSnapshotFast, SceneRestore, CreateTilemap, DestroyTilemap, Pset,
                  Line, Circle, Polygon, SetPolygon, Cls, RasterizeMemoryBuffer, ReadImageData, ReadLayerPixels,
                  PutImage, GetImage, TextToImage, ToSpriteSheet, EnableSprite, DisableSprite, SetSprite, MoveSprite,
                  HideSprite, ShowSprite, SetSpriteTag, SetPalette, SetColorMode, SetSpriteAlpha, DefinePattern,
                  SetSpritePattern, DeleteSpritePattern, EmitParticle, CreateShader, SetSpriteShader,
                  UpdateSpriteShaderParams, SetLayerShader, UpdateLayerShaderParams, LoadFont, SetFont, EnsureGlyphs,
                  SetTextWindow, ResetTextWindow, Locate, Print, PrintAt, SetCursor, AddBoundary, DeleteBoundary,
                  ClearBoundaries, SetMutationBehavior, RegisterMutationCoords, Batch, SpriteStateUpdate,
                  VirtualGamepadVisible, GamepadMapButton, GamepadResetMappings, PhysicalGamepadEnabled, GamepadRumble,
                  GamepadDpadMode, GamepadSetButtonImage, GamepadSetAlpha, GamepadSetButtonEnabled,
                  GamepadSetButtonPosition, StartLineInput, CancelLineInput, VideoFrame, Shutdown>
        value;
};

struct CacheEntry {
    RECORD(CacheEntry)
    std::string name, asset_type;
    uint64_t size = 0, cached_at = 0;
};

struct RealAreaRect {
    RECORD(RealAreaRect)
    int32_t x = 0, y = 0;
    uint32_t width = 0, height = 0;
};

struct GfxEventCases {
    struct Ready {
        RECORD(Ready)
        std::optional<uint32_t> width, height;
        std::optional<bool> is_mobile, is_console;
        std::optional<std::map<std::string, CacheEntry>> cache_manifest;
        std::optional<RealAreaRect> real_area;
    };
    struct WindowClosed {};
    struct WindowResized {
        RECORD(WindowResized)
        uint32_t width = 0, height = 0;
    };
    struct RealArea {
        RECORD(RealArea)
        int32_t x = 0, y = 0;
        uint32_t width = 0, height = 0;
    };
    struct MobileDetected {
        RECORD(MobileDetected)
        bool is_mobile = false;
    };
    struct KeyDown {
        RECORD(KeyDown)
        std::string key;
        uint32_t scancode = 0, modifiers = 0;
    };
    struct KeyUp {
        RECORD(KeyUp)
        std::string key;
        uint32_t scancode = 0, modifiers = 0;
    };
    struct MouseMove {
        RECORD(MouseMove)
        int32_t x = 0, y = 0;
    };
    struct MouseDown {
        RECORD(MouseDown)
        uint8_t button = 0;
        int32_t x = 0, y = 0;
    };
    struct MouseUp {
        RECORD(MouseUp)
        uint8_t button = 0;
        int32_t x = 0, y = 0;
    };
    struct MouseWheel {
        RECORD(MouseWheel)
        int32_t delta_x = 0, delta_y = 0;
    };
    struct TypingStarted {};
    struct TypingFinished {};
    struct TransitionStarted {
        RECORD(TransitionStarted)
        uint8_t layer = 0;
        std::string effect;
    };
    struct TransitionFinished {
        RECORD(TransitionFinished)
        uint8_t layer = 0;
    };
    struct FpsUpdate {
        RECORD(FpsUpdate)
        float fps = 0;
    };
    struct GamepadConnected {
        RECORD(GamepadConnected)
        uint8_t id = 0;
    };
    struct GamepadDisconnected {
        RECORD(GamepadDisconnected)
        uint8_t id = 0;
    };
    struct GamepadAxis {
        RECORD(GamepadAxis)
        uint8_t id = 0, axis = 0;
        float value = 0;
    };
    struct GamepadButton {
        RECORD(GamepadButton)
        uint8_t id = 0, button = 0;
        bool pressed = false;
    };
    struct MutationUpdate {
        RECORD(MutationUpdate)
        std::string var_name;
        std::vector<Point2F> coords;
    };
    struct CacheManifest {
        RECORD(CacheManifest)
        std::map<std::string, CacheEntry> assets;
    };
    struct CacheMiss {
        RECORD(CacheMiss)
        std::string hash;
    };
    struct ResourceLoaded {
        RECORD(ResourceLoaded)
        std::string name;
        std::optional<uint32_t> width, height;
    };
    struct LineInputComplete {
        RECORD(LineInputComplete)
        std::string text;
    };
    struct LineInputCancelled {};
    struct PixelsReady {
        RECORD(PixelsReady)
        uint64_t request_id = 0;
        uint32_t width = 0, height = 0;
        std::vector<uint8_t> pixels;
    };
    struct Ack {};
    struct Error {
        RECORD(Error)
        std::string message;
        std::optional<std::string> friendly_message, operation, hint;
    };
};
struct GfxEvent : GfxEventCases {
    UNION(GfxEvent)
    record::OneOf<GfxEvent, Ready, WindowClosed, WindowResized, RealArea, MobileDetected, KeyDown, KeyUp, MouseMove,
                  MouseDown, MouseUp, MouseWheel, TypingStarted, TypingFinished, TransitionStarted, TransitionFinished,
                  FpsUpdate, GamepadConnected, GamepadDisconnected, GamepadAxis, GamepadButton, MutationUpdate,
                  CacheManifest, CacheMiss, ResourceLoaded, LineInputComplete, LineInputCancelled, PixelsReady, Ack,
                  Error>
        value;
};

struct Coord2DProto {
    RECORD(Coord2DProto)
    double x = 0, y = 0;
};

struct SignalArrayProto {
    RECORD(SignalArrayProto)
    std::vector<SignalValueProto> items;
};

struct SignalObjectProto {
    RECORD(SignalObjectProto)
    std::vector<SignalObjectEntry> entries;
};

struct SignalCoordsProto {
    RECORD(SignalCoordsProto)
    std::vector<Coord2DProto> coords;
};

/// Without a member it is INTEGER 0.
struct SignalValueProto {
    UNION(SignalValueProto)
    record::OneOf<SignalValueProto, int64_t, double, std::string, Coord2DProto, SignalArrayProto, SignalObjectProto,
                  SignalCoordsProto>
        value;
};

/// An entry without a value is left out of the object; a repeated key takes the later value.
struct SignalObjectEntry {
    RECORD(SignalObjectEntry)
    std::string key;
    std::optional<SignalValueProto> value;
};

/// `target` 1 is the host program in slot 0, any other number the sender's own program.
struct PlayerSignalProto {
    RECORD(PlayerSignalProto)
    std::string name;
    int32_t target = 0;
    std::vector<SignalValueProto> args;
};

}  // namespace vorex
