// Python's objects, as C++ holds them. Whatever touches one holds Python's lock.
#pragma once
#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace vorex::python {

/// Owns one count of an object. Where Python has made none, it is empty and an exception is set.
class Ref {
public:
    Ref() = default;
    explicit Ref(PyObject* owned) : object(owned) {}
    static Ref share(PyObject* borrowed) { return Ref(Py_XNewRef(borrowed)); }
    Ref(Ref&& other) noexcept : object(other.release()) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(object, other.object);
        return *this;
    }
    ~Ref() { Py_XDECREF(object); }

    explicit operator bool() const { return object != nullptr; }
    PyObject* get() const { return object; }
    PyObject* release() { return std::exchange(object, nullptr); }

private:
    PyObject* object = nullptr;
};

/// What is no UTF-8 is replaced.
inline Ref make_text(std::string_view text) {
    return Ref(PyUnicode_DecodeUTF8(text.data(), static_cast<Py_ssize_t>(text.size()), "replace"));
}

/// Lives as long as the object. Nothing, and no exception, for what is no `str` or has half a surrogate pair.
inline std::optional<std::string_view> text_of(PyObject* object) {
    Py_ssize_t size = 0;
    const char* bytes = object && PyUnicode_Check(object) ? PyUnicode_AsUTF8AndSize(object, &size) : nullptr;
    if (bytes) return std::string_view(bytes, static_cast<std::size_t>(size));
    PyErr_Clear();
    return {};
}

/// A `str` with U+FFFD for half a surrogate pair, which is what a text from a browser can end with. Halves that have
/// found each other become the character.
inline Ref mended(PyObject* text) {
    if (text_of(text)) return Ref::share(text);
    const Ref units(PyUnicode_AsEncodedString(text, "utf-16-le", "surrogatepass"));
    int order = -1;
    return units ? Ref(PyUnicode_DecodeUTF16(PyBytes_AS_STRING(units.get()), PyBytes_GET_SIZE(units.get()), "replace",
                                             &order))
                 : Ref();
}

/// Empty, and no exception, where there is none.
inline Ref attribute(PyObject* object, const char* name) {
    Ref found(PyObject_GetAttrString(object, name));
    if (!found) PyErr_Clear();
    return found;
}

/// While it lives no garbage is collected, so making an object never runs a game's `__del__`.
class NoCollection {
public:
    NoCollection() : was_on(PyGC_Disable()) {}
    NoCollection(const NoCollection&) = delete;
    ~NoCollection() {
        if (was_on) PyGC_Enable();
    }

private:
    const bool was_on;
};

}  // namespace vorex::python
