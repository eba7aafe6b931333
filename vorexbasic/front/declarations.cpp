/*
 * Enters the types, functions and keyword bindings of parsed files into one shared table, and
 * looks names up in it. A pass goes through the lines of a file once, with a stack of open blocks
 * that supplies the namespace for qualified names and the type that takes the fields. Doc tags
 * wait in the pass until the function line below them uses them up. Keyword bindings are only
 * queued, with their names as written, until finish_declarations runs after all files. Lookups go
 * outwards from a namespace, and a shadowing variable can end them early.
 */
#include "vorexbasic/front/declarations.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexbasic/front/doc_tags.h"
#include "vorexbasic/front/expressions.h"
#include "vorexbasic/front/names.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

// One row for each keyword that begins a binding line. BindForm::async has no row, since it comes
// from the word ASYNC within such a line.
struct FormRow {
    RuleNumber rule;
    BindForm form;
    std::string_view word;
};
constexpr FormRow bind_forms[] = {
    {rule::bind, BindForm::plain, "BIND"},           {rule::blockbind, BindForm::block, "BLOCKBIND"},
    {rule::scopebind, BindForm::scope, "SCOPEBIND"}, {rule::handlerbind, BindForm::handler, "HANDLERBIND"},
    {rule::textbind, BindForm::text, "TEXTBIND"},
};

// Null means that the line binds nothing; declare and is_declaration both rely on that.
const FormRow* bind_form_of(Pair line) {
    const auto found = std::ranges::find(bind_forms, line.rule(), &FormRow::rule);
    return found == std::end(bind_forms) ? nullptr : found;
}

AllowList read_allow_list(Pair allow) {
    AllowList list;
    for (const Pair item : children_of(allow, rule::allow_item)) {
        std::string name = joined_words(item.child(), ".");
        // The path comes first, joined by dots, then each further word in small letters behind a
        // blank. A variadic item goes to rest_target instead of the list.
        for (const Pair word : children_of(item, rule::ident)) name += " " + small_letters(word.text());
        (item.find(rule::variadic) ? list.rest_target : list.items.emplace_back()) = std::move(name);
    }
    return list;
}

// Keeps the order of declaration, because run() compares these lists position by position.
std::vector<std::string> field_names(const TypeDeclaration& type) {
    std::vector<std::string> names;
    for (const auto& field : type.fields) names.push_back(field.name);
    return names;
}

/// Goes through the lines of one file, and leaves those that declare nothing to the resolver.
class DeclaringPass {
public:
    DeclaringPass(Basic2Declarations& table, const ParsedSource& source, Declarer declarer)
        : table(table), source(source), declarer(declarer), builder(source) {}

    std::vector<std::string> run() {
        for (const Pair pair : source.lines()) {
            line = source.line_of(pair);
            if (pair.rule() == rule::doc_comment) {
                gather_tag(pair.child().text());
                continue;
            }
            // Tags may stand only above a FUNCTION line, so any other line that follows them is an
            // error.
            if (pair.rule() != rule::function_open) refuse_tags();
            declare(pair);
        }
        // Tags at the end of the file have no function below them either.
        refuse_tags();
        // Objects of the old type may be alive, and their fields are found by position.
        for (const auto& [name, before] : replaced_types)
            if (const TypeDeclaration& now = table.types.at(name); field_names(now) != before)
                fail_at(now.line, "push-type-changed",
                        {{"name", now.spelled}, {"expected", fmt::to_string(fmt::join(before, ", "))}});
        // The names are moved out, so a pass can run only once.
        return std::move(functions);
    }

private:
    // The type pointer leads into table.types. Entries of a std::map stay where they are when
    // others are added, so it holds while the block is open.
    struct OpenBlock {
        std::string_view word;
        std::string spelled_path;         // for what is declared inside
        TypeDeclaration* type = nullptr;  // takes the fields
    };

    // Drops at most one leading blank. Text that then begins with "!" is a tag, and other doc
    // comments are ignored.
    void gather_tag(std::string_view text) {
        if (text.starts_with(' ')) text.remove_prefix(1);
        if (text.starts_with('!')) tags.push_back({text.substr(1), line});
    }

    void refuse_tags() const {
        if (!tags.empty()) fail_at(tags[0].line, "error-tag-needs-function");
    }

    void declare(Pair pair) {
        if (const FormRow* form = bind_form_of(pair)) return declare_keyword(pair, *form);
        switch (pair.rule()) {
            case rule::namespace_open:
                return open({"NAMESPACE", qualify_name(spelled_path(), pair.find(rule::ident).text())});
            case rule::type_open: return declare_type(pair);
            case rule::field: return declare_field(pair);
            case rule::function_open: return declare_function(pair);
            case rule::end: return close(capital_letters(pair.find(rule::end_word).text()));
            default:
                // Lines that declare nothing here, IMPORT among them, are passed over for a
                // program or pushed code, but are an error for the host.
                if (declarer == Declarer::host) fail_at(line, "host-only-declarations");
        }
    }

