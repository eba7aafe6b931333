#include "vorexcore/exec/files.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <filesystem>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/memory_reserve.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/value/letters.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

std::vector<std::string> split_lines(std::string_view text) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        if (line.ends_with('\r') && end != text.npos) line.remove_suffix(1);
        lines.emplace_back(line);
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
    }
    return lines;
}

Failure not_open(HandleNumber number) { return {fmt::format("Handle #{} not open", number)}; }

}  // namespace

FileHandles::Handle* FileHandles::find(HandleNumber number) {
    const auto found = handles.find(number);
    return found == handles.end() ? nullptr : &found->second;
}

/// Null when the block is gone.
const std::vector<GameValue>* FileHandles::values_of(const Handle& handle) const {
    const auto found = blocks.find(std::get<Data>(handle.content).name);
    return found == blocks.end() ? nullptr : &found->second;
}

void FileHandles::define_data(std::string_view name, std::vector<GameValue> values) {
    std::lock_guard hold(lock);
    blocks[upper_case(name)].swap(values);
}

std::optional<std::vector<GameValue>> FileHandles::data(std::string_view name) const {
    std::lock_guard hold(lock);
    const auto found = blocks.find(upper_case(name));
    if (found == blocks.end()) return {};
    return found->second;
}

Result<> FileHandles::open_data(HandleNumber number, std::string_view name) {
    std::string key = upper_case(name);
    std::lock_guard hold(lock);
    if (!blocks.contains(key)) return Failure{fmt::format("DATA block '{}' not found", name)};
    if (!handles.try_emplace(number, Handle{Data{std::move(key)}}).second)
        return Failure{fmt::format("Handle #{} already in use", number)};
    return {};
}

// Opening and closing wait for the disk or the store. Everything the thread holds is lent before the lock is taken:
// otherwise another thread could hold a script engine, wait for this lock, and be waited for.

Result<> FileHandles::open(HandleNumber number, std::string path, FileMode mode, FileLoader& loader) {
    return channel_blocking([&]() -> Result<> {
        std::lock_guard hold(lock);
        if (find(number)) return Failure{fmt::format("Handle #{} already in use", number)};
        File file{.path = std::move(path), .mode = mode};
        if (mode == FileMode::Input) file.lines = split_lines(TRY(loader.read_text(file.path)));
        if (mode == FileMode::Append)
            file.lines_before = split_lines(TRY(loader.find(file.path, FileLoader::Content::text)).value_or("")).size();
        handles.emplace(number, Handle{std::move(file)});
        return {};
    });
}

Result<> FileHandles::save(const Handle& handle, FileLoader& loader, bool cut_short) const {
    const File* file = std::get_if<File>(&handle.content);
    if (!file || !file->modified) return {};
    if (cut_short && file->mode == FileMode::Output && TRY(loader.find(file->path, FileLoader::Content::text)))
        return Failure{fmt::format("'{}' stays as it was: the program was cut short before its CLOSE", file->path)};
    const auto saved = within_memory([&] {
        const std::string text = fmt::to_string(fmt::join(file->lines, "\n"));
        const auto append = [&](std::optional<std::string> content) -> Result<std::string> {
            std::string whole = std::move(content).value_or("");
            if (!whole.empty() && !whole.ends_with('\n')) whole += '\n';
            return whole += text;
        };
        return file->mode == FileMode::Append ? loader.change(file->path, FileLoader::Content::text, append)
                                              : loader.write(file->path, text, FileLoader::Content::text);
    });
    if (!saved) return Failure{fmt::format("Cannot save '{}': {}", file->path, saved.error())};
    return {};
}

Result<bool> FileHandles::close(HandleNumber number, FileLoader& loader, bool cut_short) {
    return channel_blocking([&]() -> Result<bool> {
        std::lock_guard hold(lock);
        const Handle* handle = find(number);
        if (!handle) return false;
        const auto saved = save(*handle, loader, cut_short);
        if (saved || cut_short) handles.erase(number);
        TRY(saved);
        return true;
    });
}

std::vector<std::string> FileHandles::close_all(FileLoader& loader, bool cut_short) {
    std::vector<std::string> failures;
    channel_blocking([&] {
        std::lock_guard hold(lock);
        for (const auto& [number, handle] : handles)
            if (const auto saved = save(handle, loader, cut_short); !saved) failures.push_back(saved.error());
        handles.clear();
    });
    return failures;
}

