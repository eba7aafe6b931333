// Values on their way into the engine. Getters and proxies may run the game's code at any step.
#include <fmt/format.h>
#include <js/Array.h>
#include <js/BigInt.h>
#include <js/CallAndConstruct.h>
#include <js/Object.h>
#include <js/Proxy.h>
#include <js/experimental/TypedData.h>
#include <jsfriendapi.h>

#include "vorexcore/javascript/kept.h"
#include "vorexcore/javascript/texts.h"
#include "vorexcore/javascript/values.h"

namespace vorex::javascript {
namespace {

using script::Expected;
using script::Intake;
using script::Refusal;

std::string_view type_name(JS::HandleValue value) {
    if (!value.isObject()) return JS::InformalValueTypeName(value);
    JSObject* const object = &value.toObject();
    if (JS::IsCallable(object)) return "function";
    const std::string_view name = JS::GetClass(object)->name;
    return name == "Array" ? "list" : name == "Object" ? "record" : name;
}

/// Null for a proxy, which could run code to tell.
JSObject* prototype_of(JSObject* object) { return js::IsProxy(object) ? nullptr : js::GetStaticPrototype(object); }

class Reader {
public:
    Reader(Engine& engine, Intake& intake) : engine(engine), js(engine.js), intake(intake) {}

    GameValue read(JS::HandleValue value, Expected expected) {
        if (value.isNullOrUndefined()) return GameValue::unset();
        if (expected.takes_function() && !value.isString()) {
            if (value.isObject() && JS::IsCallable(&value.toObject())) return function(value, expected);
            if (expected.form != Expected::per_sprite)
                return refuse(fmt::format("a callback is a function, not a {}", type_name(value)));
        }
        if (value.isInt32()) return value.toInt32();
        if (value.isDouble()) return intake.whole_or_float(value.toDouble());
        if (value.isBoolean()) return value.toBoolean() ? 1 : 0;
        if (value.isString()) return text(value);
        if (value.isBigInt()) return big_integer(value.toBigInt());
        return value.isObject() ? object(value, expected) : intake.refuse_kind(type_name(value));
    }

private:
    GameValue refuse(std::string text) { return intake.refuse(Refusal::type, std::move(text)); }

    GameValue function(JS::HandleValue value, Expected expected) {
        const JS::RootedObject callable(js, &value.toObject());
        const std::string* const name = function_name(engine, callable);
        return name ? intake.function(*name, expected) : intake.give_up();
    }

    GameValue text(JS::HandleValue value) {
        // A text that was joined from others takes no room until it is read.
        if (JS::GetStringLength(value.toString()) > MAX_TEXT_BYTES)
            return intake.refuse(Refusal::value, "a value for Vorex is too large");
        const auto bytes = text_of(js, value.toString());
        return bytes ? intake.text(*bytes) : intake.give_up();
    }

    GameValue big_integer(JS::BigInt* number) {
        if (std::int64_t fitting = 0; JS::BigIntFits(number, &fitting)) return fitting;
        return intake.refuse(Refusal::value, "a BigInt for Vorex fits into 64 bits, and this one does not");
    }

    GameValue object(JS::HandleValue value, Expected expected) {
        const JS::RootedObject given(js, &value.toObject());
        if (const Kept* const kept = kept_in(given)) return engines_own(*kept);
        bool is_list = false;
        if (!JS::IsArray(js, given, &is_list)) return intake.give_up();
        if (is_list) return prototype_of(given) == engine.coordinate_prototype ? point(given) : list(given, expected);
        if (prototype_of(given) == engine.range_prototype) return range(given);
        if (expected.form == Expected::bytes && JS_IsArrayBufferViewObject(given)) return bytes(given, expected);
        const std::string_view name = type_name(value);
        return name == "record" || name == "Proxy" ? record(given, expected) : intake.refuse_kind(name);
    }

