#include "vorexcore/server/settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vorexcore/server/players/accounts.h"
#include "vorexcrypto/encoding.h"

using namespace vorex;
using testing::StartsWith;

namespace {

struct SettingsTest : testing::Test {
    std::unique_ptr<ServerStore> store = *open_store({StoreConfig::Backend::sqlite, ":memory:", ""});
    Settings settings{*store};
};

TEST_F(SettingsTest, AreCheckedBeforeTheyAreStored) {
    const struct {
        SettingName key;
        const char *value, *fault;
    } cases[] = {
        {"jwt.issuer", " \n", "issuer cannot be empty"},
        {"jwt.secret", "", "JWT secret cannot be empty"},
        {"jwt.secret", "not base64", "JWT secret is not valid base64: "},
        {"jwt.secret", "AAAAAAAAAAAAAAAAAAAA",
         "JWT secret too short: 15 bytes after base64 decode (minimum 16 / 128 bits)"},
        {"server.bind_addr", "localhost", "bind address must be host:port"},
        {"server.bind_addr", "localhost:", "invalid port in bind address: "},
        {"server.bind_addr", "localhost:70000", "invalid port in bind address: 70000"},
        {"server.max_players", "1", "max_players out of range (got 1, expected 2..=64)"},
        {"server.max_players", "65", "max_players out of range (got 65, expected 2..=64)"},
        {"stripe.secret_key", "pk_live_secret",
         "Stripe secret keys start with sk_test_ or sk_live_ (got `pk_liv`). Did you paste"},
        {"stripe.webhook_secret", "sk_", "Stripe webhook secrets start with whsec_ (got `sk_`). "},
    };
    for (auto& [key, value, fault] : cases) {
        const auto done = settings.set(key, value);
        EXPECT_THAT(done ? "" : done.error(), StartsWith(fault)) << std::string_view(key) << value;
        EXPECT_EQ(settings.text(key), std::nullopt);
    }
    const SettingValue good[] = {{"jwt.secret", "AAAAAAAAAAAAAAAAAAAAAA=="},
                                 {"server.bind_addr", "[::1]:80"},
                                 {"server.bind_addr", ":0"},
                                 {"server.max_players", "64"},
                                 {"stripe.secret_key", "sk_live_x"},
                                 {"stripe.webhook_secret", "whsec_x"}};
    for (auto& [key, value] : good) {
        EXPECT_TRUE(settings.set(key, " " + value + "\n"));
        EXPECT_EQ(settings.text(key), value);
    }
}

// Databases are also written by hand and by older releases.
TEST_F(SettingsTest, CountAsUnsetWhenTheyMakeNoSense) {
    for (const auto value : {"", "0", "-5", "many", "4294967296"}) {
        EXPECT_TRUE(store->setting_set("bandwidth.cap_hours", value));
        EXPECT_EQ(settings.number<std::uint32_t>("bandwidth.cap_hours"), std::nullopt) << value;
    }
    for (auto& [value, enabled] : {std::pair("TRUE", true), {"1", true}, {"0", false}, {"yes", false}, {"", false}}) {
        EXPECT_TRUE(store->setting_set("local_auth.enabled", value));
        EXPECT_EQ(settings.local_auth_enabled(), enabled) << value;
    }
}

TEST_F(SettingsTest, ClearTheBandwidthCap) {
    EXPECT_TRUE(settings.set_bandwidth_cap(1e17, 24));
    EXPECT_EQ(settings.text("bandwidth.cap_gb"), "100000000000000000");
    EXPECT_EQ(settings.number<double>("bandwidth.cap_gb"), 1e17);
    EXPECT_EQ(settings.number<std::uint32_t>("bandwidth.cap_hours"), 24u);
    EXPECT_TRUE(settings.set_bandwidth_cap(-1, 0));
    EXPECT_EQ(*store->setting_get("bandwidth.cap_gb"), std::nullopt);
    EXPECT_EQ(*store->setting_get("bandwidth.cap_hours"), std::nullopt);
}

TEST_F(SettingsTest, AreStoredAllOrNone) {
    EXPECT_EQ(settings.set_all({{"jwt.issuer", "me"}, {"jwt.audience", " "}}).error(), "audience cannot be empty");
    EXPECT_EQ(settings.text("jwt.issuer"), std::nullopt);
    EXPECT_TRUE(settings.set_all({{"jwt.issuer", "me"}, {"jwt.secret", new_jwt_secret()}}));
    EXPECT_EQ(settings.text("jwt.secret")->size(), 44u);
    EXPECT_NE(settings.text("jwt.secret"), new_jwt_secret());
}

TEST_F(SettingsTest, AccountsHaveNamesThatNobodyElseHas) {
    const struct {
        const char *username, *display_name, *password, *fault;
    } cases[] = {
        {" ", "", "", "username must not be empty"},
        {" HOST ", "", "", "\"Host\" is reserved for the slot-0 headless host"},
        {"hostess", "\t", "", "display name must not be empty"},
        {"ann", "Ann", "1234567", "password must be at least 8 characters"},
    };
    for (auto& [username, display_name, password, fault] : cases)
        EXPECT_EQ(create_user(*store, username, display_name, password).error(), fault);
    const auto ann = *create_user(*store, " ann ", " Ann A. ", "password");
    EXPECT_EQ(create_user(*store, "Ann", "Other", "password").error(), "username \"Ann\" is already taken");

    const auto found = verify_user_login(*store, " ANN ", "password");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->username, "ann");
    EXPECT_EQ(found->display_name, "Ann A.");
    EXPECT_TRUE(set_user_password(*store, ann, "new password"));
    EXPECT_FALSE(verify_user_login(*store, "ann", "password"));
    EXPECT_FALSE(verify_user_login(*store, "bob", "new password"));
    EXPECT_FALSE(verify_user_login(*store, "", "new password"));
}

}  // namespace
