// A web server for tests of what asks one.
#pragma once
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

namespace vorex {

/// Listens on this machine, and takes no connection by itself.
struct SilentServer {
    SilentServer() {
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        ::bind(listener, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener, 5);
        ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
    }
    SilentServer(const SilentServer&) = delete;
    ~SilentServer() { ::close(listener); }

    const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
    std::string url;
};

/// Gives one answer after the other and remembers what was asked.
class CannedServer : public SilentServer {
public:
    explicit CannedServer(std::vector<std::string> answers) {
        thread = std::jthread([this, answers = std::move(answers)] {
            for (const std::string& answer : answers) serve(answer);
        });
    }
    ~CannedServer() {
        ::shutdown(listener, SHUT_RDWR);  // an answer may be left that nobody asks for
        thread.join();
    }

    std::vector<std::string> requests;

private:
    void serve(const std::string& answer) {
        const int connection = ::accept(listener, nullptr, nullptr);
        std::string request;
        char part[4096];
        const auto complete = [&] {
            const auto head = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
            return head != request.npos &&
                   request.size() >= head + 4 + (length < head ? std::atoi(&request[length + 16]) : 0);
        };
        while (!complete()) {
            const auto size = ::recv(connection, part, sizeof part, 0);
            if (size <= 0) break;
            request.append(part, size);
        }
        requests.push_back(request);
        ::send(connection, answer.data(), answer.size(), MSG_NOSIGNAL);
        ::close(connection);
    }

    std::jthread thread;
};

}  // namespace vorex
