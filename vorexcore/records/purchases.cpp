#include "vorexcore/records/purchases.h"

namespace vorex {

using namespace record;

TABLE(PurchaseItem, FIELD(id, 1), FIELD(name, 2), FIELD(description, 3, defaulted), FIELD(price, 4),
      FIELD(purchased, 5));
TABLE(PurchaseNewCmd, FIELD(product_id, 1));
TABLE(LoginCmd, FIELD(token, 1), FIELD(username, 2), FIELD(password, 3));
CASES(IapCommandProto, CASE(PurchaseNewCmd, 1), CASE(RestoreCmd, 2), CASE(LoginCmd, 3), CASE(LogoutCmd, 4));
TABLE(IapProductsEvent, FIELD(products, 1));
TABLE(IapCheckoutEvent, FIELD(product_id, 1), FIELD(checkout_url, 2));
TABLE(IapPurchaseCompleteEvent, FIELD(product_id, 1), FIELD(success, 2), FIELD(error_message, 3));
TABLE(IapRestoreCompleteEvent, FIELD(restored_ids, 1), FIELD(success, 2), FIELD(error_message, 3));
TABLE(IapErrorEvent, FIELD(code, 1), FIELD(message, 2));
TABLE(IapLoginRequiredEvent, FIELD(product_id, 1));
TABLE(IapLoginCompleteEvent, FIELD(success, 1), FIELD(username, 2), FIELD(error_message, 3));
TABLE(IapLogoutCompleteEvent, FIELD(success, 1));
CASES(IapEventProto, CASE(IapProductsEvent, 1), CASE(IapCheckoutEvent, 2), CASE(IapPurchaseCompleteEvent, 3),
      CASE(IapRestoreCompleteEvent, 4), CASE(IapErrorEvent, 5), CASE(IapLoginRequiredEvent, 6),
      CASE(IapLoginCompleteEvent, 7), CASE(IapLogoutCompleteEvent, 8));

}  // namespace vorex
