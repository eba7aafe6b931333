#include "vorexbasic/lower/draft.h"

#include <algorithm>

namespace vorex::basic2 {
namespace {

bool is_test(StepOp op) { return op >= StepOp::if_true && op <= StepOp::unless_next; }
bool jumps(StepOp op) {
    return is_test(op) || op == StepOp::jump || op == StepOp::if_present || op == StepOp::otherwise;
}
bool writes(StepOp op) { return (operands_of(op) & TO_A) == TO_A; }

StepOp opposite(StepOp test) {
    constexpr int first = static_cast<int>(StepOp::if_true);
    return StepOp(first + ((static_cast<int>(test) - first) ^ 1));
}

/// The step that jumps when a comparison holds. The opposite of `<` is not `>=`: think of NaN, and of messages.
std::optional<StepOp> test_for(Basic2BinaryOp op) {
    switch (op) {
        case Basic2BinaryOp::Equal: return StepOp::if_equal;
        case Basic2BinaryOp::NotEqual: return StepOp::unless_equal;
        case Basic2BinaryOp::Less: return StepOp::if_less;
        case Basic2BinaryOp::Greater: return StepOp::if_greater;
        case Basic2BinaryOp::LessEqual: return StepOp::if_at_most;
        case Basic2BinaryOp::GreaterEqual: return StepOp::if_at_least;
        default: return std::nullopt;
    }
}

}  // namespace

Draft::Draft(std::size_t locals, std::size_t instructions, Folds folds)
    : locals(locals), folds(folds), labels(instructions + 1) {}

Operand Draft::push() {
    stack.push_back(cell(height()));
    highest = std::max(highest, height());
    return stack.back();
}

void Draft::note(Operand operand) {
    push();
    stack.back() = operand;
    if (folds == Folds::off) settle_all();
}

Operand Draft::pop() {
    const Operand top = stack.back();
    stack.pop_back();
    settled = std::min(settled, height());
    without_globals = std::min(without_globals, height());
    return top;
}

Operand Draft::pop_settled(std::size_t count) {
    for (std::size_t number = height() - count; number < height(); ++number) settle(number);
    for (; count > 0; --count) pop();
    return cell(height());
}

void Draft::drop() {
    if (const Operand top = pop(); is_cell(top)) emit(StepOp::clear, top);
}

void Draft::settle(std::size_t number) {
    if (stack[number] != cell(number)) emit(StepOp::copy, cell(number), std::exchange(stack[number], cell(number)));
}

void Draft::settle_all() {
    for (; settled < height(); ++settled) settle(settled);
}

void Draft::settle_globals() {
    for (; without_globals < height(); ++without_globals)
        if (is_global(stack[without_globals])) settle(without_globals);
}

void Draft::settle_notes_of(Operand variable) {
    if (is_cell(variable)) return;
    for (std::size_t number = settled; number < height(); ++number)
        if (stack[number] == variable) settle(number);
}

Draft::Written* Draft::maker_of(Operand operand) {
    if (folds == Folds::off || !is_cell(operand) || steps.size() == last_landing) return nullptr;
    Written& last = steps.back();
    const bool gives_two = (last.op == StepOp::if_next || last.op == StepOp::unless_next) && last.detail;
    return writes(last.op) && last.a == operand && !gives_two ? &last : nullptr;
}

void Draft::store(Operand target) {
    const Operand value = pop();
    settle_notes_of(target);
    Written* const maker = maker_of(value);
    if (maker) maker->a = target;
    if (maker && maker->op != StepOp::get_item) return;
    if (maker) maker->op = StepOp::get_item_and_store;
    emit(is_cell(value) ? StepOp::move : StepOp::copy, target, value);
}

void Draft::keep_line() {
    if (reachable && !line_has_step && place.line && stack.empty()) emit(StepOp::nothing);
}

void Draft::move_to(StepPlace next) {
    if (next.line != place.line || next.file != place.file) {
        keep_line();
        line_has_step = false;
    }
    place = next;
}

void Draft::emit(StepOp op, Operand a, Operand b, Operand c, std::uint8_t detail) {
    steps.push_back({op, a, b, c, detail, place});
    line_has_step = true;
}

void Draft::mark(Label label) {
    Landing& landing = labels[label];
    if (reachable) {
        settle_all();
    } else if (landing.height) {
        for (stack.clear(); height() < *landing.height;) push();
        settled = without_globals = height();
        reachable = true;
    }
    landing.step = last_landing = steps.size();
}

Operand Draft::leading_to(Label label) {
    settle_all();
    labels[label].height = height();
    return label;
}

void Draft::jump(Label label) {
    leading_to(label);
    if (!repeat_test(label)) emit(StepOp::jump, 0, 0, label);
    close();
}

// A jump back to a loop's test takes a copy of it instead, which jumps to the body if the loop goes on.
bool Draft::repeat_test(Label start) {
    constexpr std::size_t longest_test = 8;
    if (folds == Folds::off || !labels[start].step) return false;
    const std::size_t first = *labels[start].step;
    std::size_t test = first;
    while (test < steps.size() && test < first + longest_test && !jumps(steps[test].op)) ++test;
    if (test == steps.size() || !is_test(steps[test].op)) return false;
    const Label exit = steps[test].c;
    if (labels[exit].step) return false;

    if (steps[first].place.line != place.line) keep_line();
    for (std::size_t number = first; number <= test; ++number) steps.push_back(Written(steps[number]));
    steps.back().op = opposite(steps.back().op);
    steps.back().c = labels.size();
    labels.push_back({.step = test + 1});
    emit(StepOp::jump, 0, 0, exit);  // runs once for each loop
    steps.back().place = steps[test].place;
    return true;
}

void Draft::jump_if(bool truth, Label label) {
    Operand tested = pop();
    Written test{StepOp::if_true, tested, 0, 0, 0, place};
    while (const Written* maker = maker_of(tested)) {
        const auto compares = maker->op == StepOp::binary ? test_for(Basic2BinaryOp(maker->detail)) : std::nullopt;
        const bool negates = maker->op == StepOp::unary && Basic2UnaryOp(maker->detail) == Basic2UnaryOp::Not;
        if (!compares && !negates) break;
        test = {compares.value_or(StepOp::if_true), tested = maker->b, maker->c, 0, maker->detail, maker->place};
        steps.pop_back();
        if (compares) break;
        truth = !truth;
    }
    test.c = leading_to(label);
    if (!truth) test.op = opposite(test.op);
    steps.push_back(test);
    line_has_step = true;
}

Step Draft::encode(std::size_t number) const {
    const Written& written = steps[number];
    Step step{std::uint16_t(static_cast<int>(written.op) * 8), written.detail, 0, written.a, written.b, written.c};
    for (const auto& [bit, operand] : {std::pair(A, written.a), std::pair(B, written.b), std::pair(C, written.c)}) {
        if (!(operands_of(written.op) & bit)) continue;
        if (is_static(operand)) step.code |= bit;
        if (is_cell(operand) && !(writes(written.op) && operand == written.a)) step.spent |= bit;
    }
    if (jumps(written.op)) step.c = (*labels[written.c].step - number) * sizeof(Step);
    return step;
}

void Draft::finish(Routine& routine, Label body) const {
    for (std::size_t number = 0; number < steps.size(); ++number) {
        routine.steps.push_back(encode(number));
        routine.places.push_back(steps[number].place);
    }
    routine.registers = std::max<std::size_t>(locals + highest, 1);
    routine.starts[0] = routine.steps.data() + *labels[body].step;
    routine.starts[1] = routine.steps.data();
}

}  // namespace vorex::basic2
