// Times another program.
#pragma once
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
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

}  // namespace vorex
