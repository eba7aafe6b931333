#include "vorexcore/exec/shared_reads.h"

#include "vorexcore/value/array.h"

namespace vorex {

static GameValue amount_of(const GameValue& value) {
    if (value.is_number()) return value;
    if (value.is_text()) return value.text().size();
    const Array* const list = value.get_if<Array>();
    return list ? list->size() : 0;
}

static std::string end_of(const GameValue& value) {
    constexpr std::size_t enough = 8;
    const std::size_t size = value.is_text() ? value.text().size() : 0;
    return size ? value.text().substr(size > enough ? size - enough : 0) : "";
}

void SharedReads::note(const void* field, std::uint64_t version, const GameValue& value, bool is_own) {
    const auto [entry, is_new] = reads.try_emplace(field);
    SharedRead& read = entry->second;
    const bool stays = read.statement == statement && (read.version == version || (in_statement && !is_own));
    if (is_new || !stays) read = {version, value.kind(), is_own, statement, amount_of(value), end_of(value)};
}

void SharedReads::go_on_after(const SharedReads& inner) {
    for (const auto& [field, read] : inner.reads)
        if (read.is_own) (reads[field] = read).statement = statement;
}

GameValue added_anew(const GameValue& now, const GameValue& written, const SharedRead& read) {
    const auto before = static_cast<std::size_t>(to_i64(read.amount));
    GameValue sum = GameValue::unset();
    if (now.is_number() && written.is_number() && read.amount.is_number() && read.kind <= Kind::FLOAT) {
        sum = add(now, subtract(written, read.amount));
    } else if (now.is_text() && written.is_text() && read.kind == Kind::STRING && written.text().size() >= before &&
               std::string_view(written.text()).substr(0, before).ends_with(read.end)) {
        sum = add(now, written.text().substr(before));
    } else if (const Array* const list = now.get_if<Array>(), * const longer = written.get_if<Array>();
               list && longer && read.kind == Kind::ARRAY && list->rank() == 1 && longer->size() >= before) {
        std::vector<GameValue> all = list->elements(), own = longer->elements();
        all.insert(all.end(), own.begin() + static_cast<std::ptrdiff_t>(before), own.end());
        sum = make_list(std::move(all));
    }
    return sum.is_set() && !has_non_finite(sum) ? sum : written;
}

}  // namespace vorex
