// Damaged input: nothing crashes, and what is read all the same can be written and read again.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "cases.h"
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

class Damage {
public:
    explicit Damage(const std::vector<Seed>& seeds) : seeds(seeds) {}

    const Seed& pick() { return seeds[random() % seeds.size()]; }
    std::string damaged(const Seed& seed) {
        std::string text = seed.text;
        for (auto times = 1 + random() % 4; times && !text.empty(); --times) {
            const auto at = random() % text.size();
            switch (random() % 5) {
                case 0: text.erase(at, 1 + random() % 4); break;
                case 1: text[at] = byte(seed.is_payload); break;
                case 2: text.insert(at, 1, byte(seed.is_payload)); break;
                case 3: text.insert(at, text.substr(random() % text.size(), random() % 20)); break;
                default:
                    if (const auto& other = pick().text; !other.empty())
                        text.insert(at, other.substr(random() % other.size(), random() % 30));
            }
        }
        return text;
    }

private:
    char byte(bool any) {
        constexpr std::string_view json = "{}[]\",:0123456789.-+eEtrufalsn\\ \n";
        return any ? char(random()) : json[random() % json.size()];
    }
    const std::vector<Seed>& seeds;
    std::mt19937 random;  // always begins alike
};

TEST(DamagedInput, IsRefusedOrReadsAlikeEveryTime) {
    const auto* wanted = std::getenv("DAMAGED_INPUTS");  // more than a test should take
    const auto all = seeds();
    Damage damage(all);
    std::size_t read_texts = 0, read_payloads = 0;
    for (int left = wanted ? std::atoi(wanted) : 30'000; left; --left) {
        const auto& seed = damage.pick();
        const auto text = damage.damaged(seed);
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
