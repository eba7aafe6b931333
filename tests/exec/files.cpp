#include "vorexcore/exec/files.h"

#include "game.h"

namespace vorex {

struct FilesTest : Game {
    /// All lines of a file, or why there are none.
    std::string lines(const char* name) {
        FileHandles& files = *program.files;
        if (auto opened = files.open(9, name, FileMode::Input, *program.loader); !opened) return opened.error();
        std::string all;
        while (!files.at_end(9)) all += "[" + (*files.read_line(9)).value() + "]";
        EXPECT_FALSE(*files.read_line(9));
        EXPECT_TRUE(*files.close(9, *program.loader));
        return all;
    }
    std::string append(const char* name, const char* line) {
        FileHandles& files = *program.files;
        if (auto opened = files.open(8, name, FileMode::Append, *program.loader); !opened) return opened.error();
        EXPECT_TRUE(files.write_line(8, line));
        const auto closed = files.close(8, *program.loader);
        return closed ? load(name) : closed.error();
    }
};

TEST_F(FilesTest, LinesComeBackWithoutTheirEnds) {
    save("windows.txt",
         "\xEF\xBB\xBF"
         "a\r\n\r\nb\n");  // with a byte order mark
    save("empty.txt", "");
    EXPECT_EQ(lines("windows.txt"), "[a][][b]");
    EXPECT_EQ(lines("empty.txt"), "");
    EXPECT_THAT(lines("none.txt"), HasSubstr("Cannot read 'none.txt': "));
}

TEST_F(FilesTest, AppendingKeepsWhatIsThere) {
    EXPECT_EQ(append("log/new.txt", "one"), "one");
    save("log/new.txt", "one\n");
    EXPECT_EQ(append("log/new.txt", "two"), "one\ntwo");
    std::filesystem::create_directory(folder / "folder");
    EXPECT_THAT(append("folder", "lost"), HasSubstr("Cannot read 'folder': ")) << "it is there, but unreadable";
}

TEST_F(FilesTest, AppendingAddsToWhatOthersHaveAppendedMeanwhile) {
    save("log.txt", "one");
    FileHandles& files = *program.files;
    for (const HandleNumber number : {1, 2}) {
        ASSERT_TRUE(files.open(number, "log.txt", FileMode::Append, *program.loader));
        ASSERT_TRUE(files.write_line(number, "line"));
        EXPECT_EQ(files.length(number), 2);
    }
    for (const HandleNumber number : {2, 1}) EXPECT_TRUE(*files.close(number, *program.loader));
    EXPECT_EQ(load("log.txt"), "one\nline\nline");
}

TEST_F(FilesTest, AFileThatCantBeSavedStaysOpen) {
    FileHandles& files = *program.files;
    save("taken", "a file, where a folder should be");
    ASSERT_TRUE(files.open(1, "taken/x.txt", FileMode::Output, *program.loader));
    ASSERT_TRUE(files.write_line(1, "precious"));
    EXPECT_THAT(files.close(1, *program.loader).error(), HasSubstr("Cannot save 'taken/x.txt': "));
    std::filesystem::remove(folder / "taken");
    EXPECT_TRUE(*files.close(1, *program.loader));
    EXPECT_EQ(load("taken/x.txt"), "precious");
    EXPECT_FALSE(*files.close(1, *program.loader));
}

TEST_F(FilesTest, OpenFilesAreSavedWhenTheProgramEnds) {
    ASSERT_TRUE(program.files->open(1, "score.txt", FileMode::Output, *program.loader));
    ASSERT_TRUE(program.files->write_line(1, "7"));
    save("untouched.txt", "stays");
    ASSERT_TRUE(program.files->open(2, "untouched.txt", FileMode::Output, *program.loader));
    save("taken", "a file, so no folder can have its name");
    ASSERT_TRUE(program.files->open(3, "taken/x.txt", FileMode::Output, *program.loader));
    ASSERT_TRUE(program.files->write_line(3, "lost"));
    testing::internal::CaptureStderr();
    program.end();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("Cannot save 'taken/x.txt': "));
    EXPECT_EQ(load("score.txt"), "7");
    EXPECT_EQ(load("untouched.txt"), "stays") << "nothing was written to it";
}

