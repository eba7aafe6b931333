// What only a store in a file has to get right.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "both_databases.h"

using namespace vorex;
using testing::HasSubstr;

namespace {

class Sqlite : public testing::Test {
protected:
    std::string file() const { return folder / "made/on the way/vorexnet.db"; }
    void open() const { opened({.address = file()}); }
    unsigned mode() const { return unsigned(std::filesystem::status(file()).permissions()); }

    const ScratchFolder folder;
};

TEST_F(Sqlite, LetsNobodyElseReadItsFile) {
    const auto before = umask(0);
    open();
    umask(before);
    EXPECT_EQ(mode(), 0600u);
    std::filesystem::permissions(file(), std::filesystem::perms(0644));  // as older releases made it
    open();
    EXPECT_EQ(mode(), 0600u);
    std::filesystem::permissions(file(), std::filesystem::perms(0640));  // a group that its owner lets in
    open();
    EXPECT_EQ(mode(), 0640u);

    // A copy of one that was in use, made as everybody's.
    const auto in_use = opened({.address = file()});
    ASSERT_TRUE(in_use->setting_set("secret", "x"));
    for (const char* ending : {"", "-wal", "-shm"}) {
        std::filesystem::copy(file() + ending, file() + ".copy" + ending);
        std::filesystem::permissions(file() + ".copy" + ending, std::filesystem::perms(0644));
    }
    const auto copy = opened({.address = file() + ".copy"});
    EXPECT_EQ(copy->setting_get("secret")->value_or(""), "x");
    for (const char* ending : {"", "-wal", "-shm"})
        EXPECT_EQ(std::filesystem::status(file() + ".copy" + ending).permissions(), std::filesystem::perms(0600));
}

TEST_F(Sqlite, IsSavedToWhileABackupReadsIt) {
    const auto store = opened({.address = file()});
    const auto backup = *open_sqlite(file());
    ASSERT_TRUE(store->setting_set("key", "old"));
    ASSERT_TRUE(backup->query("BEGIN", {}) && backup->query("SELECT * FROM settings", {}));
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(store->save_file({}, "large", std::string(10 << 20, char('a' + i))));
    EXPECT_TRUE(store->setting_set("key", "new"));
    EXPECT_EQ(backup->query("SELECT value FROM settings", {})->rows[0][0], StoreValue("old"));
    ASSERT_TRUE(backup->query("COMMIT", {}));
    EXPECT_TRUE(store->save_file({}, "large", std::string(10 << 20, 'd')));
    // The log begins anew.
    for (int i = 0; std::filesystem::file_size(file() + "-wal") > 17 << 20; ++i) {
        ASSERT_LT(i, 1000);
        EXPECT_TRUE(store->save_file({}, "large", std::string(10 << 20, char('a' + i % 20))));
    }
}

// Some disks that are reached over a network have no memory to share.
TEST_F(Sqlite, WorksWhereItCanKeepNoLog) {
    open();
    std::filesystem::create_directory(file() + "-shm");
    const auto store = opened({.address = file()});
    EXPECT_TRUE(store->setting_set("key", "value"));
    EXPECT_EQ(opened({.address = file()})->setting_get("key")->value_or(""), "value");
}

TEST_F(Sqlite, SaysWhyItDoesNotOpen) {
    EXPECT_THAT(open_store({StoreConfig::Backend::sqlite, "/proc/no/vorexnet.db", ""}).error(),
                HasSubstr("create_dir_all /proc/no: "));
    EXPECT_THAT(open_store({StoreConfig::Backend::sqlite, folder, ""}).error(),
                HasSubstr("open sqlite " + folder.string() + ": "));
    const std::filesystem::path other = folder / "notes.txt";  // it isn't ours, and stays open to all
    std::ofstream(other) << "what to buy";
    std::filesystem::permissions(other, std::filesystem::perms(0644));
    EXPECT_EQ(open_store({StoreConfig::Backend::sqlite, other, ""}).error(),
              "open sqlite " + other.string() + ": file is not a database");
    EXPECT_EQ(std::filesystem::status(other).permissions(), std::filesystem::perms(0644));
}

}  // namespace
