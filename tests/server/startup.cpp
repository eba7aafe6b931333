#include "vorexcore/server/start/startup.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <fstream>

#include "test_server.h"
#include "tests/support/scratch.h"
#include "vorexcart/writer.h"
#include "vorexcore/server/http/guards.h"
#include "vorexcore/server/players/authenticator.h"
#include "vorexcore/server/start/stop_signal.h"
#include "vorexcore/vorexnet_db/postgres_address.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/unix_time.h"

using namespace vorex;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

namespace fs = std::filesystem;

/// A folder from which the server is started, with a game in it. Temporary files go into another one beside it.
class Startup : public testing::Test {
protected:
    Startup() : start(fs::current_path()) {
        fs::create_directories(folder / "here/pong"), fs::create_directories(temporary);
        std::ofstream(folder / "here/pong/main.bas") << "PRINT 1";
        fs::current_path(folder / "here");
        setenv("TMPDIR", temporary.c_str(), 1);
    }
    ~Startup() override {
        fs::current_path(start);
        unsetenv("TMPDIR");
    }

    template <class Work>
    std::string printed(Work work) {
        testing::internal::CaptureStdout(), testing::internal::CaptureStderr();
        work();
        return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
    }
    bool left_nothing() const { return fs::is_empty(temporary); }

    /// Packs the game as the server does.
    std::string packed(const std::string& secret = std::string(32, '\0')) const {
        const auto cart = pack_game_dir_to_cart(folder / "here/pong", secret, "");
        return file_content(cart->file.path());
    }

    const ScratchFolder folder;
    const fs::path start, temporary = folder / "tmp";
};

TEST_F(Startup, RunsAFolderAndForgetsNoRelativePath) {
    fs::create_directory(folder / "web");
    ServerConfig config{.game_dir = "pong"};
    config.player_dir = "../web", config.db_path = "vorexnet.db", config.storage_dir = ".";
    const auto game = prepare_game(config);
    ASSERT_TRUE(game) << game.error();
    EXPECT_EQ(fs::current_path(), fs::canonical(folder / "here/pong"));
    EXPECT_EQ(game->folder, fs::current_path());
    EXPECT_EQ(*config.player_dir, fs::canonical(folder) / "web");
    EXPECT_EQ(*config.db_path, fs::canonical(folder / "here") / "vorexnet.db");
    EXPECT_EQ(fs::path(*config.storage_dir), fs::canonical(folder / "here") / "");
    EXPECT_FALSE(game->cart);
}

TEST_F(Startup, MeansADatabasesAddressFromWhereItWasStarted) {
    ServerConfig config{.game_dir = "pong"};
    config.db_path = "file:own.db?mode=rwc";
    ASSERT_TRUE(prepare_game(config));
    const auto database = open_database(config);
    ASSERT_TRUE(database) << database.error();
    EXPECT_EQ(database->store->file(), fs::canonical(folder / "here") / "own.db");
}

TEST_F(Startup, RunsAnArchiveAsTheFolderDid) {
    std::ofstream("pong.vorexcart") << packed();
    ServerConfig config{.game_dir = "pong"};
    config.cart_path = "pong.vorexcart";
    {
        std::optional<Result<GameSource>> game;
        const auto lines = printed([&] { game = prepare_game(config); });
        ASSERT_TRUE(*game) << game->error();
        EXPECT_EQ(file_content("main.bas"), "PRINT 1");
        const auto cart = fs::canonical(folder / "here/pong.vorexcart").string();
        EXPECT_THAT(lines, AllOf(StartsWith("Cart: extracting " + cart + " for runtime...\n      extracted to " +
                                            fs::canonical(temporary).string() + "/vorexnet-cart-"),
                                 HasSubstr("Note: --cart-path overrides positional <GAME_DIR>")));
        EXPECT_EQ((*game)->cart, cart);
    }
    EXPECT_TRUE(left_nothing());
}

TEST_F(Startup, DoesNotRunADamagedArchive) {
    auto bytes = packed(std::string(32, 'k'));
    std::ofstream("good") << bytes;
    bytes[120] ^= 1;
    std::ofstream("bad") << bytes;
    const auto fault = [&](const char* cart, const char* secret, const char* key = nullptr) {
        ServerConfig config{};
        config.cart_path = cart;
        if (secret) config.cart_secret = secret;
        if (key) config.cart_public_key = key;
        const auto game = prepare_game(config);
        fs::current_path(folder / "here");
        return game ? "" : game.error();
    };
    const std::string secret = to_hex(std::string(32, 'k')), key = to_hex(public_key_of(std::string(32, 's')));
    EXPECT_EQ(fault("good", secret.c_str()), "");
    EXPECT_THAT(fault("bad", secret.c_str()), StartsWith("Error: cart extraction failed: extract /"));
    EXPECT_THAT(fault("good", nullptr), StartsWith("Error: cart extraction failed: open /"));
    EXPECT_THAT(fault("good", secret.c_str(), key.c_str()), HasSubstr("not signed with the configured key"));
    EXPECT_EQ(fault("good", "k"), "Error: VOREXNET_CART_SECRET requires 64 hexadecimal digits");
    EXPECT_EQ(fault("none", nullptr), "Error: --cart-path file not found: none");
    EXPECT_TRUE(left_nothing());
}

