#include "vorexcore/records/values.h"

namespace vorex {

using namespace record;

TABLE(VariantValue::Fixed, FIELD(value));
TABLE(VariantValue::Variance, FIELD(base), FIELD(low), FIELD(high));
TABLE(VariantValue::VarianceInt, FIELD(base), FIELD(low), FIELD(high), FIELD(nonzero));
TABLE(VariantValue::ParamRef, FIELD(name), FIELD_AS("default", default_));
CASES(VariantValue, CASE(Fixed), CASE(Variance), CASE(VarianceInt), CASE(ParamRef)).tagged("type");
TABLE(TextValue::Fixed, FIELD(value));
TABLE(TextValue::ParamRef, FIELD(name), FIELD_AS("default", default_));
CASES(TextValue, CASE(Fixed), CASE(ParamRef)).tagged("type");
TABLE(CoordValue::Components, FIELD(x), FIELD(y), FIELD(z, omit));
TABLE(CoordValue::ParamRef, FIELD(name), FIELD(default_x), FIELD(default_y), FIELD(default_z, omit));
CASES(CoordValue, CASE(Components), CASE(ParamRef)).tagged("type");
TABLE(ParamValue::Number, FIELD(value));
TABLE(ParamValue::Text, FIELD(value));
TABLE(ParamValue::Coord, FIELD(x), FIELD(y), FIELD(z, omit));
CASES(ParamValue, CASE(Number), CASE(Text), CASE(Coord)).tagged("kind");

}  // namespace vorex
