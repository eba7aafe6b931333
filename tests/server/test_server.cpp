#include "test_server.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include "vorexcore/net/wire/frame.h"
#include "vorexrecord/json.h"

namespace vorex {

using namespace std::chrono_literals;

struct StandInGate::Player : JoinedPlayer {
    Player(StandInGate& gate, int number) : gate(gate), number(number) {}

    std::uint8_t slot() const override { return std::uint8_t(number); }
    void received(InboundMessage message) override { note("got " + record::to_json(message)); }
    void received(PlayerSignalProto signal) override {
        note("signals " + signal.name + " to " + std::to_string(signal.target));
    }
    void left() override {
        {
            std::lock_guard lock(gate.mutex);
            gate.slots.erase(number);
        }
        note("left");
    }
    void note(const std::string& event) { gate.note(std::to_string(number) + " " + event); }

    StandInGate& gate;
    const int number;
};

std::shared_ptr<JoinedPlayer> StandInGate::admit(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox) {
    int slot = 1;
    {
        std::lock_guard lock(mutex);
        while (slots.contains(slot)) ++slot;
        if (slot >= max_players) return nullptr;
        slots[slot] = outbox;
    }
    outbox->put_join_message(
        encode_outbound_message({OutboundMessage::NetPlayerJoined{std::uint8_t(slot), player.name}}));
    outbox->release();
    note(std::to_string(slot) + " joined");
    return std::make_shared<Player>(*this, slot);
}

testing::AssertionResult StandInGate::saw(const std::vector<std::string>& expected) {
    std::unique_lock lock(mutex);
    noted.wait_for(lock, 5s, [&] { return events.size() >= expected.size(); });
    const auto seen = std::exchange(events, {});
    if (seen == expected) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "saw " << testing::PrintToString(seen);
}

void StandInGate::note(std::string event) {
    std::lock_guard lock(mutex);
    events.push_back(std::move(event));
    noted.notify_all();
}

std::shared_ptr<Outbox> StandInGate::outbox(int slot) {
    std::lock_guard lock(mutex);
    return slots.at(slot);
}

TestServer::TestServer(std::span<const Route> routes) : router(state, routes) {
    state.jwt.set(std::make_shared<JwtSettings>("", "", "", true));
    state.net_manager.set(gate);
    auto opened = Listener::open(router, "127.0.0.1:0");
    if (!opened) throw std::runtime_error(opened.error());
    listener = std::move(*opened);
}

Client::Client(const TestServer& server) : socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(server.listener->port()), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address))
        throw std::runtime_error("no connection");
    const timeval patience{.tv_sec = 10};
    ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
}

Client::~Client() { ::close(socket); }

Client& Client::send(std::string_view bytes) {
    while (!bytes.empty()) {
        const auto sent = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent <= 0) break;
        bytes.remove_prefix(std::size_t(sent));
    }
    return *this;
}

std::string Client::read_until(std::string_view end) {
    for (;;) {
        const auto found = end.empty() ? rest.npos : rest.find(end);
        if (found != rest.npos) {
            std::string text = rest.substr(0, found + end.size());
            rest.erase(0, text.size());
            return text;
        }
        char buffer[65536];
        const auto got = ::recv(socket, buffer, sizeof buffer, 0);
        if (got <= 0) return std::exchange(rest, {}) + (got < 0 ? strerrorname_np(errno) : "");
        rest.append(buffer, std::size_t(got));
    }
}

Client& Client::upgrade(std::string_view path) {
    send("GET " + std::string(path) +
         " HTTP/1.1\r\nHost: x\r\nConnection: keep-alive, Upgrade\r\nUpgrade: websocket\r\n"
         "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
    EXPECT_THAT(read_until("\r\n\r\n"), testing::HasSubstr("sec-websocket-accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"));
    return *this;
}

Client& Client::frame(int first_byte, std::string payload) {
    std::string bytes{char(first_byte), char(0x80 | (payload.size() < 126 ? payload.size() : 126))};
    if (payload.size() >= 126) bytes += {char(payload.size() >> 8), char(payload.size())};
    for (std::size_t i = 0; i < payload.size(); ++i) payload[i] ^= "mask"[i % 4];
    return send(bytes + "mask" + payload);
}

}  // namespace vorex
