// BEGIN SORT, and the WITH LAYER and WITH ROOM blocks.
#include <algorithm>
#include <numeric>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/multiplayer.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/host/blocks.h"

namespace vorex {
namespace {

// ---- BEGIN SORT: args are the array and the two names that elements are compared under ----

struct SortNames : StmtDetail {
    std::vector<int> slots;  // of all variables that the comparison mentions
};

/// Where comparisons run: they see the variables around them, but what each of them makes new is gone after it.
class ComparisonScope {
public:
    ComparisonScope(const Stmt& s, ExecContext& c) : s(s), c(c), outer(c.control.slots) {
        const Frame& around = *c.control.frame;
        frame.function = around.function;
        frame.text = around.text;
        frame.caller = around.caller ? around.caller : c.control.frame;
        frame.called_from = around.called_from;
        frame.arguments = around.arguments;
        frame.constants = around.constants;
        frame.slots = c.take(c.names().list.size());
        if (!frame.slots) {
            c.report("BEGIN SORT", "Too many calls and comparisons inside each other");
            return;
        }
        for (const int slot : static_cast<const SortNames&>(*s.detail).slots) {
            const bool own = slot == s.args[1].slot || slot == s.args[2].slot;
            // Everything can see the variables of the top level, so they stay where they are.
            const bool lent = !own && outer != c.control.base.slots && outer[slot].is_set();
            if (lent) frame.slots[slot].swap(outer[slot]);
            (lent ? borrowed : fresh).push_back(slot);
        }
        outer_frame = std::exchange(c.control.frame, &frame);
        c.control.slots = frame.slots;
    }
    ~ComparisonScope() {
        if (!frame.slots) return;
        for (const int slot : borrowed) frame.slots[slot].swap(outer[slot]);
        c.control.frame = outer_frame;
        c.control.slots = outer;
        c.give_back(frame.slots);
    }

    /// Whether the second value belongs before the first.
    bool swaps(const GameValue& first, const GameValue& second) {
        if (c.stopped()) return false;
        for (const int slot : fresh) frame.slots[slot] = GameValue::unset();
        frame.slots[s.args[1].slot] = first;
        frame.slots[s.args[2].slot] = second;
        run_body(s.blocks[0], c);
        c.control.flow &= ExecContext::RECORDING;
        c.auto_frame();  // as a loop does, or a long list would use up the statements of a frame
        const GameValue result = std::exchange(c.control.returned, GameValue::unset());
        return result.is_set() && to_i64(result) > 0;
    }

private:
    const Stmt& s;
    ExecContext& c;
    GameValue* const outer;
    Frame frame;
    Frame* outer_frame = nullptr;
    std::vector<int> borrowed, fresh;
};

/// Merges ever longer runs. A program's comparison may contradict itself, which the library's sort doesn't forgive.
std::vector<std::size_t> sorted_order(const std::vector<GameValue>& elements, ComparisonScope& scope, ExecContext& c) {
    const std::size_t count = elements.size();
    std::vector<std::size_t> order(count), merged(count);
    std::iota(order.begin(), order.end(), 0);
    for (std::size_t width = 1; width < count && !c.stopped(); width *= 2) {
        for (std::size_t begin = 0; begin < count; begin += 2 * width) {
            const std::size_t middle = std::min(begin + width, count), end = std::min(begin + 2 * width, count);
            std::size_t left = begin, right = middle;
            for (std::size_t to = begin; to < end; ++to) {
                const bool from_right =
                    left == middle || (right < end && scope.swaps(elements[order[left]], elements[order[right]]));
                merged[to] = order[from_right ? right++ : left++];
            }
        }
        order.swap(merged);
    }
    return order;
}

void sort(const Stmt& s, ExecContext& c) {
    const GameValue value = s.args[0].eval(c);
    Array* array = value.get_if<Array>();
    if (!array) return c.report(Report::sort_needs_array, {kind_name(value)});
    if (array->rank() != 1) return c.report(Report::sort_needs_one_dimension, {array->rank()});
    const std::vector<GameValue> elements = array->elements();
    std::vector<std::size_t> order;
    {
        ComparisonScope scope(s, c);
        order = sorted_order(elements, scope, c);
    }
    for (std::size_t i = 0; i < order.size(); ++i) array->set(static_cast<std::int64_t>(i), elements[order[i]]);
}

void build_sort(Pair pair, Stmt& made, Builder& b) {
    made.args.push_back(b.expression(pair.find(classic::expression)));
    for (Pair child : pair.children())
        if (child.rule() == classic::ident) made.args.push_back(b.loop_variable(child));
    auto names = std::make_shared<SortNames>();
    made.blocks.push_back(b.block(pair.find(classic::block), names->slots));
    made.detail = std::move(names);
    made.run = sort;
}

// ---- WITH LAYER, WITH ROOM ----

template <class With>
void with(const Stmt& s, ExecContext& c) {
    const With open(c, s.args[0].eval(c));
    run_block(s.blocks[0], c);
}

void build_with(Pair pair, Stmt& made, Builder& b) {
    const Pair target = pair.child().child();
    if (target.rule() == classic::with_player || target.rule() == classic::with_client)
        return build_sent_block(pair, made, b);
    made.args = b.expressions(target);
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.run = target.rule() == classic::with_room ? with<WithRoom> : with<WithLayer>;
}

constexpr StatementRule rules[] = {
    {classic::sort_stmt, build_sort},
    {classic::with_stmt, build_with},
};

}  // namespace

const std::span<const StatementRule> block_statements = rules;

}  // namespace vorex
