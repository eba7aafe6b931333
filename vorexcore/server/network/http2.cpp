#include "vorexcore/server/network/http2.h"

#include <nghttp2/nghttp2.h>

#include <algorithm>
#include <boost/asio/write.hpp>
#include <cassert>
#include <deque>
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
constexpr int most_in_a_turn = 4;
constexpr std::size_t most_in_line = 16;  // beyond that, requests stay unread
// What is read of a file ahead of its sending: in one piece, in one where memory is short, and of all files.
constexpr std::size_t usual_piece = 128 << 10, small_piece = 16 << 10, most_in_pieces = 512 << 10;
constexpr int stream_window = 256 << 10, connection_window = 1 << 20;
// Others mustn't wait for long until all that a client has sent is read.
constexpr std::size_t most_at_once = 4096;
// Each frame costs the client one, and whatever serves a request earns some back: so floods of every kind end soon.
// What is sent earns enough for a proxy that confirms each packet, on the stream and on the connection.
constexpr int largest_credit = 1000, earned_by_answer = 10, earned_by_data = 2, bytes_for_one = 512;

/// A request and its answer. A handler may keep the request for longer than its stream is there.
struct Exchange {
    enum class Stage : std::uint8_t { head, body, line, handler, answer };

    const std::int32_t stream;
    Request request;
    Response response = {};
    Stage stage = Stage::head;
    Clock::time_point end_by;  // of the stage, where that is the client's
    bool is_open = true;
    std::size_t head_size = 0, body_limit = 0;
    std::size_t held = 0;  // in memory, by all of this

    // How these agree, and with the connection's own numbers, says `verify`.
    std::uint64_t left = 0;  // of the answer's body,
    std::string_view ready;  // and of that what is at hand
    Piece piece;             // of a file
    std::size_t ahead = 0;   // of that file, on its way from the disk or at hand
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
    ssize_t give_data(std::int32_t stream, std::size_t most, std::uint32_t& flags);
    int send_data(const nghttp2_frame& frame, const std::uint8_t* head);
    int stream_ends(std::int32_t stream, bool is_answered);

    bool may_read() const { return unsent.empty() && line.size() < most_in_line; }
    void take_in(std::string_view bytes);
    void head_ends(Exchange& exchange, bool is_whole);
    void earn(int frames) { credit = std::min(credit + frames, largest_credit); }
    void handle_next();
    awaitable<void> handle(ExchangePtr exchange);
    void respond(Exchange& exchange, Response response);
    int reset(const Exchange& exchange, std::uint32_t error);
    void read_ahead();
    awaitable<void> read_on(ExchangePtr exchange);

    bool hold(Exchange& exchange, std::size_t size);
    Exchange* slowest_but(const Exchange& exchange);
    void forget_text(Exchange& exchange);
    void verify() const;

    void line_up();
    void take_turn();
    void write();
    void write_file(Exchange& exchange);
    bool can_take_body_of(const Exchange& exchange) const;
    bool send(std::string_view bytes);
    void send_rest();
    void run_afterwards();
    void finish();
    void abort();
    void look_at_clock();
    void spawn(awaitable<void> work);
    Clock::time_point in_time() const { return Clock::now() + network.patience; }

    const ConnectionPtr connection;
    Network& network;
    const Peer peer;
    nghttp2_session* session = nullptr;
    std::map<std::int32_t, ExchangePtr> exchanges;
    std::deque<ExchangePtr> line;       // of requests that wait for the pool
    std::deque<ExchangePtr> downloads;  // that wait for their next piece
    std::string_view given;             // to the frame that is being written
    std::size_t held = 0, in_handlers = 0, in_pieces = 0;
    int credit = largest_credit;

