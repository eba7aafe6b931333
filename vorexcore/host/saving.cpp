// SAVETEXT and SAVEJSON: a whole file at once.
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/host/families.h"
#include "vorexcore/value/convert.h"

namespace vorex {
namespace {

template <bool as_json>
void save(Call& call) {
    if (refuse_file_writing(call.context, call.statement.name)) return;
    const std::string path = call.text(Name::filename);
    const GameValue value = *call.value(Name::text);
    if (call.context.stopped()) return;  // a value that has failed must not replace a good file
    const Result<std::string> content = as_json ? serialize(value) : display(value);
    if (!content) return void(call.refuse(content.error(), JSON_HINT));
    if (const auto saved = write_file(call.program, path, *content); !saved) call.refuse(saved.error());
}

constexpr Statement rows[] = {
    {"SAVETEXT", "savetext", save<false>},
    {"SAVEJSON", "savejson", save<true>},
};

}  // namespace

const std::span<const Statement> saving_statements = rows;

}  // namespace vorex
