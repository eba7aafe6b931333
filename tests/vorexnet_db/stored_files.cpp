#include "vorexcore/vorexnet_db/stored_files.h"
#include "tests/support/scratch.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

using namespace vorex;
using testing::ElementsAre;

namespace {

using Content = FileLoader::Content;

class StoredFilesTest : public testing::Test {
protected:
    StoredFilesTest() {
        for (const auto& [path, text] : {std::pair("game/s.txt", "game's"),
                                         {"game/maps/1", "one"},
                                         {"game/.hidden", ""},
                                         {"storage/s.txt", "older release's"},
                                         {"storage/only", "there"}})
            put_file(folder / path, text);
    }

    std::shared_ptr<FileLoader> files(Result<FileOwner> owner, std::optional<std::uint64_t> quota = {}) const {
        return make_stored_files(store, std::move(owner), quota,
                                 {make_folder_loader(folder / "storage"), make_folder_loader(folder / "game")});
    }

    const ScratchFolder folder;
    const std::shared_ptr<ServerStore> store = *open_store({StoreConfig::Backend::sqlite, ":memory:", ""});
};

TEST_F(StoredFilesTest, HideTheGamesFilesFromTheirOwnerOnly) {
    const auto host = files(FileOwner()), ann = files(FileOwner{"local:1"}), bob = files(FileOwner{"local:2"});
    EXPECT_TRUE(host->write("s.txt", "host's", Content::text));
    EXPECT_TRUE(ann->write(".\\s.txt", "Ann's", Content::text));
    EXPECT_EQ(*host->read_text("s.txt"), "host's");
    EXPECT_EQ(*ann->read_text("./s.txt"), "Ann's");
    EXPECT_EQ(*bob->read_text("s.txt"), "older release's");
    EXPECT_EQ(*bob->read_text("maps/1"), "one");
    EXPECT_EQ(bob->read_text("none").error(), "Cannot read 'none': No such file or directory");
    EXPECT_TRUE(bob->exists("only"));
    EXPECT_FALSE(bob->exists("maps") || bob->exists("none") || bob->exists("../game/s.txt"));
    EXPECT_EQ(*files(FileOwner{"local:1"})->read_text("s.txt"), "Ann's");
}

TEST_F(StoredFilesTest, ComeBackAsTheyWereWritten) {
    const auto host = files(FileOwner());
    const std::string image("SQLite format 3\0\xff", 17);
    EXPECT_TRUE(host->write("game.db", image, Content::bytes));
    EXPECT_TRUE(host->write("word", "save", Content::text));  // looks like Base64
    EXPECT_TRUE(host->write("map.json", "{}", Content::text));
    EXPECT_EQ(*host->read("game.db"), image);
    EXPECT_EQ(*host->read_text("word"), "save");
    EXPECT_EQ(*host->read("map.json"), "{}");
}

TEST_F(StoredFilesTest, AreListedWithTheGames) {
    const auto host = files(FileOwner());
    EXPECT_TRUE(host->write("new.txt", "", Content::text) && host->write("maps/2", "", Content::text) &&
                host->write("saves/1", "", Content::text));
    for (const auto top : {"", ".", "/", "./"}) EXPECT_THAT(*host->list(top), ElementsAre("new.txt", "only", "s.txt"));
    EXPECT_THAT(*host->list("maps"), ElementsAre("1", "2"));
    EXPECT_THAT(*host->list("saves/"), ElementsAre("1"));
    EXPECT_EQ(host->list("none").error(), "Directory 'none' does not exist");
    EXPECT_EQ(host->list("../game").error(), "Path traversal not allowed: ../game");
}

TEST_F(StoredFilesTest, SayWhatCannotBeSaved) {
    const auto ann = files(FileOwner{"local:1"}, 4);
    EXPECT_EQ(ann->write("../s.txt", "", Content::text).error(),
              "Storage path \"../s.txt\" attempts a parent-directory traversal");
    EXPECT_EQ(ann->read("/etc/passwd").error(), "Absolute paths not allowed: /etc/passwd");
    EXPECT_TRUE(ann->write("a", "123", Content::bytes));  // four letters of Base64
    EXPECT_EQ(ann->write("b", "1", Content::text).error(),
              "Player 'local:1' storage quota exceeded: write would push total to 5 bytes (cap 4 bytes)");

    const auto nobody = files(Failure{"nobody is there"});
    EXPECT_EQ(nobody->write("a", "", Content::text).error(), "nobody is there");
    EXPECT_EQ(*nobody->read_text("s.txt"), "older release's");
}

}  // namespace