TEST_F(FilesTest, DataBlocksAreReadByValueAndRestored) {
    FileHandles& files = *program.files;
    files.define_data("Palette", {1, "two"});
    save("f.txt", "line");
    ASSERT_TRUE(files.open_data(1, "PALETTE"));
    ASSERT_TRUE(files.open(2, "f.txt", FileMode::Input, *program.loader));
    EXPECT_EQ(display(*files.read_value(1)), "1");
    EXPECT_EQ(display(*files.read_value(1)), "two");
    EXPECT_TRUE(files.at_end(1));
    EXPECT_EQ(files.read_value(1).error(), "Read past end of DATA");
    EXPECT_TRUE(files.read_line(2));
    files.restore({});
    EXPECT_EQ(files.position(1), 0);
    EXPECT_EQ(files.position(2), 1);

    EXPECT_EQ(files.open_data(1, "none").error(), "DATA block 'none' not found") << "said before the number";
    EXPECT_EQ(files.open_data(1, "palette").error(), "Handle #1 already in use");
    EXPECT_EQ(files.write_line(1, "").error(), "Cannot write to DATA block handle #1");
    EXPECT_EQ(files.write_line(2, "").error(), "Handle #2 not open for output");
    EXPECT_EQ(files.write_line(3, "").error(), "Handle #3 not open");
}

TEST_F(FilesTest, FilesDataAndDatabasesShareTheirNumbers) {
    program.files->define_data("D", {});
    ASSERT_TRUE(program.files->open_data(1, "D"));
    ASSERT_TRUE(program.databases->open(2, "new.db", true, *program.loader));
    EXPECT_TRUE(refuse_handle_in_use(context, 2, "OPEN"));
    EXPECT_THAT(errors(), ElementsAre("OPEN: Handle #2 is already open as a database"));
}

TEST_F(FilesTest, NoPathLeadsOutOfTheGame) {
    save("inside/a.txt", "a");
    const auto outside = folder.parent_path();
    std::ofstream(outside / "secret.txt") << "secret";
    std::filesystem::create_symlink(outside, folder / "out");
    std::filesystem::create_symlink("inside", folder / "in");
    std::filesystem::create_symlink(outside / "new.txt", folder / "dangling");
    FileLoader& loader = *program.loader;
    EXPECT_EQ(*loader.read("in/a.txt"), "a");
    EXPECT_EQ(*loader.read(".\\inside/./a.txt"), "a");
    for (const char* path :
         {"/etc/passwd", "../secret.txt", "inside/../../secret.txt", "out/secret.txt", "..\\secret.txt"}) {
        EXPECT_FALSE(loader.read(path)) << path;
        EXPECT_FALSE(loader.exists(path)) << path;
        EXPECT_FALSE(loader.write(path, "x", FileLoader::Content::text)) << path;
    }
    (void)loader.write("dangling", "x", FileLoader::Content::text);
    EXPECT_FALSE(std::filesystem::exists(outside / "new.txt"));
    EXPECT_FALSE(loader.list("out"));
}

TEST_F(FilesTest, ListsPlainFilesInOrder) {
    save("b.txt", "");
    save("a.txt", "");
    save(".hidden", "");
    save("folder/c.txt", "");
    for (const char* whole : {"", ".", "./", "/", " "})
        EXPECT_THAT(*program.loader->list(whole), ElementsAre("a.txt", "b.txt")) << whole;
    EXPECT_THAT(*program.loader->list("folder"), ElementsAre("c.txt"));
    EXPECT_EQ(program.loader->list("none").error(), "Directory 'none' does not exist");
    EXPECT_EQ(program.loader->list("a.txt").error(), "'a.txt' is not a directory");
}

}  // namespace vorex
