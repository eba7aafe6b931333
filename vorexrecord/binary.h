// Reading and writing records as protocol buffers.
#pragma once
#include "vorexrecord/record.h"

namespace vorex::record {

class BinaryWriter {
public:
    explicit BinaryWriter(std::string& out) : out(out) {}

    /// Appends the fields of a record, or the case of a union, without a length.
    void message(const Type& type, const void* from);
    template <class T>
    void message(const T& from) {
        message(type_of<T>, &from);
    }

private:
    void field(const Type& type, const void* from, std::uint32_t number, Rule rules);
    void varint(std::uint64_t value);
    void scalar(const Type& type, const void* from, Rule rules);
    template <class Write>
    void nested(std::uint32_t number, Write write);

    std::string& out;
};

template <class T>
std::string to_binary(const T& from) {
    std::string out;
    BinaryWriter(out).message(from);
    return out;
}

enum class Payload { broken, empty, good };  // empty: a union without a known case

Payload read_binary(std::string_view payload, const Type& type, void* to);
template <class T>
Payload read_binary(std::string_view payload, T& to) {
    return read_binary(payload, type_of<T>, &to);
}

bool is_utf8(std::string_view text);

}  // namespace vorex::record
