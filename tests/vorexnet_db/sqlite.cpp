// What only a store in a file has to get right.
#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>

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

/// In a process of its own, which sees a disk of 50 MB in place of the folder. Skips the test where that isn't allowed.
void on_small_disk(const std::filesystem::path& folder, const std::function<void()>& test) {
    constexpr int not_allowed = 77;
    const auto take_rights = [user = geteuid(), group = getegid()] {
        if (unshare(CLONE_NEWNS) == 0) return true;
        if (unshare(CLONE_NEWUSER | CLONE_NEWNS)) return false;
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
        return true;
    };
    const pid_t child = fork();
    if (child == 0) {
        if (!take_rights() || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
            mount("none", folder.c_str(), "tmpfs", 0, "size=50m"))
            _exit(not_allowed);
        EXPECT_NO_THROW(test());
        _exit(testing::Test::HasFailure());
    }
    int status = -1;
    waitpid(child, &status, 0);
    if (status == not_allowed << 8) GTEST_SKIP() << "no disk can be mounted here";
    EXPECT_EQ(status, 0);
}

void fill(const std::filesystem::path& folder) {
    for (std::ofstream file(folder / "of others", std::ios::app); file << std::string(4096, 'x') << std::flush;)
        continue;
}

TEST_F(Sqlite, GoesOnSavingOnAFullDisk) {
    on_small_disk(folder, [&] {
        const std::string text(3000, 'x');
        int saves = 0;
        const auto save_on = [&](ServerStore& store) {
            for (int i = 0; i < 500; ++i) {
                ASSERT_TRUE(store.save_file({"ann"}, "save", text + std::to_string(++saves)));
                if (i % 5 == 0) { ASSERT_TRUE(store.save_file({"bob"}, "new " + std::to_string(saves), text)); }
                EXPECT_TRUE(store.setting_set("key", std::to_string(saves)));
            }
        };
        const auto was_kept = [&](ServerStore& store) {
            return store.load_file({"ann"}, "save")->value_or("") == text + std::to_string(saves) &&
                   store.setting_get("key")->value_or("") == std::to_string(saves);
        };
        {
            const auto store = opened({.address = file()});
            save_on(*store);
            // What doesn't fit is refused, and takes nobody else's room.
            EXPECT_EQ(store->save_file({"eve"}, "large", std::string(60 << 20, 'x')).error(), "the disk is full");
            EXPECT_TRUE(store->save_file({"eve"}, "large", std::string(10 << 20, 'x')));
            save_on(*store);
            fill(folder);
            save_on(*store);
            EXPECT_FALSE(store->save_file({"eve"}, "larger", std::string(10 << 20, 'x')));
            save_on(*store);
        }
        fill(folder);
        {
            const auto store = opened({.address = file()});
            EXPECT_TRUE(was_kept(*store));
            save_on(*store);
        }
        // Nothing is left that could be given back.
        std::filesystem::remove(file() + "-reserve");
        fill(folder);
        const auto store = opened({.address = file()});
        EXPECT_TRUE(was_kept(*store));
        std::filesystem::remove(folder / "of others");
        save_on(*store);
        EXPECT_TRUE(was_kept(*store));
    });
}

TEST_F(Sqlite, SaysWhyItDoesNotOpen) {
    EXPECT_THAT(open_store({StoreConfig::Backend::sqlite, "/proc/no/vorexnet.db", ""}).error(),
                HasSubstr("create_dir_all /proc/no: "));
    EXPECT_THAT(open_store({StoreConfig::Backend::sqlite, folder, ""}).error(),
                HasSubstr("open sqlite " + folder.string() + ": "));
    opened({.address = file()});
    EXPECT_THAT(open_store({StoreConfig::Backend::sqlite, "file:" + file() + "?mode=ro", ""}).error(),
                HasSubstr("attempt to write a readonly database"));
    const std::filesystem::path other = folder / "notes.txt";  // it isn't ours, and stays open to all
    std::ofstream(other) << "what to buy";
    std::filesystem::permissions(other, std::filesystem::perms(0644));
    EXPECT_EQ(open_store({StoreConfig::Backend::sqlite, other, ""}).error(),
              "open sqlite " + other.string() + ": file is not a database");
    EXPECT_EQ(std::filesystem::status(other).permissions(), std::filesystem::perms(0644));
}

}  // namespace
