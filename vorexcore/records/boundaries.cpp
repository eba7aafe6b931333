#include "vorexcore/records/boundaries.h"

namespace vorex {

using namespace record;

TABLE(BoundaryEntry, FIELD(tag), FIELD(rect), FIELD(solid, defaulted), FIELD(enclosure, defaulted),
      FIELD(slope, defaulted), FIELD(layer, defaulted));
TABLE(BoundariesFile, FIELD(boundaries));

}  // namespace vorex
