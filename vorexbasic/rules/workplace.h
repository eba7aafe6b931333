// What the rules of the language need of the thread that applies them.
#pragma once
#include "vorexbasic/value/heap.h"
#include "vorexbasic/value/stopping.h"

namespace vorex::basic2 {

class Workplace {
public:
    explicit Workplace(Heap& heap) : heap(heap) {}

    /// Runs a type's constructor to its end. Any variable may have changed afterwards.
    virtual Value construct(std::uint32_t constructor) = 0;

    Heap& heap;

protected:
    ~Workplace() = default;
};

}  // namespace vorex::basic2
