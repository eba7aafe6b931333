/*
 * Packs archives into a scratch folder, opens and extracts them again, and compares the files or
 * the error text. The tests go through the fixture: writer supplies keys and manifest, pack writes
 * the archive, and fault reports the first error of opening or extracting, or an empty string.
 * Damage is made by changing bytes of a packed archive and writing it back to the same path. A
 * sample file and a signing script check the format against archives not written by CartWriter
 * alone.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "tests/support/folders.h"
#include "tests/support/scratch.h"
#include "vorexcart/reader.h"
#include "vorexcart/writer.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"

using namespace vorex;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

namespace fs = std::filesystem;

class Cart : public testing::Test {
protected:
    // The spaces around the id are deliberate: a later test expects to read back "pong" without
    // them.
    CartWriter writer() const {
        return CartWriter({.manifest = {.gameId = " pong "}, .signing_seed = seed, .game_secret = secret});
    }
    // Each call replaces the archive of the one before. The stream is closed when this returns, so
    // callers can read the complete file.
    fs::path pack(const CartWriter& writer) const {
        std::ofstream out(archive, std::ios::binary);
        const auto done = writer.write(out);
        EXPECT_TRUE(done) << done.error();
        return archive;
    }
    /// What comes of opening and extracting: the first fault, or nothing.
    std::string fault(const CartKeys& keys, std::uint64_t most = 1 << 30) const {
        // Keys that hold just the secret leave the signature unchecked, which the tests of damaged
        // archives depend on.
        const auto cart = open_cart_file(archive, keys);
        if (!cart) return cart.error();
        const auto done = extract_cart_files(*cart, unpacked, most);
        return done ? "" : done.error();
    }

    // The fixed seed makes public_key_of(seed) the matching key throughout, while the secret is
    // new for each test.
    const std::string seed = std::string(32, 's'), secret = random_bytes(32);
    const ScratchFolder folder;
    // These are built from folder and must stay declared after it. The folder "made" does not
    // exist at first, so extraction has to create parents, and a path that climbs out of unpacked
    // still ends inside the scratch folder.
    const fs::path archive = folder / "pong.vorexcart", unpacked = folder / "made" / "unpacked";
};

TEST_F(Cart, IsSignedByTheScriptWithAKeyOfOnesOwn) {
    const std::string key = folder / "key.pem", hex = folder / "public";
    pack(writer());
    // The script signs the archive in place and prints the public key in hex, which the shell
    // sends to a file. The tool openssl must be on the path.
    const std::string command = "openssl genpkey -algorithm ed25519 -out '" + key + "' && '" + source_folder() +
                                "/scripts/sign-cart.sh' '" + archive.string() + "' '" + key + "' > '" + hex + "'";
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::string printed;
    std::ifstream(hex) >> printed;
    EXPECT_EQ(fault({secret, from_hex(printed)}), "");
    // The new signature has replaced the writer's, so the old key no longer fits.
    EXPECT_THAT(fault({secret, public_key_of(seed)}), HasSubstr("Invalid signature"));
}

TEST_F(Cart, GivesBackTheFolderThatWasPacked) {
    // The sizes cover no bytes, exactly 1 MiB, one byte more, and a long text that compresses
    // well.
    const std::pair<const char*, std::string> files[] = {
        {"main.bas", "PRINT \"hi\""},
        {"empty", ""},
        {"deep/er/one chunk", random_bytes(1 << 20)},
        {"deep/er/two..chunks.PNG", random_bytes((1 << 20) + 1)},
        {"deep/many.txt", std::string(5'000'000, 'x')},
    };
    const auto game = folder / "game";
    for (auto& [name, content] : files) put_file(game / name, content);
    // The filter passed to add_directory names only secret.db, so the two dot entries must be left
    // out by add_directory itself.
    for (const char* name : {"secret.db", ".env", "deep/.git/config"}) put_file(game / name, "passwords");
    put_file(folder / "elsewhere", "not of the game");
    fs::create_symlink(folder / "elsewhere", game / "link");
    // This link leads to a folder that contains the game, so following it would go round in
    // circles.
    fs::create_directory_symlink(folder, game / "deep/link");

    auto packer = writer();
    ASSERT_TRUE(packer.add_directory(game, [](const fs::path& path) { return path.filename() == "secret.db"; }));
    pack(packer);
    // The random files alone take 2,097,153 bytes, which leaves about 100,000 for the rest. The
    // 5,000,000 equal letters fit only when compressed.
    EXPECT_LT(fs::file_size(archive), 2'200'000u);  // what can be compressed is
    ASSERT_EQ(fault({secret, public_key_of(seed)}), "");

    std::size_t found = 0;
    for (auto& entry : fs::recursive_directory_iterator(unpacked)) found += entry.is_regular_file();
    // The count catches files that should have stayed out, which the comparison by name would not
    // notice.
    EXPECT_EQ(found, std::size(files));
    for (auto& [name, content] : files) EXPECT_TRUE(file_content(unpacked / name) == content) << name;
    EXPECT_EQ(open_cart_file(archive, {secret})->manifest.gameId, "pong");
}

TEST_F(Cart, OpensWhatOthersWrote) {
    std::string others_secret(32, '\0');
    // The sample was encrypted with the bytes 0 to 31 as its secret, so this must not change.
    for (int i = 0; i < 32; ++i) others_secret[i] = char(i);
    const auto cart =
        open_cart_file(source_folder() + "/tests/vorexcart/sample.vorexcart", {others_secret, public_key_of(seed)});
    ASSERT_TRUE(cart) << cart.error();
    EXPECT_EQ(cart->manifest.name, "Größe");
    const auto left_out = extract_cart_files(*cart, unpacked);
    ASSERT_TRUE(left_out) << left_out.error();
    // Extraction goes on past names with a ".." segment and returns them. The last one needs its
    // length of 9, since the zero byte would end a plain literal after four characters.
    EXPECT_THAT(*left_out, ElementsAre("../out", "x/../../out", "x/..", std::string("x/..\0/out", 9)));
    EXPECT_EQ(file_content(unpacked / "maps/first level.txt"), "stored in two chunks");
    EXPECT_EQ(file_content(unpacked / "song.mid").size(), 3002u);
    EXPECT_EQ(file_content(unpacked / "a..b"), "two dots in a name");
    EXPECT_EQ(file_content(unpacked / "..foo"), "and at its beginning");
    EXPECT_EQ(file_content(unpacked / "cut"), "only this");
    EXPECT_FALSE(fs::exists(unpacked / "out") || fs::exists(folder / "out") || fs::exists(folder / "made/out"));
}

TEST_F(Cart, RefusesWhatIsDamaged) {
    auto packer = writer();
    packer.add_file("first", "stays"), packer.add_file("second", "breaks");
    const auto good = file_content(pack(packer));
    // This comes to 130, where the length of the second file's chunk begins. It depends on "stays"
    // having five letters.
    const std::size_t second = 96 + 4 + 5 + 16 + 9;  // a Zstandard frame adds nine bytes to a few
    const auto put = [&](std::size_t at, std::string_view bytes) {
        auto changed = good;
        // As many bytes are replaced as are put in, so the later offsets stay true.
        return changed.replace(at, bytes.size(), bytes);
    };
    const auto flip = [&](std::size_t at) { return put(at, std::string(1, char(~good[at]))); };
    const struct {
        std::string bytes, fault;
    } cases[] = {
        {good, ""},
        {good.substr(0, good.size() - 64), ""},
        {good.substr(0, 95), "Invalid format: VorexCart file too small"},
        {put(0, "vorx"), "Invalid format: Invalid VorexCart file: bad magic bytes"},
        {put(8, "\1"), ""},
        {put(8, "\3"), "Invalid format: Unsupported VorexCart version: 3"},
        {put(31, "\1"), "Invalid format: Metadata section extends beyond file"},
        {put(23, "\xff"), "Invalid format: Metadata section extends beyond file"},
        {put(24, std::string("\x0b\0", 2)), "Invalid format: Metadata section too small"},
        {put(40, "salt"), "Decryption failed: "},
        {flip(good.size() - 70), "Decryption failed: "},
        {put(second, "\xff\xff"), "Invalid format: Unexpected end of data reading chunk"},
        {flip(second + 9), "Decryption failed: "},
    };
    for (auto& [bytes, expected] : cases) {
        fs::remove_all(unpacked);
        put_file(archive, bytes);
        const auto found = fault({secret});
        // Every string starts with an empty one, so success needs its own test. Failures are
        // compared by their beginning only.
        EXPECT_TRUE(expected.empty() ? found.empty() : found.starts_with(expected)) << found << "\n" << expected;
    }
    // This looks at what the last case left behind, so the case that damages the second chunk must
    // stay last. The first file was already written by then.
    EXPECT_EQ(file_content(unpacked / "first"), "stays");
    EXPECT_FALSE(fs::exists(unpacked / "second"));
    put_file(archive, good);
    EXPECT_THAT(fault({random_bytes(32)}), HasSubstr("Decryption failed: "));
    EXPECT_EQ(open_cart_file(folder / "none", {secret}).error(), "IO error: No such file or directory");
    EXPECT_EQ(open_cart_file(folder, {secret}).error(), "IO error: Is a directory");
}

TEST_F(Cart, ChecksTheSignatureWhenItKnowsTheKey) {
    auto packer = writer();
    packer.add_file("main.bas", "");
    const auto good = file_content(pack(packer));
    const auto unsigned_text = "Invalid signature: the archive is not signed with the configured key";
    EXPECT_EQ(fault({secret, public_key_of(seed)}), "");
    EXPECT_EQ(fault({secret, public_key_of(random_bytes(32))}), unsigned_text);
    // Two places in the 96-byte header and the last byte of the signature. The error is about the
    // signature and not about the format or decryption, so that check has to come first.
    for (const std::size_t at : {std::size_t(12), std::size_t(64), good.size() - 1}) {
        auto changed = good;
        changed[at] ^= 1;
        put_file(archive, changed);
        EXPECT_EQ(fault({secret, public_key_of(seed)}), unsigned_text) << at;
    }
    put_file(archive, good.substr(0, good.size() - 1));
    EXPECT_EQ(fault({secret, public_key_of(seed)}), unsigned_text);
}

TEST_F(Cart, UnpacksOnlySoMuch) {
    auto packer = writer();
    packer.add_file("a", std::string(600, 'a')), packer.add_file("b", std::string(400, 'b'));
    pack(packer);
    // The files hold 600 + 400 = 1000 bytes, so 1000 is just allowed. At 999 not even the first
    // file is written, although it would fit, so the sum is checked before extraction.
    EXPECT_EQ(fault({secret}, 999), "Invalid format: the archive unpacks to more than 999 bytes");
    EXPECT_FALSE(fs::exists(unpacked));
    EXPECT_EQ(fault({secret}, 1000), "");
}

TEST_F(Cart, CompressesWhatIsNotCompressedYet) {
    // The last extension of the file name decides, in either case of letters: a.zip.txt is
    // compressed, and so is a readme in a folder called assets.png.
    const std::pair<const char*, int> cases[] = {
        {"\\Sprites\\hero.PNG", 0}, {"Makefile", 1}, {"assets.png/readme", 1}, {"a.zip.txt", 1}, {"//x.zst", 0}};
    auto packer = writer();
    for (auto& [path, compressed] : cases) packer.add_file(path, "text");
    // The explicit option outweighs the extension, and four bytes in chunks of three make two
    // chunks.
    packer.add_file("forced.png", "text", {.compress = true, .chunk_size = 3});
    pack(packer);
    const auto files = open_cart_file(archive, {secret})->manifest.files;
    for (std::size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(files[i].compressionType, cases[i].second) << i;
    EXPECT_EQ(files[0].virtualPath, "Sprites/hero.PNG");
    EXPECT_EQ(files[4].virtualPath, "x.zst");
    EXPECT_EQ(files[5].compressionType, 1);
    EXPECT_EQ(files[5].chunkCount, 2u);
    EXPECT_EQ(fault({secret}), "");

    // The blank id is reported by write and not by the constructor, which has no way to return an
    // error.
    std::ostringstream out;
    EXPECT_EQ(
        CartWriter({.manifest = {.gameId = " \t"}, .signing_seed = seed, .game_secret = secret}).write(out).error(),
        "Crypto error: game_id is required and cannot be empty");
}

}  // namespace
