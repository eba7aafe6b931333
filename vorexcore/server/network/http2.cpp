#include "vorexcore/server/network/http2.h"

#include <nghttp2/nghttp2.h>

#include <algorithm>
#include <boost/asio/write.hpp>
#include <cstring>
#include <map>
#include <span>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/network/exchange.h"
#include "vorexerror/ascii.h"

namespace vorex::network {
namespace {

constexpr std::size_t most_requests = 100;
// What is read of a file ahead of its sending, and of all files of a connection.
constexpr std::size_t largest_piece = 65536, most_in_pieces = 256 << 10;
// For the bodies of all requests of a connection. Beyond it, a request may only have a small one.
constexpr std::size_t most_in_bodies = 16 << 20, small_body = 65536;
constexpr int stream_window = 256 << 10, connection_window = 1 << 20;
// Each frame costs the client one, and whatever serves a request earns some back: so floods of every kind end soon.
// What is sent earns enough for a proxy that confirms each packet, on the stream and on the connection.
constexpr int largest_credit = 1000, earned_by_answer = 10, earned_by_data = 2, bytes_for_one = 512;

/// A request and its answer. A handler may keep the request for longer than its stream is there.
struct Exchange {
    enum class Stage : std::uint8_t { head, body, handler, answer };

    const std::int32_t stream;
    Request request;
    Response response = {};
    Stage stage = Stage::head;
    Clock::time_point end_by;  // of the stage
    bool is_open = true;
    std::size_t head_size = 0, body_limit = 0, in_bodies = 0;

    std::uint64_t left = 0;  // of the answer's body,
    std::string_view ready;  // and of that what is at hand
    std::string piece;       // of a file
};
using ExchangePtr = std::shared_ptr<Exchange>;
using Stage = Exchange::Stage;

class Http2 : public std::enable_shared_from_this<Http2> {
public:
    explicit Http2(ConnectionPtr connection);
    ~Http2() { nghttp2_session_del(session); }

    awaitable<void> talk(std::string_view first);
    void end();

private:
    // The library calls these while it reads and writes. All give 0 or one of its errors.
    template <class Work>
    static auto call(void* self, const Work& work) noexcept -> decltype(work(*static_cast<Http2*>(self)));
    int frame_begins();
    int request_begins(const nghttp2_frame& frame);
    int take_header(const nghttp2_frame& frame, std::string_view name, std::string_view value);
    int take_data(std::int32_t stream, std::string_view bytes);
    int frame_ends(const nghttp2_frame& frame);
    ssize_t give_data(std::int32_t stream, std::span<std::uint8_t> to, std::uint32_t& flags);
    int stream_ends(std::int32_t stream, bool is_answered);

    void take_in(std::string_view bytes);
    void head_ends(Exchange& exchange, bool is_whole);
    void forget_body(Exchange& exchange) { in_bodies -= std::exchange(exchange.in_bodies, 0); }
    void earn(int frames) { credit = std::min(credit + frames, largest_credit); }
    void respond(Exchange& exchange, Response response);
    int reset(const Exchange& exchange, std::uint32_t error);
    awaitable<void> handle(ExchangePtr exchange);
    awaitable<void> read_on(ExchangePtr exchange);

    void write();
    void written(error_code error);
    void finish();
    void look_at_clock();
    void spawn(awaitable<void> work);
    Clock::time_point in_time() const { return Clock::now() + network.patience; }

    const ConnectionPtr connection;
    Network& network;
    const Peer peer;
    nghttp2_session* session = nullptr;
    std::map<std::int32_t, ExchangePtr> exchanges;
    std::size_t in_bodies = 0, in_handlers = 0;
    int credit = largest_credit;

    std::array<char, 1024> start;  // of what comes next: an idle connection needs no more
    std::string out;
    bool writing = false, finished = false;
    std::vector<std::function<void()>> afterwards;  // of responses that are about to be written
    asio::steady_timer clock;
    Clock::time_point written_by = Clock::time_point::max(), idle_until;
};

std::string_view text_of(const std::uint8_t* bytes, std::size_t size) {
    return {reinterpret_cast<const char*>(bytes), size};
}

nghttp2_nv header(std::string_view name, std::string_view value) {
    const auto bytes = [](std::string_view text) {
        return reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()));
    };
    return {bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE};
}

