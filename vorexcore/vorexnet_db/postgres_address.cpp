#include "vorexcore/vorexnet_db/postgres_address.h"

#include <libpq-fe.h>

#include <map>
#include <memory>
#include <optional>

namespace vorex {

/// By name, with stars for what is secret.
static std::optional<std::map<std::string, std::string>> parts_of(const std::string& address) {
    char* fault = nullptr;
    const std::unique_ptr<PQconninfoOption, decltype(&PQconninfoFree)> options(PQconninfoParse(address.c_str(), &fault),
                                                                               PQconninfoFree);
    PQfreemem(fault);  // it may quote the password
    if (!options) return std::nullopt;

    std::map<std::string, std::string> parts;
    for (auto* option = options.get(); option->keyword; ++option)
        if (option->val) parts[option->keyword] = *option->dispchar == '*' ? "***" : option->val;
    // A password with a bare `/` or `@` in it spills over into what follows.
    if (parts["port"].find_first_not_of("0123456789,") != std::string::npos) return std::nullopt;
    for (const char* name : {"host", "dbname"})
        if (parts[name].find('@') != std::string::npos) return std::nullopt;
    return parts;
}

bool is_readable_postgres_address(const std::string& address) { return parts_of(address).has_value(); }

std::string shown_postgres_address(const std::string& address) {
    auto found = parts_of(address);
    if (!found) return "(an address that can't be read)";
    auto& parts = *found;
    const auto take = [&](const char* name, const char* before) {
        const auto part = parts.extract(name);
        return part && !part.mapped().empty() ? before + part.mapped() : "";
    };
    const auto who = take("user", "") + take("password", ":");
    std::string shown = address.starts_with("postgresql://") ? "postgresql://" : "postgres://";
    shown += who + (who.empty() ? "" : "@") + take("host", "") + take("port", ":") + take("dbname", "/");
    for (const char* before = "?"; auto& [name, value] : parts) shown += before + name + '=' + value, before = "&";
    return shown;
}

}  // namespace vorex