Result<> FileHandles::write_line(HandleNumber number, std::string line) {
    std::lock_guard hold(lock);
    Handle* handle = find(number);
    if (!handle) return not_open(number);
    File* file = std::get_if<File>(&handle->content);
    if (!file) return Failure{fmt::format("Cannot write to DATA block handle #{}", number)};
    if (file->mode == FileMode::Input) return Failure{fmt::format("Handle #{} not open for output", number)};
    file->lines.push_back(std::move(line));
    file->modified = true;
    return {};
}

Result<std::optional<std::string>> FileHandles::read_line(HandleNumber number) {
    std::lock_guard hold(lock);
    Handle* handle = find(number);
    if (!handle) return not_open(number);
    const File* file = std::get_if<File>(&handle->content);
    if (!file) return Failure{"Use read_value for DATA blocks"};
    if (file->mode != FileMode::Input) return Failure{fmt::format("Handle #{} not open for input", number)};
    if (handle->position >= file->lines.size()) return std::optional<std::string>();
    return std::optional(file->lines[handle->position++]);
}

Result<GameValue> FileHandles::read_value(HandleNumber number) {
    std::lock_guard hold(lock);
    Handle* handle = find(number);
    if (!handle) return not_open(number);
    const Data* data = std::get_if<Data>(&handle->content);
    if (!data) return Failure{"Use read_line for file handles"};
    const auto* values = values_of(*handle);
    if (!values) return Failure{fmt::format("DATA block '{}' not found", data->name)};
    if (handle->position >= values->size()) return Failure{"Read past end of DATA"};
    return (*values)[handle->position++];
}

void FileHandles::restore(std::optional<HandleNumber> number) {
    std::lock_guard hold(lock);
    for (auto& [each, handle] : handles)
        if (std::holds_alternative<Data>(handle.content) && (!number || *number == each)) handle.position = 0;
}

FileHandles::Kind FileHandles::kind(HandleNumber number) const {
    std::lock_guard hold(lock);
    const Handle* handle = find(number);
    if (!handle) return Kind::none;
    return std::holds_alternative<File>(handle->content) ? Kind::file : Kind::data;
}

std::int64_t FileHandles::position(HandleNumber number) const {
    std::lock_guard hold(lock);
    const Handle* handle = find(number);
    return handle ? static_cast<std::int64_t>(handle->position) : -1;
}

std::int64_t FileHandles::length(HandleNumber number) const {
    std::lock_guard hold(lock);
    const Handle* handle = find(number);
    if (!handle) return -1;
    if (const File* file = std::get_if<File>(&handle->content))
        return static_cast<std::int64_t>(file->lines_before + file->lines.size());
    const auto* values = values_of(*handle);
    return values ? static_cast<std::int64_t>(values->size()) : -1;
}

bool FileHandles::at_end(HandleNumber number) const { return position(number) >= length(number); }

// ---- whose a number is ----

/// Under the lock: the one stands in a line at whose head is the other.
bool FileHandles::waits_for(const ExecContext* one, const ExecContext& other) const {
    while (one != &other) {
        const auto wanted = waiting.find(one);
        if (wanted == waiting.end()) return false;
        const auto taker = takers.find(wanted->second);
        if (taker == takers.end()) return false;
        one = taker->second;
    }
    return true;
}

void FileHandles::take(HandleNumber number, const ExecContext& thread) {
    const auto is_free = [&] {
        const auto taker = takers.find(number);
        return taker == takers.end() || waits_for(taker->second, thread);
    };
    const auto take_free = [&] {
        if (!is_main(thread)) takers.try_emplace(number, &thread);
    };
    {
        const std::lock_guard hold(takers_lock);
        if (is_free()) return take_free();
    }
    channel_blocking([&] {
        std::unique_lock hold(takers_lock);
        waiting[&thread] = number;
        given_back.wait(hold, thread.stopping, is_free);
        waiting.erase(&thread);
        take_free();
    });
}

void FileHandles::give_back(HandleNumber number) {
    {
        const std::lock_guard hold(takers_lock);
        takers.erase(number);
    }
    given_back.notify_all();
}

