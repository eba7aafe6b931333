// What the rules of the language need of the thread that applies them.
#pragma once
#include <stop_token>

#include "vorexbasic/value/heap.h"

namespace vorex::basic2 {

/// Thrown to end a thread quietly, because it or its program was stopped.
struct Halt {};

class Workplace {
public:
    explicit Workplace(Heap& heap) : heap(heap) {}

    /// Runs a type's constructor to its end. Any variable may have changed afterwards.
    virtual Value construct(std::uint32_t constructor) = 0;
    /// For work that may take long.
    void halt_if_stopped() const {
        if (stop.stop_requested()) throw Halt();
    }

    Heap& heap;
    std::stop_token stop;

protected:
    ~Workplace() = default;
};

}  // namespace vorex::basic2
