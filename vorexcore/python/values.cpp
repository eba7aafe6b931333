#include "vorexcore/python/values.h"

#include <fmt/format.h>

#include <vector>

#include "vorexcore/python/interrupts.h"
#include "vorexcore/script/output.h"

namespace vorex::python {
namespace {

using script::Expected;
using script::Gives;
using script::Intake;
using script::Refusal;

// ---- what is kept ----

struct KeptObject {
    PyObject head;
    Kept* kept;
};
PyTypeObject kept_type{PyVarObject_HEAD_INIT(nullptr, 0)};

PyObject* keep(Kept kept) {
    auto content = std::make_unique<Kept>(std::move(kept));
    KeptObject* const object = PyObject_New(KeptObject, &kept_type);
    if (object) object->kept = content.release();
    return reinterpret_cast<PyObject*>(object);
}

// ---- into the engine ----

std::string_view type_name(PyObject* object) { return _PyType_Name(Py_TYPE(object)); }

class Reader {
public:
    Reader(Intake& intake, Interpreter& interpreter) : intake(intake), interpreter(interpreter) {}

    GameValue read(PyObject* object, Expected expected) {
        if (expected.takes_function() && !PyUnicode_Check(object)) {
            if (PyCallable_Check(object)) return intake.function(function_name(interpreter, object), expected);
            if (expected.form != Expected::per_sprite)
                return refuse(fmt::format("a callback is a function, not a {}", type_name(object)));
        }
        if (PyLong_Check(object)) return integer(object);
        if (PyFloat_Check(object)) return intake.number(PyFloat_AS_DOUBLE(object));
        if (PyUnicode_Check(object)) {
            const Ref text = mended(object);
            return text ? intake.text(text_of(text.get()).value_or("")) : intake.give_up();
        }
        if (PyList_Check(object)) return list(object, expected);
        if (PyDict_Check(object)) return dict(object, expected);
        if (PyTuple_Check(object)) return tuple(object);
        return engines_own(object);
    }

private:
    GameValue refuse(std::string text) { return intake.refuse(Refusal::type, std::move(text)); }

    GameValue integer(PyObject* object) {
        const long long value = PyLong_AsLongLong(object);
        return value == -1 && PyErr_Occurred() ? intake.give_up() : GameValue(value);
    }

    // Looking at an unknown object may run the game's code, which may change the list or the dict around it.

    GameValue list(PyObject* object, Expected expected) {
        Intake::List list(intake, expected, static_cast<std::size_t>(PyList_GET_SIZE(object)));
        while (list.wants_more() && std::cmp_less(list.size(), PyList_GET_SIZE(object)))
            Hold::current()->breathe(),
                list.add(read(Ref::share(PyList_GET_ITEM(object, list.size())).get(), list.element));
        return list.finish();
    }

    GameValue dict(PyObject* object, Expected expected) {
        Intake::Record record(intake);
        PyObject *key = nullptr, *value = nullptr;
        for (Py_ssize_t place = 0; !intake.failed() && PyDict_Next(object, &place, &key, &value);) {
            if (!PyUnicode_Check(key)) return refuse("a dict passed to Vorex needs str keys");
            const Ref held_key = mended(key), held_value = Ref::share(value);
            if (!held_key) return intake.give_up();
            const std::string_view name = text_of(held_key.get()).value_or("");
            Hold::current()->breathe();
            record.add(name, read(value, expected.field(name)));
        }
        return record.finish();
    }

    GameValue tuple(PyObject* object) {
        const auto is_tuple = [&](Py_ssize_t place) { return PyTuple_Check(PyTuple_GET_ITEM(object, place)); };
        if (PyTuple_GET_SIZE(object) != 2 || !is_tuple(0) || !is_tuple(1)) {
            Components place = components(object);
            return intake.failed() ? GameValue::unset() : coordinate(std::move(place));
        }
        Components start = components(PyTuple_GET_ITEM(object, 0)), end = components(PyTuple_GET_ITEM(object, 1));
        if (intake.failed() || start.size() == 0 || start.size() != end.size())
            return refuse("a range is two coordinates of the same size: ((x1, y1), (x2, y2))");
        return GameValue::make<Range>(std::move(start), std::move(end));
    }

    Components components(PyObject* tuple) {
        const auto size = static_cast<std::size_t>(PyTuple_GET_SIZE(tuple));
        Components place(intake.count(size) ? size : 0);
        for (std::size_t axis = 0; axis < place.size() && !intake.failed(); ++axis) {
            PyObject* const part = PyTuple_GET_ITEM(tuple, axis);
            if (PyFloat_Check(part))
                intake.number(place[axis] = PyFloat_AS_DOUBLE(part));
            else if (!PyLong_Check(part))
                refuse(fmt::format("a coordinate is a tuple of numbers, and this one holds a {}", type_name(part)));
            else if (place[axis] = PyLong_AsDouble(part); place[axis] == -1 && PyErr_Occurred())
                intake.give_up();
        }
        return place;
    }

