#include "vorexgfx-protocol/points.h"

namespace vorex {

using namespace record;

TABLE(Point2F, FIELD(x, 1), FIELD(y, 2)).as(Form::array);
TABLE(Rect4I, FIELD(x1, 1), FIELD(y1, 2), FIELD(x2, 3), FIELD(y2, 4)).as(Form::array);
TABLE(Rect4F, FIELD(x1, 1), FIELD(y1, 2), FIELD(x2, 3), FIELD(y2, 4)).as(Form::array);

}  // namespace vorex
