#include "client.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "tests/support/patience.h"

namespace vorex {

Client::Client(std::uint16_t port) : socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address))
        throw std::runtime_error("no connection");
    const timeval limit{.tv_sec = patience.count()};
    ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
}

Client::~Client() { ::close(socket); }

Client& Client::send(std::string_view bytes) {
    const std::lock_guard whole(sending);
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
        if (const long got = read_more(); got <= 0)
            return std::exchange(rest, {}) + (got < 0 ? strerrorname_np(errno) : "");
    }
}

std::string Client::read(std::size_t count) {
    while (rest.size() < count && read_more() > 0) {}
    std::string bytes = rest.substr(0, count);
    rest.erase(0, bytes.size());
    return bytes;
}

long Client::read_more() {
    char buffer[65536];
    const auto got = ::recv(socket, buffer, sizeof buffer, 0);
    if (got > 0) rest.append(buffer, std::size_t(got));
    ended = got == 0 || (got < 0 && errno != EAGAIN);
    return got;
}

Client& Client::upgrade(std::string_view path) {
    send("GET " + std::string(path) +
         " HTTP/1.1\r\nHost: x\r\nConnection: keep-alive, Upgrade\r\nUpgrade: websocket\r\n"
         "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
    EXPECT_THAT(read_until("\r\n\r\n"), testing::HasSubstr("sec-websocket-accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"));
    return *this;
}

Client& Client::frame(int first_byte, std::string payload) {
    const std::size_t size = payload.size();
    std::string bytes{char(first_byte), char(0x80 | (size < 126 ? size : size < 1 << 16 ? 126 : 127))};
    for (int byte = size < 126 ? 0 : size < 1 << 16 ? 2 : 8; byte-- > 0;) bytes += char(size >> 8 * byte);
    for (std::size_t i = 0; i < payload.size(); ++i) payload[i] ^= "mask"[i % 4];
    return send(bytes + "mask" + payload);
}

}  // namespace vorex
