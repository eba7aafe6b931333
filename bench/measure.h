// Times another program.
#pragma once
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace vorex {

struct Outcome {
    double seconds;
    std::string output;
    double megabytes;  // the most memory that it had at once
};

/// Processor time of a command, and its output.
inline Outcome measure(std::vector<std::string> command) {
    int ends[2];
    if (pipe(ends) != 0) std::abort();
    const pid_t child = fork();
    if (child == 0) {
        dup2(ends[1], 1);
        std::vector<char*> arguments;
        for (std::string& word : command) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        execvp(arguments[0], arguments.data());
        _exit(127);
    }
    close(ends[1]);
    std::string output;
    char buffer[256];
    for (ssize_t count; (count = read(ends[0], buffer, sizeof buffer)) > 0;) output.append(buffer, count);
    close(ends[0]);
    int status = 0;
    rusage use{};
    wait4(child, &status, 0, &use);
    if (status != 0) std::fprintf(stderr, "failed: %s %s\n", command[0].c_str(), command.back().c_str());
    return {use.ru_utime.tv_sec + use.ru_stime.tv_sec + (use.ru_utime.tv_usec + use.ru_stime.tv_usec) * 1e-6, output,
            use.ru_maxrss / 1024.0};
}

/// Runs `FOLDER/NAME.ENDING` by this very program and `FOLDER/NAME.lua`, and prints our processor time over Lua's. The
/// program "nothing" tells what starting costs.
inline void compare_with_lua(const std::string& folder, const std::string& ending,
                             const std::vector<std::string>& names, int runs) {
    std::printf("%-10s%10s%10s   (processor time without that of starting)\n", "", "over Lua", "Lua, ms");
    double our_start = 0, lua_start = 0, product = 1;
    const auto compare = [&](const std::string& name) {
        double ours = 1e9, lua = 1e9;
        for (int run = 0; run < runs; ++run) {  // in turns, so that both meet the same load
            const Outcome our_run = measure({"/proc/self/exe", folder + name + ending});
            Outcome lua_run = measure({"lua5.4", folder + name + ".lua"});
            std::ranges::replace(lua_run.output, '\t', ' ');
            if (our_run.output != lua_run.output) std::printf("%s gives %s", name.c_str(), our_run.output.c_str());
            ours = std::min(ours, our_run.seconds - our_start);
            lua = std::min(lua, lua_run.seconds - lua_start);
        }
        return std::pair(ours, lua);
    };
    std::tie(our_start, lua_start) = compare("nothing");
    for (const std::string& name : names) {
        const auto [ours, lua] = compare(name);
        std::printf("%-10s%10.2f%10.0f\n", name.c_str(), ours / lua, lua * 1000);
        product *= ours / lua;
    }
    std::printf("%-10s%10.2f\n\n", "mean", std::pow(product, 1.0 / double(names.size())));
}

}  // namespace vorex
