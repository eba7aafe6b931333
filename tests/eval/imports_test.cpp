#include <gmock/gmock.h>

#include <fstream>

#include "tests/support/scratch.h"
#include "vorexcore/eval/load.h"
#include "vorexerror/report.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;
using testing::EndsWith;
using testing::HasSubstr;

class Imports : public testing::Test {
protected:
    Imports() { fs::create_directories(folder / "lib"); }

    void save(std::string_view name, std::string_view text) const { std::ofstream(folder / name) << text; }
    std::string failure() const {
        const auto read = read_program(folder, "main.bas");
        return read ? "" : read.error();
    }

    const ScratchFolder outside;
    const fs::path folder = outside / "game";
};

TEST_F(Imports, PutTheLinesOfAFileInPlaceOfTheImport) {
    save("main.bas", "a = 1\r\n  import \"lib/one\" ' the first\nb = 2\nIMPORT \"lib/two.inc\"\nIMPORTANT = 3");
    save("lib/one.bas", "c = 1\nIMPORT \"two.inc\"\n");
    save("lib/two.inc.bas", "\nd = 1");
    const auto read = read_program(folder, "main.bas");
    ASSERT_TRUE(read) << read.error();
    EXPECT_EQ(read->text, "a = 1\nc = 1\n\nd = 1\nb = 2\n\nd = 1\nIMPORTANT = 3\n");
    std::string origins;
    for (const auto& [file, line] : read->lines) origins += *file + ":" + std::to_string(line) + " ";
    EXPECT_EQ(origins,
              "main.bas:1 lib/one.bas:1 lib/two.inc.bas:1 lib/two.inc.bas:2 main.bas:3 lib/two.inc.bas:1 "
              "lib/two.inc.bas:2 main.bas:5 ");
}

TEST_F(Imports, StayInsideTheGame) {
    std::ofstream(outside / "secret.bas") << "s = 1\n";
    fs::create_symlink(outside / "secret.bas", folder / "link.bas");
    save("lib/up.bas", "IMPORT \"../fine\"\n");
    save("fine.bas", "f = 1\n");
    const struct {
        const char *name, *failure;
    } cases[] = {
        {"lib/up", ""},
        {"lib\\up", ""},
        {"../secret", "I can't find the file `../secret` — is the path right? (`main.bas` line 1)"},
        {"/etc/passwd", "I can't find the file `/etc/passwd` — is the path right? (`main.bas` line 1)"},
        {"link",
         "I can't find that file — is the path right? (Import file not found: link (tried link.bas)) (`main.bas` line "
         "1)"},
    };
    for (const auto& [name, expected] : cases) {
        save("main.bas", "IMPORT \"" + std::string(name) + "\"\n");
        EXPECT_EQ(failure(), expected);
    }
}

TEST_F(Imports, EndWhereTheyWouldGoOnForEver) {
    save("main.bas", "IMPORT \"a\"\n");
    save("a.bas", "IMPORT \"again\"\n");
    fs::create_symlink("main.bas", folder / "again.bas");
    EXPECT_THAT(failure(), EndsWith("(Circular import detected: again.bas) (`a.bas` line 1)"));

    // Each file imports the next one twice: no circle, but no end within a lifetime.
    for (int i = 0; i < 50; ++i) {
        const std::string next = "IMPORT \"f" + std::to_string(i + 1) + "\"\n";
        save("f" + std::to_string(i) + ".bas", next + next);
    }
    save("f50.bas", "");
    save("main.bas", "IMPORT \"f0\"\n");
    EXPECT_THAT(failure(), HasSubstr("The program is too long with all that it imports"));
}

TEST_F(Imports, NameTheFileOfASyntaxError) {
    save("main.bas", "x = 1\nIMPORT \"part\"\n");
    save("part.bas", "x = 2\ny = (2 + 3\n");
    const auto loaded = load_basic(folder);
    ASSERT_FALSE(loaded);
    EXPECT_THAT(loaded.error(), HasSubstr("**Location:** `part.bas` line 2, column 11"));

    save("main.bas", "IMPORT part\n");
    EXPECT_EQ(load_basic(folder).error(),
              "The `IMPORT` line doesn't look right — it should be: `IMPORT \"filename\"` (`main.bas` line 1)");
}

TEST_F(Imports, ABlockThatIsNeverClosedIsReportedAtTheEndOfItsOwnFile) {
    const struct {
        const char *main, *library, *place;
    } cases[] = {
        {"IMPORT \"lib\"\nFOR i = 1 TO 3\n  x = i\n", "a = 1\nb = 2\nc = 3\nd = 4\n", "`main.bas` line 3,"},
        {"x = 1\nIMPORT \"lib\"\ny = 2\nz = 3\n", "SUB Open()\n  a = 1\n", "`lib.bas` line 2,"},
        {"x = 1\nWHILE x\nIMPORT \"lib\"", "a = 1\n", "`main.bas` line 3,"},
        {"x = (\nIMPORT \"lib\"", "WHILE a\n", "`main.bas` line 1,"},
    };
    for (const auto& [main, library, place] : cases) {
        save("main.bas", main);
        save("lib.bas", library);
        EXPECT_THAT(load_basic(folder, "main.bas").error(), HasSubstr(place));
    }
}

TEST_F(Imports, TheInnermostOpenBlockIsNamed) {
    save("lib.bas", "SUB Whole()\nEND SUB\n");
    const struct {
        const char *main, *begins;
    } cases[] = {
        {"IMPORT \"lib\"\nSUB A()\n  x = 1\n\nSUB B()\nEND SUB\n", "2"},
        {"SUB A()\n  IF x THEN\n    FOR i = 1 TO 3\n    NEXT\nEND SUB\nx = 1\n", "2"},
        {"WHILE x\n  SELECT CASE x\n  CASE 1\n    y = 1\n  END SELECT\nNEXT", "1"},
        {"SUB A()\nBEHAVIOR \"b\"\n  IF x THEN\n    BSTOP\n  END IF\n  BSTOP\nEND SUB", "2"},
        {"x = 1\nTYPE T\n  n AS INTEGER\n", "2"},
    };
    for (const auto& [main, begins] : cases) {
        save("main.bas", main);
        EXPECT_THAT(load_basic(folder).error(), HasSubstr("It begins at `main.bas` line " + std::string(begins) + "."))
            << main;
    }
}

}  // namespace
}  // namespace vorex
