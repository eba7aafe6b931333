// Points and rectangles: arrays of their numbers in JSON.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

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

}  // namespace vorex
