// What lets games go on where the system grants only so many threads, as in containers, or small ones.
#pragma once
#include <functional>
#include <thread>

namespace vorex {

/// Keeps a few threads waiting for those who play. False when the system doesn't grant them: then nobody else should
/// be let in.
bool keep_thread_reserve();

/// Starts a thread. If the system has none left, one of those is woken for it, where it `may_take_reserve`. Throws
/// std::system_error when there is none at all.
std::thread start_thread(std::function<void()> work, bool may_take_reserve = true);

/// Whatever `ulimit -s` says, threads that are started from now on have the stack that game code needs.
void ensure_thread_stacks();

}  // namespace vorex
