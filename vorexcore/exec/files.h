// The numbered files and DATA blocks of a program.
#pragma once
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "vorexcore/exec/loader.h"
#include "vorexcore/value/value.h"

namespace vorex {

class ExecContext;
class Program;
using HandleNumber = std::uint8_t;
enum class FileMode : std::uint8_t { Input, Output, Append };

/// A file is read whole when it is opened, and written whole when it is closed; but what is appended is added to what
/// the file holds by then. DATA blocks are found by name in any letter case; a handle on one reads it value by value.
/// Any thread may use any handle.
class FileHandles {
public:
    FileHandles() = default;
    ~FileHandles();

    void define_data(std::string_view name, std::vector<GameValue> values);
    std::optional<std::vector<GameValue>> data(std::string_view name) const;

    Result<> open_data(HandleNumber number, std::string_view name);
    Result<> open(HandleNumber number, std::string path, FileMode mode, FileLoader& loader);
    /// Saves what was written. On failure the file stays open with all that it holds. False: it wasn't open.
    /// With `cut_short` it is closed in any case, and treated as close_all() does.
    Result<bool> close(HandleNumber number, FileLoader& loader, bool cut_short = false);
    /// Closes all; answers what could not be saved. Of a program that was cut short, what was opened FOR OUTPUT may be
    /// a fragment, and replaces no file.
    std::vector<std::string> close_all(FileLoader& loader, bool cut_short = false);

    Result<> write_line(HandleNumber number, std::string line);
    /// Nothing at the end of the file.
    Result<std::optional<std::string>> read_line(HandleNumber number);
    Result<GameValue> read_value(HandleNumber number);
    /// Reads a DATA block from its start again, or all of them.
    void restore(std::optional<HandleNumber> number);

    enum class Kind : std::uint8_t { none, file, data };
    Kind kind(HandleNumber number) const;
    bool at_end(HandleNumber number) const;

    // What a handler or thread has opened is its own until it closes that or ends, and others wait to open that number.
    // What the main program has opened stays open.

    /// Waits while the number is another thread's, but not for one that waits for this thread; then it is this one's.
    void take(HandleNumber number, const ExecContext& thread);
    void give_back(HandleNumber number);
    std::vector<HandleNumber> taken_by(const ExecContext& thread) const;

    // A script's own file objects hold what they save until they are closed. They are noted, so that a server which has
    // to end without them can name the files, and so that what a stop has left open replaces no newer save.

    /// Those of one program, or of all that save the same files.
    struct Writers {
        struct Writer {
            const FileHandles* program;
            std::string path;
            std::uint64_t number;      // the later opened, the higher
            bool is_outdated = false;  // a later one has saved the file
        };
        std::mutex lock;
        std::map<const void*, Writer> open;
        std::uint64_t opened = 0;
    };
    /// To be called before anything is opened.
    void share(std::shared_ptr<Writers> with) { writers = std::move(with); }
    void note_writer(const void* writer, std::string path);
    void forget_writer(const void* writer);
    /// Whatever was opened there before is outdated now: before this writer, or at all.
    void note_save(std::string_view path, const void* writer = nullptr);
    bool is_outdated(const void* writer) const;
    std::vector<std::string> noted_files() const;

    // -1 when it isn't open.
    std::int64_t position(HandleNumber number) const;
    std::int64_t length(HandleNumber number) const;

private:
    struct File {
        std::string path;
        std::vector<std::string> lines;
        std::size_t lines_before = 0;  // that were there when it was opened FOR APPEND
        FileMode mode = FileMode::Input;
        bool modified = false;
    };
    struct Data {
        std::string name;
    };
    struct Handle {
        std::variant<File, Data> content;
        std::size_t position = 0;
    };
    Handle* find(HandleNumber number);
    const Handle* find(HandleNumber number) const { return const_cast<FileHandles*>(this)->find(number); }
    const std::vector<GameValue>* values_of(const Handle& handle) const;
    Result<> save(const Handle& handle, FileLoader& loader, bool cut_short = false) const;

    mutable std::mutex lock;
    std::map<std::string, std::vector<GameValue>> blocks;  // by name in capitals
    std::map<HandleNumber, Handle> handles;

    bool waits_for(const ExecContext* one, const ExecContext& other) const;
    mutable std::mutex takers_lock;
    std::condition_variable_any given_back;
    std::map<HandleNumber, const ExecContext*> takers;
    std::map<const ExecContext*, HandleNumber> waiting;

    std::shared_ptr<Writers> writers = std::make_shared<Writers>();
};

/// Replaces a whole file, or adds to its end. What was opened there before, and isn't yet saved, is outdated then.
Result<> write_file(const Program& program, std::string_view path, std::string_view content,
                    FileLoader::Content kind = FileLoader::Content::text, bool at_end = false,
                    const void* writer = nullptr);

// Files, DATA blocks and databases share the numbers from 1 to 255.

/// "a file", "a DATA block" or "a database"; empty when the number is free.
std::string_view what_holds(const Program& program, HandleNumber number);
/// Reports a number that is taken, and answers whether it was.
bool refuse_handle_in_use(ExecContext& context, HandleNumber number, std::string_view statement);
/// OPEN DATA; reports what is wrong.
void open_data(ExecContext& context, HandleNumber number, std::string_view name);
/// CLOSE: whatever the number holds is saved; a free one is accepted.
void close_handle(ExecContext& context, HandleNumber number);
/// For a handler or thread that has ended: closes what it has left open.
void close_taken_handles(ExecContext& context);

}  // namespace vorex
