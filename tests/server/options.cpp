#include "vorexcore/server/start/options.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace vorex;

namespace {

Result<ServerConfig> parse(std::vector<const char*> arguments, const Environment& environment = {}) {
    return parse_args(arguments, environment);
}

TEST(Options, ComeFromArgumentsFirstAndVariablesSecond) {
    const Environment environment = {{"VOREXNET_MAX_PLAYERS", "8"}, {"VOREXCORE_ADDR", "0.0.0.0:80"},
                                     {"VOREXNET_SIMULATION", ""},   {"VOREXNET_BANDWIDTH_CAP_HOURS", "+24"},
                                     {"VOREXNET_CART_PATH", ""},    {"VOREXNET_DB_PATH", "\xff"},
                                     {"VOREXNET_DEV_", "1"},        {"VOREXNET_JWT_ISSUER", "me"}};
    const auto found = parse({"old", "--addr", "--dev", "-m", "+255", "new", "--bandwidth-cap-gb", ".5"}, environment);
    ASSERT_TRUE(found) << found.error();
    EXPECT_EQ(found->game_dir, "new");
    EXPECT_EQ(found->addr, "--dev");
    EXPECT_EQ(found->max_players, 255);
    EXPECT_EQ(found->bandwidth_cap_gb, .5);
    EXPECT_EQ(found->bandwidth_cap_hours, 24u);
    EXPECT_TRUE(found->simulation);
    EXPECT_FALSE(found->dev);
    EXPECT_FALSE(found->cart_path || found->db_path || found->jwt_secret);
    EXPECT_EQ(found->jwt_issuer, "me");
    EXPECT_TRUE(std::isinf(*parse({"--bandwidth-cap-gb", "inf"})->bandwidth_cap_gb));
}

// With an empty secret anybody could sign a token, with an empty password anybody could sign in, and with an empty
// address a shop with Stripe's keys would give everything away.
TEST(Options, DoNotTakeNothingForASecret) {
    const auto found =
        parse({"--jwt-secret", "", "--admin-password", "", "--stripe-secret-key", "", "--public-http-url", ""});
    EXPECT_FALSE(found->jwt_secret || found->admin_password || found->stripe_secret_key || found->public_http_url);
}

TEST(Options, MayLeaveOutTheSchemeOfThePublicAddress) {
    EXPECT_EQ(parse({"--public-http-url", "a.example:9005/pong"})->public_http_url, "http://a.example:9005/pong");
    EXPECT_EQ(parse({"--public-http-url", "HTTPS://a.example/Pong"})->public_http_url, "https://a.example/Pong");
}

TEST(Options, AreRefusedWithTheirFault) {
    const struct {
        std::vector<const char*> arguments;
        const char* fault;
    } cases[] = {
        {{"game", "-g"}, "Error: --game-dir requires a value"},
        {{"--db-backend"}, "Error: --db-backend requires a value (sqlite|postgres)"},
        {{"--db-url"}, "Error: --db-url requires a value (e.g. postgres://user:password@host/database)"},
        {{"-m", "256"}, "Error: --max-players requires a number from 1 to 255"},
        {{"-m", "0"}, "Error: --max-players requires a number from 1 to 255"},
        {{"--bandwidth-cap-gb", "0"}, "Error: --bandwidth-cap-gb requires a positive number"},
        {{"--bandwidth-cap-gb", "nan"}, "Error: --bandwidth-cap-gb requires a positive number"},
        {{"--bandwidth-cap-hours", "4294967296"}, "Error: --bandwidth-cap-hours requires a positive integer"},
        {{"--host-storage-quota-mb", "-1"}, "Error: --host-storage-quota-mb requires a positive integer"},
        {{"--player-storage-quota-mb", "1.5"}, "Error: --player-storage-quota-mb requires a positive integer"},
        {{"--public-http-url", "ws://games.example/pong"},
         "Error: --public-http-url requires an address that begins with https:// (or http://)"},
        {{"--addr=0.0.0.0:80"}, "Unknown option: --addr=0.0.0.0:80"},
        {{"--jwt-secret=secret"}, "Unknown option: --jwt-secret="},
        {{"--"}, "Unknown option: --"},
        {{"-sm", "4"}, "Unknown option: -sm"},
        {{"-m", "x", "-h"}, "Error: --max-players requires a number from 1 to 255"},
    };
    for (auto& [arguments, fault] : cases) {
        const auto found = parse(arguments);
        EXPECT_EQ(found ? "" : found.error(), fault);
    }
    const Environment environment = {{"VOREXNET_MAX_PLAYERS", "300"}};
    EXPECT_EQ(parse({}, environment).error(), "Error: VOREXNET_MAX_PLAYERS requires a number from 1 to 255");
    EXPECT_TRUE(parse({"-m", "3"}, environment));
    EXPECT_TRUE(parse({"-h", "--nonsense"}, environment)->help);
}

TEST(Options, AreListedInTheUsageText) {
    const auto text = usage_text();
    EXPECT_TRUE(text.starts_with("VorexNet Server\n\nUsage: vorexnet-server [OPTIONS] <GAME_DIR>\n"));
    EXPECT_TRUE(text.ends_with("\n  STRIPE_WEBHOOK_SECRET       Stripe webhook signing secret (whsec_)\n"));
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 53);
}

}  // namespace
