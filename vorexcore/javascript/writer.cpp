// Values on their way out of the engine.
#include <fmt/format.h>
#include <js/Array.h>
#include <js/experimental/TypedData.h>

#include <algorithm>

#include "vorexcore/javascript/errors.h"
#include "vorexcore/javascript/kept.h"
#include "vorexcore/javascript/texts.h"
#include "vorexcore/javascript/values.h"
#include "vorexcore/script/grids.h"
#include "vorexcore/script/output.h"
#include "vorexcore/value/array.h"

namespace vorex::javascript {
namespace {

using script::Gives;

/// The engine keeps its other values in the bits of a NaN, so only one of those may ever reach it.
JS::Value number_value(double number) { return JS::NumberValue(JS::CanonicalizeNaN(number)); }

class Writer final : public script::ValueWriter {
public:
    explicit Writer(Engine& engine) : engine(engine), js(engine.js), stack(js) {}

    bool integer(std::int64_t value) override { return number(static_cast<double>(value)); }
    bool number(double value) override { return stack.append(number_value(value)); }
    bool text(std::string_view value) override {
        JSString* const string = new_string(js, value);
        return string && stack.append(JS::StringValue(string));
    }
    bool coordinate(const Components& place) override { return numbers(place) && make("coordinate", 1); }
    bool range(const Range& range) override {
        const auto end = [this](const Components& at) { return at.size() == 1 ? number(at[0]) : coordinate(at); };
        return end(range.start) && end(range.end) && make("range", 2);
    }
    bool shape(const Mutation& shape) override {
        bool worked = list(shape.points.size());
        for (std::size_t i = 0; worked && i < shape.points.size(); ++i)
            worked = numbers({shape.points[i].x, shape.points[i].y}) && element(i);
        return worked;
    }
    bool list(std::size_t length) override { return push(JS::NewArrayObject(js, length)); }
    bool record() override { return push(JS_NewPlainObject(js)); }

    // Both define, so that no setter of the game runs and `__proto__` is a key like any other.
    bool element(std::size_t place) override {
        const JS::RootedValue value(js, pop());
        const JS::RootedObject list(js, &stack.back().toObject());
        if (place % 1000 == 999) engine.breathe();
        return JS_DefineElement(js, list, static_cast<std::uint32_t>(place), value, JSPROP_ENUMERATE);
    }
    bool field(std::string_view key) override {
        const JS::RootedValue value(js, pop());
        const JS::RootedObject record(js, &stack.back().toObject());
        const JS::RootedString name(js, new_string(js, key));
        JS::RootedId id(js);
        return name && JS_StringToId(js, name, &id) && JS_DefinePropertyById(js, record, id, value, JSPROP_ENUMERATE);
    }

    JS::Value pop() { return stack.popCopy(); }

private:
    bool push(JSObject* object) { return object && stack.append(JS::ObjectValue(*object)); }

    bool numbers(const Components& place) {
        bool worked = list(place.size());
        for (std::size_t axis = 0; worked && axis < place.size(); ++axis) worked = number(place[axis]) && element(axis);
        return worked;
    }

    /// Puts what the prelude makes of the last values in their place.
    bool make(const char* maker, std::size_t count) {
        JS::RootedValue made(js);
        if (!engine.call_prelude(maker, JS::HandleValueArray::subarray(stack, stack.length() - count, count), &made))
            return false;
        stack.shrinkBy(count);
        return stack.append(made);
    }

    Engine& engine;
    JSContext* const js;
    JS::RootedValueVector stack;
};

JSObject* new_bytes(JSContext* js, std::string_view bytes) {
    JSObject* const array = JS_NewUint8Array(js, bytes.size());
    if (!array) return nullptr;
    const JS::AutoCheckCannotGC no_collection;
    bool is_shared = false;
    std::ranges::copy(bytes, JS_GetUint8ArrayData(array, &is_shared, no_collection));
    return array;
}

/// Of a command or a step: an object that holds texts, lists and other objects.
std::size_t bytes_of(const GameValue& value) {
    std::size_t bytes = sizeof(value);
    if (value.kind() == Kind::STRING) {
        bytes += value.text().size();
    } else if (const auto* object = value.get_if<Object>()) {
        bytes += sizeof(Object);
        for (const auto& [name, part] : object->entries()) bytes += sizeof(name) + bytes_of(part);
    } else if (const auto* array = value.get_if<Array>()) {
        bytes += sizeof(Array) + array->size() * sizeof(value);
    }
    return bytes;
}

Kept to_keep(const Program& program, const GameValue& value, Gives gives) {
    Kept kept{value};
    if (gives == Gives::grid) {
        const auto [width, height] = script::grid_size(value);
        kept.bytes += width * height * sizeof(GameValue);
    } else if (gives == Gives::shape) {
        const script::ShapePoints& points = value.as<Mutation>().points;
        kept = {{}, std::make_unique<script::OwnShape>(program, points)};
        kept.bytes += points.size() * sizeof(Point);
    } else {
        kept.bytes += bytes_of(value);
    }
    return kept;
}

}  // namespace

bool to_javascript(Engine& engine, const script::Answer& answer, JS::MutableHandleValue result, Gives gives,
                   std::string_view function) {
    if (answer.refusal) return raise(engine, *answer.refusal);
    const GameValue& value = answer.value;
    if (!value.is_set()) {
        result.setUndefined();
    } else if (value.is_number()) {
        result.set(gives == Gives::yes_no ? JS::BooleanValue(value.number() != 0) : number_value(value.number()));
    } else if (gives == Gives::bytes) {
        result.setObjectOrNull(new_bytes(engine.js, value.text()));
    } else if (gives == Gives::made || gives == Gives::grid || gives == Gives::shape) {
        result.setObjectOrNull(keep(engine.js, to_keep(engine.runner.session.program, value, gives)));
    } else {
        Writer writer(engine);
        const script::Written written = script::write_value(value, writer, engine.runner.session.dialect, gives);
        if (written.refusal)
            raise(engine, *written.refusal, function.empty() ? "" : fmt::format("what {}() returned: ", function));
        if (!written.done) return false;
        result.set(writer.pop());
    }
    return !result.isNull();
}

}  // namespace vorex::javascript