/// Nothing may be thrown through the library: it then gives up the connection.
template <class Work>
auto Http2::call(void* self, const Work& work) noexcept -> decltype(work(*static_cast<Http2*>(self))) try {
    return work(*static_cast<Http2*>(self));
} catch (...) { return NGHTTP2_ERR_CALLBACK_FAILURE; }

Http2::Http2(ConnectionPtr given)
    : connection(std::move(given)),
      network(connection->network),
      peer(connection->peer()),
      clock(network.context),
      idle_until(in_time()) {
    nghttp2_session_callbacks* calls = nullptr;
    if (nghttp2_session_callbacks_new(&calls)) throw std::bad_alloc();
    nghttp2_session_callbacks_set_on_begin_frame_callback(
        calls, [](nghttp2_session*, const nghttp2_frame_hd*, void* self) {
            return call(self, [&](Http2& http) { return http.frame_begins(); });
        });
    nghttp2_session_callbacks_set_unpack_extension_callback(
        calls, [](nghttp2_session*, void**, const nghttp2_frame_hd*, void*) -> int { return NGHTTP2_ERR_CANCEL; });
    nghttp2_session_callbacks_set_on_begin_headers_callback(
        calls, [](nghttp2_session*, const nghttp2_frame* frame, void* self) {
            return call(self, [&](Http2& http) { return http.request_begins(*frame); });
        });
    nghttp2_session_callbacks_set_on_header_callback(
        calls, [](nghttp2_session*, const nghttp2_frame* frame, const std::uint8_t* name, std::size_t name_size,
                  const std::uint8_t* value, std::size_t value_size, std::uint8_t, void* self) {
            return call(self, [&](Http2& http) {
                return http.take_header(*frame, text_of(name, name_size), text_of(value, value_size));
            });
        });
    // By itself the library leaves an invalid header out. If that was a proxy's, the request would look local.
    nghttp2_session_callbacks_set_on_invalid_header_callback(
        calls,
        [](nghttp2_session*, const nghttp2_frame*, const std::uint8_t*, std::size_t, const std::uint8_t*, std::size_t,
           std::uint8_t, void*) -> int { return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE; });
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(
        calls, [](nghttp2_session*, std::uint8_t, std::int32_t stream, const std::uint8_t* bytes, std::size_t size,
                  void* self) {
            return call(self, [&](Http2& http) { return http.take_data(stream, text_of(bytes, size)); });
        });
    nghttp2_session_callbacks_set_on_frame_recv_callback(
        calls, [](nghttp2_session*, const nghttp2_frame* frame, void* self) {
            return call(self, [&](Http2& http) { return http.frame_ends(*frame); });
        });
    nghttp2_session_callbacks_set_on_stream_close_callback(
        calls, [](nghttp2_session*, std::int32_t stream, std::uint32_t error, void* self) {
            return call(self, [&](Http2& http) { return http.stream_ends(stream, error == NGHTTP2_NO_ERROR); });
        });
    nghttp2_option* options = nullptr;
    if (nghttp2_option_new(&options)) throw std::bad_alloc();
    nghttp2_option_set_no_auto_window_update(options, 1);
    // Else frames of unknown types wouldn't count.
    for (int type = NGHTTP2_ALTSVC; type < 256; ++type)
        nghttp2_option_set_user_recv_extension_type(options, std::uint8_t(type));
    const int failed = nghttp2_session_server_new2(&session, calls, this, options);
    nghttp2_option_del(options);
    nghttp2_session_callbacks_del(calls);
    if (failed) throw std::bad_alloc();

    const nghttp2_settings_entry settings[] = {
        {NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, most_requests},
        {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, stream_window},
        {NGHTTP2_SETTINGS_MAX_HEADER_LIST_SIZE, largest_head},
        {NGHTTP2_SETTINGS_NO_RFC7540_PRIORITIES, 1},
    };
    nghttp2_submit_settings(session, NGHTTP2_FLAG_NONE, settings, std::size(settings));
    nghttp2_session_set_local_window_size(session, NGHTTP2_FLAG_NONE, 0, connection_window);
}

