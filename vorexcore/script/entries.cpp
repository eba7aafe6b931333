#include "vorexcore/script/entries.h"

#include <map>
#include <set>
#include <vector>

#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/script/helper.h"
#include "vorexcore/script/output.h"

namespace vorex::script {
namespace {

Gives gives(std::uint8_t traits) { return traits & Builtin::YES_NO ? Gives::yes_no : Gives::value; }

std::vector<Entry> gather() {
    std::vector<Entry> all;
    // These three are live records in every language, built on read_record and write_record.
    std::set<std::string> taken{"me", "host", "players"};
    const auto add = [&](Entry entry) {
        if (taken.insert(entry.name).second) all.push_back(std::move(entry));
    };

    for (const ops::OpSpec& operation : ops::op_table())
        add({.name = std::string(operation.name),
             .doc = operation.doc,
             .operation = &operation,
             .signature = &operation});
    for (const auto family :
         {behavior_helpers, pattern_helpers, block_helpers, function_helpers, player_helpers, query_helpers,
          console_helpers, file_helpers, database_helpers, value_helpers, basic_helpers})
        for (const Helper& helper : family())
            add({.name = std::string(helper.signature.name),
                 .doc = helper.signature.doc,
                 .gives = helper.gives,
                 .is_private = helper.is_private,
                 .helper = &helper,
                 .signature = &helper.signature});
    for (const PseudoVariable* variable : all_pseudo_variables())
        if (!(variable->traits & Builtin::NOT_IN_SCRIPTS))
            add({.name = script_key(variable->name),
                 .doc = variable->gives,
                 .gives = gives(variable->traits),
                 .variable = variable});
    for (const Builtin* builtin : all_builtins())
        if (!(builtin->traits & Builtin::NOT_IN_SCRIPTS))
            add({.name = script_name(*builtin),
                 .doc = builtin->gives,
                 .gives = gives(builtin->traits),
                 .builtin = builtin});
    return all;
}

}  // namespace

std::size_t Entry::body_at() const { return signature->positional == 0 ? 0 : 1; }

Gives Entry::gives_for(std::size_t arguments) const {
    return arguments == 0 && builtin && (builtin->traits & Builtin::COUNTS_ALL) ? Gives::value : gives;
}

std::span<const Entry> module_entries() {
    static const std::vector<Entry> all = gather();
    return all;
}

const Entry* find_entry(std::string_view name) {
    static const auto by_name = [] {
        std::map<std::string_view, const Entry*> names;
        for (const Entry& entry : module_entries()) names.emplace(entry.name, &entry);
        return names;
    }();
    const auto found = by_name.find(name);
    return found == by_name.end() ? nullptr : found->second;
}

}  // namespace vorex::script
