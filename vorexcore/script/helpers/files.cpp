// The game's files, whole, and the web.
#include "vorexcore/script/files.h"

#include <fmt/format.h>

#include "vorexcore/builtins/fetch.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/script/helper.h"

namespace vorex::script {

Answer save_file(const Program& program, std::string_view path, std::string_view content, FileLoader::Content kind,
                 bool at_end, const void* writer) {
    const Result<> saved = side_of(program) == Side::CLIENT ? failure(Report::file_io_on_client)
                                                            : write_file(program, path, content, kind, at_end, writer);
    if (!saved) return Refusal{Refusal::system, fmt::format("{}: {}", path, saved.error())};
    return {};
}

namespace {

using enum ops::ParamKind;
using Content = FileLoader::Content;

template <Content kind>
Answer load(HelperCall& call) {
    const std::string path = call.text("path");
    FileLoader& loader = *call.program.loader;
    auto content = channel_blocking([&] { return kind == Content::text ? loader.read_text(path) : loader.read(path); });
    if (!content && call.session.dialect.texts_are_bytes) content = channel_blocking([&] { return loader.read(path); });
    if (content) return *std::move(content);
    const bool is_there = channel_blocking([&] { return loader.exists(path); });
    return Refusal{is_there ? Refusal::system : Refusal::missing_file, fmt::format("{}: {}", path, content.error())};
}

template <Content kind>
Answer save(HelperCall& call) {
    if (refuse_file_writing(call.context, "SAVETEXT")) return {};
    constexpr std::pair<const char*, const char*> texts = {"text", "text"}, bytes = {"data", "bytes"};
    constexpr auto parameter = kind == Content::text ? texts : bytes;
    const GameValue content = call[parameter.first];
    if (!content.is_text())
        return Failure{fmt::format("{}(): {} must be {}, not {}", call.name, parameter.first, parameter.second,
                                   ops::value_kind_text(content))};
    return save_file(call.program, call.text("path"), content.text(), kind);
}

Answer may_open(HelperCall& call) {
    if (call.flag("writing")) refuse_file_writing(call.context, "OPEN FOR OUTPUT/APPEND");
    return {};
}

Answer fetch(HelperCall& call) {
    const Object headers(TRY(call.fields("headers")));
    const std::string url = call.text("url"), method = call.text("method", "GET");
    end_turn(call.context);
    FetchOutcome outcome =
        http_fetch({.url = url, .method = method, .body = call["body"], .headers = &headers}, call.context.stopping);
    return make_object({{"STATUSCODE", outcome.status}, {"MESSAGE", std::move(outcome.text)}});
}

constexpr ops::OpParam path{"path", Text, "From the game's folder.", required};
constexpr ops::OpParam load_takes[] = {path};
constexpr ops::OpParam save_text_takes[] = {path, {"text", Value, "All that it is to hold.", required}};
constexpr ops::OpParam save_bytes_takes[] = {path, {"data", Value, "All that it is to hold.", required}};
constexpr ops::OpParam may_open_takes[] = {{"writing", TrueFalse, "The file is to be written."}};
constexpr ops::OpParam fetch_takes[] = {
    {"url", Text, "With http or https.", required},
    {"method", Text, "Else GET."},
    {"body", Value, "A text; lists and records are sent as JSON."},
    {"headers", Value, "A record of names and values."},
};

constexpr Helper rows[] = {
    {takes("load_text", load_takes, "A whole file, as text."), load<Content::text>},
    {takes("load_bytes", load_takes, "A whole file, as bytes."), load<Content::bytes>, Gives::bytes},
    {takes("save_text", save_text_takes, "Replace a file with a text."), save<Content::text>, Gives::value, "SAVETEXT",
     Expected::bytes},
    {takes("save_bytes", save_bytes_takes, "Replace a file with bytes."), save<Content::bytes>, Gives::value,
     "SAVETEXT", Expected::bytes},
    hidden({takes("may_open", may_open_takes, "Reports what stands against opening a file here."), may_open,
            Gives::value, "OPEN"}),
    {takes("fetch", fetch_takes, "Ask a web server, and give its statuscode (0: no answer came) and its message."),
     fetch},
};

}  // namespace

std::span<const Helper> file_helpers() { return rows; }

}  // namespace vorex::script
