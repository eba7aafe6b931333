#include "vorexcore/reference/call_forms.h"

#include <algorithm>
#include <cctype>

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex::reference {
namespace {

/// Takes what stands before the first separator off a text.
std::string_view take_until(std::string_view& text, char separator) {
    const std::string_view piece = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    return piece;
}

std::vector<std::string> names_in(std::string list) {
    std::ranges::replace(list, '[', ' ');
    std::ranges::replace(list, ']', ' ');
    std::vector<std::string> names;
    for (std::string_view rest = list; !rest.empty();)
        if (std::string name = snake_case_name(take_until(rest, ',')); !name.empty()) names.push_back(std::move(name));
    return names;
}

bool is_identifier(std::string_view name) {
    return !std::isdigit(static_cast<unsigned char>(name.front())) &&
           std::ranges::all_of(name, [](unsigned char letter) { return std::isalnum(letter) || letter == '_'; });
}

/// Of what follows a call's opening bracket. A bracket inside would be no plain name, so the first `)` ends it.
std::optional<CallForm> read_call(std::string_view rest) {
    if (rest.find(')') == rest.npos) return {};
    const std::string list(take_until(rest, ')'));
    CallForm form{names_in(list), names_in(list.substr(0, list.find('['))).size()};
    for (const std::string& name : form.names)
        if (!is_identifier(name) || std::ranges::count(form.names, name) > 1) return {};
    return form;
}

}  // namespace

std::optional<CallForm> call_form(std::string_view syntax) {
    std::optional<CallForm> all;
    while (!syntax.empty()) {
        const std::string_view line = take_until(syntax, '\n');
        const std::size_t bracket = line.find('(');
        if (bracket == line.npos) continue;
        const std::optional<CallForm> form = read_call(line.substr(bracket + 1));
        if (!form) return {};
        if (!all) all = form;
        if (form->names.size() > all->names.size()) all->names = form->names;
        all->required = std::min(all->required, form->required);
    }
    return all;
}

std::string snake_case_name(std::string_view name) {
    name = trim(name);
    if (name.ends_with('"')) name.remove_suffix(1);
    if (name.ends_with('$')) name.remove_suffix(1);
    std::string parted;
    unsigned char before = 0;
    for (const unsigned char letter : name) {
        if (std::isupper(letter) && (std::islower(before) || std::isdigit(before))) parted += '_';
        parted += static_cast<char>(before = letter);
    }
    return small_letters(parted);
}

}  // namespace vorex::reference
