// The checker of records: OBJECTs that options take, whose keys may be written in any letter case.
#pragma once
#include <span>
#include <string_view>

#include "vorexcore/ops/op_args.h"

namespace vorex {
class Program;
}

namespace vorex::ops {

/// The kinds of the fields say what is meant; their values are the statement's to check, unless a refusal does.
struct RecordSpec {
    std::span<const OpParam> fields;  // none: any keys are taken, and the OBJECT is passed on as it is
    // Both may hold {op} and {option}; the first also {kind}, the second {field} and {fields}.
    std::string_view not_a_record, unknown_field;
    std::span<const Refusal> refusals = {};
    bool text_is_first_field = false;  // a text may stand for a record with only that field
};

/// Checks the records among arguments that have passed check(), and turns them into those that statements read.
Result<> read_records(OpArgs& arguments, const Program& program);

}  // namespace vorex::ops
