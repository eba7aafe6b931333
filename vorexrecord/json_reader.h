// The reader of records, for the hooks of fields.
#pragma once
#include "vorexrecord/json_text.h"
#include "vorexrecord/record.h"

namespace vorex::record {

class JsonReader : public JsonText {
public:
    using JsonText::JsonText;

    bool value(const Type& type, void* to, ReadHook hook = nullptr);
    template <class T>
    bool value(T& to) {
        return value(type_of<T>, &to);
    }

    /// Takes the next value whole and tries to read it in one way, then in the other. `name` is for the error text.
    bool either(std::string_view name, const std::function<bool()>& first, const std::function<bool()>& second);

    /// Refuses a value of the wrong kind.
    bool mismatch(const Token& found, std::string_view expected);
    /// Finds a case by its name, or refuses the name.
    bool named(std::string_view name, std::span<const Case> cases, std::size_t& place);

private:
    bool number(const Type& type, const Token& token, void* to);
    bool map(const Type& type, void* to, ReadHook hook);
    bool list(const Type& type, void* to);

    bool record(const Record& record, void* to, std::string_view tag = {});
    bool members(const Record& record, void* to, std::string_view tag);
    template <class Read>
    bool elements(std::size_t count, std::string_view expected, Read read, std::span<const Field> fields = {},
                  bool tagged = false);

    bool tag(const Union& set, std::size_t& place);
    bool tagged(const Type& type, void* to);
    bool beside(const Union& set, const Type& content, void* to);
    bool wrapped(const Type& type, void* to);
    bool bare(const Type& type, void* to);
};

}  // namespace vorex::record
