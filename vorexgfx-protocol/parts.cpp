#include "vorexgfx-protocol/parts.h"

namespace vorex {

using namespace record;

TABLE(GfxPolygonVertex, FIELD(x, 1), FIELD(y, 2), FIELD(u, 3), FIELD(v, 4));
TABLE(GfxTileAnimation, FIELD(base_tile, 1), FIELD(frames, 2), FIELD(frame_time_ms, 3));
TABLE(GfxBufferOp::Pset, FIELD(x, 1), FIELD(y, 2), FIELD(color, 3));
TABLE(GfxBufferOp::Line, FIELD(x1, 1), FIELD(y1, 2), FIELD(x2, 3), FIELD(y2, 4), FIELD(color, 5), FIELD(is_box, 6),
      FIELD(fill, 7));
TABLE(GfxBufferOp::Circle, FIELD(x, 1), FIELD(y, 2), FIELD(radius, 3), FIELD(color, 4), FIELD(fill, 5));
TABLE(GfxBufferOp::Polygon, FIELD(vertices, 1), FIELD(color, 2), FIELD(fill, 3));
TABLE(GfxBufferOp::Cls, FIELD(color, 1));
CASES(GfxBufferOp, CASE(Pset, 1), CASE(Line, 2), CASE(Circle, 3), CASE(Polygon, 4), CASE(Cls, 5)).tagged("op");
TABLE(GfxStepMode::Duration, FIELD(ticks, 1));
TABLE(GfxStepMode::When, FIELD(condition, 1));
CASES(GfxStepMode, CASE(Duration, 1), CASE(Completion, 2), CASE(When, 3)).tagged("mode_type");
TABLE(GfxPatternAction::Fade, FIELD(speed, 1));
TABLE(GfxPatternAction::Retag, FIELD(tag, 1));
TABLE(GfxPatternAction::GotoPattern, FIELD(name, 1));
CASES(GfxPatternAction, CASE(Show, 1), CASE(Hide, 2), CASE(Disable, 3), CASE(Solid, 4), CASE(Ghost, 5), CASE(Fade, 6),
      CASE(Retag, 7), CASE(GotoPattern, 8))
    .tagged("pcmd");
TABLE(GfxPatternStep::Behavior, FIELD(name, 1), FIELD(mode, 2));
TABLE(GfxPatternStep::Command, FIELD(cmd, 1), FIELD(when_condition, 2));
CASES(GfxPatternStep, CASE(Behavior, 1), CASE(Command, 2)).tagged("step_type");
TABLE(GfxSpriteUpdate, FIELD(interpolate, 18, omit), FIELD(id, 1), FIELD(x, 2), FIELD(y, 3), FIELD(alpha, 4, omit),
      FIELD(scale, 5, omit), FIELD(scale_to, omit), FIELD(rotation, 6, omit), FIELD(rotate_origin, 7, omit),
      FIELD(flip_x, 8, omit), FIELD(flip_y, 9, omit), FIELD(visible, 10, omit), FIELD(frame, 11, omit),
      FIELD(texture, 12, omit), FIELD(origin, 13, omit), FIELD(layer, 14, omit), FIELD(elevation, 15, omit),
      FIELD(polygon_vertices, 16, omit), FIELD(polygon_uvs, 17, omit));

}  // namespace vorex
