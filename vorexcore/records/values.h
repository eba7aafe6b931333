// The numbers, texts and points in behaviours, which need not be fixed.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

/// A number. It may be drawn anew for each sprite, or be a parameter that the sprite can give.
struct VariantValue {
    struct Fixed {
        RECORD(Fixed)
        double value = 0;
    };
    /// From base + low up to, not including, base + high.
    struct Variance {
        RECORD(Variance)
        double base = 0, low = 0, high = 0;
    };
    /// The whole part of the base plus a whole number from low to high, both included. `nonzero`: never 0.
    struct VarianceInt {
        RECORD(VarianceInt)
        double base = 0;
        int64_t low = 0, high = 0;
        bool nonzero = false;
    };
    struct ParamRef {
        RECORD(ParamRef)
        std::string name;
        double default_ = 0;
    };

    UNION(VariantValue, Fixed, Variance, VarianceInt, ParamRef)
};

struct TextValue {
    struct Fixed {
        RECORD(Fixed)
        std::string value;
    };
    struct ParamRef {
        RECORD(ParamRef)
        std::string name, default_;
    };

    UNION(TextValue, Fixed, ParamRef)
};

struct CoordValue {
    struct Components {
        RECORD(Components)
        VariantValue x, y;
        std::optional<VariantValue> z;
    };
    struct ParamRef {
        RECORD(ParamRef)
        std::string name;
        double default_x = 0, default_y = 0;
        std::optional<double> default_z;
    };

    UNION(CoordValue, Components, ParamRef)
};

/// What a parameter holds. A sprite's own value must be of the default's kind.
struct ParamValue {
    struct Number {
        RECORD(Number)
        double value = 0;
    };
    struct Text {
        RECORD(Text)
        std::string value;
    };
    struct Coord {
        RECORD(Coord)
        double x = 0, y = 0;
        std::optional<double> z;
    };

    UNION(ParamValue, Number, Text, Coord)
};

}  // namespace vorex
