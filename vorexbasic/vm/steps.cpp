// The steps that compute, build and change values.
#include "vorexbasic/vm/steps.h"

#include <stdexcept>

#include "vorexbasic/rules/arrays.h"
#include "vorexbasic/rules/operators.h"
#include "vorexbasic/rules/walks.h"
#include "vorexbasic/value/cells.h"

namespace vorex::basic2::steps {
namespace {

/// Of the steps that make one value of many: those are the c registers from b on.
std::span<Value> parts_in(VmThread& thread, const Step& step) { return {&thread.operand(step.b), std::size_t(step.c)}; }

void clear_all(std::span<Value> values) {
    for (Value& value : values) value.clear();
}

Then jump_if(bool holds) { return holds ? Then::jump : Then::next; }

bool compared(VmThread& thread, const Step& step) {
    const auto op = Basic2BinaryOp(step.detail);
    const bool holds = compare(op == Basic2BinaryOp::NotEqual ? Basic2BinaryOp::Equal : op, thread.operand(step.a),
                               thread.operand(step.b));
    release(thread, step);
    return holds;
}

Walk& walk_at(VmThread& thread, Operand first) { return reinterpret_cast<Walk&>(thread.operand(first)); }

bool walked_on(VmThread& thread, const Step& step) {
    Value* const item = &thread.operand(step.a);
    return step.detail ? walk_at(thread, step.b).next(item[0], item[1]) : walk_at(thread, step.b).next(*item);
}

template <class Use>
Value with_member_name(VmThread& thread, std::uint32_t number, Use use) {
    if (const Value* text = thread.engine.member_name(number)) return use(MemberName{number, *text});
    return use(MemberName{number, new_text(program_of(thread).member_names[number])});
}

/// A debugger can set SELF to anything.
Value& field_of(const Value& object, std::uint32_t position) {
    if (!object.is(Kind::object) || position >= object_of(object).size)
        refuse(object, "no-fields", {{"field", position}});
    return object_of(object).items[position];
}

/// Ends a change at its `otherwise`: that skips the storing, or its register gets the changed copy.
Then changed(VmThread& thread, const Step& step, Value copy) {
    release(thread, step);
    const Step& otherwise = *++thread.frame->at;
    if (copy.is(Kind::absent)) return Then::jump;
    thread.operand(otherwise.a) = std::move(copy);
    return Then::next;
}

/// The new item lies in register a, and the container behind it.
Then change_by_indexes(VmThread& thread, const Step& step, std::span<Value> indexes) {
    Value* const item = &thread.operand(step.a);
    Value copy = index_write_chain(thread.heap, item[1], indexes, std::move(*item));
    item[1].clear();
    clear_all(indexes);
    return changed(thread, step, std::move(copy));
}

}  // namespace

Then never(VmThread&, const Step&) { throw std::logic_error("the loop runs this step itself"); }
Then otherwise(VmThread& thread, const Step& step) { return never(thread, step); }
Then nothing(VmThread&, const Step&) { return Then::next; }

// ---- operators ----

Then binary(VmThread& thread, const Step& step) {
    const auto op = Basic2BinaryOp(step.detail);
    Value &result = thread.operand(step.a), &left = thread.operand(step.b);
    const Value& right = thread.operand(step.c);
    const bool left_is_spent = step.a == step.b || step.spent & B;
    if (left_is_spent && left.is_counted() && grow_in_place(thread.heap, op, left, right, result))
        return give(thread, step, std::move(left));
    return give(thread, step, apply_binary_operator(thread, op, left, right));
}

Then unary(VmThread& thread, const Step& step) {
    return give(thread, step, apply_unary_operator(Basic2UnaryOp(step.detail), thread.operand(step.b)));
}

Then truth(VmThread& thread, const Step& step) { return give(thread, step, thread.operand(step.b).is_true()); }
Then if_compared(VmThread& thread, const Step& step) { return jump_if(compared(thread, step)); }
Then unless_compared(VmThread& thread, const Step& step) { return jump_if(!compared(thread, step)); }

// ---- walks ----

Then start_walk(VmThread& thread, const Step& step) {
    walk_at(thread, step.a).start(thread.heap, thread.operand(step.b));
    return release(thread, step);
}

Then if_next(VmThread& thread, const Step& step) { return jump_if(walked_on(thread, step)); }
Then unless_next(VmThread& thread, const Step& step) { return jump_if(!walked_on(thread, step)); }

// ---- new values ----

Then make_constant(VmThread& thread, const Step& step) {
    return give(thread, step, thread.heap.new_value(thread.frame->routine->late_constants[step.b]));
}

Then make_pair(VmThread& thread, const Step& step) {
    const Value parts[] = {thread.operand(step.b), thread.operand(step.c)};
    return give(thread, step, new_coordinate(parts));
}

Then make_coordinate(VmThread& thread, const Step& step) {
    return give(thread, step, new_coordinate(parts_in(thread, step)));
}

Then make_array(VmThread& thread, const Step& step) {
    return give(thread, step, thread.heap.new_array(parts_in(thread, step)));
}

Then make_map(VmThread& thread, const Step& step) {
    const std::span<Value> parts = parts_in(thread, step);
    Value map = thread.heap.new_map();
    for (std::size_t key = 0; key < parts.size(); key += 2) map_of(map).set(parts[key], std::move(parts[key + 1]));
    thread.heap.charge(parts.size());
    clear_all(parts);
    return give(thread, step, std::move(map));
}

Then make_object(VmThread& thread, const Step& step) {
    const Basic2Type& type = *program_of(thread).types[step.c];
    return give(thread, step, thread.heap.new_object(type, {&thread.operand(step.b), type.fields.size()}));
}

Then override_object(VmThread& thread, const Step& step) {
    require_plain(thread.operand(step.b));
    try {
        override_fields(object_of(thread.operand(step.a)), thread.operand(step.b));
    } catch (const VorexError&) {
        --thread.frame;  // it is the caller's fault
        throw;
    }
    return release(thread, step);
}

Then make_closure(VmThread& thread, const Step& step) {
    Value* const captured = &thread.operand(step.a);
    return give(thread, step, thread.heap.new_function(Kind::closure, step.b, {captured, std::size_t(step.c)}));
}

Then sized_of(VmThread& thread, const Step& step) {
    const Constant& described = program_of(thread).constants[step.c];
    const Value model = thread.heap.new_value(described);
    const auto make_item = [&] { return model.is_container() ? thread.heap.new_value(described) : model; };
    return give(thread, step, make_sized_array(thread, thread.operand(step.b), make_item));
}

Then sized_with(VmThread& thread, const Step& step) {
    const auto make_item = [&] { return thread.construct(step.c); };
    return give(thread, step, make_sized_array(thread, thread.operand(step.b), make_item));
}

// ---- parts of values ----

Value read_member(VmThread& thread, const Value& from, std::uint32_t name) {
    return with_member_name(thread, name, [&](MemberName member) {
        return member_read(thread.heap, thread.engine.program(), from, member);
    });
}

Then get_member(VmThread& thread, const Step& step) {
    return give(thread, step, read_member(thread, thread.operand(step.b), step.c));
}

Then has_member(VmThread& thread, const Step& step) {
    return give(
        thread, step, with_member_name(thread, step.c, [&](MemberName member) {
            const Value& from = thread.operand(step.b);
            return Value((step.detail && from.is(Kind::map)) || basic2::has_member(program_of(thread), from, member));
        }));
}

Then get_field(VmThread& thread, const Step& step) {
    return give(thread, step, field_of(thread.operand(step.b), step.c));
}

Then set_field(VmThread& thread, const Step& step) {
    field_of(thread.operand(step.a), step.b) = thread.operand(step.c);
    return release(thread, step);
}

Then set_member(VmThread& thread, const Step& step) {
    return changed(thread, step, with_member_name(thread, step.b, [&](MemberName member) {
                       return member_write(thread.heap, thread.operand(step.a), member, thread.operand(step.c));
                   }));
}

Then set_item(VmThread& thread, const Step& step) {
    const std::span<const Value> index(&thread.operand(step.b), 1);
    return changed(thread, step, index_write_chain(thread.heap, thread.operand(step.a), index, thread.operand(step.c)));
}

Then set_items(VmThread& thread, const Step& step) {
    return change_by_indexes(thread, step, {&thread.operand(step.a) + 2, std::size_t(step.c)});
}

Then set_gathered(VmThread& thread, const Step& step) {
    GatheredArguments indexes = take_gathered(thread);
    if (!indexes.named.empty()) refuse((&thread.operand(step.a))[1], "named-arguments-need-function");
    return change_by_indexes(thread, step, indexes.positional);
}

Then no_place(VmThread& thread, const Step& step) {
    fail("no-place-for-change", {{"type", value_kind_phrase(thread.operand(step.a))}});
}

// ---- blocks ----

Then open_scope(VmThread& thread, const Step& step) {
    thread.scopes.emplace_back(program_of(thread).member_names[step.b], thread.operand(step.a));
    return release(thread, step);
}

Then close_scope(VmThread& thread, const Step& step) {
    Value value = std::move(thread.scopes.back().second);
    thread.scopes.pop_back();
    return give(thread, step, std::move(value));
}

// ---- the end of a thread ----

Then end(VmThread& thread, const Step&) {
    vm_thread_close(thread);
    return Then::finish;
}

Then deliver(VmThread& thread, const Step& step) {
    thread.result = std::move(thread.operand(step.a));
    return end(thread, step);
}

Then evaluated(VmThread& thread, const Step& step) {
    thread.evaluated.assign(thread.frame->base, thread.frame->base + step.a);
    return end(thread, step);
}

}  // namespace vorex::basic2::steps