std::string served;

TEST_F(Startup, DownloadsAnArchive) {
    served = packed();
    const Route routes[] = {
        {"GET", "/games/:name", Access::none, [](auto&, auto&) { return Response{.body = served}; }},
        {"GET", "/moved", Access::none, [](auto&, auto&) { return Response{.status = 404, .body = served}; }}};
    const TestServer server(routes);
    const auto run = [&](std::string url) {
        ServerConfig config{};
        config.cart_url = url;
        auto game = prepare_game(config);
        fs::current_path(folder / "here");
        return game;
    };
    const auto host = "http://127.0.0.1:" + std::to_string(server.listener->port());
    {
        std::optional<Result<GameSource>> game;
        const auto lines = printed(
            [&] { game = run("http://ann:secret@" + host.substr(7) + "/games/big%20pong.vorexcart?key=secret"); });
        ASSERT_TRUE(*game) << game->error();
        EXPECT_EQ((*game)->display_name, "big%20pong");
        EXPECT_EQ(file_content((*game)->folder / "main.bas"), "PRINT 1");
        EXPECT_EQ(file_content(*(*game)->cart), served);
        EXPECT_THAT(lines, AllOf(StartsWith("Cart: downloading from " + host + "/games/big%20pong.vorexcart...\n"),
                                 Not(HasSubstr("secret"))));
    }
    EXPECT_EQ(run(host + "/games/.vorexcart")->display_name, "game");
    EXPECT_EQ(run(host + "/moved?key=secret").error(),
              "Error: --cart-url fetch failed: GET " + host +
                  "/moved returned 404 Not Found — refusing to start without a cart");
    EXPECT_THAT(run("http://127.0.0.1:1/x").error(),
                StartsWith("Error: --cart-url fetch failed: GET http://127.0.0.1:1/x: "));
    EXPECT_THAT(run("http://cdn.example.com/x").error(), HasSubstr("VOREXNET_CART_PUBLIC_KEY"));
    EXPECT_THAT(run("file:///etc/passwd").error(), StartsWith("Error: --cart-url fetch failed: "));
    EXPECT_TRUE(left_nothing());
}

TEST_F(Startup, SaysWhatIsWrongWithTheGame) {
    const auto fault = [](ServerConfig config) {
        const auto dev = start_dev_mode(config);
        return dev ? prepare_game(config).error() : dev.error();
    };
    EXPECT_EQ(fault({}), "Error: No game directory specified\nUsage: vorexnet-server <game_dir>");
    EXPECT_EQ(fault({.game_dir = "none"}), "Error: Directory does not exist: none");
    EXPECT_THAT(fault({.game_dir = "pong/main.bas"}), StartsWith("Error: Cannot change to directory /"));
    ServerConfig both{};
    both.cart_path = "a", both.cart_url = "b";
    EXPECT_EQ(fault(both), "Error: --cart-url and --cart-path are mutually exclusive. Pick one cart source.");
    both.dev = true;
    EXPECT_THAT(fault(both), StartsWith("Error: --dev cannot be combined with --cart-path."));
    both.cart_path.reset();
    EXPECT_THAT(fault(both), StartsWith("Error: --dev requires --game-dir <DIR>."));
}

TEST_F(Startup, NeverPacksItsOwnDatabase) {
    ServerConfig config{.game_dir = "pong"};
    fs::create_symlink("pong", "link");
    config.db_path = "link/data/own.db";
    ServerState state;
    state.source = *prepare_game(config);
    state.store = (*open_database(config)).store;
    state.limits.address = "0.0.0.0:9005";
    std::ofstream("data/own.db-journal") << "secrets";
    std::ofstream("data/own.db.txt") << "of the game";
    ASSERT_TRUE(offer_cart(state));
    const auto offered = state.cart.get();
    EXPECT_EQ(offered->display_name, "pong");
    EXPECT_THAT(offered->file_name, testing::MatchesRegex("pong-......\\.vorexcart"));
    EXPECT_EQ(offered->sha256_hex, to_hex(sha256(file_content(offered->path))));
    EXPECT_EQ(offered->size, fs::file_size(offered->path));

    const auto cart = open_cart_file(offered->path, {});
    std::vector<std::string> files;
    for (auto& file : cart->manifest.files) files.push_back(file.virtualPath);
    EXPECT_THAT(files, testing::UnorderedElementsAre("main.bas", "data/own.db.txt"));
}

