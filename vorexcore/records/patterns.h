// Scripts of steps for sprites, as they are saved.
#pragma once
#include "vorexcore/records/expressions.h"

namespace vorex {

struct PatternStep;

struct StepMode {
    struct Duration {
        RECORD(Duration)
        saved::Expr value;
    };
    struct Completion {};
    struct When {
        RECORD(When)
        saved::Expr value;
    };
    struct DurationWhen {
        RECORD(DurationWhen)
        saved::Expr duration, condition;
    };

    UNION(StepMode, Duration, Completion, When, DurationWhen)
};

struct PatternCommand {
    struct Show {};
    struct Hide {};
    struct Disable {};
    struct Solid {};
    struct Ghost {};
    struct Fade {
        RECORD(Fade)
        std::optional<saved::Expr> speed;
    };
    struct Retag {
        RECORD(Retag)
        saved::Expr tag;
    };
    struct GotoPattern {
        RECORD(GotoPattern)
        saved::Expr name;
    };
    struct Event {
        RECORD(Event)
        saved::Expr name;
        bool sync = false;
    };

    UNION(PatternCommand, Show, Hide, Disable, Solid, Ghost, Fade, Retag, GotoPattern, Event)
};

struct PatternBranch {
    RECORD(PatternBranch)
    saved::Expr condition;
    std::vector<PatternStep> steps;
};

struct PatternCase {
    RECORD(PatternCase)
    std::vector<saved::CaseExpr> labels;
    std::vector<PatternStep> steps;
};

/// `If` and `Select` are decided when the pattern is defined or loaded; only the other three run.
struct PatternStep {
    struct Behavior {
        RECORD(Behavior)
        saved::Expr name;
        StepMode mode;
    };
    struct Command {
        RECORD(Command)
        PatternCommand cmd;
        std::optional<saved::Expr> when_condition;
    };
    struct WaitFor {
        RECORD(WaitFor)
        saved::Expr event;
        std::optional<saved::Expr> timeout_ticks;
    };
    struct If {
        RECORD(If)
        std::vector<PatternBranch> branches;
        std::optional<std::vector<PatternStep>> else_body;
    };
    struct Select {
        RECORD(Select)
        saved::Expr selector;
        std::vector<PatternCase> cases;
        std::optional<std::vector<PatternStep>> else_body;
    };

    UNION(PatternStep, Behavior, Command, WaitFor, If, Select)
};

struct SavedPattern {
    RECORD(SavedPattern)
    std::vector<PatternStep> steps;
    bool is_loop = false;
};

}  // namespace vorex