awaitable<void> Http2::talk(std::string_view first) {
    auto& socket = connection->socket;
    error_code error;
    socket.non_blocking(true, error);
    socket.set_option(tcp::no_delay(true), error);  // a small answer mustn't wait until the one before is confirmed
    connection->deadline.cancel();
    connection->idle = false;
    connection->when_stopping = [weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) return;
        // The client learns which requests have come too late. The others are answered.
        const auto last = nghttp2_session_get_last_proc_stream_id(self->session);
        nghttp2_submit_goaway(self->session, NGHTTP2_FLAG_NONE, last, NGHTTP2_NO_ERROR, nullptr, 0);
        self->write();
    };
    if (network.is_stopping()) connection->when_stopping();
    look_at_clock();
    take_in(first);
    while (!error) {
        std::size_t size = 0;
        std::tie(error, size) = co_await socket.async_read_some(asio::buffer(start), as_result);
        take_in({start.data(), size});
        if (size < start.size()) continue;
        size = socket.read_some(asio::buffer(network.scratch), error);
        take_in({network.scratch.data(), size});
        if (error == asio::error::would_block) error = {};
    }
}

void Http2::end() {
    finished = true;
    clock.cancel();
    connection->deadline.cancel();
    connection->abort();
    for (const auto& [stream, exchange] : exchanges) {
        exchange->is_open = false;
        if (exchange->response.afterwards) afterwards.push_back(std::move(exchange->response.afterwards));
    }
    exchanges.clear();
    for (const auto& work : std::exchange(afterwards, {})) work();
}

// Reading

void Http2::take_in(std::string_view bytes) {
    if (finished || bytes.empty()) return;
    const auto* data = reinterpret_cast<const std::uint8_t*>(bytes.data());
    if (nghttp2_session_mem_recv(session, data, bytes.size()) < 0) return connection->abort();
    write();
}

int Http2::frame_begins() {
    if (credit-- == 0) return nghttp2_session_terminate_session(session, NGHTTP2_ENHANCE_YOUR_CALM);
    return 0;
}

int Http2::request_begins(const nghttp2_frame& frame) {
    if (frame.headers.cat != NGHTTP2_HCAT_REQUEST) return 0;
    const auto id = frame.hd.stream_id;
    exchanges[id] = std::make_shared<Exchange>(Exchange{.stream = id, .request = {.peer = peer}, .end_by = in_time()});
    return 0;
}

int Http2::take_header(const nghttp2_frame& frame, std::string_view name, std::string_view value) {
    const auto found = exchanges.find(frame.hd.stream_id);
    if (found == exchanges.end() || found->second->stage != Stage::head) return 0;
    auto& size = found->second->head_size;
    Request& request = found->second->request;
    size += name.size() + value.size() + 32;  // as the limit that the client was told counts it
    // A few bytes can stand for megabytes of headers.
    if (size > 4 * largest_head) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
    if (size > largest_head) return 0;

    if (name == ":method") {
        request.method = value;
    } else if (name == ":path") {
        request.path = value;
    } else if (name == ":authority") {
        request.headers.emplace_back("host", value);
    } else if (name == "cookie" && request.header(name)) {
        std::ranges::find(request.headers, name, &Headers::value_type::first)->second.append("; ").append(value);
    } else if (!name.starts_with(':')) {
        request.headers.emplace_back(name, value);
    }
    return 0;
}

int Http2::take_data(std::int32_t stream, std::string_view bytes) {
    earn(1);
    nghttp2_session_consume_connection(session, bytes.size());
    const auto found = exchanges.find(stream);
    // What was refused is thrown away, and the client soon has no leave to send more of it.
    if (found == exchanges.end() || found->second->stage != Stage::body) return 0;
    nghttp2_session_consume_stream(session, stream, bytes.size());
    Exchange& exchange = *found->second;
    const std::size_t size = exchange.in_bodies + bytes.size();
    if (size > exchange.body_limit) {
        respond(exchange, text_response(413, body_too_long));
    } else if (size > small_body && in_bodies - exchange.in_bodies > most_in_bodies) {
        respond(exchange, {.status = 503, .headers = {{"retry-after", "1"}}});
    } else {
        exchange.request.body += bytes;
        exchange.in_bodies = size;
        in_bodies += bytes.size();
        if (exchange.body_limit > usual_body_limit) exchange.end_by = in_time();  // an upload may take long
    }
    return 0;
}

