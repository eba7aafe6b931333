// Consecutive layers, as scripts name them: one number, a range, or a list such as [2, 3, 4].
#pragma once
#include "vorexcore/value/value.h"

namespace vorex::ops {

struct LayerRun {
    enum Form : std::uint8_t {
        RUN,
        FALLS,  // a range that runs downwards
        GAPS,   // a list whose numbers don't follow each other
        OTHER
    };

    explicit LayerRun(const GameValue& value);
    bool is_single() const { return form == RUN && first == last; }

    Form form = OTHER;
    double first = 0, last = 0;  // whole and not negative; how large they may be is the statement's to say
};

}  // namespace vorex::ops
