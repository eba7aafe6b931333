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
