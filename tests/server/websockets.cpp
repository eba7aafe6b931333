// The listener's WebSockets against clients that are not ours.
#include <thread>

#include "test_server.h"
#include "vorexcore/server/conversation.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;
using websocket::Opcode;

struct Echo : Conversation {
    explicit Echo(std::shared_ptr<Outbox> outbox) : outbox(std::move(outbox)) {}

    void received(Opcode kind, std::string_view payload) override {
        if (kind == Opcode::text && payload.starts_with("close ")) {
            outbox->put(websocket::make_message(kind, "last words"));
            outbox->close(std::uint16_t(std::stoi(std::string(payload.substr(6)))));
        } else {
            outbox->put(websocket::make_message(kind, payload));
        }
    }
    void ended(const End&) override {}

    std::shared_ptr<Outbox> outbox;
};

Response echo(ServerState&, const Request& request) {
    auto upgrade = accept_upgrade(request);
    upgrade->open = [](std::shared_ptr<Outbox> outbox) {
        outbox->release();
        return std::make_shared<Echo>(std::move(outbox));
    };
    return {.upgrade = std::move(upgrade)};
}

Response refused(ServerState&, const Request& request) {
    auto upgrade = accept_upgrade(request);
    upgrade->open = [](const std::shared_ptr<Outbox>& outbox) {
        outbox->put_join_message(websocket::make_message(Opcode::text, "no"));
        return nullptr;
    };
    return {.upgrade = std::move(upgrade)};
}

constexpr Route routes[] = {{"GET", "/echo", Guard::none, echo}, {"GET", "/refused", Guard::none, refused}};

TEST(WebSockets, speakWithAnIndependentClient) {
    const TestServer server(routes);
    // Debian's packages of modules are found here by its own node only.
    const auto command =
        "NODE_PATH=/usr/share/nodejs node " TEST_FOLDER "/clients/ws.js " + std::to_string(server.listener->port());
    EXPECT_EQ(std::system(command.c_str()), 0);
}

}  // namespace
}  // namespace vorex