    GameValue engines_own(PyObject* object) {
        Ref inside = kept_in(object) ? Ref::share(object) : attribute(object, "_vorex_grid");
        if (!inside) inside = attribute(object, "_vorex_mutation");
        const Kept* const kept = inside ? kept_in(inside.get()) : nullptr;
        if (!kept) return intake.refuse_kind(type_name(object));
        if (!kept->shape) return kept->value;
        GameValue shape = kept->shape->value();
        return intake.count(shape.as<Mutation>().points.size()) ? shape : GameValue::unset();
    }

    Intake& intake;
    Interpreter& interpreter;
};

// ---- out of it ----

class Writer final : public script::ValueWriter {
public:
    bool integer(std::int64_t value) override { return push(Ref(PyLong_FromLongLong(value))); }
    bool number(double value) override { return push(Ref(PyFloat_FromDouble(value))); }
    bool text(std::string_view value) override { return push(make_text(value)); }
    bool coordinate(const Components& place) override { return push(tuple_of(place)); }
    bool range(const Range& range) override {
        const Ref start = tuple_of(range.start), end = tuple_of(range.end);
        return start && end && push(Ref(PyTuple_Pack(2, start.get(), end.get())));
    }
    bool shape(const Mutation& shape) override {
        bool worked = list(shape.points.size());
        for (std::size_t i = 0; worked && i < shape.points.size(); ++i)
            worked = coordinate({shape.points[i].x, shape.points[i].y}) && element(i);
        return worked;
    }
    bool list(std::size_t length) override { return push(Ref(PyList_New(static_cast<Py_ssize_t>(length)))); }
    bool record() override { return push(Ref(PyDict_New())); }

    bool element(std::size_t place) override {
        PyObject* const value = pop().release();
        PyList_SET_ITEM(stack.back().get(), static_cast<Py_ssize_t>(place), value);
        Hold::current()->breathe();
        return true;
    }
    bool field(std::string_view key) override {
        const Ref value = pop(), name = make_text(key);
        return name && PyDict_SetItem(stack.back().get(), name.get(), value.get()) == 0;
    }

    Ref pop() {
        Ref top = std::move(stack.back());
        stack.pop_back();
        return top;
    }

private:
    static Ref tuple_of(const Components& place) {
        Ref tuple(PyTuple_New(static_cast<Py_ssize_t>(place.size())));
        for (std::size_t axis = 0; tuple && axis < place.size(); ++axis) {
            PyObject* const part = PyFloat_FromDouble(place[axis]);
            if (!part) return {};
            PyTuple_SET_ITEM(tuple.get(), static_cast<Py_ssize_t>(axis), part);
        }
        return tuple;
    }
    bool push(Ref value) {
        if (!value) return false;
        stack.push_back(std::move(value));
        return true;
    }

    std::vector<Ref> stack;
};

PyObject* class_of(Refusal::Kind kind) {
    switch (kind) {
        case Refusal::value: return PyExc_ValueError;
        case Refusal::index: return PyExc_IndexError;
        case Refusal::missing_file: return PyExc_FileNotFoundError;
        case Refusal::system: return PyExc_OSError;
        case Refusal::recursion: return PyExc_RecursionError;
        default: return PyExc_TypeError;
    }
}

PyObject* raise_refusal(const Refusal& refusal) {
    if (refusal.kind == Refusal::halted) return raise_halt(refusal.text.c_str());
    if (const Ref text = make_text(refusal.text)) PyErr_SetObject(class_of(refusal.kind), text.get());
    return nullptr;
}

}  // namespace

GameValue to_game(PyObject* object, Expected expected, Intake& intake, Interpreter& interpreter) {
    return Reader(intake, interpreter).read(object, expected);
}

PyObject* raise_refusal(const Intake& intake) { return intake.refusal ? raise_refusal(*intake.refusal) : nullptr; }

PyObject* to_python(const script::Answer& answer, Gives gives, Interpreter& interpreter) {
    if (answer.refusal) return raise_refusal(*answer.refusal);
    const GameValue& value = answer.value;
    if (value.is_integer()) return PyLong_FromLongLong(value.as_integer());
    if (value.is_float()) return PyFloat_FromDouble(value.as_float());
    if (!value.is_set()) Py_RETURN_NONE;
    switch (gives) {
        case Gives::bytes: return PyBytes_FromStringAndSize(value.text().data(), std::ssize(value.text()));
        case Gives::made:
        case Gives::grid: return keep({value});
        case Gives::shape:
            return keep(
                {{}, std::make_unique<script::OwnShape>(interpreter.session.program, value.as<Mutation>().points)});
        default: break;
    }
    Writer writer;
    const script::Written written = script::write_value(value, writer, interpreter.session.dialect, gives);
    if (written.done) return writer.pop().release();
    return written.refusal ? raise_refusal(*written.refusal) : nullptr;
}

Kept* kept_in(PyObject* object) {
    return Py_IS_TYPE(object, &kept_type) ? reinterpret_cast<KeptObject*>(object)->kept : nullptr;
}

bool make_kept_type() {
    kept_type.tp_name = "vorex.kept";
    kept_type.tp_basicsize = sizeof(KeptObject);
    kept_type.tp_flags = Py_TPFLAGS_DEFAULT;
    kept_type.tp_dealloc = [](PyObject* object) {
        delete kept_in(object);
        PyObject_Free(object);
    };
    return PyType_Ready(&kept_type) == 0;
}

}  // namespace vorex::python
