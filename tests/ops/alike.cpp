/*
 * Runs calls from a script and the BASIC that should do the same, and compares their reports,
 * seen$ and final state. The operations, parameters and fields of a family start out as unseen. A
 * run of the whole call notes which arguments it was given, and a further run without one of them
 * has to end differently before that one is struck off. The list lasts across the cases, so they
 * cover a family together, and whatever is left at the end fails.
 */
#include "tests/ops/alike.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "tests/ops/stage.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex::ops {
namespace {

/// A parameter of an operation, or, without an operation, a field of a record.
using Argument = std::pair<std::string_view, const OpParam*>;
using Keep = std::function<bool(const Argument&)>;

// Builds a copy without the fields that keep refuses, at any depth. If y is refused, a list of {x:
// 1, y: 2} becomes a list of {x: 1}. Keys that the parameter doesn't declare stay, so that a run
// differs from the whole one by a single thing.
GameValue filtered(const GameValue& value, const OpParam& parameter, const Keep& keep) {
    const auto fields = fields_of(parameter);
    if (fields.empty()) return value;
    if (const auto* list = value.get_if<Array>()) {
        std::vector<GameValue> elements = list->elements();
        for (GameValue& element : elements) element = filtered(element, parameter, keep);
        return make_list(std::move(elements));
    }
    const auto* record = value.get_if<Object>();
    if (!record) return value;
    std::vector<Object::Field> kept;
    for (const auto& [key, held] : record->entries()) {
        const auto field = std::ranges::find(fields, key, &OpParam::name);
        if (field == fields.end())
            kept.emplace_back(key, held);
        else if (keep({"", &*field}))
            kept.emplace_back(key, filtered(held, *field, keep));
    }
    return make_object(std::move(kept));
}

/// The call with only what `keep` agrees to.
void filter(Written& call, const Keep& keep) {
    const OpSpec& operation = *find_op(call.name);
    const auto filter_one = [&](std::size_t place, GameValue& value) {
        const OpParam& parameter = operation.parameters[place];
        if (!value.is_set()) return;
        // A refused argument becomes unset in its place, so the positional ones after it still
        // meet their own parameters. The key uses operation.name and not call.name, because the
        // caller's set of arguments is still read when the call is gone.
        value = keep({operation.name, &parameter}) ? filtered(value, parameter, keep) : GameValue::unset();
    };
    for (std::size_t place = 0; place < call.positional.size(); ++place) filter_one(place, call.positional[place]);
    for (auto& [name, value] : call.named) filter_one(operation.find(name).value(), value);
}

void add_fields(std::map<Argument, std::string>& all, const OpParam& parameter, const std::string& path) {
    for (const OpParam& field : fields_of(parameter)) {
        // Fields are keyed by address under an empty operation name, so one that several
        // parameters share is asked for once, and emplace keeps the first path that led to it.
        all.emplace(Argument{"", &field}, path + '.' + std::string(field.name));
        add_fields(all, field, path + '.' + std::string(field.name));
    }
}

/// With a name for each; an operation itself stands there without a parameter.
std::map<Argument, std::string> arguments_of(std::span<const OpSpec> family) {
    std::map<Argument, std::string> all;
    for (const OpSpec& operation : family) {
        all.emplace(Argument{operation.name, nullptr}, operation.name);
        for (const OpParam& parameter : operation.parameters) {
            const std::string path = fmt::format("{}.{}", operation.name, parameter.name);
            all.emplace(Argument{operation.name, &parameter}, path);
            add_fields(all, parameter, path);
        }
    }
    return all;
}

}  // namespace

void expect_alike(std::span<const OpSpec> family, std::string_view scenery, std::span<const Alike> cases) {
    std::map<Argument, std::string> unseen = arguments_of(family);
    for (const Alike& one : cases) {
        SCOPED_TRACE(one.calls);
        const auto around = [&](std::string_view middle) {
            return fmt::format("{}\n{}\n{}\n{}", scenery, one.before ? one.before : "", middle,
                               one.after ? one.after : "");
        };
        const auto script_with = [&](const Keep& keep) {
            const auto script = [&](ExecContext& context) {
                std::vector<Written> calls = read_calls(one.calls, context);
                // The calls are read anew in each run, so nothing filtered out before is missing
                // now. Those ahead of the last one set the scene and stay whole.
                unseen.erase({calls.back().name, nullptr});
                filter(calls.back(), keep);
                return call_all(calls, context);
            };
            return perform({around("CALL SCRIPT()"), script, one.on_server});
        };

        std::set<Argument> given;
        // This keep agrees to everything and notes what it is asked about, so given ends up with
        // the arguments and declared fields that the call really sets.
        const Outcome whole = script_with([&](const Argument& argument) { return given.insert(argument), true; });
        EXPECT_EQ(whole.refusal, "");
        EXPECT_TRUE(one.reported ? whole.reports.starts_with(one.reported) : whole.reports.empty()) << whole.reports;
        if (one.seen) { EXPECT_EQ(whole.seen, one.seen); }
        if (one.basic) {
            const Outcome basic = perform({.program = around(*one.basic), .on_server = one.on_server});
            EXPECT_EQ(whole.reports, basic.reports);
            EXPECT_EQ(whole.seen, basic.seen);
            EXPECT_EQ(whole.state, basic.state);
        }
        for (const Argument& left_out : given) {
            if (!unseen.contains(left_out)) continue;
            // With seen, the arguments count without a second run, since a call that waits might
            // never return when one is missing. Otherwise the same case runs again with just this
            // argument left out.
            if (one.seen || script_with([&](const Argument& argument) { return argument != left_out; }) != whole)
                unseen.erase(left_out);
        }
    }
    // What remains was either given in no case, or given where leaving it out made no difference.
    for (const auto& [argument, name] : unseen) ADD_FAILURE() << "no case shows that " << name << " arrives";
}

}  // namespace vorex::ops
