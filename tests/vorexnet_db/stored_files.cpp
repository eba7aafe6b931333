/*
 * Checks a file loader that lays one owner's saved files, kept in a database, over folders that
 * come with a game. Loaders made for the same store share its content, so several tests write
 * through one and read through another to show that the content is in the database and not in the
 * loader. The first fixture gives its loaders two folders to fall back on; the second gives none
 * and runs its tests on both databases. Quotas, path rules and failures are mostly checked by the
 * text of their errors.
 */
#include "vorexcore/vorexnet_db/stored_files.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "both_databases.h"

using namespace vorex;
using testing::ElementsAre;

namespace {

using Content = FileLoader::Content;

// One in-memory store serves all loaders of a test, which differ by owner and quota. s.txt lies in
// both folders, and as storage is listed before game, its text wins: players without a file of
// their own read "older release's".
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
    // The host is the owner without a name, separate from the players, so neither of the two
    // writes below replaces the other.
    const auto host = files(FileOwner()), ann = files(FileOwner{"local:1"}), bob = files(FileOwner{"local:2"});
    EXPECT_TRUE(host->write("s.txt", "host's", Content::text));
    // Written with a backslash and read with a slash below: both spellings have to end up as the
    // same stored name.
    EXPECT_TRUE(ann->write(".\\s.txt", "Ann's", Content::text));
    EXPECT_EQ(*host->read_text("s.txt"), "host's");
    EXPECT_EQ(*ann->read_text("./s.txt"), "Ann's");
    EXPECT_EQ(*bob->read_text("s.txt"), "older release's");
    EXPECT_EQ(*bob->read_text("maps/1"), "one");
    // Gives "Ann" of "Ann's", "older" of "older release's", and all of "one", as 9 is more than
    // that file has.
    EXPECT_EQ(*ann->read_start("s.txt", 3) + *bob->read_start("s.txt", 5) + *bob->read_start("maps/1", 9),
              "Annolderone");
    EXPECT_EQ(bob->read_text("none").error(), "Cannot read 'none': No such file or directory");
    EXPECT_TRUE(bob->exists("only"));
    // A folder is no file. The last path does point at a file on the disk, but one outside the
    // folders that are searched, so it counts as not there.
    EXPECT_FALSE(bob->exists("maps") || bob->exists("none") || bob->exists("../game/s.txt"));
    EXPECT_EQ(*files(FileOwner{"local:1"})->read_text("s.txt"), "Ann's");
}

TEST_F(StoredFilesTest, ArentTakenForMissingWhileTheStoreFails) {
    // A database in a file, because the table is dropped through a second connection, which has to
    // reach the same data.
    const std::string database = folder / "away.db";
    const auto ann = make_stored_files(opened({.address = database}), FileOwner{"local:1"}, {}, {});
    EXPECT_FALSE(ann->exists("save"));
    ASSERT_TRUE((*open_sqlite(database))->query("DROP TABLE player_storage", {}));
    // When the store can't answer, exists says yes, so a caller won't take a save that couldn't be
    // looked up for one that isn't there. find then gives a failure, not a result that holds
    // nothing.
    EXPECT_TRUE(ann->exists("save"));
    EXPECT_FALSE(ann->find("save", Content::text));
}

// A change is given nothing when the file doesn't exist, and this one then starts from an empty
// text. It holds its own copy of more, so it can outlive the caller's string.
FileLoader::Change added(const std::string& more) {
    return [more](std::optional<std::string> content) -> Result<std::string> { return content.value_or("") + more; };
}

TEST_F(StoredFilesTest, AreAddedToWhatTheGameHas) {
    const auto ann = files(FileOwner{"local:1"}, 20);
    // The change starts from the game's text, but its result is saved as Ann's own, so Bob still
    // reads "one" below.
    EXPECT_TRUE(ann->change("maps/1", Content::text, added(", two")));
    EXPECT_TRUE(ann->change("new", Content::text, added("x")));
    EXPECT_EQ(*ann->read_text("maps/1"), "one, two");
    EXPECT_EQ(*ann->read_text("new"), "x");
    EXPECT_EQ(*files(FileOwner{"local:2"})->read_text("maps/1"), "one");
    // maps/1 has 8 bytes and new has 1. Twelve more letters give 20 + 1 = 21, since the old 8 are
    // replaced and not counted twice.
    EXPECT_THAT(ann->change("maps/1", Content::text, added("12 letters..")).error(),
                testing::HasSubstr("write would push total to 21 bytes (cap 20 bytes)"));
}