    std::array<char, 1024> start;  // of what comes next: an idle connection needs no more
    std::string unsent;            // what the client hasn't taken. Meanwhile nothing is read from it or done for it.
    asio::steady_timer next_read;  // cancelled when there may be one
    bool is_in_line = false, finished = false;
    std::vector<std::function<void()>> afterwards;  // of responses that are about to be written
    asio::steady_timer clock;
    Clock::time_point taken_by = Clock::time_point::max();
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
      next_read(network.context, Clock::time_point::max()),
      clock(network.context) {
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
    // So no connection keeps a buffer for its own.
    nghttp2_session_callbacks_set_send_data_callback(
        calls, [](nghttp2_session*, nghttp2_frame* frame, const std::uint8_t* head, std::size_t, nghttp2_data_source*,
                  void* self) { return call(self, [&](Http2& http) { return http.send_data(*frame, head); }); });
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
    connection->deadline.cancel();
    connection->when_stopping = [weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) return;
        // The client learns which requests have come too late. The others are answered.
        const auto last = nghttp2_session_get_last_proc_stream_id(self->session);
        nghttp2_submit_goaway(self->session, NGHTTP2_FLAG_NONE, last, NGHTTP2_NO_ERROR, nullptr, 0);
        self->line_up();
    };
    if (network.is_stopping()) connection->when_stopping();
    look_at_clock();
    take_in(first);
    while (!error) {
        while (!may_read()) co_await next_read.async_wait(as_result);
        std::size_t size = 0;
        std::tie(error, size) = co_await socket.async_read_some(asio::buffer(start), as_result);
        co_await network.turn();
        if (network.gives_up(socket)) break;
        take_in({start.data(), size});
        if (size < start.size()) continue;
        size = socket.read_some(asio::buffer(network.scratch, most_at_once), error);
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
    exchanges.clear(), line.clear(), downloads.clear();
    run_afterwards();
}

// Reading

void Http2::take_in(std::string_view bytes) {
    if (finished || bytes.empty()) return;
    const auto* data = reinterpret_cast<const std::uint8_t*>(bytes.data());
    if (nghttp2_session_mem_recv(session, data, bytes.size()) < 0) return abort();
    line_up();
}

int Http2::frame_begins() {
    if (credit-- == 0) return nghttp2_session_terminate_session(session, NGHTTP2_ENHANCE_YOUR_CALM);
    return 0;
}

int Http2::request_begins(const nghttp2_frame& frame) {
    if (frame.headers.cat != NGHTTP2_HCAT_REQUEST) return 0;
    const auto id = frame.hd.stream_id;
    connection->idle_since = in_time();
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
    constexpr std::size_t place = 2 * sizeof(Headers::value_type);  // in a list that grows
    if (!hold(*found->second, found->second->held + name.size() + value.size() + place))
        return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;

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
    std::string& body = exchange.request.body;
    const bool is_upload = exchange.body_limit > usual_body_limit;  // by the game's author
    if (is_upload) exchange.end_by = in_time();                     // it may take long
    if (body.size() + bytes.size() > exchange.body_limit)
        respond(exchange, text_response(413, body_too_long));
    else if (!is_upload && !hold(exchange, exchange.held + bytes.size()))
        respond(exchange, busy_response());
    else
        body += bytes;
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
    if (line.size() + in_handlers >= most_requests) return reset(*exchange, NGHTTP2_REFUSED_STREAM);
    exchange->stage = Stage::line;
    exchange->end_by = Clock::time_point::max();
    line.push_back(exchange);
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

void Http2::handle_next() {
    for (int i = 0; i < most_in_a_turn && !line.empty(); ++i) {
        const ExchangePtr exchange = std::move(line.front());
        line.pop_front();
        exchange->stage = Stage::handler;
        ++in_handlers;
        spawn(handle(exchange));
    }
    if (may_read()) next_read.cancel();
}

awaitable<void> Http2::handle(ExchangePtr exchange) {
    Response response = co_await answer(network, exchange->request, can_take_body_of(*exchange));
    --in_handlers;
    const bool is_file = response.file != nullptr;
    respond(*exchange, std::move(response));
    is_file ? write_file(*exchange) : line_up();
}

void Http2::respond(Exchange& exchange, Response response) {
    // An assignment alone would keep the old body's memory.
    const Request done = std::exchange(exchange.request, {.method = exchange.request.method});
    if (!exchange.is_open || finished) {
        hold(exchange, 0);
        if (response.afterwards) response.afterwards();
        return;
    }
    std::size_t size = response.body.size();
    for (const auto& [name, value] : response.headers) size += name.size() + value.size();
    if (!hold(exchange, size)) {
        hold(exchange, 0);
        if (response.file) {
            std::string().swap(response.body);  // it is read again, in smaller pieces
        } else if (exchanges.size() > 1) {      // else it is no more than any client of HTTP/1.1 has
            if (response.afterwards) afterwards.push_back(std::move(response.afterwards));
            response = busy_response();
        }
    }
    complete(network, response);
    const std::string status = std::to_string(response.status);
    std::vector head{header(":status", status)};
    for (const auto& [name, value] : response.headers) head.push_back(header(name, value));

    exchange.stage = Stage::answer;
    exchange.end_by = in_time();
    exchange.response = std::move(response);
    if (exchange.request.method != "HEAD") exchange.left = size_of_body(exchange.response);
    exchange.ready = sent_text(exchange.response);
    const nghttp2_data_provider body{
        {},
        [](nghttp2_session*, std::int32_t stream, std::uint8_t*, std::size_t most, std::uint32_t* flags,
           nghttp2_data_source*,
           void* self) { return call(self, [&](Http2& http) { return http.give_data(stream, most, *flags); }); }};
    nghttp2_submit_response(session, exchange.stream, head.data(), head.size(), exchange.left ? &body : nullptr);
}

ssize_t Http2::give_data(std::int32_t stream, std::size_t most, std::uint32_t& flags) {
    if (network.outgoing.size() >= chunk_size) return NGHTTP2_ERR_PAUSE;
    const ExchangePtr& exchange = exchanges.at(stream);
    std::string_view& ready = exchange->ready;
    if (ready.empty()) {
        downloads.push_back(exchange);
        return NGHTTP2_ERR_DEFERRED;
    }
    const auto size = std::min(most, ready.size());
    given = ready.substr(0, size);
    ready.remove_prefix(size);
    flags |= NGHTTP2_DATA_FLAG_NO_COPY;
    const auto read_ahead = std::min(size, exchange->ahead);
    exchange->ahead -= read_ahead, in_pieces -= read_ahead;
    exchange->left -= size;
    if (!exchange->left) flags |= NGHTTP2_DATA_FLAG_EOF;
    earn(earned_by_data + int(size) / bytes_for_one);
    return ssize_t(size);
}

/// What has been written takes up no more memory, whenever the client may take the rest.
int Http2::send_data(const nghttp2_frame& frame, const std::uint8_t* head) {
    constexpr std::size_t head_size = 9;
    Exchange& exchange = *exchanges.at(frame.hd.stream_id);
    if (exchange.response.counter) *exchange.response.counter += given.size();
    network.outgoing.append(text_of(head, head_size)).append(std::exchange(given, {}));
    connection->idle_since = in_time();
    if (exchange.ready.empty()) forget_text(exchange);
    return 0;
}

/// Has further pieces of files read, but nothing that couldn't be sent at once: so nobody who takes nothing holds any.
void Http2::read_ahead() {
    for (int i = 0; !downloads.empty(); ++i) {
        if (i == most_in_a_turn) return line_up();
        const ExchangePtr exchange = downloads.front();
        if (exchange->is_open) {
            const auto window = std::size_t(std::max(nghttp2_session_get_remote_window_size(session), 0));
            const auto own_window = nghttp2_session_get_stream_remote_window_size(session, exchange->stream);
            const std::size_t most = std::min(window, most_in_pieces);
            if (in_pieces >= most) return;
            std::size_t size = std::min<std::uint64_t>(
                {exchange->left, usual_piece, most - in_pieces, std::size_t(std::max(own_window, 1))});
            if (!hold(*exchange, size) && !hold(*exchange, size = std::min(size, small_piece))) return;
            exchange->ahead = size;
            in_pieces += size;
            spawn(read_on(exchange));
        }
        downloads.pop_front();
    }
}

awaitable<void> Http2::read_on(ExchangePtr exchange) {
    const auto file = exchange->response.file;
    const std::uint64_t from = file->size() - exchange->left;
    Piece piece = co_await read_piece(network, *file, exchange->ahead, from);
    if (!exchange->is_open || finished) co_return;
    const bool is_whole = piece.size == exchange->ahead;
    exchange->piece = std::move(piece);
    exchange->ready = exchange->piece.text();
    exchange->end_by = in_time();
    if (is_whole)
        nghttp2_session_resume_data(session, exchange->stream);
    else
        reset(*exchange, NGHTTP2_INTERNAL_ERROR);
    write_file(*exchange);
}

int Http2::stream_ends(std::int32_t stream, bool is_answered) {
    const auto found = exchanges.find(stream);
    if (found == exchanges.end()) return 0;
    const ExchangePtr exchange = std::move(found->second);
    exchanges.erase(found);
    exchange->is_open = false;
    if (exchange->stage == Stage::line) std::erase(line, exchange);
    if (exchange->stage != Stage::handler) hold(*exchange, 0);
    in_pieces -= std::exchange(exchange->ahead, 0);
    if (exchange->stage == Stage::answer && is_answered) earn(earned_by_answer);
    if (exchange->response.afterwards) afterwards.push_back(std::move(exchange->response.afterwards));
    if (exchanges.empty()) connection->idle_since = Clock::now();
    return 0;
}

// Memory

/// Notes how much of it an exchange takes up. Where there isn't enough, those give way whose clients have kept us
/// waiting for longest: behind a proxy these are strangers to each other. False if nobody can.
bool Http2::hold(Exchange& exchange, std::size_t size) {
    while (!connection->hold(held - exchange.held + size)) {
        Exchange* slowest = slowest_but(exchange);
        if (!slowest) return false;
        if (slowest->stage == Stage::body) {
            respond(*slowest, busy_response());
            continue;
        }
        if (!slowest->response.file) reset(*slowest, NGHTTP2_CANCEL);  // else it is read again
        forget_text(*slowest);
    }
    held += size - exchange.held;
    exchange.held = size;
    return true;
}

void Http2::forget_text(Exchange& exchange) {
    std::string().swap(exchange.response.body);
    exchange.piece = {};
    exchange.ready = {};
    in_pieces -= std::exchange(exchange.ahead, 0);
    hold(exchange, 0);
}

/// For debug builds: what holds whenever a turn has ended.
void Http2::verify() const {
    if (finished) return;
    [[maybe_unused]] std::size_t all_ahead = 0, all_held = 0;
    for (const auto& [stream, one] : exchanges) {
        assert(!one->left || one->ready.size() <= one->left);  // nothing is left of an answer to HEAD
        // Of a file all that is ahead is at hand, or nothing yet; of a text nothing is ahead.
        assert(!one->ahead || one->ready.empty() || one->ready.size() == one->ahead);
        all_ahead += one->ahead, all_held += one->held;
    }
    assert(all_ahead == in_pieces);
    assert(in_handlers ? all_held <= held : all_held == held);  // a handler keeps its request when the stream has gone
    assert(given.empty());                                      // `send_data` follows `give_data` at once
}

Exchange* Http2::slowest_but(const Exchange& exchange) {
    Exchange* slowest = nullptr;
    for (const auto& [stream, other] : exchanges) {
        const bool can_go = other->held && (other->stage == Stage::body || !other->ready.empty());
        if (can_go && other.get() != &exchange && (!slowest || other->end_by < slowest->end_by)) slowest = other.get();
    }
    return slowest;
}

// Writing

/// For whatever there is to do until then.
void Http2::line_up() {
    if (is_in_line || finished || !unsent.empty()) return;
    is_in_line = true;
    network.line_up([self = shared_from_this()] { self->take_turn(); });
}

/// Does only so much that others needn't wait for long.
void Http2::take_turn() try {
    is_in_line = false;
    if (finished) return;
    handle_next();
    write();
    verify();
} catch (const std::exception&) { abort(); }

/// What was read of a file is written at once: in line, thousands of pieces would take up memory meanwhile. What the
/// client can't take after all is read again.
void Http2::write_file(Exchange& exchange) {
    write();
    if (exchange.is_open && !exchange.ready.empty() && !can_take_body_of(exchange)) forget_text(exchange);
    verify();
}

bool Http2::can_take_body_of(const Exchange& exchange) const {
    return nghttp2_session_get_remote_window_size(session) > 0 &&
           nghttp2_session_get_stream_remote_window_size(session, exchange.stream) > 0;
}

void Http2::write() {
    if (finished || !unsent.empty()) return;
    std::string& bytes = network.outgoing;
    bytes.clear();
    while (bytes.size() < chunk_size) {
        const std::uint8_t* more = nullptr;
        const auto size = nghttp2_session_mem_send(session, &more);
        if (size < 0) return abort();
        if (size == 0) break;
        bytes.append(text_of(more, std::size_t(size)));
    }
    read_ahead();
    if (!bytes.empty() && !send(bytes)) return;
    run_afterwards();
    if (!line.empty() || nghttp2_session_want_write(session))
        line_up();
    else if (!nghttp2_session_want_read(session))
        finish();
}

/// False when the client hasn't taken all of it, or has gone.
bool Http2::send(std::string_view bytes) {
    error_code error;
    const std::size_t sent = connection->socket.write_some(asio::buffer(bytes), error);
    if (error && error != asio::error::would_block) return abort(), false;
    if (sent == bytes.size()) return true;
    if (sent || unsent.empty()) taken_by = in_time();
    unsent = std::string(bytes.substr(sent));
    connection->socket.async_wait(tcp::socket::wait_write,
                                  [self = shared_from_this()](error_code) { self->send_rest(); });
    return false;
}

void Http2::send_rest() {
    if (!send(unsent)) return;
    std::string().swap(unsent);
    taken_by = Clock::time_point::max();
    next_read.cancel();
    line_up();
}

void Http2::run_afterwards() {
    for (const auto& work : std::exchange(afterwards, {})) work();
}

/// What waits is given up, so that the reader finds the connection closed.
void Http2::abort() {
    std::string().swap(unsent);
    line.clear();
    next_read.cancel();
    connection->abort();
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
    if (has_passed(taken_by)) return abort();
    if (exchanges.empty() && has_passed(*connection->idle_since + network.patience))
        nghttp2_session_terminate_session(session, NGHTTP2_NO_ERROR);
    for (const auto& [stream, exchange] : exchanges) {
        auto end_by = exchange->end_by;
        // An answer may wait for as long as the client takes others.
        if (exchange->left) end_by = std::max(end_by, *connection->idle_since) + network.more_for_readers;
        if (!has_passed(end_by)) continue;
        // No other frame may come between those of a head, so that holds up all requests.
        if (exchange->stage == Stage::head) return abort();
        // If it has the whole answer, it has only not ended what it sends.
        const bool is_answered = exchange->stage == Stage::answer && !exchange->left;
        reset(*exchange, is_answered ? NGHTTP2_NO_ERROR : NGHTTP2_CANCEL);
    }
    clock.expires_at(next);
    clock.async_wait([weak = weak_from_this()](error_code failure) {
        if (const auto self = weak.lock(); self && !failure) self->look_at_clock();
    });
    line_up();
}

/// Work that throws takes the connection along.
void Http2::spawn(awaitable<void> work) {
    asio::co_spawn(network.context, std::move(work), [self = shared_from_this()](const std::exception_ptr& fault) {
        if (fault) self->abort();
    });
}

int Http2::reset(const Exchange& exchange, std::uint32_t error) {
    return nghttp2_submit_rst_stream(session, NGHTTP2_FLAG_NONE, exchange.stream, error);
}

}  // namespace

awaitable<void> speak_http2(ConnectionPtr connection, std::string_view first) {
    Network& network = connection->network;
    co_await network.turn();
    if (network.gives_up(connection->socket)) co_return;  // a session takes up much
    const auto http = std::make_shared<Http2>(std::move(connection));
    try {
        co_await http->talk(first);
    } catch (const std::exception&) {
        // There is no memory left for it.
    }
    http->end();
}

}  // namespace vorex::network
