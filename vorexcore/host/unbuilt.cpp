// Statements of purchases: their names, and who may run them. Most are refused on the server; the others say that this
// version can't run them.
#include "vorexcore/exec/unbuilt.h"

#include "vorexcore/host/families.h"

namespace vorex {
namespace {

void unbuilt(Call& call) { report_unbuilt(call.context, call.statement.name); }

constexpr Statement rows[] = {
    {"PURCHASE NEW", "purchase_new", unbuilt, Role::purchase},
    {"PURCHASE RESTORE", "purchase_restore", unbuilt, Role::purchase},
    {"PURCHASE LOGIN", "purchase_login", unbuilt, Role::purchase},
    {"PURCHASE LOGOUT", "purchase_logout", unbuilt, Role::purchase},
    {"FOR PURCHASE", "for_purchase", unbuilt},
};

}  // namespace

const std::span<const Statement> unbuilt_statements = rows;

}  // namespace vorex
