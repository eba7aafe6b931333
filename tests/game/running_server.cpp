/*
 * Runs the real server on a port of its own and plays on it over WebSocket. The port is reserved
 * before the first start and held until the server is gone, so a restart finds the same port, data
 * and options. Each stop also checks that the server ended well. A player upgrades its connection,
 * joins the set that a shared thread keeps alive, and takes in the first message; from then on
 * frames are read on request and turned into text, on which the waiting and hearing methods build.
 */
#include "running_server.h"

#include <arpa/inet.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <iostream>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "vorexcore/net/wire/frame.h"
#include "vorexrecord/binary.h"
#include "vorexrecord/json.h"

namespace vorex {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

// ---- the server ----

RunningServer::RunningServer(const Files& game, std::vector<std::string> options, Mode mode)
    : folder(make_folder_with(game)), data(make_folder_with({})), options(std::move(options)) {
    // The parameter of the same name has been moved from, so the member has to be named with this.
    if (mode == simulation) this->options.push_back("-s");
    // A socket that is bound but doesn't listen keeps others from being given its port, and leaves it to the server.
    reservation = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // Linux lets two sockets bind one port when both set this option and neither listens yet.
    const int yes = 1;
    ::setsockopt(reservation, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    // The port is left at zero, which has the system choose a free one; getsockname then tells
    // which.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* any = reinterpret_cast<sockaddr*>(&address);
    if (::bind(reservation, any, size) || ::getsockname(reservation, any, &size)) throw std::runtime_error("no port");
    reserved_port = ntohs(address.sin_port);
    start();
}

RunningServer::~RunningServer() {
    // The server ends before the reservation is closed, so nobody else can be given the port in
    // between.
    stop();
    ::close(reservation);
}

void RunningServer::start() {
    std::vector<std::string> arguments{"-a", "127.0.0.1:" + std::to_string(reserved_port), "--db-path",
                                       data.path() / "server.db"};
    arguments.insert(arguments.end(), options.begin(), options.end());
    arguments.push_back(folder.path());
    // On a restart this first destroys the old process and its output, so the log covers the
    // current run alone.
    process.emplace("vorexnet-server", std::move(arguments));
    (void)process->wrote("\nVorexNet server ");  // ready, or in setup mode; some tests expect neither
}

void RunningServer::stop() {
    process->signal(SIGINT);
    // 1 is an orderly end with an error. A crash gives 128 or more, such as 139 for signal 11, and
    // a server that hangs gives -1.
    EXPECT_THAT(process->status(), testing::AnyOf(0, 1));
    // Searched for as well, since a sanitizer may end the program with 1 or let it run on.
    EXPECT_THAT(log(), Not(HasSubstr("Sanitizer")));
    // An exception on its way out of a test isn't yet recorded as a failure, so it is asked for
    // separately.
    if (testing::Test::HasFailure() || std::uncaught_exceptions()) std::cerr << "The server's log:\n" << log();
}

void RunningServer::restart() {
    stop();
    start();
}

std::unique_ptr<ServerStore> RunningServer::store() const {
    auto opened = open_store({.address = data.path() / "server.db"});
    if (!opened) throw std::runtime_error(opened.error());
    return std::move(*opened);
}

std::optional<std::string> RunningServer::saved(const std::string& file, std::optional<std::string> user_id) const {
    const auto content = store()->load_file({std::move(user_id)}, file);
    // An error comes back as text, so a comparison fails and shows the reason. An empty result
    // means that nothing was saved under the name.
    return content ? *content : "unreadable: " + content.error();
}

// ---- its players ----

namespace {

/// A test may be busy elsewhere for long, and nobody answers the server's pings meanwhile. All show life, or it would
/// take them for gone.
class Clients {
public:
    void add(Client& client) {
        const std::lock_guard hold(lock);
        clients.insert(&client);
    }
    void remove(Client& client) {
        const std::lock_guard hold(lock);
        clients.erase(&client);
    }

private:
    void show_life(const std::stop_token& stop) {
        std::unique_lock hold(lock);
        // Nobody notifies this condition: the wait ends after five seconds or when a stop is
        // requested. The lock is free meanwhile, but held while frames go out, so remove returns
        // only when its client is no longer in use here. 0x8A is a final frame, 0x80, with the
        // opcode for a pong, 0xA.
        while (never.wait_for(hold, stop, 5s, [] { return false; }), !stop.stop_requested())
            for (Client* client : clients) client->frame(0x8A, "");
    }

    std::mutex lock;
    std::set<Client*> clients;
    std::condition_variable_any never;
    // Must stay the last member: the thread starts once the others exist and is joined before they
    // are destroyed.
    std::jthread thread{[this](const std::stop_token& stop) { show_life(stop); }};
} everybody;

}  // namespace

Player::Player(std::uint16_t port, const std::string& name) : client(port) {
    client.upgrade("/ws?name=" + name);
    // Only after the upgrade, as a pong sent before it would land in the middle of the HTTP
    // handshake.
    everybody.add(client);
    first = receive();
}

Player::~Player() { everybody.remove(client); }

std::string Player::next() {
    pings = 0;
    return first ? *std::exchange(first, {}) : receive();
}

std::string Player::receive() {
    const std::string head = client.read(2);
    if (head.size() < 2) return client.has_ended() ? "closed" : "silence";
    // A length of 126 means that the next two bytes hold the real one, 127 that eight do, highest
    // byte first: 01 00 gives 256.
    std::size_t size = head[1] & 0x7F;
    if (size >= 126) {
        const std::string digits = client.read(size == 126 ? 2 : 8);
        size = 0;
        for (const unsigned char digit : digits) size = size << 8 | digit;
    }
    last = client.read(size);
    switch (websocket::Opcode(head[0] & 0x0F)) {
        case websocket::Opcode::text: return last;
        case websocket::Opcode::close: return "closed";
        // A pong repeats the ping's content, as the protocol demands. Eleven pings in a row are
        // answered and passed over; the twelfth counts as silence.
        case websocket::Opcode::ping: client.frame(0x8A, last); return ++pings < most_pings ? receive() : "silence";
        default: break;
    }
    const auto frame = decode_token_frame(last);
    if (AudioCommand sound; frame && frame->channel == Channel::audio &&
                            record::read_binary(frame->payload, sound) == record::Payload::good)
        return record::to_json(sound);
    GfxCommand command;
    if (!frame || frame->channel != Channel::graphics ||
        record::read_binary(frame->payload, command) != record::Payload::good)
        return "no graphics: " + testing::PrintToString(last);
    return record::to_json(command);
}

std::vector<std::string> Player::up_to(std::string_view text) {
    for (std::vector<std::string> messages;;) {
        const std::string& message = messages.emplace_back(next());
        // Looked at before the end is, so that waiting for "closed" itself succeeds.
        if (message.find(text) != message.npos) return messages;
        if (message != "closed" && message != "silence") continue;
        ADD_FAILURE() << "No message had " << text << ": " << testing::PrintToString(messages);
        return messages;
    }
}

std::string Player::await(std::string_view text) { return up_to(text).back(); }

std::string Player::hear() {
    constexpr std::string_view before = R"({"type":"client_signal","name":"Say","args":[{"t":"string","v":")",
                               after = "\"}]}";
    // If the connection ended first, this is "closed" or "silence" and is returned whole.
    // Otherwise the text between the two fixed parts is cut out as it stands in the JSON, with its
    // escapes.
    const std::string message = await(before);
    return message.starts_with(before) ? message.substr(before.size(), message.size() - before.size() - after.size())
                                       : message;
}

void Player::send(const std::string& text) { client.frame(0x81, text); }

void Player::send(const GfxEvent& event) { client.frame(0x82, encode_token_frame({record::to_binary(event)})); }

void Player::send(const PlayerSignalProto& signal) {
    // The channel is what tells the server that this frame holds a signal; the graphics event
    // above goes out on the default one.
    client.frame(0x82, encode_token_frame({.payload = record::to_binary(signal), .channel = Channel::signal}));
}

void Player::signal_own(std::string name, std::vector<SignalValueProto> arguments) {
    // The number picks the receiver: 0 is the player's own program, 1 the host's.
    send(PlayerSignalProto{std::move(name), 0, std::move(arguments)});
}

void Player::signal_host(std::string name, std::vector<SignalValueProto> arguments) {
    send(PlayerSignalProto{std::move(name), 1, std::move(arguments)});
}

}  // namespace vorex
