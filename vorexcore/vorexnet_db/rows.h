// The rows of an answer as records. Each operation puts its own name in front of what the database says.
#pragma once
#include <fmt/format.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "vorexcore/vorexnet_db/driver.h"

namespace vorex {

/// Reads a row from left to right. The first column that holds something else becomes the fault.
class Columns {
public:
    explicit Columns(std::vector<StoreValue>& row) : row(row) {}

    template <class T>
    T next() {
        if (auto* value = at < row.size() ? std::get_if<T>(&row[at]) : nullptr) return ++at, std::move(*value);
        if (fault.empty()) fault = fmt::format("Invalid column type at index: {}", at);
        return ++at, T();
    }
    template <class T>
    std::optional<T> next_or_none() {
        if (at < row.size() && row[at].index() == 0) return ++at, std::nullopt;
        return next<T>();
    }
    std::int64_t number() { return next<std::int64_t>(); }
    std::string text() { return next<std::string>(); }
    std::optional<std::string> text_or_none() { return next_or_none<std::string>(); }

    std::string fault;

private:
    std::vector<StoreValue>& row;
    std::size_t at = 0;
};

/// How a record is read; others stand beside the records that they read.
inline void read(Columns& from, std::int64_t& to) { to = from.number(); }
inline void read(Columns& from, std::string& to) { to = from.text(); }
inline void read(Columns& from, std::optional<std::int64_t>& to) { to = from.next_or_none<std::int64_t>(); }

template <class Row>
Result<std::vector<Row>> all(std::string_view step, Result<StoreAnswer> answer) {
    auto found = TRY(std::move(answer).in(step));
    std::vector<Row> rows;
    for (auto& values : found.rows) {
        Columns columns(values);
        read(columns, rows.emplace_back());
        if (!columns.fault.empty()) return Failure{fmt::format("{}{}", step, columns.fault)};
    }
    return rows;
}

template <class Row>
Result<std::optional<Row>> first(std::string_view step, Result<StoreAnswer> answer) {
    auto rows = TRY(all<Row>(step, std::move(answer)));
    return rows.empty() ? std::nullopt : std::optional<Row>(std::move(rows.front()));
}

inline Result<std::int64_t> number(std::string_view step, Result<StoreAnswer> answer) {
    return TRY(first<std::int64_t>(step, std::move(answer))).value_or(0);
}

inline Result<> done(std::string_view step, Result<StoreAnswer> answer) {
    TRY(std::move(answer).in(step));
    return {};
}

}  // namespace vorex
