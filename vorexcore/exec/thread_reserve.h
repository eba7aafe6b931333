// What lets games go on where the system grants only so many threads, as in containers, or small ones.
#pragma once
#include <cstddef>
#include <functional>
#include <thread>

namespace vorex {

/// Keeps a few threads waiting for those who play. False when the system doesn't grant them: then nobody else should
/// be let in.
bool keep_thread_reserve();

/// So many of those are the host's alone: without it, the game ends for everybody.
constexpr std::size_t reserve_of_host = 4;

/// Starts a thread. If the system has none left, one of those is woken for it, unless that would leave fewer than
/// `left`. Throws std::system_error when there is none to be had.
std::thread start_thread(std::function<void()> work, std::size_t left = reserve_of_host);

/// Whatever `ulimit -s` says, threads that are started from now on have the stack that game code needs.
void ensure_thread_stacks();

}  // namespace vorex
