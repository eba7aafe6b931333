/*
 * Checks what becomes of names and passwords before they are stored. Storage paths are brought
 * into one form or refused with a reason, and table prefixes are limited to a few plain
 * characters. Passwords are hashed with Argon2id, and older hashes must go on working however the
 * accents were typed.
 */
#include "vorexcore/vorexnet_db/names.h"

#include <gtest/gtest.h>

#include "vorexcore/vorexnet_db/passwords.h"

using namespace vorex;

TEST(Names, GiveStoragePathsOneForm) {
    // A row has either a normal form or a fault. Only a whole part `..` counts as traversal, so
    // `a..b` and `...` pass. Backslashes count as slashes, which makes `\etc` absolute, and the
    // faults quote the path as it was given.
    const struct {
        std::string path, normal, fault;
    } cases[] = {
        {" saves\\level.txt\u00a0\n", "saves/level.txt", ""},
        {"a/./b//c/", "a/b/c", ""},
        {"a..b/...", "a..b/...", ""},
        {"\u3000 \t", "", "Storage path is empty"},
        {"/etc/x", "", "Storage path \"/etc/x\" must be relative"},
        {"\\etc", "", "Storage path \"\\etc\" must be relative"},
        {"a/../b", "", "Storage path \"a/../b\" attempts a parent-directory traversal"},
        {" ..", "", "Storage path \" ..\" attempts a parent-directory traversal"},
        {"./", "", "Storage path \"./\" is empty after normalization"},
    };
    for (auto& [path, normal, fault] : cases) {
        const auto found = normalize_storage_path(path);
        EXPECT_EQ(found ? *found : "", normal) << path;
        EXPECT_EQ(found ? "" : found.error(), fault) << path;
    }
}

TEST(Names, LetOnlyPlainPrefixesIntoTheSql) {
    const std::string longest(32, 'x');
    for (const auto& good : {std::string(), std::string("Game_1"), longest}) EXPECT_TRUE(validate_table_prefix(good));
    for (const auto bad : {"game-1", "a b", "ü", "x\"; --"}) EXPECT_FALSE(validate_table_prefix(bad)) << bad;
    // Length is counted in bytes, 32 and two for `ü`, and is reported before the forbidden letter.
    EXPECT_EQ(validate_table_prefix(longest + "ü").error(), "table prefix is too long (34 bytes; max 32)");
}

TEST(Names, FindTheDatabaseInTheHomeFolder) {
    // A copy, because setenv may overwrite the text that getenv points to.
    const std::string home = getenv("HOME");
    setenv("HOME", "/home/ann", 1);
    EXPECT_EQ(default_db_path(), "/home/ann/.config/vorexbasic/vorexnet.db");
    setenv("HOME", home.c_str(), 1);
}

TEST(Passwords, AreKeptAsHashes) {
    const auto hash = *hash_password("correct horse");
    EXPECT_EQ(hash.substr(0, 31), "$argon2id$v=19$m=19456,t=2,p=1$");
    // The prefix, 22 characters for a salt of 16 bytes, a `$`, and 43 for a hash of 32 bytes.
    EXPECT_EQ(hash.size(), 31u + 22 + 1 + 43);
    // A fresh salt makes two hashes of one password differ, so they can't be compared directly.
    EXPECT_NE(hash, *hash_password("correct horse"));
    EXPECT_TRUE(verify_password("correct horse", hash));
    EXPECT_FALSE(verify_password("correct horse ", hash));
    EXPECT_TRUE(verify_password("ange\u0301lique", *hash_password("angélique")));
    // Made elsewhere, with other parameters.
    const std::string other = "$argon2id$v=19$m=256,t=2,p=1$c29tZXNhbHQ$nf65EOgLrQMR/uIPnA4rEsF5h7TKyQwu9U1bMCHGi/4";
    // Cost and salt must be read from the hash itself, not taken from the current settings.
    EXPECT_TRUE(verify_password("password", other));
    for (const auto broken : {"", "password", "$argon2id$", "$argon2id$v=19$m=256,t=2,p=1$c29tZXNhbHQ$"})
        EXPECT_FALSE(verify_password("password", broken)) << broken;
    // Older releases took them as they were typed: this one was "e\u0301e\u0301é".
    const std::string mixed = "$argon2id$v=19$m=256,t=2,p=1$c29tZXNhbHQ$WAzAquYUllP6hGVRYYjtZIeVzPLs1gJIDiT5qNbzykU";
    // Neither the composed nor the decomposed form gives this mixture, so the password must also
    // be tried as typed.
    EXPECT_TRUE(verify_password("e\u0301e\u0301é", mixed));
    // And this one "e\u0301e\u0301".
    const std::string apart = "$argon2id$v=19$m=256,t=2,p=1$c29tZXNhbHQ$pZn5awVmI7763wXfH/VRRAZCq1GO5Fwu/3VS3r0RXdw";
    // `éé` matches only if its decomposed form is tried as well.
    for (const auto typed : {"éé", "e\u0301e\u0301", "ée\u0301"}) EXPECT_TRUE(verify_password(typed, apart)) << typed;
}
