#include "vorexcore/script/caller.h"

#include <utility>

#include "vorexcore/debug/evaluator.h"
#include "vorexcore/value/object.h"

namespace vorex::script {

Caller::Caller(Session& session, ExecContext& context) : session(session), context(context), outer(context.locator) {
    context.locator = this;
}

Caller::~Caller() {
    context.locator = outer;  // first: what derives from this one can't be asked any more
    close_block(1);
}

std::unique_ptr<debug::DebugEvaluator> Caller::debug_view() { return nullptr; }

void Caller::report(const SourcePosition& at, std::string_view message, std::optional<std::string_view> hint) {
    pinned = at;
    context.report(session.dialect.reporter, message, hint);
    pinned.reset();
}

std::size_t Caller::open_block(std::function<void()> end) {
    blocks.push_back(std::move(end));
    return blocks.size();
}

void Caller::close_block(std::size_t number) {
    while (number != 0 && blocks.size() >= number) {
        const std::function<void()> end = std::move(blocks.back());
        blocks.pop_back();
        end();
    }
}

std::vector<GameValue> callback_arguments(std::vector<GameValue> arguments, const CallWith& with) {
    if (!with.locals.empty()) {
        std::vector<Object::Field> facts;
        for (const auto& [name, value] : with.locals) facts.emplace_back(name, value);
        arguments = {make_object(std::move(facts))};
    }
    if (with.self.is_set()) arguments.insert(arguments.begin(), with.self);
    return arguments;
}

}  // namespace vorex::script
