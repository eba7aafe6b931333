#include "vorexcore/records/patterns.h"

namespace vorex {

using namespace record;

TABLE(StepMode::DurationWhen, FIELD(duration), FIELD(condition)).as(Form::array);
TABLE(StepMode::Duration, FIELD(value)).as(Form::content);
TABLE(StepMode::When, FIELD(value)).as(Form::content);
CASES(StepMode, CASE(Duration), CASE(Completion), CASE(When), CASE(DurationWhen));
TABLE(PatternCommand::Fade, FIELD(speed));
TABLE(PatternCommand::Retag, FIELD(tag));
TABLE(PatternCommand::GotoPattern, FIELD(name));
TABLE(PatternCommand::Event, FIELD(name), FIELD(sync));
CASES(PatternCommand, CASE(Show), CASE(Hide), CASE(Disable), CASE(Solid), CASE(Ghost), CASE(Fade), CASE(Retag),
      CASE(GotoPattern), CASE(Event));
TABLE(PatternBranch, FIELD(condition), FIELD(steps)).as(Form::array);
TABLE(PatternCase, FIELD(labels), FIELD(steps)).as(Form::array);
TABLE(PatternStep::Behavior, FIELD(name), FIELD(mode));
TABLE(PatternStep::Command, FIELD(cmd), FIELD(when_condition));
TABLE(PatternStep::WaitFor, FIELD(event), FIELD(timeout_ticks));
TABLE(PatternStep::If, FIELD(branches), FIELD(else_body));
TABLE(PatternStep::Select, FIELD(selector), FIELD(cases), FIELD(else_body));
CASES(PatternStep, CASE(Behavior), CASE(Command), CASE(WaitFor), CASE(If), CASE(Select));
TABLE(SavedPattern, FIELD(steps), FIELD(is_loop, defaulted));

}  // namespace vorex
