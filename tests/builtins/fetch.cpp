/*
 * Runs http_fetch against small servers within the test and looks at both ends: what the server
 * received and what the caller got back. A FetchOutcome carries a status and a text; when no
 * answer came the status is 0 and the text tells why. Requests go out one after the other, so the
 * canned answers and the recorded requests share one order. The last test shows that a StopSignal
 * from another thread ends a fetch that would otherwise wait on.
 */
#include "vorexcore/builtins/fetch.h"

#include "tests/exec/game.h"
#include "tests/support/canned_server.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/object.h"

namespace vorex {

namespace {

// The headers go in as a pointer into the argument, null when there are none. That holds because
// http_fetch is done before the caller's temporary goes away.
FetchOutcome fetch(std::string_view url, std::string_view method, GameValue body = GameValue::unset(),
                   const GameValue& headers = {}) {
    return http_fetch({.url = url,
                       .method = method,
                       .body = std::move(body),
                       .headers = headers.get_if<Object>(),
                       .small_names = true},
                      {});
}

TEST(Fetch, SendsMethodHeadersAndBody) {
    // The answers have no length, so it is the closed connection that ends them. The last is a
    // single byte in Latin-1, which has to come back as the UTF-8 letter ä.
    CannedServer server(
        {"HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\nno such thing",
         "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n", "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n",
         "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Type: text/plain; charset=iso-8859-1\r\n\r\n\xE4"});
    const FetchOutcome missing = fetch(server.url + "a", "get");
    EXPECT_EQ(missing.status, 404);
    EXPECT_EQ(missing.text, "no such thing");
    GameValue body;
    ASSERT_EQ(parse_json(R"({"ID": 1, "userId": 2})", body), std::nullopt);
    // Names from JSON keep their case, while this one goes out as "hp". Sending a deep copy shows
    // that the difference survives copying.
    body.as<Object>().set_any_case("HP", 3.0);
    fetch(server.url, "POST", deep_copy(body), make_object({{"X-Key", "secret"}, {"x-key", "newer"}}));
    fetch(server.url, "put", "plain");
    EXPECT_EQ(fetch(server.url, "GET").text, "ä");

    EXPECT_THAT(server.requests[0], testing::StartsWith("GET /a HTTP/1.1\r\n"));
    EXPECT_THAT(server.requests[1], testing::StartsWith("POST / "));
    EXPECT_THAT(server.requests[1], HasSubstr("content-type: application/json\r\n"));
    EXPECT_THAT(server.requests[1], HasSubstr("x-key: newer\r\n"));
    EXPECT_THAT(server.requests[1], testing::EndsWith("\r\n\r\n{\"ID\":1,\"hp\":3,\"userId\":2}"));
    EXPECT_THAT(server.requests[2], testing::StartsWith("PUT / "));
    EXPECT_THAT(server.requests[2], testing::Not(testing::ContainsRegex("[Cc]ontent-[Tt]ype")));
    EXPECT_THAT(server.requests[2], testing::EndsWith("\r\n\r\nplain"));
}

TEST(Fetch, TellsWhyNothingCame) {
    // The fetches run while this array is built, and the loop just judges them. The last two fail
    // on the headers: a name can't have a space, and a line break in a value would begin another
    // header.
    const std::tuple<FetchOutcome, std::string_view> cases[] = {
        {fetch("http://localhost/", "BAD METHOD"), "invalid HTTP method 'BAD METHOD': "},
        {fetch("http://127.0.0.1:1/", "GET"), "fetch failed: "},
        {fetch("file:///etc/passwd", "GET"), "fetch failed: "},
        {fetch("http://localhost/", "GET", 1, make_object({{"a b", 1}})), "invalid header name 'a b': "},
        {fetch("http://localhost/", "GET", 1, make_object({{"a", "1\r\nb: 2"}})), "invalid header value for 'a': "}};
    for (const auto& [outcome, text] : cases) {
        EXPECT_EQ(outcome.status, 0);
        EXPECT_THAT(outcome.text, testing::StartsWith(std::string(text)));
    }
}

TEST(Fetch, FollowsNoRedirectToAFile) {
    // The text "root" stands in the usual content of that file, so finding it would mean that the
    // redirect was followed.
    CannedServer server({"HTTP/1.1 302 Found\r\nLocation: file:///etc/passwd\r\nConnection: close\r\n\r\n"});
    EXPECT_THAT(fetch(server.url, "GET").text, testing::Not(HasSubstr("root")));
}

TEST(Fetch, EndsWithAStop) {
    const SilentServer silent;
    StopSignal signal;
    // Declared after the signal, so the thread is joined before the signal it uses is destroyed.
    std::jthread other([&] {
        std::this_thread::sleep_for(20ms);
        signal.stop();
    });
    EXPECT_EQ(http_fetch({.url = silent.url, .method = "GET"}, signal).status, 0);
}

}  // namespace

}  // namespace vorex
