// DIM, REDIM, CONST, ENUM and TYPE.
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/eval/types.h"
#include "vorexcore/exec/reports.h"

namespace vorex {
namespace {

// Both ends stay expressions, so each run of the statement works out the size anew.
struct Bound {
    std::optional<Expr> lower;
    Expr upper;  // the last index after a lower bound, else the number of elements
};

/// One name of a DIM, REDIM or TYPE.
struct Declaration {
    Expr variable;
    std::vector<Bound> bounds;  // none: no array
    DeclaredType type;
};

// The detail of DIM and REDIM, and the base of what TYPE keeps.
struct Declarations : StmtDetail {
    std::vector<Declaration> all;
};

// Evaluates the bounds from left to right. An empty result means that the reason has been reported
// under the given statement, so callers needn't report again.
std::optional<Shape> shape_of(const Declaration& declared, const char* statement, ExecContext& c) {
    Shape shape;
    for (const Bound& bound : declared.bounds) {
        const std::int64_t lower = bound.lower ? to_i64(bound.lower->eval(c)) : 0;
        const std::int64_t upper = to_i64(bound.upper.eval(c));
        if (lower != 0) {
            c.report(statement, Report::array_lower_bound, {declared.variable.symbol->name, lower});
            return {};
        }
        // An upper bound of 5 alone gives 5 elements, 0 and 5 give 6, and a negative one gives
        // none. Testing the sign first keeps the cast from turning -1 into a huge size.
        shape.push_back(upper < 0 ? 0 : static_cast<std::size_t>(upper) + (bound.lower ? 1 : 0));
    }
    constexpr std::size_t most_dimensions = 64;
    // An empty result of element_count stands for too many elements; a count of 0 is a valid one.
    if (element_count(shape) && shape.size() <= most_dimensions) return shape;
    c.report(statement, "array '" + declared.variable.symbol->name + "' can't have (" + joined(shape) + ") elements",
             "An array holds at most " + std::to_string(MAX_ARRAY_ELEMENTS) + " elements in all, in at most " +
                 std::to_string(most_dimensions) + " dimensions.");
    return {};
}

/// The shape of a variable's array, if there is room for so many values of its type.
std::optional<Shape> shape_of_variable(const Declaration& declared, ExecContext& c) {
    auto shape = shape_of(declared, "DIM", c);
    // The count can be dereferenced because shape_of has already checked that there is one.
    return shape && has_room(declared.type, *element_count(*shape), "DIM", c) ? shape : std::nullopt;
}

// Each variable is defined before the next declaration is looked at, so later bounds can use
// earlier names. If the shape is refused, the variable is still defined, with the plain default of
// its type.
void dim(const Stmt& s, ExecContext& c) {
    for (const Declaration& declared : static_cast<const Declarations&>(*s.detail).all) {
        GameValue value = default_of(declared.type, c);
        if (!declared.bounds.empty())
            if (const auto shape = shape_of_variable(declared, c)) value = make_filled_array(*shape, value);
        define(declared.variable, std::move(value), c);
    }
}

// Without bounds, the variable goes back to the default of its type. With them, its array is
// resized, or replaced by a new one if there is none to resize.
void redim(const Stmt& s, ExecContext& c) {
    for (const Declaration& declared : static_cast<const Declarations&>(*s.detail).all) {
        const GameValue fill = default_of(declared.type, c);
        if (declared.bounds.empty()) {
            store(declared.variable, fill, c);
            continue;
        }
        const auto shape = shape_of_variable(declared, c);
        // The variable keeps what it holds if the shape was refused or evaluating the bounds
        // stopped the program.
        if (!shape || c.stopped()) continue;
        const GameValue held = declared.variable.eval(c);
        // A view isn't resized; like a variable without an array, it gives way to a new array full
        // of defaults. An array of its own is resized in place, and therefore nothing is stored
        // afterwards.
        if (Array* array = held.get_if<Array>(); !array || array->is_view())
            store(declared.variable, make_filled_array(*shape, fill), c);
        else if (const auto reason = array->redim(*shape, fill))
            c.report(Report::redim_refused, {declared.variable.symbol->name, *reason});
    }
}

struct TypeBlock : Declarations {
    std::string name;
};

// Bounds of fields are evaluated when the statement runs, not for each object made later.
void define_type(const Stmt& s, ExecContext& c) {
    const auto& block = static_cast<const TypeBlock&>(*s.detail);
    std::vector<TypeField> fields;
    for (const Declaration& declared : block.all) {
        TypeField& field = fields.emplace_back(declared.variable.symbol->name, declared.type);
        // No has_room here, as no array is made yet. A refused shape leaves the field without one,
        // and the type is defined all the same.
        if (!declared.bounds.empty()) field.shape = shape_of(declared, "TYPE", c);
    }
    c.program.types->define(block.name, std::move(fields));
}

/// Reports a variable that has the name of a constant to be, and answers whether there is one.
bool refuse_variable(const Expr& name, ExecContext& c) {
    // A name that is already a constant passes, so the same CONST may run again, as in a loop. The
    // test for null serves names without a qualified symbol.
    const auto is_variable = [&](const Symbol* symbol) {
        return symbol && !c.is_constant(*symbol, *c.control.frame) && c.has_variable(symbol->name);
    };
    if (!is_variable(name.symbol) && !is_variable(name.qualified)) return false;
    c.report(Report::constant_is_variable, {name.symbol->name});
    return true;
}

/// One that a call defines is gone with the call, and its name is free again.
void define_constant(const Expr& name, GameValue value, ExecContext& c) {
    // If evaluating the value stopped the program, the result must not become a constant.
    if (c.stopped()) return;
    // Outside of calls the constant is global. Its value is stored before the mark is set, so that
    // whoever sees the mark finds the value in place.
    if (c.control.frame == &c.control.base) {
        Symbol& symbol = name.qualified ? *name.qualified : *name.symbol;
        symbol.global.store(std::move(value));
        symbol.constant = Symbol::EVERYWHERE;
        return;
    }
    c.control.slots[name.slot] = std::move(value);
    // A second run within the same call must not list the name twice.
    if (!c.is_constant(*name.symbol, *c.control.frame)) c.control.frame->constants.push_back(name.symbol);
    // Only a name that is constant nowhere becomes IN_CALLS. One marked EVERYWHERE keeps its mark,
    // which the exchange ensures in a single step.
    Symbol::Constant nowhere = Symbol::NOWHERE;
    name.symbol->constant.compare_exchange_strong(nowhere, Symbol::IN_CALLS);
}

// The refusal comes first, so the value of a refused constant is never evaluated.
void constant(const Stmt& s, ExecContext& c) {
    if (!refuse_variable(s.args[0], c)) define_constant(s.args[0], s.args[1].eval(c), c);
}

struct Enumeration : StmtDetail {
    std::vector<std::pair<Expr, std::optional<Expr>>> members;
};

// Members without a value count on from the one before: A, B = 5, C become 0, 5 and 6. A refused
// name ends the statement, with the members before it already defined.
void enumerate(const Stmt& s, ExecContext& c) {
    std::int64_t next = 0;
    for (const auto& [name, value] : static_cast<const Enumeration&>(*s.detail).members) {
        if (value) next = to_i64(value->eval(c));
        if (refuse_variable(name, c)) return;
        define_constant(name, next, c);
        // Added without sign, since the largest std::int64_t plus 1 would otherwise be undefined;
        // it wraps to the smallest.
        next = static_cast<std::int64_t>(static_cast<std::uint64_t>(next) + 1);
    }
}

// ---- building ----

Declaration declaration(Pair pair, Builder& b) {
    Declaration made{b.target(pair.child()), {}, DeclaredType(pair.find(classic::type_name).trimmed())};
    if (const Pair bounds = pair.find(classic::array_bounds))
        for (Pair spec : bounds.children()) {
            // One expression is the upper end alone; of two, the first is the lower. There must be
            // at least one, or back() has nothing to give.
            std::vector<Expr> ends = b.expressions(spec);
            Bound& bound = made.bounds.emplace_back();
            if (ends.size() > 1) bound.lower = std::move(ends[0]);
            bound.upper = std::move(ends.back());
        }
    return made;
}

void build_dim(Pair pair, Stmt& made, Builder& b) {
    auto declared = std::make_shared<Declarations>();
    for (Pair child : pair.children()) declared->all.push_back(declaration(child, b));
    made.detail = std::move(declared);
    made.run = pair.rule() == classic::dim_stmt ? dim : redim;
}

void build_type(Pair pair, Stmt& made, Builder& b) {
    auto block = std::make_shared<TypeBlock>();
    // The first child is the name of the type; the loop below picks the fields by their rule and
    // so passes over it.
    block->name = Builder::name(pair.child());
    for (Pair child : pair.children())
        if (child.rule() == classic::type_field) block->all.push_back(declaration(child.child(), b));
    made.detail = std::move(block);
    made.run = define_type;
}

// The order counts: constant takes args[0] as the name and args[1] as the value.
void build_const(Pair pair, Stmt& made, Builder& b) {
    made.args.push_back(b.target(pair.find(classic::ident)));
    made.args.push_back(b.expression(pair.find(classic::expression)));
    made.run = constant;
}

void build_enum(Pair pair, Stmt& made, Builder& b) {
    auto members = std::make_shared<Enumeration>();
    for (Pair child : pair.children()) {
        if (child.rule() != classic::enum_member) continue;
        // These references point into the vector and hold only until the next member is added.
        auto& [name, value] = members->members.emplace_back(b.target(child.child()), std::nullopt);
        if (const Pair given = child.find(classic::expression)) value = b.expression(given);
    }
    made.detail = std::move(members);
    made.run = enumerate;
}

constexpr StatementRule rules[] = {
    {classic::dim_stmt, build_dim, nullptr},     {classic::redim_stmt, build_dim, nullptr},
    {classic::const_stmt, build_const, nullptr}, {classic::enum_stmt, build_enum, nullptr},
    {classic::type_def, build_type, nullptr},
};

}  // namespace

const std::span<const StatementRule> declaration_statements = rules;

}  // namespace vorex
