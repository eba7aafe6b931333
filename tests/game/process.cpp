/*
 * Runs a program as a child process whose input and output are pipes, so that a test can type to
 * it, signal it and wait for what it writes. A reader thread appends the output to one string
 * under a lock and wakes whoever waits for a text or for the end. The end of the output stands for
 * the end of the program; only then is the child reaped and its status kept, after which no more
 * signals are sent.
 */
#include "process.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <stdexcept>
#include <utility>

#include "tests/support/folders.h"
#include "tests/support/patience.h"
#include "tests/support/scratch.h"

namespace vorex {

TemporaryPath make_folder_with(const Files& files) {
    auto folder = TemporaryPath::make_folder("game");
    if (!folder) throw std::runtime_error(folder.error());
    for (const auto& [name, content] : files) put_file(folder->path() / name, content);
    // Moved by hand, as the path sits inside the result object and returning it plainly would ask
    // for a copy.
    return std::move(*folder);
}

Process::Process(const std::string& program, std::vector<std::string> arguments,
                 std::optional<std::string_view> input) {
    static const TemporaryPath home = make_folder_with({});  // where play-alone keeps what games save
    ::setenv("HOME", home.path().c_str(), true);
    std::string path = program.starts_with('/') ? program : program_folder() + "/" + program;
    // These point into path and the arguments, which must stay unchanged until execv. The list is
    // built before the fork because a child forked from a threaded process shouldn't allocate.
    std::vector<char*> words{path.data()};
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);

    int out[2];
    // Without O_CLOEXEC, programs started later would inherit these ends and hold the pipes open,
    // and an end of input or output would go unnoticed. The dup2 copies in the child don't carry
    // the flag.
    if (::pipe2(in, O_CLOEXEC) || ::pipe2(out, O_CLOEXEC) || (id = ::fork()) < 0)
        throw std::runtime_error("no process");
    if (id == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that crashes leaves no server behind
        ::dup2(in[0], STDIN_FILENO), ::dup2(out[1], STDOUT_FILENO), ::dup2(out[1], STDERR_FILENO);
        ::execv(path.c_str(), words.data());
        ::_exit(127);
    }
    ::close(out[1]);
    if (input) type(*input), end_input();
    reader = std::jthread([this, from = out[0]] { read_output(from); });
}

// The child is killed and reaped before its input closes. The reader, declared last, is then
// joined before the lock and text it uses are destroyed.
Process::~Process() {
    signal(SIGKILL);
    status();
    end_input();
    ::close(in[0]);
}

void Process::type(std::string_view text) {
    if (::write(in[1], text.data(), text.size()) < 0) throw std::runtime_error("no input");
}

void Process::end_input() {
    if (in[1] >= 0) ::close(std::exchange(in[1], -1));
}

// The loop's step notifies after the lock is released, and once more after the last pass, so that
// waiters learn of the silence. A read error counts as the end.
void Process::read_output(int from) {
    for (bool more = true; more; grown.notify_all()) {
        char buffer[4096];
        const auto got = ::read(from, buffer, sizeof buffer);
        std::lock_guard hold(lock);
        more = got > 0;
        if (more) written.append(buffer, std::size_t(got));
        is_silent = !more;
    }
    ::close(from);
}

// Occurrences may overlap: "aa" is in "aaa" twice. Waiting stops early once the output has ended,
// since nothing can be added then.
testing::AssertionResult Process::wrote(std::string_view text, std::size_t times) {
    const auto is_there = [&] {
        std::size_t count = 0;
        for (auto at = written.find(text); at != written.npos; at = written.find(text, at + 1)) ++count;
        return count >= times;
    };
    std::unique_lock hold(lock);
    grown.wait_for(hold, patience, [&] { return is_silent || is_there(); });
    return is_there() ? testing::AssertionSuccess() : testing::AssertionFailure() << "it never wrote " << text;
}

std::string Process::output() {
    std::lock_guard hold(lock);
    return written;
}

// Once the child is reaped, the system may give its id to another process.
void Process::signal(int number) {
    if (!ended) ::kill(id, number);
}

void Process::limit(decltype(RLIMIT_AS) resource, rlim_t most) {
    rlim_t pages = 0;
    // The first number in statm is the address space in pages: 1000 pages of 4096 bytes raise the
    // limit by 4096000.
    if (resource == RLIMIT_AS) std::ifstream("/proc/" + std::to_string(id) + "/statm") >> pages;
    most += pages * rlim_t(::getpagesize());
    const rlimit both{most, most};
    if (::prlimit(id, resource, &both, nullptr)) throw std::runtime_error("no limit");
}

int Process::status() {
    if (ended) return *ended;
    std::unique_lock hold(lock);
    // waitpid knows no time limit, so the wait is for the output to end. The -1 isn't kept, and a
    // later call waits anew.
    if (!grown.wait_for(hold, patience, [&] { return is_silent; })) return -1;
    int how = 0;
    ::waitpid(id, &how, 0);
    // A program killed by SIGKILL, signal 9, gives 137.
    return *(ended = WIFEXITED(how) ? WEXITSTATUS(how) : 128 + WTERMSIG(how));
}

}  // namespace vorex
