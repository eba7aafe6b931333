/*
 * Gives purchases away without asking for money, and makes the transaction ids for any backend.
 * The mock returns no checkout URL, only a time after which the purchase counts as paid.
 */
#include "vorexcore/purchases/backend.h"

#include <fmt/core.h>

#include <atomic>

#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
namespace {

class MockIapBackend final : public IapBackend {
public:
    explicit MockIapBackend(std::chrono::milliseconds delay) : delay(delay) {}

    std::string_view name() const override { return "mock"; }

    Result<PurchaseStart> start_purchase(const std::string&, const IapProduct&, const std::stop_token&) override {
        return PurchaseStart{.transaction_id = new_transaction_id(*this, next_id++), .open_for = delay};
    }

private:
    const std::chrono::milliseconds delay;
    // Atomic because several threads may start purchases at once, and each needs a number of its
    // own.
    std::atomic<std::uint64_t> next_id = 1;
};

}  // namespace

std::unique_ptr<IapBackend> make_mock_backend(std::chrono::milliseconds delay) {
    return std::make_unique<MockIapBackend>(delay);
}

std::string new_transaction_id(const IapBackend& backend, std::uint64_t number) {
    // Four random bytes make eight hex digits, so the mock's first id looks like
    // "mock_1_0a1b2c3d".
    return fmt::format("{}_{}_{}", backend.name(), number, to_hex(random_bytes(4)));
}

}  // namespace vorex