int Http2::frame_ends(const nghttp2_frame& frame) {
    const auto found = exchanges.find(frame.hd.stream_id);
    if (found == exchanges.end() || (frame.hd.type != NGHTTP2_HEADERS && frame.hd.type != NGHTTP2_DATA)) return 0;
    const ExchangePtr exchange = found->second;
    const bool is_whole = frame.hd.flags & NGHTTP2_FLAG_END_STREAM;
    if (exchange->stage == Stage::head) head_ends(*exchange, is_whole);
    if (!is_whole || exchange->stage != Stage::body) return 0;
    // Those whose streams were reset may still be handled.
    if (in_handlers >= most_requests) return reset(*exchange, NGHTTP2_REFUSED_STREAM);
    ++in_handlers;
    exchange->stage = Stage::handler;
    exchange->end_by = Clock::time_point::max();
    spawn(handle(exchange));
    return 0;
}

void Http2::head_ends(Exchange& exchange, bool is_whole) {
    exchange.stage = Stage::body;
    exchange.end_by = in_time();
    Request& request = exchange.request;
    if (exchange.head_size > largest_head) return respond(exchange, {.status = 431});
    if (!take_target(request, std::exchange(request.path, {}))) return respond(exchange, {.status = 400});
    try {
        exchange.body_limit = network.router.body_limit(request);
    } catch (const HttpError& refusal) { return respond(exchange, refusal.response); }
    if (is_whole || !same_letters(request.header("expect").value_or(std::string_view()), "100-continue")) return;
    const auto go_on = header(":status", "100");
    nghttp2_submit_headers(session, NGHTTP2_FLAG_NONE, exchange.stream, nullptr, &go_on, 1, nullptr);
}

// Answering

awaitable<void> Http2::handle(ExchangePtr exchange) {
    Response response = co_await answer(network, exchange->request);
    --in_handlers;
    respond(*exchange, std::move(response));
    write();
}

void Http2::respond(Exchange& exchange, Response response) {
    forget_body(exchange);
    if (!exchange.is_open || finished) {
        if (response.afterwards) response.afterwards();
        return;
    }
    refuse_download(*connection, response);
    complete(network, response);
    const std::string status = std::to_string(response.status);
    std::vector head{header(":status", status)};
    for (const auto& [name, value] : response.headers) head.push_back(header(name, value));

    exchange.stage = Stage::answer;
    exchange.end_by = in_time();
    exchange.response = std::move(response);
    if (exchange.request.method != "HEAD") exchange.left = size_of_body(exchange.response);
    exchange.ready = exchange.response.body;
    const nghttp2_data_provider body{
        {},
        [](nghttp2_session*, std::int32_t stream, std::uint8_t* to, std::size_t size, std::uint32_t* flags,
           nghttp2_data_source*, void* self) {
            return call(self, [&](Http2& http) { return http.give_data(stream, {to, size}, *flags); });
        }};
    nghttp2_submit_response(session, exchange.stream, head.data(), head.size(), exchange.left ? &body : nullptr);
}

ssize_t Http2::give_data(std::int32_t stream, std::span<std::uint8_t> to, std::uint32_t& flags) {
    const ExchangePtr& exchange = exchanges.at(stream);
    std::string_view& ready = exchange->ready;
    if (ready.empty()) {
        spawn(read_on(exchange));
        return NGHTTP2_ERR_DEFERRED;
    }
    const auto size = std::min(to.size(), ready.size());
    std::memcpy(to.data(), ready.data(), size);
    ready.remove_prefix(size);
    exchange->left -= size;
    if (!exchange->left) flags |= NGHTTP2_DATA_FLAG_EOF;
    earn(earned_by_data + int(size) / bytes_for_one);
    return ssize_t(size);
}

