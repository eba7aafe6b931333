/*
 * Checks the HTTP client against small servers on this machine. A canned server hands out prepared
 * answers, one after the other, and keeps the requests it got, so a test can look at both what
 * send returned and what really went over the wire. Failures come back as a fault inside the
 * answer, with a kind and a text, and the tests look at either. A silent server serves for the
 * cases in which no HTTP answer comes.
 */
#include "vorexweb/client.h"

#include <gmock/gmock.h>
#include <openssl/ssl.h>

#include <csignal>

#include "tests/support/canned_server.h"

namespace vorex::web {
namespace {

using testing::HasSubstr;

// Makes a whole response whose Content-Length fits the body, 4 for "here". Extra headers must
// bring their own line ends, as they are put in unchanged.
std::string answer(const std::string& status, const std::string& body, const std::string& headers = "") {
    return "HTTP/1.1 " + status + "\r\nConnection: close\r\n" + headers +
           "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// A redirect that isn't to be followed is an ordinary answer with status 302. With to_https it is
// a fault, because /there stays on the server's plain http address, yet the status is still
// reported. Neither counts as succeeded.
TEST(WebClient, FollowsRedirectsOnlyWhereItMay) {
    const struct {
        Request::Redirects redirects;
        int status;
        bool is_fault;
    } cases[] = {{Request::none, 302, false}, {Request::to_https, 302, true}, {Request::to_any, 200, false}};
    for (const auto& [redirects, status, is_fault] : cases) {
        CannedServer server({answer("302 Found", "", "Location: /there\r\n"), answer("200 OK", "here")});
        const Answer got = send({.url = server.url, .redirects = redirects});
        EXPECT_EQ(got.status, status);
        EXPECT_EQ(got.fault.has_value(), is_fault);
        EXPECT_EQ(got.succeeded(), got.body == "here");
    }
}

// A 302 turns POST into GET and drops the body, while 307 keeps both. A 301 leaves PUT alone, and
// 303 turns other methods into GET but leaves HEAD as it is, without its body.
TEST(WebClient, GoesOnWithTheRightRequest) {
    const struct {
        std::string method, body, moved, after;  // the lines that the second request begins and ends with
    } cases[] = {
        {"POST", "x", "302 Found", "GET /there HTTP/1.1 "},
        {"POST", "x", "307 Temporary", "POST /there HTTP/1.1 x"},
        {"PUT", "x", "301 Moved", "PUT /there HTTP/1.1 x"},
        {"PUT", "x", "303 See Other", "GET /there HTTP/1.1 "},
        {"DELETE", "", "303 See Other", "GET /there HTTP/1.1 "},
        {"HEAD", "x", "303 See Other", "HEAD /there HTTP/1.1 "},
    };
    for (const auto& [method, body, moved, after] : cases) {
        CannedServer server({answer(moved, "", "Location: /there\r\n"), answer("200 OK", "")});
        EXPECT_EQ(send({.url = server.url, .method = method, .body = body, .redirects = Request::to_any}).status, 200);
        // Stops here if the redirect wasn't followed, as the next line reads the second request.
        ASSERT_EQ(server.requests.size(), 2) << method << ' ' << moved;
        const std::string& second = server.requests[1];
        const std::string first_line = second.substr(0, second.find('\r'));
        // The 4 skips the blank line that ends the headers. With an empty body the joined text
        // ends in a space, as the expected ones do.
        EXPECT_EQ(first_line + ' ' + second.substr(second.find("\r\n\r\n") + 4), after) << method << ' ' << moved;
    }
}

TEST(WebClient, WritesAddressesOut) {
    CannedServer server({answer("200 OK", "")});
    // The space in front and the line end behind are cut off, spaces within become %20, and ë
    // becomes its two UTF-8 bytes, %C3%AB. The marks ? and = keep their meaning.
    EXPECT_EQ(send({.url = ' ' + server.url + "a b?name=Zoë Ann\n"}).status, 200);
    EXPECT_THAT(server.requests[0], testing::StartsWith("GET /a%20b?name=Zo%C3%AB%20Ann HTTP/1.1\r\n"));
}

TEST(WebClient, SaysWhyARequestHasFailed) {
    const auto refuse = [](std::string_view) -> Result<> { return Failure{"no room"}; };
    // The first body is 5 bytes against a limit of 4, and the third answer promises 9 bytes but
    // ends after 3. The line breaks in the last two would begin another header or end the request
    // line early, so nothing may be sent.
    const struct {
        std::string answer;
        Request request;
        Fault::Kind kind;
    } cases[] = {
        {answer("200 OK", "12345"), {.largest_answer = 4}, Fault::too_large},
        {answer("200 OK", "12345"), {.receive = refuse}, Fault::not_received},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n123", {}, Fault::broken_off},
        {"", {}, Fault::no_answer},
        {answer("200 OK", ""), {.is_stopped = [] { return true; }}, Fault::no_answer},
        {answer("200 OK", ""), {.headers = {{"A", "b\r\nC: d"}}}, Fault::not_sent},
        {answer("200 OK", ""), {.method = "GET / HTTP/1.1\r\n"}, Fault::not_sent},
    };
    // Copies each case, since the address is known only once its server runs and is then written
    // into the request.
    for (auto [canned, request, kind] : cases) {
        CannedServer server({canned});
        request.url = server.url;
        const Answer got = send(request);
        ASSERT_TRUE(got.fault) << canned;
        EXPECT_EQ(got.fault->kind, kind) << got.fault->text;
    }
    // A local file is no web address and has to fail, whether or not it exists.
    EXPECT_TRUE(send({.url = "file:///etc/passwd"}).fault);
}

TEST(WebClient, GivesUpWhenItsTimeIsOver) {
    const SilentServer silent;
    const Answer got = send({.url = silent.url, .time_limit = std::chrono::milliseconds(20)});
    ASSERT_TRUE(got.fault);
    // Accepts "timed out", "time-out", "timeout" and "time out", as the wording isn't fixed.
    EXPECT_THAT(got.fault->text, testing::ContainsRegex("time(d |-| ?)out"));
}

TEST(WebClient, TrustsNoCertificateThatSignsItself) {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
    const std::unique_ptr<X509, decltype(&X509_free)> own(X509_new(), X509_free);
    // The certificate names the address that the client connects to, and below it is made valid
    // from an hour ago to an hour ahead, so neither name nor date should be what the client
    // objects to.
    X509_NAME_add_entry_by_txt(X509_get_subject_name(own.get()), "CN", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char*>("127.0.0.1"), -1, -1, 0);
    // Issuer and subject are the same, and the key that signs below is the certificate's own:
    // nobody else vouches for it.
    X509_set_issuer_name(own.get(), X509_get_subject_name(own.get()));
    X509_gmtime_adj(X509_getm_notBefore(own.get()), -3600);
    X509_gmtime_adj(X509_getm_notAfter(own.get()), 3600);
    X509_set_pubkey(own.get(), key.get());
    ASSERT_TRUE(X509_sign(own.get(), key.get(), EVP_sha256()));
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> tls(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_use_certificate(tls.get(), own.get());
    SSL_CTX_use_PrivateKey(tls.get(), key.get());

    // The client breaks off the handshake, and writing to its closed connection would otherwise
    // end the whole test program.
    std::signal(SIGPIPE, SIG_IGN);
    const SilentServer silent;
    // send blocks until the handshake is over, so the server's side needs its own thread. Declared
    // after all it refers to, the thread is joined before any of that is destroyed.
    const std::jthread server([&] {
        const int connection = ::accept(silent.listener, nullptr, nullptr);
        const std::unique_ptr<SSL, decltype(&SSL_free)> session(SSL_new(tls.get()), SSL_free);
        SSL_set_fd(session.get(), connection);
        SSL_accept(session.get());
        ::close(connection);
    });
    // Replaces the leading "http" with "https" and keeps host and port.
    const Answer got = send({.url = "https" + silent.url.substr(4)});
    ASSERT_TRUE(got.fault);
    EXPECT_THAT(got.fault->text, HasSubstr("certificate"));
}

}  // namespace
}  // namespace vorex::web
