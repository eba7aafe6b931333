// A real Postgres in a temporary folder, which only this process knows of.
#pragma once
#include <string>

#include "tests/support/scratch.h"

namespace vorex {

/// Takes a few seconds to make. Every operation throws when Postgres' programs fail.
class TestPostgres {
public:
    TestPostgres();
    ~TestPostgres();

    std::string address() const;
    /// Runs statements as the database's owner would.
    void run(const std::string& sql) const;
    /// Throws all tables away.
    void clear() const { run("DROP SCHEMA public CASCADE; CREATE SCHEMA public"); }

    void stop();
    void crash();
    void start();

private:
    void command(const std::string& line) const;
    void stop(const std::string& mode);

    const ScratchFolder folder;
    bool is_running = false;
};

}  // namespace vorex
