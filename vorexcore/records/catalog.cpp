#include "vorexcore/records/catalog.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "vorexerror/ascii.h"

namespace vorex {

using namespace record;

TABLE(Price, FIELD(amount), FIELD(currency));
TABLE(IapProduct, FIELD(id), FIELD(productType, defaulted), FIELD(name), FIELD(description, defaulted), FIELD(price),
      FIELD(appleProductId, defaulted), FIELD(googleProductId, defaulted), FIELD(stripePriceId, defaulted));
TABLE(ProviderMapping, FIELD(ios, defaulted), FIELD(android, defaulted), FIELD(web, defaulted),
      FIELD(desktop, defaulted));
TABLE(IapServerConfig, FIELD(endpoint), FIELD(token, defaulted));
TABLE(IapConfig, FIELD(version, defaulted), FIELD(products), FIELD(providers, defaulted), FIELD(iapServer, defaulted));

const IapProduct* find_product_by_id(const std::vector<IapProduct>& products, std::string_view id) {
    const auto found = std::ranges::find(products, id, &IapProduct::id);
    return found == products.end() ? nullptr : &*found;
}

std::vector<PurchaseItem> catalog_entries(const std::vector<IapProduct>& products,
                                          const std::vector<std::string>& owned_product_ids) {
    const std::set<std::string_view> owned(owned_product_ids.begin(), owned_product_ids.end());
    std::vector<PurchaseItem> entries;
    for (const auto& product : products)
        entries.push_back({product.id, product.name, product.description.value_or(""), format_price(product.price),
                           product.productType == ProductType::NonConsumable && owned.contains(product.id)});
    return entries;
}

std::string format_price(const Price& price) {
    struct Currency {
        const char* symbol;
        bool has_cents = true;
    };
    static const std::map<std::string, Currency> currencies = {
        {"USD", {"$"}},          {"EUR", {"€"}},    {"GBP", {"£"}},   {"JPY", {"¥", false}}, {"CNY", {"¥"}},
        {"KRW", {"₩", false}},   {"INR", {"₹"}},    {"BRL", {"R$"}},  {"CAD", {"CA$"}},      {"AUD", {"A$"}},
        {"MXN", {"MX$"}},        {"CHF", {"CHF "}}, {"SEK", {"kr "}}, {"NOK", {"kr "}},      {"DKK", {"kr "}},
        {"PLN", {"zł "}},        {"RUB", {"₽"}},  {"TRY", {"₺"}},   {"THB", {"฿"}},        {"VND", {"₫", false}},
        {"IDR", {"Rp ", false}}, {"SGD", {"S$"}},   {"HKD", {"HK$"}}, {"TWD", {"NT$"}},      {"NZD", {"NZ$"}},
        {"ZAR", {"R "}}};
    const std::string code = capital_letters(price.currency);
    const auto found = currencies.find(code);
    const Currency currency = found == currencies.end() ? Currency{""} : found->second;
    return currency.has_cents ? fmt::format("{}{}.{:02}", currency.symbol, price.amount / 100, price.amount % 100)
                              : fmt::format("{}{}", currency.symbol, price.amount);
}

}  // namespace vorex