    std::string spelled_path() const { return blocks.empty() ? "" : blocks.back().spelled_path; }

    // Lookups use the small-letter name and path, messages the spelled form. The values are given
    // by position, so they must follow the order of the fields in Declaration.
    Declaration here(std::string_view written) const {
        const std::string spelled = qualify_name(spelled_path(), written);
        return {small_letters(spelled), spelled, small_letters(spelled_path()),
                source.file().path,     line,    declarer == Declarer::host};
    }

    void open(OpenBlock block) {
        blocks.push_back(std::move(block));
        // Checked after the push, so that the new block counts.
        check_nesting(blocks.size(), line);
    }

    void close(const std::string& word) {
        // An END of any other word closes a block of statements, which has no entry on this stack.
        if (word != "TYPE" && word != "FUNCTION" && word != "NAMESPACE") return;
        if (blocks.empty() || blocks.back().word != word) fail_at(line, "end-without-opener", {{"block", word}});
        blocks.pop_back();
    }

    void declare_type(Pair pair) {
        TypeDeclaration type{here(pair.find(rule::ident).text())};
        const auto [entry, is_new] = table.types.try_emplace(type.name);
        if (!is_new) {
            if (declarer != Declarer::push) fail_at(line, "type-declared-twice", {{"name", type.spelled}});
            // The old fields must be saved before the entry is overwritten below. If one push
            // declares a type twice, try_emplace keeps the first list, so the comparison is still
            // with the type from before the push.
            replaced_types.try_emplace(type.name, field_names(entry->second));
        }
        entry->second = std::move(type);
        // A TYPE passes on the path around it and does not add its own name.
        open({"TYPE", spelled_path(), &entry->second});
    }

    void declare_field(Pair pair) {
        // Outside a TYPE, a line of this shape declares nothing here.
        if (blocks.empty() || !blocks.back().type) return;
        blocks.back().type->fields.push_back({small_letters(pair.child().text()),
                                              std::string(pair.find(rule::type_name).text()),
                                              builder.default_value(pair), line});
    }

    void declare_function(Pair pair) {
        FunctionDeclaration function{here(written_function_name(pair))};
        function.parameters = builder.parameters(pair.find(rule::params));
        if (const Pair result = pair.find(rule::type_name)) function.result_type = result.text();
        function.allow = read_allow_list(pair.find(rule::allow));

        const std::string name = function.name;
        if (table.functions.contains(name)) {
            if (declarer != Declarer::push) fail_at(line, "function-declared-twice", {{"name", function.spelled}});
            // The errors declared by the replaced function must go before apply_doc_tags enters
            // those of the new one.
            std::erase_if(table.errors, [&](const auto& error) { return error.second.function == name; });
        }
        apply_doc_tags(tags, function, table.errors);
        // Without this, the next line would be refused for tags that are already used.
        tags.clear();
        // Host functions have no body and no END FUNCTION, so no block is opened for them. For the
        // others the function's own name becomes the path inside.
        if (declarer != Declarer::host) open({"FUNCTION", function.spelled});
        table.functions[name] = std::move(function);
        functions.push_back(name);
    }

    // The last path names the function and those before it make the keyword: "BIND DRAW LINE
    // gfx.line" binds "draw line" to gfx.line. ASYNC becomes the first word of the keyword.
    void declare_keyword(Pair pair, const FormRow& row) {
        const bool async = bool(pair.find(rule::kw_async));
        std::vector<std::string> words;
        if (async) words.push_back("async");
        for (const Pair path : children_of(pair, rule::path)) words.push_back(joined_words(path, "."));
        if (words.size() < 2) fail_at(line, "bind-incomplete", {{"form", row.word}});
        const std::string function = std::move(words.back());
        words.pop_back();
        const std::string keyword = fmt::to_string(fmt::join(words, " "));
        // At most four words, ASYNC included. A dot means that a qualified path stood among them.
        if (words.size() > 4 || keyword.find('.') != keyword.npos)
            fail_at(line, "bind-keyword-shape", {{"form", row.word}});

        // ASYNC overrides the form of the row, while the spelled name below keeps the word of the
        // row.
        KeywordBinding binding{here(keyword), async ? BindForm::async : row.form, function};
        binding.spelled = fmt::format("{} {}", row.word, capital_letters(keyword));
        binding.allow = read_allow_list(pair.find(rule::allow));
        // A keyword has no parameter of its own that could take the remaining modifiers.
        if (!binding.allow.rest_target.empty()) fail_at(line, "allow-rest-needs-function", {{"form", row.word}});
        if (const Pair closer = pair.find(rule::closer)) binding.closer = joined_words(closer.find(rule::path), ".");
        for (const Pair name : children_of(pair.find(rule::gives), rule::ident))
            binding.gives.push_back(small_letters(name.text()));
        // Without brackets the list stays unset, which differs from an empty list.
        if (const Pair list = pair.find(rule::paren)) binding.list = read_bind_list(list);
        if (binding.form == BindForm::text) table.text_keywords.insert(keyword);
        table.pending_keywords.push_back(std::move(binding));
    }

