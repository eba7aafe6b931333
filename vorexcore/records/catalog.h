// The purchase catalogue of a game, `iap.json`.
#pragma once
#include "vorexcore/records/purchases.h"
#include "vorexrecord/record.h"

namespace vorex {

enum class ProductType : uint8_t { Consumable, NonConsumable };
NAMES(ProductType, "consumable", "nonconsumable");

struct Price {
    RECORD(Price)
    uint64_t amount = 0;  // in the currency's smallest unit
    std::string currency;
};

struct IapProduct {
    RECORD(IapProduct)
    std::string id;
    ProductType productType = ProductType::NonConsumable;
    std::string name;
    std::optional<std::string> description;
    Price price;
    std::optional<std::string> appleProductId, googleProductId, stripePriceId;
};

struct ProviderMapping {
    RECORD(ProviderMapping)
    std::optional<std::string> ios, android, web, desktop;
};

struct IapServerConfig {
    RECORD(IapServerConfig)
    std::string endpoint;
    std::optional<std::string> token;
};

/// The server uses only `products`; the rest is for other tools.
struct IapConfig {
    RECORD(IapConfig)
    uint32_t version = 1;
    std::vector<IapProduct> products;
    ProviderMapping providers;
    std::optional<IapServerConfig> iapServer;
};

// Why nothing is sold, in the same words with a server and without.
constexpr std::string_view iap_not_enabled = "IAP not enabled on this server";
constexpr std::string_view product_not_found = "Product not found";
constexpr std::string_view already_purchased = "Already purchased — use PURCHASE RESTORE to re-grant";

/// The first with exactly that id, or null.
const IapProduct* find_product_by_id(const std::vector<IapProduct>& products, std::string_view id);
/// All products as one player sees them, in their order. What can be bought again and again is never owned.
std::vector<PurchaseItem> catalog_entries(const std::vector<IapProduct>& products,
                                          const std::vector<std::string>& owned_product_ids);
/// "$4.99"; an unknown currency has no symbol.
std::string format_price(const Price& price);

}  // namespace vorex
