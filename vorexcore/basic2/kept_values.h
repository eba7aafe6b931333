// Values that the runtime holds on to. It has threads that don't hold the engine's lock, so it only gets a number.
#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "vorexbasic/value/value.h"

namespace vorex::basic2 {

class KeptValues {
    struct Returned {
        std::mutex lock;
        std::vector<std::size_t> numbers;
    };

public:
    /// Any thread may drop one, also after the program has ended. The value goes when the next one is kept.
    class Ticket {
    public:
        Ticket(Ticket&&) = default;
        ~Ticket();
        /// No other ticket that is alive has it. Numbers are used again, so names made of them stay few.
        const std::size_t number;

    private:
        friend KeptValues;
        Ticket(std::size_t number, std::shared_ptr<Returned> returned)
            : number(number), returned(std::move(returned)) {}
        std::shared_ptr<Returned> returned;
    };

    // Under the engine's lock.
    Ticket keep(Value value);
    Value operator[](const Ticket& ticket) const { return values[ticket.number]; }

private:
    std::vector<Value> values;
    std::vector<std::size_t> free;
    const std::shared_ptr<Returned> returned = std::make_shared<Returned>();
};

}  // namespace vorex::basic2
