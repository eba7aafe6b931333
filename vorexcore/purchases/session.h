// A player's purchase connection, without its socket.
#pragma once
#include <atomic>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/net/wire/outbox.h"
#include "vorexcore/purchases/shop.h"
#include "vorexcore/records/purchases.h"

namespace vorex {

/// Answers commands in their order, at the shop's desk. A purchase holds up the next command until it has started, and
/// no longer: its outcome comes whenever it is known.
class PurchaseSession : public std::enable_shared_from_this<PurchaseSession> {
public:
    static constexpr std::size_t most_commands_waiting = 64;   // more close the connection
    static constexpr std::size_t most_checkouts_awaited = 16;  // of older ones only the game hears
    static constexpr std::size_t longest_command = 8 << 10;    // bytes; what is longer can't be read

    PurchaseSession(Shop& shop, std::string user_id, std::string user_name, std::shared_ptr<Outbox> outbox);

    // For any thread; they never wait.

    /// Sends the products. It comes before all else.
    void begin();
    /// A binary message of the client.
    void received(std::string_view message);

    const std::string user_id;

private:
    using Command = std::optional<IapCommandProto>;  // none: the message couldn't be read

    void send_products();
    void work();
    void answer(const Command& command);
    void restore();
    void purchase(const std::string& product_id);
    void started(const std::string& product_id, const Result<std::optional<std::string>>& checkout_url);
    void ended(const std::string& product_id, const PurchaseWaiter* waiter, const Result<>& outcome);
    void send_result(const std::string& product_id, const Result<>& outcome);
    void send(const IapEventProto& event, std::string_view fault = "handler error for");
    void end(std::uint16_t code);

    Shop& shop;
    const std::string user_name;
    const std::shared_ptr<Outbox> outbox;
    std::atomic<std::size_t> unanswered = 0;

    // Only at the desk:
    std::deque<Command> commands;
    std::shared_ptr<PurchaseWaiter> starting;             // holds up the commands
    std::deque<std::shared_ptr<PurchaseWaiter>> awaited;  // oldest first
    bool has_ended = false;
};

}  // namespace vorex
