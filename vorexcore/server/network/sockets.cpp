#include "vorexcore/server/network/sockets.h"

#include <fmt/core.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/resource.h>

#include <algorithm>

#include "vorexerror/numbers.h"

namespace vorex::network {

using boost::system::error_code;

void raise_descriptor_limit() {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit)) return;
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

std::size_t most_connections() {
    rlimit limit;
    return ::getrlimit(RLIMIT_NOFILE, &limit) ? 0 : limit.rlim_cur / 4 * 3;
}

bool has_left(tcp::socket& socket) {
    pollfd state{.fd = socket.native_handle(), .events = POLLRDHUP, .revents = 0};
    return ::poll(&state, 1, 0) > 0;
}

bool awaits_us(tcp::socket& socket) {
    constexpr short both = POLLIN | POLLOUT;
    pollfd state{.fd = socket.native_handle(), .events = both, .revents = 0};
    return ::poll(&state, 1, 0) > 0 && state.revents == both;
}

std::chrono::milliseconds quiet_for(tcp::socket& socket) {
    tcp_info about{};
    socklen_t size = sizeof about;
    ::getsockopt(socket.native_handle(), IPPROTO_TCP, TCP_INFO, &about, &size);
    return std::chrono::milliseconds(std::min(about.tcpi_last_data_sent, about.tcpi_last_data_recv));
}

std::uint64_t unsent(tcp::socket& socket) {
    int size = 0;
    return ::ioctl(socket.native_handle(), SIOCOUTQNSD, &size) ? 0 : std::uint64_t(size);
}

static void set_option(auto& socket, int level, int name, int value) {
    ::setsockopt(socket.native_handle(), level, name, &value, sizeof value);
}

void prepare_for_play(tcp::socket& socket) {
    error_code ignored;
    socket.non_blocking(true, ignored);
    // What waits in the kernel can't be counted or dropped, and by itself that grows to megabytes.
    set_option(socket, SOL_SOCKET, SO_SNDBUF, 128 << 10);
}

Result<> listen_at(tcp::acceptor& acceptor, std::string_view address) {
    const auto colon = std::min(address.rfind(':'), address.size());
    auto host = address.substr(0, colon);
    const auto port = parse_number<std::uint16_t>(address.substr(std::min(colon + 1, address.size())));
    if (!port) return Failure{fmt::format("{}: not a host and a port", address)};
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);

    error_code error;
    const auto found = tcp::resolver(acceptor.get_executor())
                           .resolve(std::string(host), std::to_string(*port),
                                    tcp::resolver::passive | tcp::resolver::numeric_service, error);
    if (error) return Failure{fmt::format("{}: {}", address, error.message())};
    std::string fault = "could not resolve to any address";
    for (const auto& entry : found) {
        const tcp::endpoint endpoint = entry;
        acceptor.close(error);
        acceptor.open(endpoint.protocol(), error);
        if (!error) acceptor.set_option(boost::asio::socket_base::reuse_address(true), error);
        if (!error) acceptor.bind(endpoint, error);
        if (!error) acceptor.listen(4096, error);
        if (!error) acceptor.non_blocking(true, error);
        // For each connection from here. What is written last mustn't wait until all before it is confirmed, and what
        // the client hasn't taken would grow to megabytes in the kernel.
        if (!error) set_option(acceptor, IPPROTO_TCP, TCP_NODELAY, 1);
        if (!error) set_option(acceptor, IPPROTO_TCP, TCP_NOTSENT_LOWAT, 128 << 10);
        if (!error) return {};
        fault = fmt::format("{}: {}", address, error.message());
    }
    return Failure{std::move(fault)};
}

}  // namespace vorex::network
