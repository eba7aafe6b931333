// Every case of every union, with all its fields filled, there and back.
#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <set>

#include "cases.h"
#include "vorexcore/records/messages.h"
#include "vorexcore/records/world.h"
#include "vorexcrypto/encoding.h"
#include "vorexrecord/binary.h"

namespace vorex {

using namespace record;

/// Puts something that isn't a default into every field of a record, however deep: present options, two elements in
/// each list. `seed` varies the contents and picks the cases of the unions inside.
static void fill(const Type& type, void* to, unsigned seed) {
    // Past this seed unions take their first case, and lists and maps stay empty, while records,
    // arrays and optionals are still filled. So the first case of a union mustn't lead back to
    // that union, except through a list or a map.
    const auto deep = seed > 1'000'000;  // records that hold their own kind have to end somewhere
    switch (type.kind) {
        case Kind::boolean: *static_cast<bool*>(to) = true; break;
        // Gives 7, 15 and so on up to 95; a seed of 13 gives 15. The low three bits are always
        // set, and protobuf has no wire type 7. Each value also fits one byte of a varint and a
        // signed byte.
        case Kind::integer: store(type, to, seed % 12 * 8 + 7); break;  // which protoc can't take for a field's key
        case Kind::choice: store(type, to, seed % type.cases->cases.size()); break;
        case Kind::real:
            if (type.size == 4)
                *static_cast<float*>(to) = 0.5f + float(seed % 100);
            else
                *static_cast<double*>(to) = 0.1 + seed % 100;
            break;
        // The umlaut and the quote make both JSON and protoc's output use their escapes, so
        // unescaped() below gets work too.
        case Kind::text: *static_cast<std::string*>(to) = "ä\"" + std::to_string(seed % 1000); break;
        // memset takes the low byte of the seed: 258 gives four bytes of 2.
        case Kind::bytes: std::memset(type.make(to, 4), int(seed), 4); break;
        case Kind::record:
            // The seed moves on with each field that is filled, so neighbours differ: from 1 the
            // fields get 10, 73 and 514, which as integers are 87, 15 and 87.
            for (const auto& field : type.record->fields)
                if (!(field.rules & (read_only | others))) fill(*field.type, field.in(to), seed = seed * 7 + 3);
            break;
        case Kind::variant: {
            const auto place = deep ? 0 : seed % type.cases->cases.size();
            fill(*type.cases->cases[place].type, type.make(to, place), seed * 5 + 1);
            break;
        }
        case Kind::list:
            for (unsigned i = 0; i < 2 && !deep; ++i) fill(*type.element, type.make(to, 0), seed * 3 + i);
            break;
        // An array has its own count, so depth can't shorten it as it does a list.
        case Kind::array:
            for (unsigned i = 0; i < type.elements(to).count; ++i) fill(*type.element, type.make(to, i), seed + i);
            break;
        case Kind::optional:
        case Kind::box: fill(*type.element, type.make(to, 0), seed * 2); break;
        // The seed carries over from key to key: 1 gives 4 and then 13. The second key isn't
        // ASCII, so keys have to survive their encoding as well.
        case Kind::map:
            for (const char* key : {"k", "é"})
                if (!deep) fill(*type.element, type.entry(to, key), seed = seed * 3 + 1);
            break;
        case Kind::written: *static_cast<Written*>(to) = {std::make_shared<const std::string>("7")}; break;
        case Kind::null: break;
    }
}

/// Calls `check` with each case of a union, filled.
template <class Union, class Check>
static void each_case(Check check) {
    for (unsigned place = 0; place < Union::table.cases.size(); ++place) {
        const auto& one = Union::table.cases[place];
        SCOPED_TRACE(std::string(Union::table.name) + " " + std::string(one.name));
        Union value;
        // Making the case selects it in the union and gives the place to fill. Seeds begin at 1,
        // since 0 would stay 0 through every optional and give bytes that are all zero.
        fill(*one.type, type_of<Union>.make(&value, place), place + 1);
        check(value, one.name);
    }
}

// Compares the two texts and not the records, so what it proves reaches as far as what to_json
// writes.
template <class Union>
static void comes_back_as_json() {
    each_case<Union>([](const Union& value, std::string_view name) {
        // Leaves only this call of the lambda; the cases after it still run.
        if (name == "VideoFrame") return;  // pictures only go out
        Union read;
        const auto text = to_json(value);
        EXPECT_EQ(read_json(text, read), std::nullopt) << text;
        EXPECT_EQ(to_json(read), text);
    });
}

// A union is covered only if it is named here.
TEST(RoundTrip, EveryCaseComesBackFromJson) {
    comes_back_as_json<GfxCommand>(), comes_back_as_json<GfxEvent>();
    comes_back_as_json<AudioCommand>(), comes_back_as_json<AudioEvent>();
    comes_back_as_json<ClientRequest>(), comes_back_as_json<InboundMessage>(), comes_back_as_json<OutboundMessage>();
    comes_back_as_json<DebugCommand>(), comes_back_as_json<DebugEvent>();
    comes_back_as_json<BehaviorCmd>(), comes_back_as_json<PatternStep>(), comes_back_as_json<saved::Expr>();
}

// Cases in `one_way` must still be read without a fault, but needn't give the same bytes again.
// Their payloads are collected like the others, for protoc to judge.
template <class Union>
static void comes_back_as_payload(const std::set<std::string_view>& one_way, std::vector<std::string>& payloads) {
    each_case<Union>([&](const Union& value, std::string_view name) {
        payloads.push_back(to_binary(value));
        Union read;
        EXPECT_EQ(read_binary(payloads.back(), read), Payload::good);
        EXPECT_TRUE(one_way.contains(name) || to_binary(read) == payloads.back());
    });
}

/// What `protoc --decode_raw` printed, back as the payload that it must have seen.
class RawText {
public:
    // Keeps a view, so the text has to outlive the reader.
    explicit RawText(std::string_view text) : rest(text) {}

