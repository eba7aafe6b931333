#include "vorexcore/exec/files.h"
#include "vorexchannel/wait.h"
#include "vorexcore/builtins/families.h"
#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/databases.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"

namespace vorex {

namespace {

FileHandles& files(const BuiltinCall& call) { return *call.context.program.files; }
HandleNumber handle(const BuiltinCall& call) { return static_cast<HandleNumber>(call.integer(0)); }

/// The loader may take long, so the thread lends meanwhile what it holds.
template <class Work>
auto with_loader(const BuiltinCall& call, Work work) {
    return channel_blocking([&] { return work(*call.context.program.loader); });
}

GameValue load_text(const BuiltinCall& call) {
    const Shown path = call.text(0);
    auto text = with_loader(call, [&](FileLoader& loader) { return loader.read_text(path); });
    return text ? GameValue(std::move(*text)) : call.refuse(text.error(), {}, "");
}

GameValue load_json(const BuiltinCall& call) {
    const Shown path = call.text(0);
    const auto text = with_loader(call, [&](FileLoader& loader) -> Result<std::string> {
        auto text = loader.read_text(path);
        if (text || !loader.is_save(path)) return text;
        return valid_utf8(TRY(loader.read(path)));  // a game may have saved half a letter
    });
    if (!text) return call.refuse(text.error(), {}, make_object());
    GameValue value;
    if (const auto error = parse_json(*text, value))
        return call.refuse("JSON parse error: " + *error, "Check that the file contains valid JSON", make_object());
    return value;
}

GameValue file_exists(const BuiltinCall& call) {
    const Shown path = call.text(0);
    return with_loader(call, [&](FileLoader& loader) { return loader.exists(path); });
}

GameValue list_files(const BuiltinCall& call) {
    if (call.count() > 1) {
        report_argument_count(call.context, call.builtin.name, {"path"}, call.count());
        return make_list({});
    }
    const std::string folder = call.count() ? display(call[0]) : "";
    const auto names = with_loader(call, [&](FileLoader& loader) { return loader.list(folder); });
    if (!names) return call.refuse(names.error(), {}, make_list({}));
    return make_list(std::vector<GameValue>(names->begin(), names->end()));
}

GameValue data_as_array(const BuiltinCall& call) {
    const Shown name = call.text(0);
    auto values = files(call).data(name);
    if (!values) return call.refuse("DATA block '" + std::string(*name) + "' not found", {}, make_list({}));
    return make_list(std::move(*values));
}

constexpr Builtin rows[] = {
    {"EOF", "handle", [](const BuiltinCall& call) -> GameValue { return files(call).at_end(handle(call)); },
     "Whether an open file or DATA block has been read to its end.", "File I/O", Builtin::YES_NO},
    {"LOADTEXT", "filename", load_text, "A text file's whole text.", "File I/O"},
    {"LOADJSON", "filename", load_json, "What a JSON file holds: objects, lists, numbers and texts.", "File I/O"},
    {"FILEEXISTS", "filename", file_exists, "Whether the game has a file of this name.", "File I/O", Builtin::YES_NO},
    {"ASARRAY", "blockname", data_as_array, "The values of a DATA block, as a list.", "Functions",
     Builtin::NOT_IN_BASIC2},
    {"ISOPEN", "handle",
     [](const BuiltinCall& call) -> GameValue { return files(call).kind(handle(call)) != FileHandles::Kind::none; },
     "Whether a file handle is open.", "File I/O", Builtin::YES_NO},
    {"LOC", "handle", [](const BuiltinCall& call) -> GameValue { return files(call).position(handle(call)); },
     "How far a file handle has read, or -1 when it is not open.", "File I/O"},
    {"LOF", "handle", [](const BuiltinCall& call) -> GameValue { return files(call).length(handle(call)); },
     "How long the file or DATA block behind a handle is, or -1 when it is not open.", "File I/O"},
    {"FILES", "path?", list_files,
     "The names of the files in a folder of the game, sorted; of the game's own folder when none is given.",
     "File I/O"},
};

}  // namespace

const std::span<const Builtin> file_builtins = rows;

}  // namespace vorex
