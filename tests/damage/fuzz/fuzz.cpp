// Searches for input that one reader of ../readers.h can't take, led by which code each input reaches:
//   READER=Pictures build/fuzz/bin/fuzz FOLDER -max_total_time=300
// keeps what reached something new in FOLDER, which it makes and fills with good input. Given a file that it left
// behind after a crash, it runs just that.
#include <cstdint>
#include <cstdio>
#include <cstdlib>

#include "tests/damage/readers.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

const Reader& wanted_reader() {
    const char* name = std::getenv("READER");
    for (const Reader& reader : readers)
        if (name && std::string_view(name) == reader.name) return reader;
    std::fputs("READER must be one of these:", stderr);
    for (const Reader& reader : readers) std::fprintf(stderr, " %s", reader.name);
    std::fputs("\n", stderr);
    std::exit(2);
}

}  // namespace
}  // namespace vorex

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    const vorex::Reader& reader = vorex::wanted_reader();
    if (*count < 2 || std::filesystem::exists((*arguments)[1])) return 0;
    const std::filesystem::path folder = (*arguments)[1];
    int number = 0;
    for (const std::string& input : reader.good()) vorex::put_file(folder / std::to_string(++number), input);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    static const vorex::Reader& reader = vorex::wanted_reader();
    static const vorex::ScratchFolder scratch;
    reader.read(std::string(reinterpret_cast<const char*>(bytes), size), scratch);
    return 0;
}
