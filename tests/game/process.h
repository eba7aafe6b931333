// One of the project's programs, started as a user would, and a folder with a game for it.
#pragma once
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/types.h>

#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "vorexcore/server/start/temporary_path.h"

namespace vorex {

using Files = std::map<std::string, std::string>;  // by path

/// A new temporary folder with these files in it.
TemporaryPath make_folder_with(const Files& files);

class Process {
public:
    /// `input` is all that it finds on standard input; without one, that stays open for `type`.
    Process(const std::string& program, std::vector<std::string> arguments, std::optional<std::string_view> input = "");
    /// Kills it if it still runs.
    ~Process();

    void type(std::string_view text);
    void end_input();

    /// Waits until it has written this text, that many times.
    testing::AssertionResult wrote(std::string_view text, std::size_t times = 1);
    /// Standard output and standard error so far, in one.
    std::string output();

    void signal(int number);
    /// As `ulimit` would have. The address space counts from what it has taken by now.
    void limit(decltype(RLIMIT_AS) resource, rlim_t most);
    /// Waits for its end; 128 and the signal's number if one ended it, -1 if it doesn't end.
    int status();

private:
    void read_output(int from);

    pid_t id = 0;
    int in[2];  // both ends stay open here, so that typing to one that has ended raises no signal
    std::optional<int> ended;
    std::mutex lock;
    std::condition_variable grown;
    std::string written;
    bool is_silent = false;  // for good
    std::jthread reader;
};

}  // namespace vorex
