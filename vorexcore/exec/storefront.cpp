#include "vorexcore/exec/storefront.h"

#include <algorithm>

#include "vorexcore/exec/program.h"
#include "vorexcore/exec/system.h"

namespace vorex {

Storefront::Storefront(Program& program, std::vector<IapProduct> products)
    : program(program), products(std::move(products)) {
    program.set_purchases(catalog_entries(this->products, {}));
}

Result<> Storefront::buy(std::string_view product_id) {
    const IapProduct* product = find_product_by_id(products, product_id);
    if (!product) return Failure{std::string(product_not_found)};
    if (product->productType == ProductType::Consumable) return {};

    std::lock_guard hold(lock);
    if (std::ranges::count(bought, product_id)) return Failure{std::string(already_purchased)};
    bought.push_back(product->id);
    program.set_purchases(catalog_entries(products, bought));
    return {};
}

std::vector<std::string> Storefront::owned() const {
    std::lock_guard hold(lock);
    return bought;
}

std::string Storefront::log_in() {
    std::lock_guard hold(lock);
    return logged_in.emplace("Player");
}

void Storefront::log_out() {
    std::lock_guard hold(lock);
    logged_in.reset();
}

std::optional<std::string> Storefront::user() const {
    std::lock_guard hold(lock);
    return logged_in;
}

Storefront* storefront_of(const Program& program) { return program.system ? program.system->storefront() : nullptr; }

}  // namespace vorex
