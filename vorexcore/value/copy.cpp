#include <unordered_map>

#include "vorexcore/value/array.h"
#include "vorexcore/value/bury.h"
#include "vorexcore/value/object.h"

namespace vorex {

namespace {

/// A whole array of the same shape; a view whose parent has shrunk keeps nothing.
GameValue copy_of(const Array& array, std::vector<GameValue> elements) {
    Shape shape = array.shape();
    if (element_count(shape) != elements.size()) shape = {elements.size()};
    return GameValue::make<Array>(std::move(elements), std::move(shape), array.from_lists);
}

bool is_container(const GameValue& value) { return value.kind() == Kind::ARRAY || value.kind() == Kind::OBJECT; }

class DeepCopy {
public:
    GameValue copy(const GameValue& value) {
        const GameValue result = one(value);
        while (!waiting.empty()) {  // not from within each other: nesting may be deeper than the stack
            const GameValue next = std::move(waiting.back());
            waiting.pop_back();
            if (auto* array = next.get_if<Array>()) {
                const auto elements = array->elements();
                for (std::size_t i = 0; i < elements.size(); ++i)
                    if (is_container(elements[i])) array->set_at(i, one(elements[i]));
            } else {
                auto& object = next.as<Object>();
                for (const auto& [name, field] : object.entries())
                    if (is_container(field)) object.set(name, one(field));
            }
        }
        return result;
    }

private:
    /// The copy of a container, in which the containers are replaced later. What is met twice is copied once, so that
    /// the copy holds together in the same way, and a value that holds itself comes to an end.
    GameValue one(const GameValue& value) {
        const Counted* key = &value.as<Counted>();
        if (const auto known = copies.find(key); known != copies.end()) return known->second;
        GameValue copy = copy_value(value);
        copies.emplace(key, copy);
        waiting.push_back(copy);
        return copy;
    }

    std::unordered_map<const Counted*, GameValue> copies;
    std::vector<GameValue> waiting;
};

thread_local int burials = 0;  // inside each other
thread_local std::vector<GameValue>* unburied = nullptr;

}  // namespace

GameValue copy_value(const GameValue& value) {
    if (const auto* array = value.get_if<Array>()) return copy_of(*array, array->elements());
    if (const auto* object = value.get_if<Object>())
        return GameValue::make<Object>(object->entries(), object->class_name, object->named_by_json);
    return value;
}

GameValue deep_copy(const GameValue& value) { return is_container(value) ? DeepCopy().copy(value) : value; }

static GameValue& value_of(GameValue& element) { return element; }
static GameValue& value_of(Object::Field& field) { return field.second; }

template <class Held>
static void bury_all(std::vector<Held>& values) {
    constexpr int deepest = 100;
    if (burials == 0) {
        std::vector<GameValue> later;
        unburied = &later;
        burials = 1;
        values.clear();
        while (!later.empty()) {
            const GameValue next = std::move(later.back());
            later.pop_back();
        }
        burials = 0;
    } else if (burials < deepest) {
        ++burials;
        values.clear();
        --burials;
    } else {
        try {
            for (Held& held : values)
                if (is_container(value_of(held))) unburied->push_back(std::move(value_of(held)));
        } catch (const std::bad_alloc&) {}  // the rest dies here, and each part of it tries again
        values.clear();
    }
}

void bury(std::vector<GameValue>& values) { bury_all(values); }
void bury(std::vector<Object::Field>& fields) { bury_all(fields); }

}  // namespace vorex
