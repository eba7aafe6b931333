// Names of a running program: each is interned once and carries what it stands for.
#pragma once
#include <atomic>
#include <cmath>
#include <cstdint>
#include <limits>
#include <mutex>
#include <string>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

class ExecContext;
struct Builtin;
struct Function;

/// The value that all threads of a program share under one name; unset until something is stored.
///
/// A FLOAT, by far the most frequent kind, is one atomic word and needs no lock. Everything else lies behind the
/// cell's own lock, held for a few instructions only; the word is then NaN.
class GlobalCell {
public:
    GameValue load() const {
        const double plain = number.load(std::memory_order_acquire);
        return std::isnan(plain) ? load_locked() : GameValue(plain);
    }
    void store(GameValue value) {
        if (value.is_float() && !std::isnan(value.as_float()) && is_plain())
            number.store(value.as_float(), std::memory_order_release);
        else
            store_locked(std::move(value));
    }
    /// The value if it is a FLOAT other than NaN, and NaN for anything else.
    double number_or_nan() const { return number.load(std::memory_order_acquire); }
    /// Stores a FLOAT in place of another one; false: store() must do it.
    bool replace_number(const GameValue& value) {
        if (!value.is_float() || std::isnan(value.as_float()) || !is_plain()) return false;
        number.store(value.as_float(), std::memory_order_release);
        return true;
    }
    /// Stores a text in place of another one; false: store() must do it. One that is there already, as a constant often
    /// is, needs no other holder.
    bool replace_text(const GameValue& text) {
        GameValue before = GameValue::unset();  // dies after the lock is let go
        std::lock_guard hold(lock);
        if (!value.is_text()) return false;
        if (&value.text() == &text.text()) return true;
        before.swap(value);
        value = text;
        return true;
    }
    bool is_set() const { return is_plain() || load_locked().is_set(); }

    /// Calls `look` with the value where it lies. It must neither wait nor evaluate anything.
    template <class Look>
    auto with(const Look& look) {
        std::lock_guard hold(lock);
        GameValue plain(number.load(std::memory_order_relaxed));
        return std::isnan(plain.as_float()) ? look(value) : look(plain);
    }

private:
    friend class ValueInPlace;
    static constexpr double elsewhere = std::numeric_limits<double>::quiet_NaN();

    bool is_plain() const { return !std::isnan(number.load(std::memory_order_relaxed)); }
    GameValue load_locked() const {
        std::lock_guard hold(lock);
        const double plain = number.load(std::memory_order_relaxed);
        return std::isnan(plain) ? value : GameValue(plain);
    }
    void store_locked(GameValue given) {  // what was there dies after the lock is let go
        const double plain = given.is_float() ? given.as_float() : elsewhere;
        if (!std::isnan(plain)) given = GameValue::unset();
        std::lock_guard hold(lock);
        value.swap(given);
        number.store(plain, std::memory_order_release);
    }

    std::atomic<double> number{elsewhere};
    mutable SpinLock lock;
    GameValue value = GameValue::unset();
};

/// A value where it lies, without counting another holder of it. Other threads can't replace it while this lives, so
/// its owner must neither wait nor evaluate anything meanwhile.
class ValueInPlace {
public:
    /// One that only this thread can reach.
    explicit ValueInPlace(const GameValue& own) : hold(nullptr), value(&own) {}
    [[gnu::always_inline]] explicit ValueInPlace(const GlobalCell& cell)
        : hold(&cell.lock), value(cell.is_plain() ? nullptr : &cell.value) {}

    /// Null for a FLOAT, which lies in no GameValue.
    const GameValue* get() const { return value; }

private:
    const HeldLock hold;
    const GameValue* const value;
};

template <class Payload>
Payload* get_if(const GameValue* value) {
    return value ? value->get_if<Payload>() : nullptr;
}

/// A name of a program, in the spelling under which it is found: the classic language writes names in capitals.
struct Symbol {
    enum Constant : std::uint8_t { NOWHERE, IN_CALLS, EVERYWHERE };  // IN_CALLS: in those whose Frame lists it

    explicit Symbol(std::string name) : name(std::move(name)) {}

    const std::string name;
    GlobalCell global;
    std::atomic<const Function*> function{nullptr};  // a SUB or FUNCTION of the program; comes before a builtin
    std::atomic<const Builtin*> builtin{nullptr};
    std::atomic<bool> hosted{false};              // Program::host_function finds a script's function
    std::atomic<Constant> constant{NOWHERE};      // where it may not be assigned
    std::atomic<bool> stored{false};              // something stores under this name, so that its global may be set
    std::atomic<bool> in_base{false};             // some thread's base scope holds this name
    std::atomic<bool> in_patterns{false};         // a pattern of the game itself calls it
    int base_slot = -1;                           // its slot in the main program's frame
    std::atomic<std::uint32_t> as_field{0};       // an Object::Habit: where objects have the field of that name
    GameValue (*pseudo)(ExecContext&) = nullptr;  // worked out at every read, as TIMER is
};

/// The names that one body mentions, each with a slot in the frames of that body.
struct Names {
    std::vector<Symbol*> list;

    int slot(Symbol* name) {
        for (std::size_t i = 0; i < list.size(); ++i)
            if (list[i] == name) return static_cast<int>(i);
        list.push_back(name);
        return static_cast<int>(list.size()) - 1;
    }
};

/// Where a statement stands; line 0 means nowhere. File names live as long as the program.
struct SourcePosition {
    const std::string* file = nullptr;
    std::uint32_t line = 0, column = 0;
};

}  // namespace vorex
