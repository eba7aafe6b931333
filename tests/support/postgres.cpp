/*
 * Runs a private Postgres cluster in a scratch folder by calling Postgres' own programs through
 * the shell. The constructor makes the cluster and starts it, and later work goes through
 * `command`, which enters the folder, leaves root if need be and turns a failing exit into an
 * exception with the program's output. The server listens on a socket in that folder and on no TCP
 * port, so several can run at once.
 */
#include "tests/support/postgres.h"

#include <unistd.h>

#include <stdexcept>

namespace vorex {

namespace fs = std::filesystem;

/// Debian keeps them out of the PATH, in a folder for each version.
static std::string programs() {
    // With the error code a missing folder gives an empty loop instead of an exception, which
    // leads to the advice below.
    std::error_code missing;
    for (const auto& version : fs::directory_iterator("/usr/lib/postgresql", missing))
        if (fs::exists(version.path() / "bin/initdb")) return version.path() / "bin/";
    throw std::runtime_error("Postgres isn't installed; `scripts/install.sh tests` installs it");
}

TestPostgres::TestPostgres() {
    constexpr uid_t nobody = 65534;
    // mkdtemp opens the folder to its maker alone, so under root it must change hands before
    // initdb writes there as nobody.
    if (::geteuid() == 0 && ::chown(folder.c_str(), nobody, nobody)) throw std::runtime_error("no folder for Postgres");
    command("initdb -D data -U test -A trust -E UTF8 --locale=C.UTF-8 --no-sync");
    start();
}

TestPostgres::~TestPostgres() {
    try {
        // The folder is a member and is removed after this body, once the server has been told to
        // stop.
        if (is_running) command("pg_ctl -D data -m immediate stop");
    } catch (const std::exception&) {
        // It ends by itself when it finds its folder gone.
    }
}

std::string TestPostgres::address() const { return "host=" + folder.string() + " user=test dbname=postgres"; }

void TestPostgres::run(const std::string& sql) const {
    put_file(folder / "statements.sql", sql);
    // Under root this process owns the file while psql reads it as nobody.
    fs::permissions(folder / "statements.sql", fs::perms::others_read, fs::perm_options::add);
    command("psql -X -v ON_ERROR_STOP=1 -f statements.sql '" + address() + "'");
}

void TestPostgres::start() {
    // The shell expands $PWD after `command` has entered the folder, so the socket lands where
    // `address` points. With -w the call returns once the server takes connections.
    command("pg_ctl -D data -w -l log -o \"-k $PWD -c listen_addresses= -c fsync=off\" start");
    is_running = true;
}

void TestPostgres::stop() { stop("fast"); }
void TestPostgres::crash() { stop("immediate"); }

void TestPostgres::stop(const std::string& mode) {
    command("pg_ctl -D data stop -m " + mode);
    is_running = false;
}

void TestPostgres::command(const std::string& line) const {
    // Postgres refuses to run as root.
    const std::string user = ::geteuid() == 0 ? "setpriv --reuid=nobody --regid=nogroup --clear-groups " : "";
    const auto whole = "cd '" + folder.string() + "' && " + user + programs() + line + " </dev/null >output 2>&1";
    if (std::system(whole.c_str()) != 0) throw std::runtime_error(line + ": " + file_content(folder / "output"));
}

}  // namespace vorex
