// The server's one address, for HTTP/1.1 and WebSockets. One thread moves bytes and never waits; handlers run on a
// pool.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

class Router;

class Listener {
public:
    /// Takes "host:port". Connections are accepted as soon as this returns; a failure says why they can't be.
    /// A client has `patience` for a request's head and as much for its body, and ten times that for each piece of an
    /// answer.
    static Result<std::unique_ptr<Listener>> open(const Router& router, std::string_view address,
                                                  std::chrono::milliseconds patience = std::chrono::seconds(30));
    /// Whether `open` would find the address free.
    static Result<> check(std::string_view address);
    /// Stops, if nobody has yet, and waits for handlers that still run.
    ~Listener();

    std::uint16_t port() const;

    /// Players get what is queued for them and a close; whoever takes longer than that is cut off.
    void stop(std::chrono::milliseconds patience = std::chrono::milliseconds(500));

private:
    struct Impl;
    explicit Listener(std::unique_ptr<Impl> impl);
    std::unique_ptr<Impl> impl;
};

}  // namespace vorex