    GameValue engines_own(const Kept& kept) {
        if (!kept.shape) return kept.value;
        GameValue shape = kept.shape->value();
        return intake.count(shape.as<Mutation>().points.size()) ? shape : GameValue::unset();
    }

    GameValue bytes(JS::HandleObject view, Expected expected) {
        std::size_t size = 0;
        bool is_shared = false;
        std::uint8_t* first = nullptr;
        js::GetArrayBufferViewLengthAndData(view, &size, &is_shared, &first);
        return intake.text({reinterpret_cast<const char*>(first), size}, expected);
    }

    GameValue list(JS::HandleObject given, Expected expected) {
        std::uint32_t length = 0;
        if (!JS::GetArrayLength(js, given, &length)) return intake.give_up();
        Intake::List list(intake, expected, length);
        JS::RootedValue element(js);
        while (list.wants_more()) {
            if (!JS_GetElement(js, given, static_cast<std::uint32_t>(list.size()), &element)) return intake.give_up();
            list.add(read(element, list.element));
        }
        return list.finish();
    }

    GameValue record(JS::HandleObject given, Expected expected) {
        Intake::Record record(intake);
        for_each_field(js, given, intake, [&](const std::string& key, JS::HandleValue value) {
            record.add(key, read(value, expected.field(key)));
        });
        return record.finish();
    }

    GameValue point(JS::HandleObject given) {
        std::uint32_t length = 0;
        if (!JS::GetArrayLength(js, given, &length) || !intake.count(length)) return intake.give_up();
        Components place(length);
        JS::RootedValue part(js);
        for (std::uint32_t axis = 0; axis < length && !intake.failed(); ++axis) {
            if (!JS_GetElement(js, given, axis, &part)) return intake.give_up();
            if (!part.isNumber())
                return refuse(
                    fmt::format("a coordinate is a list of numbers, and this one holds a {}", type_name(part)));
            intake.number(place[axis] = part.toNumber());
        }
        return intake.failed() ? GameValue::unset() : coordinate(std::move(place));
    }

    GameValue range(JS::HandleObject given) {
        const Intake::Record level(intake);  // it may hold itself
        const auto end_called = [&](const char* name) {
            JS::RootedValue value(js);
            if (intake.failed() || !JS_GetProperty(js, given, name, &value)) return intake.give_up();
            return read(value, {ops::ParamKind::NumberOrCoordinate});
        };
        const GameValue start = end_called("start"), end = end_called("end");
        return intake.failed() ? GameValue::unset() : intake.range(start, end);
    }

    Engine& engine;
    JSContext* const js;
    Intake& intake;
};

}  // namespace

GameValue to_game(Engine& engine, JS::HandleValue value, Expected expected, Intake& intake) {
    return Reader(engine, intake).read(value, expected);
}

bool is_plain_record(Engine& engine, JS::HandleValue value) {
    if (!value.isObject()) return false;
    JSObject* const object = &value.toObject();
    if (JS::GetClass(object) != JS::GetClass(engine.object_prototype)) return false;
    JSObject* const prototype = prototype_of(object);
    return !prototype || prototype == engine.object_prototype;
}

void for_each_field(JSContext* js, JS::HandleObject record, Intake& intake,
                    const std::function<void(const std::string& key, JS::HandleValue value)>& visit) {
    JS::RootedIdVector keys(js);
    JS::RootedValue key(js), value(js);
    const auto visit_at = [&](std::size_t place) {
        if (!JS_IdToValue(js, keys[place], &key) || !JS_GetPropertyById(js, record, keys[place], &value)) return false;
        const auto name = key.isString() ? text_of(js, key.toString()) : std::to_string(key.toInt32());
        if (!name) return false;
        visit(*name, value);
        return true;
    };
    if (intake.failed() || !js::GetPropertyKeys(js, record, JSITER_OWNONLY, &keys)) intake.give_up();
    for (std::size_t place = 0; place < keys.length() && !intake.failed(); ++place)
        if (!visit_at(place)) intake.give_up();
}

}  // namespace vorex::javascript
