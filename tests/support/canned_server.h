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

/// Gives one answer after the other and remembers what was asked.
class CannedServer {
public:
    explicit CannedServer(std::vector<std::string> answers) : listener(::socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        ::bind(listener, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener, 5);
        ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
        thread = std::jthread([this, answers = std::move(answers)] {
            for (const std::string& answer : answers) serve(answer);
        });
    }
    ~CannedServer() {
        ::shutdown(listener, SHUT_RDWR);  // an answer may be left that nobody asks for
        thread.join();
        ::close(listener);
    }

    std::string url;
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

    const int listener;
    std::jthread thread;
};

}  // namespace vorex
