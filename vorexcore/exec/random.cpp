#include "vorexcore/exec/random.h"

#include <sys/random.h>

#include <bit>
#include <cerrno>
#include <cstring>
#include <stdexcept>

namespace vorex {

RandomGenerator::RandomGenerator() {
    if (getrandom(key.data(), sizeof key, 0) != sizeof key)
        throw std::runtime_error(std::string("from_entropy failed: ") + std::strerror(errno));
}

void RandomGenerator::reseed(std::uint64_t seed) {
    std::lock_guard hold(lock);
    for (auto& word : key) {
        seed = seed * 6364136223846793005u + 11634580027462260723u;
        word = std::rotr(static_cast<std::uint32_t>((seed ^ (seed >> 18)) >> 27), static_cast<int>(seed >> 59));
    }
    block = 0;
    used = words.size();
}

double RandomGenerator::next() {
    std::lock_guard hold(lock);
    const std::uint64_t low = next_word(), high = next_word();
    return static_cast<double>((high << 32 | low) >> 11) * 0x1p-53;
}

std::uint32_t RandomGenerator::next_word() {
    if (used == words.size()) refill();
    return words[used++];
}

/// Four blocks of the ChaCha stream cipher with 12 rounds.
void RandomGenerator::refill() {
    for (std::size_t at = 0; at < words.size(); at += 16, ++block) {
        std::array<std::uint32_t, 16> start{0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};
        for (std::size_t i = 0; i < key.size(); ++i) start[4 + i] = key[i];
        start[12] = static_cast<std::uint32_t>(block);
        start[13] = static_cast<std::uint32_t>(block >> 32);
        auto x = start;
        const auto quarter = [&x](int a, int b, int c, int d) {
            x[a] += x[b], x[d] = std::rotl(x[d] ^ x[a], 16);
            x[c] += x[d], x[b] = std::rotl(x[b] ^ x[c], 12);
            x[a] += x[b], x[d] = std::rotl(x[d] ^ x[a], 8);
            x[c] += x[d], x[b] = std::rotl(x[b] ^ x[c], 7);
        };
        for (int round = 0; round < 6; ++round) {
            quarter(0, 4, 8, 12), quarter(1, 5, 9, 13), quarter(2, 6, 10, 14), quarter(3, 7, 11, 15);
            quarter(0, 5, 10, 15), quarter(1, 6, 11, 12), quarter(2, 7, 8, 13), quarter(3, 4, 9, 14);
        }
        for (std::size_t i = 0; i < 16; ++i) words[at + i] = x[i] + start[i];
    }
    used = 0;
}

}  // namespace vorex
