// A client of a server on this machine that speaks in plain bytes.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

namespace vorex {

class Client {
public:
    explicit Client(std::uint16_t port);
    template <class Server>
    explicit Client(const Server& server) : Client(server.port()) {}
    ~Client();
    Client(const Client&) = delete;

    /// From any thread.
    Client& send(std::string_view bytes);
    /// Up to and with this text, or all that comes before the end.
    std::string read_until(std::string_view end);
    std::string read_all() { return read_until({}); }
    /// That many bytes, or fewer if the end comes first or nothing for a long time.
    std::string read(std::size_t count);
    bool has_ended() const { return ended; }
    /// Opens a WebSocket.
    Client& upgrade(std::string_view path = "/ws");
    /// Sends a masked frame.
    Client& frame(int first_byte, std::string payload);

private:
    long read_more();

    int socket;
    std::mutex sending;
    std::string rest;
    bool ended = false;
};

}  // namespace vorex
