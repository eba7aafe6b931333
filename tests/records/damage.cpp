// Damaged input: nothing crashes, and what is read all the same can be written and read again.
#include <gtest/gtest.h>

#include "cases.h"
#include "tests/support/damage.h"
#include "vorexcrypto/encoding.h"
#include "vorexrecord/binary.h"

namespace vorex {

using namespace record;

struct Seed {
    AnyRecord any;
    std::string text;
    bool is_payload;
};

static std::vector<Seed> seeds() {
    std::vector<Seed> all;
    for (const auto* family : {"graphics", "audio", "messages", "world", "files", "reading"})
        for (const auto& one : load_cases(family)) {
            const auto any = record_named(one.type);
            if (!any.type) continue;
            for (const auto& text : {one.json, one.text})
                if (text) all.push_back({any, *text, false});
            for (const auto& text : one.texts) all.push_back({any, text, false});
            for (const auto& digits : {one.hex, one.payload})
                if (digits) all.push_back({any, *from_hex(*digits), true});
            for (const auto& digits : one.payloads) all.push_back({any, *from_hex(digits), true});
        }
    return all;
}

TEST(DamagedInput, IsRefusedOrReadsAlikeEveryTime) {
    const auto all = seeds();
    Damage damage;
    std::size_t read_texts = 0, read_payloads = 0;
    for (int left = damaged_inputs(30'000); left; --left) {
        const auto& seed = damage.pick(all);
        const auto text =
            damage.of(seed.text, damage.pick(all).text, seed.is_payload ? Damage::any_byte : Damage::json);
        const auto found = seed.any.make(), again = seed.any.make();
        if (seed.is_payload) {
            read_payloads += read_binary(text, *seed.any.type, found.get()) == Payload::good;
            continue;
        }
        if (read_json(text, *seed.any.type, found.get())) continue;
        ++read_texts;
        std::string once, twice;
        if (save_json(once, *seed.any.type, found.get())) continue;
        ASSERT_EQ(read_json(once, *seed.any.type, again.get()), std::nullopt) << text << "\n" << once;
        ASSERT_EQ(save_json(twice, *seed.any.type, again.get()), std::nullopt);
        ASSERT_EQ(once, twice) << text;
    }
    EXPECT_GT(read_texts, 500u);
    EXPECT_GT(read_payloads, 100u);
}

}  // namespace vorex
