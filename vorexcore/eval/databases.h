// SQL blocks of another language, which are written as in Vorex BASIC.
#pragma once
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

class ExecContext;

/// Defines a statement from the body of a SQL block: its USE and NULLS lines, then the SQL. What can't be read is
/// reported under SQL; a failure is the caller's to raise.
Result<> define_sql_from_text(ExecContext& context, std::string_view name, std::string_view body);

}  // namespace vorex