    // Nested messages are read by recursion over the same `rest`: the inner call takes the lines
    // up to its brace, and the outer one goes on behind it. Field 1 holding field 2 with the value
    // 7 becomes 0A 02 10 07.
    std::string payload() {
        std::string out;
        while (!rest.empty()) {
            const auto line = next_line();
            if (line == "}") break;
            const auto number = std::uint32_t(std::stoul(std::string(line)));
            const auto value = line.substr(line.find_first_not_of("0123456789"));
            // What follows the number tells the wire type: a brace is a nested message, a quote a
            // string, 0x a fixed width, and plain digits a varint. For a string, three characters
            // go in front and the closing quote at the end.
            if (value == " {")
                append(out, number, payload());
            else if (value[2] == '"')
                append(out, number, unescaped(value.substr(3, value.size() - 4)));
            else if (value.starts_with(": 0x"))
                append_fixed(out, number, value.substr(4));
            else
                varint(out, number << 3), varint(out, std::stoull(std::string(value.substr(2))));
        }
        return out;
    }

    // Wire type 2: the key, the length in bytes, then the content. The test below also uses it to
    // join the payloads.
    static void append(std::string& out, std::uint32_t number, const std::string& content) {
        varint(out, number << 3 | 2), varint(out, content.size()), out += content;
    }

private:
    std::string_view next_line() {
        auto line = rest.substr(0, rest.find('\n'));
        // The last line may lack its newline, and then size() + 1 would reach past the end.
        rest.remove_prefix(std::min(rest.size(), line.size() + 1));
        line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
        return line;
    }
    // Seven bits at a time, lowest first, with the top bit set on all but the last byte: 300
    // becomes AC 02.
    static void varint(std::string& out, std::uint64_t value) {
        for (; value > 127; value >>= 7) out += char(value | 128);
        out += char(value);
    }
    // The count of digits, leading zeros included, tells the width: eight are four bytes, wire
    // type 5, and otherwise it is type 1. Bytes go out lowest first, so 3f800000 becomes 00 00 80
    // 3F.
    static void append_fixed(std::string& out, std::uint32_t number, std::string_view digits) {
        const auto value = std::stoull(std::string(digits), nullptr, 16);
        varint(out, number << 3 | (digits.size() == 8 ? 5 : 1));
        for (std::size_t i = 0; i < digits.size() / 2; ++i) out += char(value >> 8 * i);
    }
    static std::string unescaped(std::string_view text) {
        std::string out;
        for (std::size_t i = 0; i < text.size(); ++i) {
            if (text[i] != '\\') {
                out += text[i];
                continue;
            }
            constexpr std::string_view letters = "nrt", meaning = "\n\r\t";
            // An octal escape has three digits, of which the loop itself steps over the last. So
            // \303\244 becomes the two bytes C3 A4 of the umlaut. Any other character behind a
            // backslash, such as a quote, stands for itself.
            if (const auto plain = letters.find(text[++i]); plain != letters.npos)
                out += meaning[plain];
            else if (text[i] >= '0' && text[i] <= '7')
                out += char(std::stoi(std::string(text.substr(i, 3)), nullptr, 8)), i += 2;
            else
                out += text[i];
        }
        return out;
    }
    std::string_view rest;
};

TEST(RoundTrip, EveryCaseComesBackFromItsPayloadAndProtocAgrees) {
    std::vector<std::string> payloads;
    // Commands only go out; the payload of these can't tell everything that the record holds.
    comes_back_as_payload<GfxCommand>({"PutImage"}, payloads);
    comes_back_as_payload<AudioCommand>({"PlayMp3", "SetInstrumentWav"}, payloads);
    comes_back_as_payload<GfxEvent>({}, payloads), comes_back_as_payload<AudioEvent>({}, payloads);
    comes_back_as_payload<IapCommandProto>({}, payloads), comes_back_as_payload<IapEventProto>({}, payloads);
    // Keeps the comparison below from passing on a list that is empty or much too short.
    ASSERT_GT(payloads.size(), 170u);

    std::string all;  // as one message, since starting protoc takes longer than all of its work
    // Each payload becomes another field 1 of one outer message, which is why its bytes can be
    // compared as a whole.
    for (const auto& payload : payloads) { RawText::append(all, 1, payload); }
    const std::string file = testing::TempDir() + "payloads-" + std::to_string(getpid());
    // The temporary stream closes at the end of this statement, so the file is complete before
    // protoc opens it. The process id in its name keeps runs at the same time apart.
    std::ofstream(file, std::ios::binary) << all;
    std::string text;
    FILE* protoc = popen(("protoc --decode_raw <" + file).c_str(), "r");
    for (char buffer[4096]; const auto size = std::fread(buffer, 1, sizeof buffer, protoc);) text.append(buffer, size);
    EXPECT_EQ(pclose(protoc), 0) << "protoc refused a payload, or isn't installed";
    std::remove(file.c_str());
    const auto seen = RawText(text).payload();
    const auto fault = std::mismatch(all.begin(), all.end(), seen.begin(), seen.end()).first - all.begin();
    // Shows up to 80 bytes around the first difference: for one at 100, those from 60 to 139.
    EXPECT_EQ(std::size_t(fault), all.size()) << to_hex(all.substr(std::max(fault, 40L) - 40, 80));
}

}  // namespace vorex
