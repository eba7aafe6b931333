#include "vorexcore/vorexnet_db/postgres_address.h"

#include <libpq-fe.h>

#include <map>
#include <memory>

namespace vorex {

std::string shown_postgres_address(const std::string& address) {
    char* fault = nullptr;
    const std::unique_ptr<PQconninfoOption, decltype(&PQconninfoFree)> options(PQconninfoParse(address.c_str(), &fault),
                                                                               PQconninfoFree);
    PQfreemem(fault);  // it may quote the password
    if (!options) return "(an address that can't be read)";

    std::map<std::string, std::string> parts;
    for (auto* option = options.get(); option->keyword; ++option)
        if (option->val) parts[option->keyword] = *option->dispchar == '*' ? "***" : option->val;
    const auto take = [&](const char* name, const char* before) {
        const auto part = parts.extract(name);
        return part ? before + part.mapped() : "";
    };
    const bool has_user = parts.contains("user") || parts.contains("password");
    std::string shown = address.starts_with("postgresql://") ? "postgresql://" : "postgres://";
    shown += take("user", "") + take("password", ":") + (has_user ? "@" : "");
    shown += take("host", "") + take("port", ":") + take("dbname", "/");
    for (const char* before = "?"; auto& [name, value] : parts) shown += before + name + '=' + value, before = "&";
    return shown;
}

}  // namespace vorex
