// PURCHASE: the state of the game's shop, and the product that a FOR PURCHASE loop is at.
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/storefront.h"
#include "vorexcore/value/object.h"

namespace vorex {
namespace {

PurchaseItem current_item(const ExecContext& context) {
    if (context.purchase_index < 0) return {};
    const std::vector<PurchaseItem> items = context.program.purchases();
    const auto index = static_cast<std::size_t>(context.purchase_index);
    return index < items.size() ? items[index] : PurchaseItem();
}

GameValue purchase(ExecContext& context) {
    const Storefront* storefront = storefront_of(context.program);
    const std::optional<std::string> user = storefront ? storefront->user() : std::nullopt;
    const PurchaseItem item = current_item(context);
    return make_object({{"AVAILABLE", storefront != nullptr},
                        {"LOGGEDIN", user.has_value()},
                        {"USER$", user.value_or("")},
                        {"ID", item.id},
                        {"NAME", item.name},
                        {"DESCRIPTION", item.description},
                        {"PRICE", item.price},
                        {"PURCHASED", item.purchased}});
}

constexpr PseudoVariable rows[] = {
    {"PURCHASE", purchase,
     "The store: whether there is one, who is signed in, and the product that a FOR PURCHASE loop is at."},
};

}  // namespace

const std::span<const PseudoVariable> purchase_variables = rows;

}  // namespace vorex
