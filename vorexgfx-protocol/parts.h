// What graphics commands are made of.
#pragma once
#include "vorexgfx-protocol/points.h"

namespace vorex {

enum class GfxTransitionEffect : uint8_t { Fade, Melt, Block, Dissolve, WipeX, WipeY };
NAMES(GfxTransitionEffect, "fade", "melt", "block", "dissolve", "wipex", "wipey");

enum class GfxPixelOrder : uint8_t { Rgba, Bgra };
NAMES(GfxPixelOrder, "rgba", "bgra");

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

struct GfxBufferOp {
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

    UNION(GfxBufferOp, Pset, Line, Circle, Polygon, Cls)
};

struct GfxStepMode {
    struct Duration {
        RECORD(Duration)
        uint64_t ticks = 0;
    };
    struct Completion {};
    struct When {
        RECORD(When)
        std::string condition;
    };

    UNION(GfxStepMode, Duration, Completion, When)
};

struct GfxPatternAction {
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

    UNION(GfxPatternAction, Show, Hide, Disable, Solid, Ghost, Fade, Retag, GotoPattern)
};

struct GfxPatternStep {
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

    UNION(GfxPatternStep, Behavior, Command)
};

/// What changed of a sprite. Binary messages have no room for `scale_to`: a size belongs into `scale`.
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

}  // namespace vorex
