#include "vorexgfx-protocol/signals.h"

namespace vorex {

using namespace record;

TABLE(Coord2DProto, FIELD(x, 1), FIELD(y, 2));
TABLE(SignalArrayProto, FIELD(items, 1));
TABLE(SignalObjectProto, FIELD(entries, 1));
TABLE(SignalCoordsProto, FIELD(coords, 1));
CASES(SignalValueProto, CASE_AS("", int64_t, 1), CASE_AS("", double, 2), CASE_AS("", std::string, 3),
      CASE(Coord2DProto, 4), CASE(SignalArrayProto, 5), CASE(SignalObjectProto, 6), CASE(SignalCoordsProto, 7));
TABLE(SignalObjectEntry, FIELD(key, 1), FIELD(value, 2));
TABLE(PlayerSignalProto, FIELD(name, 1), FIELD(target, 2), FIELD(args, 3));

}  // namespace vorex
