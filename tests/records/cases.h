// The reference cases: what each record looks like as JSON and as a payload, to the byte, and how faults are refused.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "vorexrecord/json.h"

namespace vorex {

/// A record, known by its name only.
struct AnyRecord {
    const record::Type* type = nullptr;
    std::shared_ptr<void> (*make)() = nullptr;
};
/// None for a name that stands for no record.
AnyRecord record_named(const std::string& name);

struct ReferenceCase {
    using Texts = std::vector<std::string>;

    std::string about, type;
    std::optional<std::string> json, hex;      // what is written, and read back
    Texts texts, payloads;                     // what reads as the same value
    std::optional<record::Json> value;         // its members, as far as they matter
    std::optional<std::string> text, payload;  // what is refused
    std::optional<std::string> error, at;      // with these words, at line:column
    bool indented = false;
};
std::vector<ReferenceCase> load_cases(const std::string& family);

/// Everything that a record holds, absent members as null and a union's content under its case's name.
record::Json members_of(const record::Type& type, const void* from);
/// Whether `found` has all that `wanted` names.
bool holds(const record::Json& found, const record::Json& wanted);

}  // namespace vorex
