#include "vorexcore/records/rigs.h"

namespace vorex {

using namespace record;

TABLE(IkConstraint, FIELD(length), FIELD(bend), FIELD(mix), FIELD(iterations));
TABLE(PinConstraint, FIELD(mix));
TABLE(LimitConstraint, FIELD(x_range), FIELD(y_range), FIELD(axis_lock_x));
TABLE(RigNode, FIELD(image), FIELD(offset), FIELD(rigid, omit | defaulted), FIELD(frame, omit | defaulted),
      FIELD(bbox, omit | defaulted), FIELD(scale), FIELD(flip), FIELD(visible), FIELD(solid),
      FIELD(tag, omit | defaulted), FIELD(alpha), FIELD(rotation), FIELD(origin), FIELD(rotate_origin, defaulted),
      FIELD(elevation), FIELD(layer), FIELD(ik, omit | defaulted), FIELD(pin, omit | defaulted),
      FIELD(limit, omit | defaulted), FIELD(behaviors, omit | defaulted), FIELD(pattern, omit | defaulted),
      FIELD(children, omit | defaulted));
TABLE(RigFile, FIELD(version), FIELD(behaviors, omit | defaulted), FIELD(patterns, omit | defaulted),
      FIELD(root, omit | defaulted));

}  // namespace vorex