std::vector<HandleNumber> FileHandles::taken_by(const ExecContext& thread) const {
    std::vector<HandleNumber> numbers;
    const std::lock_guard hold(takers_lock);
    for (const auto& [number, taker] : takers)
        if (taker == &thread) numbers.push_back(number);
    return numbers;
}

// ---- a script's own file objects ----

FileHandles::~FileHandles() {
    const std::lock_guard hold(writers->lock);
    std::erase_if(writers->open, [&](const auto& one) { return one.second.program == this; });
}

void FileHandles::note_writer(const void* writer, std::string path) {
    const std::lock_guard hold(writers->lock);
    writers->open[writer] = {this, std::move(path), ++writers->opened};
}

void FileHandles::forget_writer(const void* writer) {
    const std::lock_guard hold(writers->lock);
    writers->open.erase(writer);
}

void FileHandles::note_save(std::string_view path, const void* writer) {
    const auto normal = [](const std::filesystem::path& any) { return any.lexically_normal(); };
    const std::lock_guard hold(writers->lock);
    const auto saved = writers->open.find(writer);
    const auto number = saved == writers->open.end() ? writers->opened + 1 : saved->second.number;
    for (auto& [other, noted] : writers->open)
        if (noted.number < number && normal(noted.path) == normal(path)) noted.is_outdated = true;
}

bool FileHandles::is_outdated(const void* writer) const {
    const std::lock_guard hold(writers->lock);
    const auto noted = writers->open.find(writer);
    return noted != writers->open.end() && noted->second.is_outdated;
}

std::vector<std::string> FileHandles::noted_files() const {
    std::vector<std::string> files;
    const std::lock_guard hold(writers->lock);
    for (const auto& [writer, noted] : writers->open)
        if (noted.program == this) files.push_back(noted.path);
    return files;
}

Result<> write_file(const Program& program, std::string_view path, std::string_view content, FileLoader::Content kind,
                    bool at_end, const void* writer) {
    const auto append = [&](std::optional<std::string> whole) -> Result<std::string> {
        return std::move(whole).value_or("").append(content);
    };
    return channel_blocking([&]() -> Result<> {
        TRY(at_end ? program.loader->change(path, kind, append) : program.loader->write(path, content, kind));
        program.files->note_save(path, writer);
        if (program.killed()) return {};  // what a stop has left open is no new game
        program.databases->note_save(path);
        return {};
    });
}

// ---- the shared numbers ----

std::string_view what_holds(const Program& program, HandleNumber number) {
    switch (program.files->kind(number)) {
        case FileHandles::Kind::data: return "a DATA block";
        case FileHandles::Kind::file: return "a file";
        case FileHandles::Kind::none: break;
    }
    return program.databases->is_open(number) ? "a database" : "";
}

bool refuse_handle_in_use(ExecContext& context, HandleNumber number, std::string_view statement) {
    const std::string_view holder = what_holds(context.program, number);
    if (holder.empty()) return false;
    context.report(statement, Report::handle_in_use, {number, holder});
    return true;
}

void open_data(ExecContext& context, HandleNumber number, std::string_view name) {
    if (context.stopped()) return;
    if (context.program.databases->is_open(number) && refuse_handle_in_use(context, number, "OPEN DATA")) return;
    if (const auto opened = context.program.files->open_data(number, name); !opened)
        context.report("OPEN DATA", opened.error());
}

void close_handle(ExecContext& context, HandleNumber number) {
    Program& program = context.program;
    if (const auto closed = program.databases->close(number, *program.loader, context.stopping); !closed)
        return context.report("CLOSE", closed.error(),
                              "The database could not be written. Its contents are still in memory but will be lost "
                              "when the program ends.");
    else if (*closed)
        return program.files->give_back(number);
    if (const auto closed = program.files->close(number, *program.loader); !closed)
        context.report("CLOSE", closed.error(),
                       "The file could not be written. Everything PRINT #ed to this handle is still in memory and will "
                       "be lost when the program ends.");
    else
        program.files->give_back(number);
}

void close_taken_handles(ExecContext& context) {
    Program& program = context.program;
    for (const HandleNumber number : program.files->taken_by(context)) {
        if (program.killed()) return;  // and closes all itself
        if (context.stopped())
            if (const auto closed = program.files->close(number, *program.loader, true); !closed)
                warn("[VorexCore] Warning: {}", closed.error());
        close_handle(context, number);
    }
}

}  // namespace vorex
