// The value that every game language hands to the engine and gets back from it.
#pragma once
#include <atomic>
#include <bit>
#include <cassert>
#include <cmath>
#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "vorexcore/value/spin_lock.h"

namespace vorex {

/// UNSET marks a value that isn't there; no program ever sees one. From STRING on, values have something on the heap.
enum class Kind : std::uint8_t { UNSET, INTEGER, FLOAT, STRING, RANGE, ARRAY, MUTATION, COORDINATE, OBJECT, PROMISE };

/// Longer texts and larger arrays are refused before any memory is taken for them.
inline constexpr std::size_t MAX_TEXT_BYTES = std::size_t(1) << 26;
inline constexpr std::size_t MAX_ARRAY_ELEMENTS = std::size_t(1) << 26;

/// What a value holds on the heap, shared by all copies of the value.
class Counted {
public:
    Counted() = default;
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;
    virtual ~Counted() = default;

    void retain() const { uses.fetch_add(1, std::memory_order_relaxed); }
    void release() const {
        if (uses.load(std::memory_order_acquire) == 1 || uses.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
    /// Who holds the only reference is alone with the payload until it makes another.
    bool held_by(std::uint32_t holders) const { return uses.load(std::memory_order_acquire) == holders; }

private:
    mutable std::atomic<std::uint32_t> uses{1};
};

class PassedValue;

/// One value of a game program. Copies of an ARRAY, OBJECT or PROMISE share what they refer to; all other
/// kinds never change once made, so that their copies are independent.
class GameValue {
public:
    GameValue() = default;  // INTEGER 0
    template <std::integral Number>
    GameValue(Number value) : kind_(Kind::INTEGER), word(static_cast<std::uint64_t>(value)) {}
    template <std::floating_point Number>
    GameValue(Number value) : kind_(Kind::FLOAT), word(std::bit_cast<std::uint64_t>(double(value))) {}
    GameValue(std::string text);
    GameValue(std::string_view text);
    GameValue(const char* text) : GameValue(std::string_view(text)) {}

    /// A value with a new payload: GameValue::make<Promise>(number).
    template <class Payload, class... Arguments>
    static GameValue make(Arguments&&... arguments) {
        return GameValue(Payload::KIND, new Payload(std::forward<Arguments>(arguments)...));
    }
    /// Another value that refers to the same payload.
    template <class Payload>
    static GameValue share(const Payload& payload) {
        payload.retain();
        return GameValue(Payload::KIND, &payload);
    }
    static GameValue unset() { return GameValue(Kind::UNSET, nullptr); }
    template <std::same_as<PassedValue> Passed>
    GameValue(Passed passed) : kind_(static_cast<Kind>(passed.kind)), word(passed.word) {}

    GameValue(const GameValue& other) : kind_(other.kind_), word(other.word) {
        if (on_heap()) payload()->retain();
    }
    GameValue(GameValue&& other) noexcept : kind_(std::exchange(other.kind_, Kind::UNSET)), word(other.word) {}
    GameValue& operator=(const GameValue& other) {
        GameValue copy(other);
        swap(copy);
        return *this;
    }
    GameValue& operator=(GameValue&& other) noexcept {
        GameValue taken(std::move(other));
        swap(taken);
        return *this;
    }
    ~GameValue() {
        if (on_heap()) payload()->release();
    }
    void swap(GameValue& other) noexcept {
        std::swap(kind_, other.kind_);
        std::swap(word, other.word);
    }

    Kind kind() const { return kind_; }
    bool is_set() const { return kind_ != Kind::UNSET; }
    bool is_text() const { return kind_ == Kind::STRING; }
    bool is_integer() const { return kind_ == Kind::INTEGER; }
    bool is_float() const { return kind_ == Kind::FLOAT; }
    bool is_number() const { return is_integer() || is_float(); }

    /// Each of these only for a value of that kind.
    std::int64_t as_integer() const { return static_cast<std::int64_t>(word); }
    double as_float() const { return std::bit_cast<double>(word); }
    double number() const { return is_float() ? as_float() : double(as_integer()); }
    const std::string& text() const;
    template <class Payload>
    Payload& as() const {
        if constexpr (std::same_as<Payload, Counted>)
            assert(on_heap() && "the value has no payload");
        else
            assert(kind_ == Payload::KIND && "the value is of another kind");
        return *static_cast<Payload*>(const_cast<Counted*>(payload()));
    }

    /// The payload if the value is of its kind: if (Array* array = value.get_if<Array>()) ...
    template <class Payload>
    Payload* get_if() const {
        return kind_ == Payload::KIND ? &as<Payload>() : nullptr;
    }

private:
    friend PassedValue;
    GameValue(Kind kind, const Counted* owned) : kind_(kind), word(reinterpret_cast<std::uint64_t>(owned)) {}
    bool on_heap() const { return kind_ >= Kind::STRING; }
    const Counted* payload() const { return reinterpret_cast<const Counted*>(word); }

    Kind kind_ = Kind::INTEGER;
    std::uint64_t word = 0;  // the number itself, or the address of the payload
};
static_assert(sizeof(GameValue) == 16);

/// A value that a function hands back, and that becomes a GameValue again at once. It travels in two registers, where a
/// GameValue would go through memory.
class [[nodiscard]] PassedValue {
public:
    template <class Value>
    requires(!std::same_as<std::remove_cvref_t<Value>, PassedValue> && std::constructible_from<GameValue, Value>)
        PassedValue(Value&& given) {
        GameValue value(std::forward<Value>(given));
        kind = static_cast<std::uint64_t>(std::exchange(value.kind_, Kind::UNSET));
        word = value.word;
    }

private:
    friend GameValue;
    std::uint64_t kind;  // fills its register: a single byte of it costs several instructions
    std::uint64_t word;
};

struct Text : Counted {
    static constexpr Kind KIND = Kind::STRING;
    explicit Text(std::string text) : text(std::move(text)) {}
    std::string text;  // grows in place while a single value refers to it, see append_in_place()

    /// How many characters it has. They are counted when first asked for, since loops ask at every round.
    std::size_t characters() const;
    /// Every character is one byte.
    bool is_plain() const { return characters() == text.size(); }
    void append(std::string_view more);

private:
    static constexpr std::size_t not_counted = std::numeric_limits<std::size_t>::max();
    mutable std::atomic<std::size_t> counted{not_counted};
};
inline const std::string& GameValue::text() const { return as<Text>().text; }

// The other payloads stand in headers of their own: shapes.h (Coordinate, Range, Mutation), array.h, object.h and
// promise.h.

/// The upper-case name that messages use.
std::string_view kind_name(Kind kind);
inline std::string_view kind_name(const GameValue& value) { return kind_name(value.kind()); }

// Conversions never fail: what has no meaning as a number is 0. A container counts as its size, a COORDINATE as its
// length.
std::int64_t to_i64_slowly(const GameValue& value);
inline std::int64_t to_i64(const GameValue& value) {
    if (value.is_integer()) return value.as_integer();
    if (value.is_float() && std::abs(value.as_float()) < 0x1p62) return static_cast<std::int64_t>(value.as_float());
    return to_i64_slowly(value);
}
double to_f64_slowly(const GameValue& value);
inline double to_f64(const GameValue& value) { return value.is_number() ? value.number() : to_f64_slowly(value); }
bool truthy_slowly(const GameValue& value);
inline bool truthy(const GameValue& value) {
    return value.is_integer() ? value.as_integer() != 0
           : value.is_float() ? value.as_float() != 0
                              : truthy_slowly(value);
}

/// A float as an integer: without its fraction, at most the largest or smallest there is, NaN as 0.
std::int64_t to_integer(double value);
/// The plain text of a value, as PRINT shows it. What lies inside itself is shown once; a text longer than
/// MAX_TEXT_BYTES is cut.
std::string display(const GameValue& value);
void display(std::string& out, const GameValue& value);
/// The shortest decimal that reads back to the same number, never with an exponent.
std::string display(double value);

/// The number that a whole text says; nothing for blanks, other words and what is too large.
std::optional<GameValue> parse_number_text(std::string_view text);
std::optional<std::int64_t> parse_integer(std::string_view text);
/// Also reads the words for infinity and not-a-number; too large is infinite, too small 0.
std::optional<double> parse_float(std::string_view text);

/// The nearest finite number, and 0 for none at all. Somebody may type "1e999" or "nan", and the first sum that isn't
/// finite ends a program.
double nearest_finite(double number);
/// Whether a FLOAT, or a part of a COORDINATE or RANGE, is infinite or not a number.
bool has_non_finite(const GameValue& value);
/// "infinite", "negative infinity" or "not a number (NaN)": the first such part of the value.
std::string_view non_finite_name(const GameValue& value);

/// The equality of the = operator: numbers by value, a text with another kind by the number that it says, arrays and
/// objects by what they hold.
bool equals_slowly(const GameValue& left, const GameValue& right);
inline bool equals(const GameValue& left, const GameValue& right) {
    if (left.is_float() && right.is_float()) return left.as_float() == right.as_float();
    if (left.is_text() && right.is_text()) return left.text() == right.text();
    return equals_slowly(left, right);
}
std::partial_ordering compare_slowly(const GameValue& left, const GameValue& right);
inline std::partial_ordering compare(const GameValue& left, const GameValue& right) {
    if (left.is_float() && right.is_float()) return left.as_float() <=> right.as_float();
    return compare_slowly(left, right);
}

// Arithmetic. Integers wrap around; a division by 0 gives NaN. Where a text or mutation would grow beyond
// MAX_TEXT_BYTES the result is unset, and the caller reports that.
GameValue add_slowly(const GameValue& left, const GameValue& right);
inline GameValue add(const GameValue& left, const GameValue& right) {
    if (left.is_float() && right.is_float()) return left.as_float() + right.as_float();
    return add_slowly(left, right);
}
GameValue subtract_slowly(const GameValue& left, const GameValue& right);
inline GameValue subtract(const GameValue& left, const GameValue& right) {
    if (left.is_float() && right.is_float()) return left.as_float() - right.as_float();
    return subtract_slowly(left, right);
}
GameValue multiply_slowly(const GameValue& left, const GameValue& right);
inline GameValue multiply(const GameValue& left, const GameValue& right) {
    if (left.is_float() && right.is_float()) return left.as_float() * right.as_float();
    return multiply_slowly(left, right);
}
GameValue divide(const GameValue& left, const GameValue& right);
GameValue remainder(const GameValue& left, const GameValue& right);
GameValue negate(const GameValue& value);

/// Adds to a text where it lies, if exactly `holders` values refer to it; without that a text that a loop builds would
/// be copied each time. Otherwise, or when it would become too long, changes nothing and returns false.
bool append_in_place(GameValue& text, const GameValue& more, std::uint32_t holders = 1);

/// A copy with an array or object of its own; what that holds is still shared.
GameValue copy_value(const GameValue& value);
/// A copy that shares nothing but promises with its source, whatever the nesting.
GameValue deep_copy(const GameValue& value);

}  // namespace vorex
