// The random numbers of a program.
#pragma once
#include <array>
#include <cstdint>
#include <mutex>

namespace vorex {

/// One sequence for all threads of a program. The same seed gives the same numbers on every machine.
class RandomGenerator {
public:
    RandomGenerator();  // seeded by the operating system
    void reseed(std::uint64_t seed);
    /// From 0 up to, but not including, 1.
    double next();

private:
    std::uint32_t next_word();
    void refill();

    std::mutex lock;
    std::array<std::uint32_t, 8> key;
    std::uint64_t block = 0;
    std::array<std::uint32_t, 64> words;
    std::size_t used = 64;
};

}  // namespace vorex
