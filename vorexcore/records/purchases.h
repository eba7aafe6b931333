// The purchase socket: commands from a client, events to it.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

struct PurchaseItem {
    RECORD(PurchaseItem)
    std::string id, name, description, price;
    bool purchased = false;
};

struct PurchaseNewCmd {
    RECORD(PurchaseNewCmd)
    std::string product_id;
};

struct RestoreCmd {};

struct LoginCmd {
    RECORD(LoginCmd)
    std::optional<std::string> token, username, password;
};

struct LogoutCmd {};

struct IapCommandProto {
    UNION(IapCommandProto, PurchaseNewCmd, RestoreCmd, LoginCmd, LogoutCmd)
};

struct IapProductsEvent {
    RECORD(IapProductsEvent)
    std::vector<PurchaseItem> products;
};

struct IapCheckoutEvent {
    RECORD(IapCheckoutEvent)
    std::string product_id, checkout_url;
};

struct IapPurchaseCompleteEvent {
    RECORD(IapPurchaseCompleteEvent)
    std::string product_id;
    bool success = false;
    std::optional<std::string> error_message;
};

struct IapRestoreCompleteEvent {
    RECORD(IapRestoreCompleteEvent)
    std::vector<std::string> restored_ids;
    bool success = false;
    std::optional<std::string> error_message;
};

struct IapErrorEvent {
    RECORD(IapErrorEvent)
    std::string code, message;
};

/// Clients know it, but the server never sends it.
struct IapLoginRequiredEvent {
    RECORD(IapLoginRequiredEvent)
    std::string product_id;
};

struct IapLoginCompleteEvent {
    RECORD(IapLoginCompleteEvent)
    bool success = false;
    std::optional<std::string> username, error_message;
};

struct IapLogoutCompleteEvent {
    RECORD(IapLogoutCompleteEvent)
    bool success = false;
};

struct IapEventProto {
    UNION(IapEventProto, IapProductsEvent, IapCheckoutEvent, IapPurchaseCompleteEvent, IapRestoreCompleteEvent,
          IapErrorEvent, IapLoginRequiredEvent, IapLoginCompleteEvent, IapLogoutCompleteEvent)
};

}  // namespace vorex