TEST_F(StoredFilesTest, AreListedWithTheGames) {
    const auto host = files(FileOwner());
    EXPECT_TRUE(host->write("new.txt", "", Content::text) && host->write("maps/2", "", Content::text) &&
                host->write("saves/1", "", Content::text));
    // Folders and .hidden are left out, and s.txt comes once though two folders have it.
    for (const auto top : {"", ".", "/", "./"}) EXPECT_THAT(*host->list(top), ElementsAre("new.txt", "only", "s.txt"));
    EXPECT_THAT(*host->list("maps"), ElementsAre("1", "2"));
    // This directory exists in the store alone, as part of a saved file's name.
    EXPECT_THAT(*host->list("saves/"), ElementsAre("1"));
    EXPECT_EQ(host->list("none").error(), "Directory 'none' does not exist");
    EXPECT_EQ(host->list("../game").error(), "Path traversal not allowed: ../game");
}

TEST_F(StoredFilesTest, SayWhatCannotBeSaved) {
    const auto ann = files(FileOwner{"local:1"}, 4);
    EXPECT_EQ(ann->write("../s.txt", "", Content::text).error(),
              "Storage path \"../s.txt\" attempts a parent-directory traversal");
    EXPECT_EQ(ann->read("/etc/passwd").error(), "Absolute paths not allowed: /etc/passwd");
    // The quota counts what is stored, so 3 bytes already fill the cap of 4 and a single letter
    // more makes 5.
    EXPECT_TRUE(ann->write("a", "123", Content::bytes));  // four letters of Base64
    EXPECT_EQ(ann->write("b", "1", Content::text).error(),
              "Player 'local:1' storage quota exceeded: write would push total to 5 bytes (cap 4 bytes)");

    // An owner that couldn't be found out stops writing, with its own error, but not reading from
    // the folders.
    const auto nobody = files(Failure{"nobody is there"});
    EXPECT_EQ(nobody->write("a", "", Content::text).error(), "nobody is there");
    EXPECT_EQ(*nobody->read_text("s.txt"), "older release's");
}

class SavedContent : public OnBothDatabases {
protected:
    std::shared_ptr<FileLoader> files() { return make_stored_files(open(), FileOwner(), {}, {}); }
};
ON_BOTH_DATABASES(SavedContent);

TEST_P(SavedContent, ComesBackHoweverItIsWrittenAndRead) {
    // Two kinds to write with, two to change with and five contents make 20 names, each with a
    // twin ending in "+".
    constexpr Content kinds[] = {Content::text, Content::bytes};
    // The first looks like Base64, and a database takes the last two for no text.
    const std::string contents[] = {"1000", "day 1\n", "", std::string("a\0b", 3), "\xff\xfe"};
    const auto for_each_way = [&](const auto& check) {
        for (const Content first : kinds)
            for (const Content then : kinds)
                for (std::size_t i = 0; i < std::size(contents); ++i)
                    check(fmt::format("{}{}{}", int(first), int(then), i), contents[i], first, then);
    };
    const auto before = files();
    for_each_way([&](const std::string& name, const std::string& content, Content first, Content then) {
        EXPECT_TRUE(before->write(name, content, first));
        // "2000" could be taken for Base64 too. With the first content the file must end as
        // "20001000", whichever kinds wrote and changed it.
        EXPECT_TRUE(before->write(name + "+", "2000", first));
        EXPECT_TRUE(before->change(name + "+", then, added(content)));
    });
    const auto after = files();
    for_each_way([&](const std::string& name, const std::string& content, Content, Content) {
        for (const Content kind : kinds) {
            EXPECT_EQ(**after->find(name, kind), content) << name;
            EXPECT_EQ(**after->find(name + "+", kind), "2000" + content) << name;
        }
    });
}

TEST_P(SavedContent, KeepsWhatManyAddAtOnce) {
    std::vector<std::jthread> writers;
    // Two loaders with five threads each add ten lines: 100 lines of 5 bytes. A change that read
    // old content and overwrote another's line would leave the log shorter.
    for (const auto& server : {files(), files()})  // of one database
        for (int writer = 0; writer < 5; ++writer)
            writers.emplace_back([server] {
                for (int i = 0; i < 10; ++i) EXPECT_TRUE(server->change("log", Content::text, added("line\n")));
            });
    // Destroying the threads joins them, so the log is complete before it is measured.
    writers.clear();
    EXPECT_EQ(files()->read_text("log")->size(), 100 * 5u);
}

}  // namespace
