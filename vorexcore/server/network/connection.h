// Threads that move bytes, and their connections, whatever is spoken on them. Each belongs to its thread alone, unless
// it says otherwise.
#pragma once
#include <array>
#include <atomic>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <cstdio>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <set>

#include "vorexcore/server/http/http.h"

// Lambdas by value, braced structs and ?: stay out of co_await expressions: g++ 12 frees them twice.

namespace vorex {

class Router;

namespace network {

namespace asio = boost::asio;
using asio::awaitable;
using asio::ip::tcp;
using boost::system::error_code;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto as_result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t chunk_size = 65536;

/// A connection ends by itself when its coroutine does; what went wrong there concerns nobody else.
constexpr auto quietly = [](const std::exception_ptr&, auto&&...) {};

/// The way from other threads to one of these, for as long as there is one.
class Mailbox {
public:
    explicit Mailbox(asio::io_context& context) : context(&context) {}

    void post(std::function<void()> work) {
        std::lock_guard lock(mutex);
        if (context) asio::post(*context, std::move(work));
    }

    void close() {
        std::lock_guard lock(mutex);
        context = nullptr;
    }

private:
    std::mutex mutex;
    asio::io_context* context;
};

/// A value that a coroutine waits for.
template <class Value>
struct Awaited {
    explicit Awaited(asio::io_context& context) : arrival(context, Clock::time_point::max()) {}

    asio::steady_timer arrival;  // cancelled when the waiting is over
    std::optional<Value> value;
    int under_way = 0;  // whether it still counts as that: in a crowd, the coroutine goes on much later
};

/// Brings that value from any thread. If it goes without having done so, the coroutine goes on with none.
template <class Value>
class Delivery {
public:
    /// `under_way` belongs to the thread that waits, and counts the work that is to bring it, until the value has been
    /// taken or the work has ended.
    Delivery(std::shared_ptr<Mailbox> mailbox, std::weak_ptr<Awaited<Value>> awaited, int& under_way)
        : mailbox(std::move(mailbox)), awaited(std::move(awaited)), under_way(under_way) {
        ++under_way;
    }
    Delivery(const Delivery&) = delete;
    ~Delivery() {
        try {
            bring(std::nullopt);
        } catch (const std::bad_alloc&) {
            // The connection waits until the server stops.
        }
    }

    void bring(std::optional<Value> value) {
        if (is_done.exchange(true)) return;
        mailbox->post([weak = awaited, value = std::move(value), counts = leave(), &under_way = under_way]() mutable {
            const auto waiting = weak.lock();
            if (!waiting) return void(under_way -= counts);
            waiting->value = std::move(value), waiting->under_way = counts;
            waiting->arrival.cancel();
        });
    }

    /// The value may still come, but then from elsewhere.
    void work_ends() {
        if (const int less = leave()) mailbox->post([less, &under_way = under_way] { under_way -= less; });
    }

private:
    int leave() { return !has_left.exchange(true); }

    const std::shared_ptr<Mailbox> mailbox;
    const std::weak_ptr<Awaited<Value>> awaited;
    int& under_way;
    std::atomic<bool> is_done = false, has_left = false;
};

struct Connection;

/// A thread that never waits, what all its connections share, and a pool for what may wait.
struct Network {
    Network(const Router& router, Clock::duration patience) : router(router), patience(patience) {}
    ~Network() { mailbox->close(); }

    void start();
    /// From any thread: connections take their leave, and whoever takes longer than that is cut off.
    void stop(Clock::duration patience);
    void join(Clock::time_point limit);
    /// Those connections that have been so for longest make room for others: several, since finding them takes a while.
    /// Each has a second, and whoever has sent something that is still to be read stays. In need, those count, too,
    /// whose clients have stopped amid a request or its answer: they come after the others. In a flood of newcomers
    /// that say nothing, these have less.
    void end_idle(bool in_need = false);
    bool is_stopping() const { return end_by != Clock::time_point::max(); }

    /// Runs the work on the pool, with a function through which it gives its value, then or later. Comes back as soon
    /// as it has, or with nothing if it never will. (`co_spawn` would let the value wait behind the pool's whole
    /// queue.)
    template <class Value, class Work>
    awaitable<std::optional<Value>> delivered(Work& work) {
        const auto awaited = std::make_shared<Awaited<Value>>(context);
        asio::post(pool, [&work, delivery = std::make_shared<Delivery<Value>>(mailbox, awaited, under_way)] {
            try {
                work([delivery](Value value) { delivery->bring(std::move(value)); });
            } catch (const std::exception& fault) {
                std::fprintf(stderr, "[HTTP] A request failed: %s\n", fault.what());
            }
            delivery->work_ends();
        });
        co_await awaited->arrival.async_wait(as_result);
        under_way -= awaited->under_way;
        co_return std::move(awaited->value);
    }

    /// For whatever takes long if there is much of it. It waits until all else is done that has come up, and until all
    /// who came before have had their turn. So one connection has only one turn at a time.
    void line_up(std::function<void()> work) { line.push_back(std::move(work)); }
    awaitable<void> turn();
    /// While many wait, whoever has closed their side gets no answer. Else they do: they may still be reading.
    bool gives_up(tcp::socket& socket) const;

    const Router& router;
    const Clock::duration patience;                         // with a client who sends slowly
    const Clock::duration more_for_readers = 9 * patience;  // see Connection::await_reader
    std::set<Connection*> connections;
    std::atomic<std::size_t> count = 0;                   // of them, for any thread
    Clock::time_point end_by = Clock::time_point::max();  // set when the server stops
    std::array<char, chunk_size> scratch;                 // for what is read and used at once
    std::string outgoing;                                 // the same for what is written
    std::size_t in_common = 0;                            // see Connection::hold
    asio::io_context context{1};
    const std::shared_ptr<Mailbox> mailbox = std::make_shared<Mailbox>(context);

private:
    void run();
    void go_on();
    void take_leave(Clock::duration patience);

    std::deque<std::function<void()>> line;
    int under_way = 0;  // on the pool and back
    asio::executor_work_guard<asio::io_context::executor_type> going_on{context.get_executor()};
    asio::thread_pool pool{4};  // joined before the coroutines go that its work refers to
    std::future<void> thread;
};

struct Connection : std::enable_shared_from_this<Connection> {
    Connection(tcp::socket socket, Network& network);
    ~Connection();

    /// Replaces the time that was set before.
    void end_after(Clock::duration patience);
    /// The client is being sent an answer. On a slow line it may be busy with others for minutes, each behind a proxy
    /// in a connection of its own. So it has more time, but after the usual one it gives way to newcomers.
    void await_reader();
    void abort();
    /// Nothing more will be sent. The client may still be sending, and a closed socket would answer with a reset that
    /// overtakes our last words.
    void finish();

    /// Notes how much its requests and answers take up. Each connection may always have a little, so nobody keeps out
    /// the others. What is more comes from a store that all share: false when that is used up, and then nothing
    /// changes.
    bool hold(std::size_t size);

    bool is_idle() const { return idle_since && *idle_since <= Clock::now(); }

    Peer peer() const;

    tcp::socket socket;
    asio::steady_timer deadline;
    Network& network;
    std::optional<Clock::time_point> idle_since = Clock::now();  // from then on, little is lost if it ends
    std::function<void()> when_stopping;                         // takes leave of the client when the server stops

private:
    std::size_t held = 0;
};
using ConnectionPtr = std::shared_ptr<Connection>;

}  // namespace network
}  // namespace vorex