TEST_F(Startup, OpensTheDatabaseThatWasAskedFor) {
    const auto fault = [](const char* backend, const char* url = nullptr) {
        ServerConfig config{};
        config.db_backend = backend, config.db_table_prefix = "p-";
        if (url) config.db_url = url;
        return open_database(config).error();
    };
    EXPECT_EQ(fault("SQLite3"), "Error: unknown --db-backend \"sqlite3\" (expected: sqlite, postgres)");
    EXPECT_THAT(fault("PG"), StartsWith("Error: --db-backend postgres requires --db-url (or VOREXNET_DB_URL), e.g. "));
    EXPECT_THAT(fault("SQLITE"), StartsWith("Error opening vorexnet DB store: table prefix \"p-\" must"));

    const std::pair<const char*, const char*> addresses[] = {
        {"postgres://ann:se%40cret@db:5432/games", "postgres://ann:***@db:5432/games"},
        {"postgresql://ann@db/games?sslmode=require", "postgresql://ann@db/games?sslmode=require"},
        {"postgres://db/games?user=ann&pass%77ord=secret&sslpassword=secret",
         "postgres://ann:***@db/games?sslpassword=***"},
        {"host=db  password = 'the secret' dbname=games", "postgres://:***@db/games"},
        {"postgres://ann:se/cret@db/games", "(an address that can't be read)"},
        {"postgres://ann:1/cret@db/games", "(an address that can't be read)"},
        {"postgres://ann:se@cret@db/games", "(an address that can't be read)"},
        {"password=secret nonsense", "(an address that can't be read)"},
    };
    for (auto& [address, shown] : addresses) EXPECT_EQ(shown_postgres_address(address), shown);
}

TEST_F(Startup, ChecksTokensAsOptionsAndSettingsSay) {
    ServerState state;
    state.store = *open_store({StoreConfig::Backend::sqlite, ":memory:", ""});
    Settings settings(*state.store);
    ServerConfig& config = state.options;
    const auto mode = [&] {
        return printed([&] {
            ASSERT_TRUE(rebuild_authenticator(state));
            print_authentication(config, settings, state.jwt.get().get());
        });
    };
    EXPECT_THAT(mode(), StartsWith("Authentication: SETUP MODE — no JWT secret yet.\n"));
    EXPECT_TRUE(settings.set("jwt.secret", new_jwt_secret()));
    EXPECT_EQ(mode(),
              "Authentication: JWT enabled (secret from DB, mode = MONDREL-PASSTHROUGH)\n"
              "  Issuer:   vorexbasic-mondrel\n  Audience: vorexbasic-client\n");
    EXPECT_TRUE(settings.set("jwt.issuer", "stored") && settings.set("jwt.audience", "stored"));
    config.jwt_secret = "given", config.jwt_issuer = "given";
    EXPECT_EQ(mode(),
              "Authentication: JWT enabled (secret from CLI/env, mode = MONDREL-PASSTHROUGH)\n"
              "  Issuer:   given\n  Audience: stored\n");
    EXPECT_EQ(state.jwt.get()->secret, "given");
    EXPECT_TRUE(settings.set("local_auth.enabled", "1"));
    EXPECT_EQ(mode(),
              "Authentication: JWT enabled (secret from CLI/env, mode = LOCAL AUTHORITY)\n"
              "  Issuer:   vorexserver-local\n  Audience: vorexserver-client\n");
    config.simulation = true;
    state.jwt.set(nullptr);
    EXPECT_EQ(mode(), "Authentication: SIMULATION MODE (no JWT validation)\n");
    const auto simulation = state.jwt.get();
    mode();
    EXPECT_EQ(state.jwt.get(), simulation);
}

TEST_F(Startup, ClosesTheAdminPagesOnceItWasSetUp) {
    ServerState state;
    state.store = *open_store({StoreConfig::Backend::sqlite, ":memory:", ""});
    Request request{.headers = {{"host", "localhost"}}, .peer = {"::1"}};
    ASSERT_TRUE(guard_admin_pages(state));
    EXPECT_TRUE(check_admin_auth(state, request));
    ASSERT_TRUE(state.store->setting_set("setup.completed_at", "once") && guard_admin_pages(state));
    EXPECT_FALSE(check_admin_auth(state, request));
    request.headers.emplace_back("authorization", "Bearer " + *state.admin_session_token.get());
    EXPECT_TRUE(check_admin_auth(state, request));
}

