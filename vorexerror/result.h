// A value, or a sentence that says why there is none.
#pragma once
#include <cassert>
#include <concepts>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

namespace vorex {

/// Why something didn't work, ready to show.
struct Failure {
    std::string text;
};

template <class T = std::monostate>
class [[nodiscard]] Result {
public:
    Result() requires std::default_initializable<T>
    = default;
    template <class Value>
    requires std::convertible_to<Value, T> Result(Value&& value)
        : content(std::in_place_index<0>, std::forward<Value>(value)) {}
    Result(Failure failure) : content(std::in_place_index<1>, std::move(failure)) {}

    explicit operator bool() const { return content.index() == 0; }
    T& operator*() & { return *operator->(); }
    const T& operator*() const& { return *operator->(); }
    T operator*() && { return std::move(*operator->()); }  // a value, so that a loop may go over it
    T* operator->() {
        assert(*this && "a failure has no value");
        return std::get_if<0>(&content);
    }
    const T* operator->() const {
        assert(*this && "a failure has no value");
        return std::get_if<0>(&content);
    }

    const std::string& error() const {
        assert(!*this && "only a failure has a text");
        return std::get_if<1>(&content)->text;
    }
    /// The same failure with what was being done in front of it; a value stays as it is.
    Result in(std::string_view what) && {
        if (!*this) std::get_if<1>(&content)->text.insert(0, what);
        return std::move(*this);
    }

private:
    std::variant<T, Failure> content;
};

/// Gives the value of a Result; a failure leaves the function with it.
#define TRY(...)                                          \
    ({                                                    \
        auto tried = (__VA_ARGS__);                       \
        if (!tried) return vorex::Failure{tried.error()}; \
        std::move(*tried);                                \
    })

}  // namespace vorex
