#include <fmt/format.h>
#include <libpq-fe.h>
#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <limits>
#include <optional>
#include <thread>

#include "vorexcore/vorexnet_db/driver.h"
#include "vorexcore/vorexnet_db/postgres_address.h"
#include "vorexcore/vorexnet_db/times.h"
#include "vorexcrypto/crypto.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

using Connection = std::unique_ptr<PGconn, decltype(&PQfinish)>;
using Reply = std::unique_ptr<PGresult, decltype(&PQclear)>;

// The numbers under which Postgres knows its types.
constexpr Oid any_type = 0, bigint_type = 20, smallint_type = 21, integer_type = 23, text_type = 25,
              varchar_type = 1043, time_type = 1184;
constexpr int as_text = 0, as_binary = 1;

/// The library's messages go on with advice on further lines.
Failure first_line(std::string_view message) { return {std::string(trim(message.substr(0, message.find('\n'))))}; }

/// The parameters of a statement as the library takes them. Texts go in binary form, with their length: in the other
/// form a zero byte would end them without a word, while so the database refuses them.
class Parameters {
public:
    explicit Parameters(std::span<const StoreParameter> given) {
        digits.reserve(given.size());  // `values` points into them
        for (const auto& parameter : given) {
            if (auto* number = std::get_if<std::int64_t>(&parameter))
                add(bigint_type, digits.emplace_back(std::to_string(*number)).c_str(), 0, as_text);
            else if (auto* text = std::get_if<std::string_view>(&parameter))
                add(text_type, text->data() ? text->data() : "", text->size(), as_binary);
            else
                add(any_type, nullptr, 0, as_text);
        }
    }

    bool send(PGconn* connection, const std::string& sql) const {
        return PQsendQueryParams(connection, sql.c_str(), int(types.size()), types.data(), values.data(),
                                 lengths.data(), forms.data(), as_binary);
    }

private:
    void add(Oid type, const char* value, std::size_t length, int form) {
        types.push_back(type);
        values.push_back(value);
        lengths.push_back(int(std::min<std::size_t>(length, std::numeric_limits<int>::max())));  // refused as too long
        forms.push_back(form);
    }

    std::vector<Oid> types;
    std::vector<const char*> values;
    std::vector<int> lengths, forms;
    std::vector<std::string> digits;
};

/// With a sign, the highest byte first.
std::int64_t number_of(std::string_view bytes) {
    std::uint64_t bits = !bytes.empty() && bytes[0] & 0x80 ? ~std::uint64_t() : 0;
    for (const unsigned char byte : bytes) bits = bits << 8 | byte;
    return std::int64_t(bits);
}

/// Answers come in binary form, in which a time depends neither on the database's zone nor on its style of dates.
Result<StoreValue> value_at(const PGresult* reply, int row, int column) {
    using namespace std::chrono;
    if (PQgetisnull(reply, row, column)) return StoreValue();
    const std::string_view bytes(PQgetvalue(reply, row, column), std::size_t(PQgetlength(reply, row, column)));
    switch (PQftype(reply, column)) {
        case smallint_type:
        case integer_type:
        case bigint_type: return StoreValue(number_of(bytes));
        case text_type:
        case varchar_type: return StoreValue(std::string(bytes));
        case time_type: {
            constexpr microseconds reach = years(200);  // of the clock's numbers; Postgres even knows 'infinity'
            const auto since_2000 = std::clamp(microseconds(number_of(bytes)), -reach, reach);
            return StoreValue(datetime_to_rfc3339(sys_days(2000y / January / 1) + since_2000));
        }
        default:
            return Failure{fmt::format("Invalid column type at index: {}, name: {}", column, PQfname(reply, column))};
    }
}

Result<StoreAnswer> answer_of(PGresult* reply) {
    StoreAnswer answer{.changed = std::strtoll(PQcmdTuples(reply), nullptr, 10)};
    for (int row = 0; row < PQntuples(reply); ++row) {
        auto& values = answer.rows.emplace_back();
        for (int column = 0; column < PQnfields(reply); ++column) values.push_back(TRY(value_at(reply, row, column)));
    }
    return answer;
}

std::string_view field(const PGresult* reply, int code) {
    const char* text = PQresultErrorField(reply, code);
    return text ? text : "";
}

bool is_good(const PGresult* reply) {
    const auto status = PQresultStatus(reply);
    return status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK;
}

class PostgresDriver : public StoreDriver {
public:
    PostgresDriver(std::string address, std::string table_prefix, std::chrono::seconds patience)
        : address(std::move(address)), prefix(std::move(table_prefix)), patience(patience) {}