TEST_F(Startup, LetsOptionsWinOverSettings) {
    const auto store = *open_store({StoreConfig::Backend::sqlite, ":memory:", ""});
    Settings settings(*store);
    auto limits = limits_in_force({}, settings);
    EXPECT_EQ(limits.address, "127.0.0.1:9005");
    EXPECT_EQ(limits.max_players, 4);
    EXPECT_FALSE(limits.host_quota || limits.player_quota);
    EXPECT_TRUE(settings.set("server.bind_addr", "[::]:80") && settings.set("server.max_players", "8") &&
                settings.set("storage.host_quota_mb", "4294967295"));
    ServerConfig config{.max_players = 3};
    config.player_storage_quota_mb = 1;
    limits = limits_in_force(config, settings);
    EXPECT_EQ(limits.address, "[::]:80");
    EXPECT_EQ(limits.max_players, 3);
    EXPECT_EQ(limits.host_quota, 4294967295u * std::uint64_t(1 << 20));
    EXPECT_EQ(limits.player_quota, 1u << 20);

    EXPECT_FALSE(*stripe_keys(config, settings));
    config.stripe_webhook_secret = "whsec_x";
    EXPECT_EQ(
        stripe_keys(config, settings).error(),
        "Error: Stripe webhook secret is set (CLI/env/DB) but secret key is not. Stripe requires both. Set both or "
        "neither.");
    EXPECT_TRUE(settings.set("stripe.secret_key", "sk_x"));
    EXPECT_EQ((*stripe_keys(config, settings))->secret_key, "sk_x");
}

TEST_F(Startup, CountsOnFromTheLastRun) {
    const auto store = *open_store({StoreConfig::Backend::sqlite, ":memory:", ""});
    const auto now = std::int64_t(unix_time());
    EXPECT_TRUE(store->upsert_bandwidth_snapshot({now - 7000, 100}) &&
                store->upsert_bandwidth_snapshot({now - 60, 500}));
    ServerConfig config;
    config.bandwidth_cap_gb = 1, config.bandwidth_cap_hours = 1;
    TrafficCounters traffic;
    BandwidthCap cap;
    EXPECT_EQ(printed([&] { cap = restore_traffic(config, Settings(*store), *store, traffic); }),
              "Bandwidth cap: 1 GB / 1 h (CLI/env — UI cannot override)\n"
              "Bandwidth cap: hydrated from DB (last persisted total = 500 bytes)\n");
    traffic.add_sent(7);
    EXPECT_EQ(traffic.running_total(), 507u);
    EXPECT_EQ(traffic.window_used_bytes(cap.window_secs(), now), 7u);
}

TEST_F(Startup, GoesOnWithoutACatalogThatCannotBeRead) {
    const GameSource game{.folder = folder / "here/pong"};
    const auto load = [&] { return load_catalog(game, false); };
    EXPECT_EQ(printed([&] { EXPECT_FALSE(load()); }), "");
    std::ofstream(game.folder / "iap.json") << R"({"products": [{"id": "hat", "name": "Hat"}]})";
    EXPECT_THAT(printed([&] { EXPECT_FALSE(load()); }),
                HasSubstr("could not be parsed: Failed to parse iap.json: missing"));
    std::ofstream(game.folder / "iap.json") << R"({"products": []})";
    EXPECT_THAT(printed([&] { EXPECT_TRUE(load()); }), HasSubstr("(0 product(s); mock backend)\n"));
}

TEST(ServerStopSignalDeathTest, IsNoneThatTheServerWasStartedToIgnore) {
    const auto started = [] {
        ::signal(SIGHUP, SIG_IGN);
        ServerStopSignal signal;
        raise(SIGHUP);
        _exit(ServerStopSignal::is_pending() || signal.wait_for(std::chrono::milliseconds(1)));
    };
    EXPECT_EXIT(started(), testing::ExitedWithCode(0), "");
}

TEST(ServerStopSignalDeathTest, IsTakenOnceInOrder) {
    const auto stopped = [] {
        ServerStopSignal signal;
        if (ServerStopSignal::is_pending() || signal.wait_for(std::chrono::milliseconds(1))) _exit(1);
        raise(SIGHUP);
        if (!ServerStopSignal::is_pending() || !signal.wait_for(std::chrono::milliseconds(0))) _exit(2);
        raise(SIGINT);  // as a launcher passes on
        signal.heed_the_next();
        raise(SIGHUP);  // closing a terminal does that
        std::fputs("still here", stderr);
        raise(SIGINT);  // impatient
        _exit(3);
    };
    EXPECT_EXIT(stopped(), testing::KilledBySignal(SIGINT), "still here");
}

}  // namespace
