#include "vorexcore/vorexnet_db/connections.h"

#include <utility>

namespace vorex {

/// Nests: only the outermost one of a thread waits.
class Connections::Turn {
public:
    explicit Turn(Connections& all) : all(all), is_outermost(!all.is_mine()) {
        if (!is_outermost) return;
        all.lock.lock();
        all.holder = std::this_thread::get_id();
    }
    ~Turn() {
        if (!is_outermost) return;
        all.holder = std::thread::id();
        all.lock.unlock();
    }
    Turn(const Turn&) = delete;

private:
    Connections& all;
    const bool is_outermost;
};

/// A connection that is lent for one question. There may be none to be had.
class Connections::Reader {
public:
    explicit Reader(Connections& all) : all(all) {
        std::unique_lock hold(all.readers_lock);
        all.returned.wait(hold, [&] { return !all.idle.empty() || all.readers < most_readers; });
        if (!all.idle.empty()) {
            driver = std::move(all.idle.back());  // the one that was used last
            all.idle.pop_back();
            if (driver->has_gone()) driver.reset();
            return;
        }
        ++all.readers;
        hold.unlock();
        if (all.is_writer_away || Clock::now() < all.next_try.load()) return;
        driver = all.writer->reader();
        if (!driver) all.next_try = Clock::now() + std::chrono::seconds(1);
    }
    ~Reader() {
        {
            std::lock_guard hold(all.readers_lock);
            if (driver && !all.is_writer_away)
                all.idle.push_back(std::move(driver));
            else
                --all.readers;
        }
        all.returned.notify_one();
    }
    Reader(const Reader&) = delete;

    StoreDriver* operator->() const { return driver.get(); }
    explicit operator bool() const { return driver != nullptr; }

private:
    Connections& all;
    std::unique_ptr<StoreDriver> driver;
};

Connections::Connections(std::unique_ptr<StoreDriver> writer) : writer(std::move(writer)) {
    idle.reserve(most_readers);
}

Result<StoreAnswer> Connections::ask(const std::string& sql, std::span<const StoreParameter> parameters) {
    if (sql.starts_with("SELECT") && !is_mine())
        if (const Reader reader(*this); reader) return reader->query(sql, parameters);
    if (is_mine() || sql.starts_with("SELECT")) return write(sql, parameters);
    StoreAnswer answer;  // of a transaction, as that is repeated where it helps
    const auto written = together([&]() -> Result<> {
        answer = TRY(write(sql, parameters));
        return {};
    });
    TRY(written);
    return answer;
}

bool Connections::has_gone() {
    const Turn turn(*this);
    return writer->has_gone();
}

bool Connections::has_room(std::uint64_t bytes) {
    const Turn turn(*this);
    return writer->has_room(bytes);
}

Result<StoreAnswer> Connections::write(const std::string& sql, std::span<const StoreParameter> parameters) {
    const Turn turn(*this);
    if (transaction_fault) return Failure{*transaction_fault};
    if (writer->has_gone()) {
        // A database may grant so few connections that after its restart those who read would take them all.
        is_writer_away = true;
        std::lock_guard hold(readers_lock);
        readers -= idle.size();
        idle.clear();
    }
    auto answer = writer->query(sql, parameters);
    if (is_writer_away) is_writer_away = writer->has_gone();
    // After a failure Postgres takes nothing but the way back, and SQLite may have left the transaction by itself.
    if (!answer && depth > 0) transaction_fault = answer.error();
    return answer;
}

Result<> Connections::together(const std::function<Result<>()>& work) {
    const Turn turn(*this);
    bool repeat = false;
    auto outcome = attempt(work, repeat);
    if (repeat && depth == 0) outcome = attempt(work, repeat);
    return outcome;
}

Result<> Connections::attempt(const std::function<Result<>()>& work, bool& repeat) {
    const bool is_outermost = depth == 0;
    const auto undo = [&] {
        --depth;
        const auto fault = std::exchange(transaction_fault, std::nullopt);
        repeat = writer->is_worth_repeating();
        const bool undone = is_outermost ? bool(write("ROLLBACK")) : write("ROLLBACK TO part") && write("RELEASE part");
        if (!undone && !is_outermost && fault) transaction_fault = fault;  // it says more than the missing savepoint
    };

    TRY(write(is_outermost ? std::string(writer->word("begin")) : "SAVEPOINT part"));
    ++depth;
    Result<> outcome;
    try {
        outcome = work();
        if (outcome)
            if (const auto kept = write(is_outermost ? "COMMIT" : "RELEASE part"); !kept)
                outcome = Failure{kept.error()};
    } catch (...) {
        undo();
        throw;
    }
    if (outcome)
        --depth;
    else
        undo();
    return outcome;
}

}  // namespace vorex
