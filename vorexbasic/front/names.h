// Qualified names: namespaces and the name itself, in small letters, with dots between them.
#pragma once
#include <string>
#include <string_view>

namespace vorex::basic2 {

inline std::string qualify_name(std::string_view path, std::string_view name) {
    std::string qualified(path);
    if (!path.empty()) qualified += '.';
    return qualified.append(name);
}

inline std::string_view name_after_last_dot(std::string_view name) { return name.substr(name.rfind('.') + 1); }

/// The namespace in which a name stands; empty at the top.
inline std::string_view path_around(std::string_view name) {
    const auto dot = name.rfind('.');
    return name.substr(0, dot == name.npos ? 0 : dot);
}

/// "unit::heal", but not a function that is declared inside that.
inline bool is_method_name(std::string_view name) { return name_after_last_dot(name).find("::") != name.npos; }

/// The name in an entry of a set or a map.
inline const std::string& key_of(const std::string& entry) { return entry; }
const std::string& key_of(const auto& entry) { return entry.first; }

/// Tries a name in a namespace, then in each around it, then alone, and answers the first that the test finds.
template <class Test>
auto search_outwards(std::string_view path, std::string_view name, Test&& test) {
    for (;; path = path_around(path))
        if (auto found = test(qualify_name(path, name)); found || path.empty()) return found;
}

/// The same for the members of a set; null if there is none.
template <class Set>
const std::string* find_in_namespaces(const Set& names, std::string_view path, std::string_view name) {
    return search_outwards(path, name, [&](const std::string& candidate) {
        const auto found = names.find(candidate);
        return found == names.end() ? nullptr : &*found;
    });
}

}  // namespace vorex::basic2