    Result<> connect() {
        // What stands before the address may be overruled by it. Signs of life keep a connection that is rarely used
        // from being forgotten on its way.
        const auto seconds = std::to_string(patience.count());
        const char* const names[] = {"connect_timeout", "keepalives_idle", "fallback_application_name",
                                     "dbname",          "client_encoding", {}};
        const char* const values[] = {seconds.c_str(), "60", "vorexnet-server", address.c_str(), "UTF8", {}};
        connection.reset(PQconnectdbParams(names, values, true));
        if (PQstatus(connection.get()) != CONNECTION_OK || PQsetnonblocking(connection.get(), true)) return give_up();
        PQsetNoticeReceiver(
            connection.get(), [](void*, const PGresult*) {}, nullptr);
        longest_absence = std::max(patience, time_to_connect());
        return {};
    }

    /// Before the first transaction.
    Result<> prepare() {
        TRY(query(fmt::format("DO $$ BEGIN PERFORM {}; "
                              "CREATE TABLE IF NOT EXISTS {} (server BIGINT PRIMARY KEY, number BIGINT NOT NULL); "
                              "DELETE FROM {}; END $$",  // those of servers that have ended
                              lock, last_commits, last_commits),
                  {}));
        return {};
    }

    Result<StoreAnswer> query(const std::string& sql, std::span<const StoreParameter> parameters) override {
        if (!is_within) {
            auto answer = ask_connected(sql, parameters);
            // The database may have gone while it was asked. What changes nothing can be asked again.
            const bool is_harmless = sql == begin || sql.starts_with("SELECT");
            return !answer && was_cut_off && is_harmless ? ask_connected(sql, parameters) : std::move(answer);
        }
        auto answer = ask_within(sql, parameters);
        if (sql == "ROLLBACK" || (answer && sql == "COMMIT")) is_within = false;
        return answer;
    }

    std::string_view word(std::string_view name) const override {
        const std::pair<std::string_view, std::string_view> words[] = {
            {"begin", begin},
            {"i64", "BIGINT"},
            {"id", "BIGSERIAL PRIMARY KEY"},
            {"name", "LOWER(username)"},
            {"length", "OCTET_LENGTH(content)"},
            {"time", "TIMESTAMPTZ"},
        };
        const auto* found = std::ranges::find(words, name, [](const auto& word) { return word.first; });
        return found == std::end(words) ? std::string_view() : found->second;
    }

    Result<bool> has_column(std::string_view table, std::string_view column) override {
        const StoreParameter names[] = {table, column};
        return !TRY(query("SELECT 1 FROM pg_attribute WHERE attrelid = to_regclass($1) AND attname = $2", names))
                    .rows.empty();
    }

    Result<> raise_ids(std::string_view table, std::int64_t above) override {
        const StoreParameter values[] = {table, above};
        TRY(
            query("SELECT setval(ids, GREATEST(nextval(ids), $2)) "
                  "FROM CAST(pg_get_serial_sequence($1, 'id') AS regclass) AS ids",
                  values));
        return {};
    }

    /// Between statements the database has nothing to say but good-bye.
    bool has_gone() const override { return !connection || wait_for(POLLIN, {}); }

    std::unique_ptr<StoreDriver> reader() const override {
        auto other = std::make_unique<PostgresDriver>(address, prefix, patience);
        if (!other->connect()) return nullptr;
        return other;
    }

    bool is_worth_repeating() const override { return is_undone; }

private:
    using Clock = std::chrono::steady_clock;

    Result<StoreAnswer> ask_connected(const std::string& sql, std::span<const StoreParameter> parameters) {
        was_cut_off = false;
        if (has_gone()) TRY(connect_again());
        return sql == begin ? start_transaction() : ask(sql, parameters);
    }

    Result<StoreAnswer> ask_within(const std::string& sql, std::span<const StoreParameter> parameters) {
        if (has_gone()) {
            if (connection) is_undone = true;
            connection.reset();
            return Failure{"the connection was lost within a transaction"};
        }
        auto answer = ask(sql, parameters);
        if (answer || !was_cut_off) return answer;
        if (sql == "COMMIT" && TRY(was_kept())) return StoreAnswer();
        is_undone = true;
        return answer;
    }

    Result<StoreAnswer> ask(const std::string& sql, std::span<const StoreParameter> parameters) {
        was_cut_off = false;
        if (!Parameters(parameters).send(connection.get(), sql)) return cut_off();
        const auto reply = TRY(receive());
        return answer_of(reply.get());
    }

    /// Nobody has heard how the transaction has ended, but its row shows it. The number that Postgres has for it
    /// doesn't: after a crash it is given to another one.
    Result<bool> was_kept() {
        TRY(ask_connected("SELECT 1 FROM " + lock, {}));  // which the transaction has until its end
        const StoreParameter parameters[] = {server, transactions};
        const auto found =
            TRY(ask_connected("SELECT 1 FROM " + last_commits + " WHERE server = $1 AND number = $2", parameters));
        return !found.rows.empty();
    }

