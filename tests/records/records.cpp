// Every record as the reference cases have it.
#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <set>

#include "cases.h"
#include "vorexcore/records/files.h"
#include "vorexcore/records/messages.h"
#include "vorexcrypto/encoding.h"
#include "vorexrecord/binary.h"

namespace vorex {

using namespace record;

// The server only writes these, and reads only those.
static const std::set<std::string> only_written = {"GfxCommand", "AudioCommand", "DebugEvent", "OutboundMessage",
                                                   "IapEventProto"};
static const std::set<std::string> only_read = {"GfxEvent", "AudioEvent", "IapCommandProto", "PlayerSignalProto"};

/// What JSON can't give back, because the server never reads it or it isn't JSON at all.
static std::shared_ptr<void> made_by_hand(const std::string& about) {
    const auto graphics = [](auto command) { return std::make_shared<GfxCommand>(command); };
    const auto bytes = [](const std::string& text) {
        Bytes bytes(text.size());
        std::memcpy(bytes.data(), text.data(), text.size());
        return bytes;
    };
    constexpr float nan = std::numeric_limits<float>::quiet_NaN(), low = -std::numeric_limits<float>::infinity();
    if (about == "NaN is null and is sent") return graphics(GfxCommand::MoveSprite{1, nan, low});
    if (about == "pixels as Base64 and as bytes, second order")
        return graphics(
            GfxCommand::VideoFrame{1, 1, 2, bytes(from_hex("0001feff10204080").value()), GfxPixelOrder::Bgra});
    if (about == "empty picture in the first order") return graphics(GfxCommand::VideoFrame{});
    if (about == "a volume that is no number")
        return std::make_shared<AudioCommand>(AudioCommand::PlayWav{"BOOM", false, nan, 0, 0});
    if (about == "a float that is no number")
        return std::make_shared<OutboundMessage>(OutboundMessage::NetHostDataUpdate{{{"X", double(nan)}}});
    if (about == "every kind of argument") {
        using List = std::vector<WireArg>;
        return std::make_shared<OutboundMessage>(OutboundMessage::ClientSignal{
            "hit",
            {std::int64_t(5), 2.0, std::string(), CoordPair{1.5, 2}, std::vector<CoordPair>{{0, -1}},
             List{std::int64_t(-1), List{}}, std::map<std::string, WireArg>{{"k", std::string("é")}}},
            {}});
    }
    if (about.starts_with("a manifest with")) {
        const FileEntry file{"sub/ä.png",
                             9007199254740993,
                             20,
                             96,
                             0,
                             1048576,
                             1,
                             "AQEBAQEBAQHu7u7u",
                             "47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU="};
        VorexCartManifest manifest{.gameId = "pong", .created = "1970-01-01T00:00:00.000Z"};
        if (about.ends_with("hold"))
            manifest = {"pong",
                        {file},
                        "Pöng",
                        "A",
                        "a@b.c",
                        "https://b.c",
                        "",
                        "1.0",
                        "landscape",
                        "2",
                        "2026-01-31T08:05:09.007Z"};
        return std::make_shared<VorexCartManifest>(manifest);
    }
    return nullptr;
}

class Records : public testing::TestWithParam<const char*> {
protected:
    const ReferenceCase* one = nullptr;
    AnyRecord any;

    std::string written(const void* from) const {
        std::string out;
        write_json(out, *any.type, from, one->indented ? Layout::indented : Layout::compact);
        return out;
    }
    void is_right(const std::shared_ptr<void>& found) const {
        if (one->json) {
            EXPECT_EQ(written(found.get()), *one->json);
        } else if (one->value) {
            const auto members = members_of(*any.type, found.get());
            EXPECT_TRUE(holds(members, *one->value)) << to_json(members) << "\n" << to_json(*one->value);
        }
    }
    std::shared_ptr<void> reads(const std::string& text) const {
        auto found = any.make();
        EXPECT_EQ(read_json(text, *any.type, found.get()), std::nullopt) << text;
        is_right(found);
        return found;
    }
    void decodes(const std::string& digits) const {
        auto found = any.make();
        const auto payload = read_binary(from_hex(digits).value(), *any.type, found.get());
        EXPECT_NE(payload, Payload::broken) << digits;
        if (payload == Payload::empty)
            EXPECT_EQ(to_json(*one->value), "null") << digits;
        else
            is_right(found);
    }
    void is_refused() const {
        const auto nothing = any.make();
        if (one->payload) {
            EXPECT_EQ(read_binary(from_hex(*one->payload).value(), *any.type, nothing.get()), Payload::broken);
            return;
        }
        auto refusal = read_json(*one->text, *any.type, nothing.get());
        ASSERT_TRUE(refusal) << *one->text;
        if (!one->error) return;  // the words are free
        std::string wanted = *one->error;
        if (one->at) {
            const auto colon = one->at->find(':');
            wanted += " at line " + one->at->substr(0, colon) + " column " + one->at->substr(colon + 1);
        } else {
            refusal->resize(refusal->rfind(" at line"));
        }
        EXPECT_EQ(*refusal, wanted);
    }
};

TEST_P(Records, HoldEveryReferenceCase) {
    const auto cases = load_cases(GetParam());
    EXPECT_GT(cases.size(), 40u);
    for (const auto& each : cases) {
        one = &each, any = record_named(each.type);
        SCOPED_TRACE(each.type + ": " + each.about);
        if (!any.type) continue;  // made by functions that have their own tests
        if (each.json) {
            auto found = made_by_hand(each.about);
            found ? is_right(found) : void(found = reads(*each.json));
            if (each.hex && !only_read.contains(each.type)) {
                std::string payload;
                BinaryWriter(payload).message(*any.type, found.get());
                EXPECT_EQ(to_hex(payload), *each.hex);
            }
        }
        if (each.hex && (!each.json || !only_written.contains(each.type))) decodes(*each.hex);
        for (const auto& text : each.texts) reads(text);
        for (const auto& digits : each.payloads) decodes(digits);
        if (each.text || each.payload) is_refused();
    }
}
INSTANTIATE_TEST_SUITE_P(Family, Records, testing::Values("graphics", "audio", "messages", "world", "files", "reading"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace vorex
