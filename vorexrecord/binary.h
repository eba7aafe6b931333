// Reading and writing records as protocol buffers.
#pragma once
#include "vorexrecord/record.h"
#include "vorexrecord/utf8.h"

namespace vorex::record {

/// What a table says is written by the rules of proto3: plain fields when they aren't 0, optional ones when they are
/// there, in ascending order of their numbers.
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
    void list(const Type& type, const void* from, std::uint32_t number, Rule rules);
    void bytes(std::uint32_t number, std::string_view content);
    void varint(std::uint64_t value);
    void scalar(const Type& type, const void* from, Rule rules, std::uint32_t key = 0);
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

/// Unknown fields are skipped. When the payload is broken, `to` may be partly filled.
Payload read_binary(std::string_view payload, const Type& type, void* to);
template <class T>
Payload read_binary(std::string_view payload, T& to) {
    return read_binary(payload, type_of<T>, &to);
}

}  // namespace vorex::record