/// Has the next piece of a file sent.
awaitable<void> Http2::read_on(ExchangePtr exchange) {
    const OpenFile& file = *exchange->response.file;
    exchange->piece.resize(
        std::min<std::uint64_t>({exchange->left, largest_piece, most_in_pieces / (exchanges.size() + 1)}));
    const auto got = co_await read_piece(network, file, exchange->piece, file.size - exchange->left);
    if (!exchange->is_open || finished) co_return;
    exchange->ready = std::string_view(exchange->piece).substr(0, got);
    exchange->end_by = in_time();
    if (got)
        nghttp2_session_resume_data(session, exchange->stream);
    else
        reset(*exchange, NGHTTP2_INTERNAL_ERROR);
    write();
}

int Http2::stream_ends(std::int32_t stream, bool is_answered) {
    const auto found = exchanges.find(stream);
    if (found == exchanges.end()) return 0;
    const ExchangePtr exchange = std::move(found->second);
    exchanges.erase(found);
    exchange->is_open = false;
    if (exchange->stage != Stage::handler) forget_body(*exchange);
    if (exchange->stage == Stage::answer && is_answered) earn(earned_by_answer);
    if (exchange->response.afterwards) afterwards.push_back(std::move(exchange->response.afterwards));
    if (exchanges.empty()) idle_until = in_time();
    return 0;
}

// Writing

/// Sends what there is; what comes up meanwhile follows together. Not for the library's calls.
void Http2::write() try {
    if (writing || finished) return;
    for (const auto& work : std::exchange(afterwards, {})) work();
    while (out.size() < chunk_size) {
        const std::uint8_t* bytes = nullptr;
        const auto size = nghttp2_session_mem_send(session, &bytes);
        if (size < 0) return connection->abort();
        if (size == 0) break;
        out.append(text_of(bytes, std::size_t(size)));
    }
    if (out.empty()) {
        if (!nghttp2_session_want_read(session) && !nghttp2_session_want_write(session)) finish();
        return;
    }
    writing = true;
    written_by = in_time();
    asio::async_write(connection->socket, asio::buffer(out),
                      [self = shared_from_this()](error_code error, std::size_t) { self->written(error); });
} catch (const std::exception&) { connection->abort(); }

void Http2::written(error_code error) {
    writing = false;
    written_by = Clock::time_point::max();
    std::string().swap(out);  // an idle connection holds no buffer
    if (error) return connection->abort();
    write();
}

void Http2::finish() {
    finished = true;
    clock.cancel();
    connection->finish();
}

/// Ends what has taken too long, and comes back when something else may have. All times are set to `in_time`, so none
/// can pass before that.
void Http2::look_at_clock() {
    const auto now = Clock::now();
    auto next = in_time();
    const auto has_passed = [&](Clock::time_point end) {
        if (end > now) next = std::min(next, end);
        return end <= now;
    };
    if (has_passed(written_by)) return connection->abort();
    if (exchanges.empty() && has_passed(idle_until)) nghttp2_session_terminate_session(session, NGHTTP2_NO_ERROR);
    for (const auto& [stream, exchange] : exchanges) {
        if (!has_passed(exchange->end_by)) continue;
        // No other frame may come between those of a head, so that holds up all requests.
        if (exchange->stage == Stage::head) return connection->abort();
        // If it has the whole answer, it has only not ended what it sends.
        const bool is_answered = exchange->stage == Stage::answer && !exchange->left;
        reset(*exchange, is_answered ? NGHTTP2_NO_ERROR : NGHTTP2_CANCEL);
    }
    clock.expires_at(next);
    clock.async_wait([weak = weak_from_this()](error_code failure) {
        if (const auto self = weak.lock(); self && !failure) self->look_at_clock();
    });
    write();
}

/// Work that throws takes the connection along.
void Http2::spawn(awaitable<void> work) {
    asio::co_spawn(network.context, std::move(work), [self = shared_from_this()](const std::exception_ptr& fault) {
        if (fault) self->connection->abort();
    });
}

int Http2::reset(const Exchange& exchange, std::uint32_t error) {
    return nghttp2_submit_rst_stream(session, NGHTTP2_FLAG_NONE, exchange.stream, error);
}

}  // namespace

awaitable<void> speak_http2(ConnectionPtr connection, std::string_view first) {
    const auto http = std::make_shared<Http2>(std::move(connection));
    try {
        co_await http->talk(first);
    } catch (const std::exception&) {
        // There is no memory left for it.
    }
    http->end();
}

}  // namespace vorex::network
