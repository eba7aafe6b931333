// Players who leave are seen off on a thread of its own: it takes locks that the network's thread mustn't wait for.
#pragma once
#include <exception>
#include <functional>
#include <latch>
#include <memory>
#include <thread>

#include "vorexchannel/queue.h"

namespace vorex {

class Farewells {
public:
    using Line = Queue<std::function<void()>>;

    Farewells() = default;
    ~Farewells() { line->close(); }

    /// Returns when all who had left by now have been seen off.
    void wait() {
        std::latch done(1);
        if (line->send([&] { done.count_down(); }) == ChannelError::None) done.wait();
    }

    /// What is sent there is done in that order; once the game is over, nothing any more. A connection may live longer.
    const std::shared_ptr<Line> line = std::make_shared<Line>();

private:
    static void say_them(Line& line) {
        while (auto farewell = line.receive({})) {
            try {
                (*farewell)();
            } catch (const std::exception&) {}  // without memory, the others may not hear of it
        }
    }
    std::jthread thread{[line = line] { say_them(*line); }};
};

}  // namespace vorex