    // A lone name marks an open place and is itself not kept; anything else is a fixed value.
    // "(canvas, 2)" gives an empty entry and then 2.
    std::vector<std::optional<Basic2Expr>> read_bind_list(Pair paren) {
        std::vector<std::optional<Basic2Expr>> list;
        for (const Pair item : paren.children()) {
            const auto atoms = children_of(item);
            auto& entry = list.emplace_back();
            if (atoms.size() > 1 || atoms[0].rule() != rule::ident) entry = builder.expression(atoms);
        }
        return list;
    }

    Basic2Declarations& table;
    const ParsedSource& source;
    const Declarer declarer;
    ExpressionBuilder builder;
    // Set by run() for each line; here() and the errors take their position from it.
    std::uint32_t line = 0;
    std::vector<DocTag> tags;  // above the line that comes next
    std::vector<OpenBlock> blocks;
    // Qualified names in small letters, in the order of their lines.
    std::vector<std::string> functions;
    ByName<std::vector<std::string>> replaced_types;  // with the fields that they had
};

template <class Declared>
const Declared* find_unless_shadowed(const ByName<Declared>& declared, const NameSet& shadowed, std::string_view path,
                                     std::string_view name) {
    const auto found = search_outwards(path, name, [&](const std::string& candidate) {
        // A null pointer inside the optional ends the search, while an empty optional lets it go
        // on outwards. So a variable in an inner namespace hides a function of the same name
        // further out.
        if (shadowed.contains(candidate)) return std::optional<const Declared*>(nullptr);
        const auto entry = declared.find(candidate);
        return entry == declared.end() ? std::nullopt : std::optional(&entry->second);
    });
    // Hidden and not found both come out as null.
    return found.value_or(nullptr);
}

}  // namespace

const FunctionDeclaration* Basic2Declarations::find_function(std::string_view path, std::string_view name) const {
    return find_unless_shadowed(functions, shadowed, path, name);
}

Callee Basic2Declarations::find_callable(std::string_view path, std::string_view name) const {
    const Callee called{find_function(path, name)}, made{.type = find_unless_shadowed(types, shadowed, path, name)};
    // The function wins in every case but one: it is the host's and the type is not. If there is
    // no function, the answer is the type, or an empty Callee.
    return called && !(called.is_host() && made && !made.is_host()) ? called : made;
}

const TypeDeclaration* Basic2Declarations::find_type(std::string_view path, std::string_view name) const {
    return find_unless_shadowed(types, {}, path, name);
}

std::vector<std::string> declare_file(Basic2Declarations& table, const ParsedSource& source, Declarer declarer) {
    return in_file(source.file().path, [&] { return DeclaringPass(table, source, declarer).run(); });
}

Messages program_messages(const Basic2Declarations& table) {
    Messages messages(&Messages::builtin());
    for (const auto& [code, error] : table.errors) {
        messages.insert_message(code, error.message);
        if (error.tip) messages.set_tip(code, *error.tip);
    }
    return messages;
}

void make_value_function(FunctionDeclaration& function) {
    // The first required parameter is named in the error. The flag is set only once none is found,
    // so a refused function stays as it was.
    const auto needed = std::ranges::find_if(function.parameters, &Parameter::required);
    if (needed != function.parameters.end())
        fail_at(function.line, "value-takes-arguments", {{"name", function.spelled}, {"param", needed->name}});
    function.value = true;
}

std::string written_function_name(Pair line) {
    std::string written(line.find(rule::function_name).text());
    // Blanks and tabs may stand between the parts of the name: "Unit :: Heal" becomes
    // "Unit::Heal".
    std::erase_if(written, [](char letter) { return letter == ' ' || letter == '\t'; });
    return written;
}

// Fields and END lines do not count, though the pass above handles them too.
bool is_declaration(Pair line) {
    constexpr RuleNumber openers[] = {rule::import, rule::namespace_open, rule::type_open, rule::function_open};
    return bind_form_of(line) || std::ranges::count(openers, line.rule()) > 0;
}

}  // namespace vorex::basic2
