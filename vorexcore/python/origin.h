// Whose code a frame runs. The name of its file tells: only the game's are relative paths.
#pragma once
#include <cstdint>
#include <string_view>

#include "vorexcore/python/reference.h"

namespace vorex::python {

enum class Origin : std::uint8_t {
    game,
    text,      // what `exec` or `eval` was given
    library,   // Python's
    importer,  // the part of it that imports
    prelude    // ours
};

inline Origin origin_of(std::string_view file) {
    if (file.starts_with("<frozen importlib")) return Origin::importer;
    if (file.starts_with('/') || file.starts_with("<frozen ")) return Origin::library;
    if (file.starts_with("<vorex")) return Origin::prelude;
    return file.starts_with('<') ? Origin::text : Origin::game;
}

// The frame keeps both alive.
inline PyCodeObject* code_of(PyFrameObject* frame) {
    PyCodeObject* const code = PyFrame_GetCode(frame);
    Py_DECREF(code);
    return code;
}
inline std::string_view file_of(PyFrameObject* frame) { return text_of(code_of(frame)->co_filename).value_or("<>"); }

inline Origin origin_of(PyFrameObject* frame) { return origin_of(file_of(frame)); }

}  // namespace vorex::python