    /// What the address says, or 0.
    std::chrono::seconds time_to_connect() const {
        const std::unique_ptr<PQconninfoOption, decltype(&PQconninfoFree)> options(PQconninfo(connection.get()),
                                                                                   PQconninfoFree);
        int seconds = 0;
        for (const auto* option = options.get(); option && option->keyword; ++option)
            if (option->val && std::string_view(option->keyword) == "connect_timeout") seconds = std::atoi(option->val);
        return std::chrono::seconds(seconds);
    }

    /// Waits for a database that is restarting, but once: who comes after that hears at once that it is away.
    Result<> connect_again() {
        if (!away_since) away_since = Clock::now();
        auto connected = connect();
        while (!connected && Clock::now() - *away_since < longest_absence) {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            connected = connect();
        }
        if (connected) away_since.reset();
        return connected;
    }

    Result<StoreAnswer> start_transaction() {
        const std::string start = fmt::format(
            "{}; INSERT INTO {} VALUES ({}, {}) ON CONFLICT (server) DO UPDATE SET number = excluded.number", begin,
            last_commits, server, ++transactions);
        if (!PQsendQuery(connection.get(), start.c_str())) return cut_off();
        const auto reply = receive();
        if (!reply) return give_up(reply.error());  // it may be half begun
        if (!connection) return Failure{"the connection was lost as a transaction began"};
        is_within = true;
        is_undone = false;
        return StoreAnswer();
    }

    /// Sends what is left to send and gives the last reply.
    Result<Reply> receive() {
        for (int unsent; (unsent = PQflush(connection.get()));) {
            if (unsent < 0) return cut_off();
            TRY(hear(POLLIN | POLLOUT));
        }
        Reply last(nullptr, PQclear);
        for (;;) {
            auto next = next_reply();
            if (!next && is_good(last.get())) return last;  // what came before the end still holds
            if (!next) return Failure{next.error()};
            if (!*next) break;
            last = std::move(*next);
        }
        if (is_good(last.get())) return last;
        // Without the details, which quote the values.
        const auto refusal = field(last.get(), PG_DIAG_MESSAGE_PRIMARY);
        if (refusal.empty() || PQstatus(connection.get()) != CONNECTION_OK) return cut_off();
        return Failure{std::string(refusal)};
    }

    /// None after the last one.
    Result<Reply> next_reply() {
        while (PQisBusy(connection.get())) TRY(hear(POLLIN));
        Reply reply(PQgetResult(connection.get()), PQclear);
        if (field(reply.get(), PG_DIAG_SEVERITY_NONLOCALIZED) == "FATAL") return cut_off();
        return reply;
    }

    Result<> hear(short events) {
        if (!wait_for(events, patience)) return give_up(fmt::format("no answer within {} s", patience.count()));
        if (!PQconsumeInput(connection.get())) return cut_off();
        return {};
    }

    bool wait_for(short events, std::chrono::milliseconds longest) const {
        pollfd socket{.fd = PQsocket(connection.get()), .events = events};
        int ready;
        do ready = ::poll(&socket, 1, int(longest.count()));
        while (ready < 0 && errno == EINTR);
        return ready > 0;
    }

    Failure give_up() { return give_up(PQerrorMessage(connection.get())); }
    Failure give_up(std::string_view why) {
        auto failure = first_line(why);
        connection.reset();
        return failure;
    }
    /// The other end has given up.
    Failure cut_off() {
        was_cut_off = true;
        return give_up();
    }

    const std::string address, prefix;
    // It is what SQLite's is for its file: what a transaction has read still holds when it writes.
    const std::string lock = fmt::format("pg_advisory_xact_lock(hashtext(lower('vorexnet {}')))", prefix);
    const std::string begin = "BEGIN ISOLATION LEVEL READ COMMITTED; SELECT " + lock;
    const std::string last_commits = prefix + "last_commits";  // each transaction puts its number into its server's row
    const std::int64_t server = number_of(random_bytes(sizeof server));
    std::int64_t transactions = 0;
    const std::chrono::seconds patience;
    Connection connection{nullptr, PQfinish};  // none after it was lost
    bool was_cut_off = false;                  // during the last statement
    bool is_within = false;  // a transaction, as the store sees it: a new connection knows nothing of it
    bool is_undone = false;  // the transaction, since its connection was lost
    std::optional<Clock::time_point> away_since;
    std::chrono::seconds longest_absence = patience;  // of a database that restarts
};

}  // namespace

Result<std::unique_ptr<StoreDriver>> open_postgres(const std::string& address, std::string_view table_prefix,
                                                   std::chrono::seconds patience) {
    // Not in the library's words, which quote the address with its password.
    if (!is_readable_postgres_address(address))
        return Failure{
            "invalid postgres url: expected postgres://user:password@host/database, with characters such as @ and / "
            "in the password percent-encoded, or pairs such as host=… user=…"};
    auto driver = std::make_unique<PostgresDriver>(address, std::string(table_prefix), patience);
    TRY(driver->connect().in("postgres pool get for migrate: "));
    TRY(driver->prepare().in("schema migrate: "));
    return driver;
}

}  // namespace vorex
