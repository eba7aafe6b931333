// What the compiler writes: instructions for a machine with a stack. lower/ turns them into steps over registers.
//
// The stack's height before an instruction is the same on every way to it. Jumps stay inside their function, and only
// the end of a loop jumps backwards.
#pragma once
#include <cstdint>

#include "vorexbasic/code/operators.h"

namespace vorex::basic2 {

/// Behind each name stand its operands, `a` first, and what it does to the stack, whose top is on the right.
enum class Op : std::uint8_t {
    Null,            //                    -> NULL
    Absent,          //                    -> the mark of an argument that wasn't given
    Integer,         // number             -> it
    Constant,        // constant           -> it
    Function,        // function           -> it, as a value
    LoadGlobal,      // global             -> its value
    StoreGlobal,     // global             value ->
    LoadLocal,       // local              -> its value
    StoreLocal,      // local              value ->
    Pop,             //                    value ->
    Unary,           // unary              value -> result
    Binary,          // binary             left right -> result
    Truth,           //                    value -> 1 or 0
    Jump,            // target
    JumpIfFalse,     // target             value ->
    JumpIfTrue,      // target             value ->
    MakeCoordinate,  // count              numbers -> coordinate
    MakeArray,       // count              items -> array
    MakeMap,         // count of pairs     key value ... -> map
    Call,            // function, count    arguments -> result
    CallValue,       // count              callee arguments -> result; what isn't a function is read by index
    ArgsStart,       //                    opens a frame of arguments, which lies beside the stack
    ArgsPush,        //                    value ->
    ArgsSpread,      //                    array, coordinate, vector or map ->
    ArgsMerge,       //                    map ->
    CallWith,        // function, remap    the fixed values of a remap -> result; closes the frame
    CallValueWith,   //                    callee -> result; closes the frame
    WithIndex,       // count              value container indexes -> the changed copy, or absent if changed in place
    WithMember,      // name               value container -> the same
    SkipIfAbsent,    // target             follows each With...: takes an absent and jumps, or leaves the copy
    NoPlace,         //                    the changed copy ->; fails
    GetMember,       // name               value -> member
    HasMember,       // name, any map      value -> 1 or 0; a map that lacks it counts, or doesn't
    GetField,        // field              object -> value
    SetField,        // field              value object ->
    CallMember,      // name, count        receiver arguments -> result
    CallMemberWith,  // name               receiver -> result; closes the frame
    MakeObject,      // type               fields -> object
    Override,        //                    object map -> object
    JumpIfPresent,   // local, target      only where a function begins, as are Defaults and Require
    Reserve,         // count              -> an absent for each parameter
    ArgTo,           // position, screened value ->, into its reserved place; screened: an error or a future fails
    MergeTo,         // function, fixed    map ->, into the reserved places
    CallReserved,    // function           the reserved places -> result
    Defaults,        // defaults
    Require,         // local
    IterStart,       // first of 3 locals  source ->
    IterNext,        // the same, target   -> item, or with `both` position or key and item; jumps when there is none
    Async,           //                    stands right before a call, which then gives a future
    Defer,           //                    the same, but the call gives a task that isn't started yet
    GrowLocal,       // binary, local      right ->
    GrowGlobal,      // binary, global     right ->
    LocalField,      // local, field       -> value
    SetLocalField,   // local, field       value ->
    LocalMember,     // local, name        -> member
    BinaryWith,      // binary, number     left -> result
    LocalWith,       // binary, local, number  -> result
    Adopt,           // function           a map -> what the function makes of it; anything else stays
    AtomicBegin,     // global             no function may be entered from here ...
    AtomicEnd,       // global             ... to here
    TaskFuture,      //                    task -> its future
    Closure,         // function, count    captured values -> closure
    ArgsTake,        //                    as ArgsPush, for a value that was there before the frame
    WithIndexWith,   //                    as WithIndex, with the indexes in the frame; closes it
    ScopeOpen,       // name               value ->
    ScopeClose,      //                    -> the value that opened it
    Host,            // host function      -> its result, given the running function's parameters
    SizedOf,         // constant           size -> array
    SizedWith,       // constructor        size -> array
    Return,          //                    result ->
    Evaluated,       // count of locals    ends the thread and keeps those
    End,             //                    ends the thread
    Deliver,         //                    result ->; ends the thread. The machine has its own: no program needs one
};

/// In place of CallWith's index into the table of remaps.
inline constexpr std::uint32_t no_remap = UINT32_MAX;

/// `{Op::Call, function, count}`, `{.op = Op::LocalWith, .a = local, .number = 5, .binary = Basic2BinaryOp::Add}`.
struct Instr {
    Op op;
    std::uint32_t a = 0, b = 0;
    std::int64_t number = 0;
    Basic2BinaryOp binary{};
    Basic2UnaryOp unary{};
    bool both = false;

    bool operator==(const Instr&) const = default;

    /// Where it may jump to, as an index into the program's code; null if it never jumps.
    std::uint32_t* target() {
        if (op == Op::Jump || op == Op::JumpIfFalse || op == Op::JumpIfTrue || op == Op::SkipIfAbsent) return &a;
        return op == Op::JumpIfPresent || op == Op::IterNext ? &b : nullptr;
    }
};

}  // namespace vorex::basic2
