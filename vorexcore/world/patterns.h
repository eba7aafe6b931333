// Patterns: steps that a program runs on a sprite, one after the other.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "vorexcore/records/patterns.h"
#include "vorexcore/value/value.h"
#include "vorexcore/world/basics.h"

namespace vorex {

class ExecContext;
struct SourcePosition;

/// A value that isn't a constant: the program works it out each time a step needs it. Each language derives its own.
class Deferred {
public:
    virtual ~Deferred() = default;
    virtual GameValue value(ExecContext& context, SpriteId sprite) const = 0;
    /// What SAVE PATTERN writes; none for a function of a script language.
    virtual std::optional<saved::Expr> saved() const { return {}; }
};
using DeferredPointer = std::shared_ptr<const Deferred>;
using StepValue = std::variant<GameValue, DeferredPointer>;

/// A step as it runs.
struct PatternRunStep {
    /// Lasts for the duration, while the condition holds, whichever ends first; with neither, until it is done.
    struct Behavior {
        StepValue name;
        std::optional<StepValue> duration, when;
    };
    struct Command {
        enum Kind : std::uint8_t { SHOW, HIDE, DISABLE, SOLID, GHOST, FADE, RETAG, GOTO_PATTERN, EVENT };
        Kind kind;
        StepValue text = {};                  // the tag, the pattern or the event
        std::optional<StepValue> speed = {};  // of FADE
        bool sync = false;                    // EVENT: its handler runs to the end before the next step
        std::optional<StepValue> when = {};
    };
    struct WaitFor {
        StepValue event;
        std::optional<StepValue> timeout;
    };
    std::variant<Behavior, Command, WaitFor> step;
    const SourcePosition* at = nullptr;  // where it was written, for reports
};

struct SpritePattern {
    std::string name;  // as it was written
    std::vector<PatternRunStep> steps;
    bool loop = false;
};
using PatternPointer = std::shared_ptr<const SpritePattern>;

/// How the program that declares or loads a pattern reads its expressions.
class PatternReader {
public:
    virtual ~PatternReader() = default;
    /// Wraps what isn't a constant.
    virtual DeferredPointer defer(const saved::Expr& value) = 0;
    /// The steps of the branch of an IF or SELECT that counts now; null when none does.
    virtual const std::vector<PatternStep>* branch(const PatternStep& step) = 0;
};
/// Steps as they run.
std::vector<PatternRunStep> run_steps(const std::vector<PatternStep>& steps, PatternReader& reader);
/// The other way round; none when a step is written in another language.
std::optional<SavedPattern> saved_pattern(const SpritePattern& pattern);

}  // namespace vorex
