// A program with speakers that note what they are told.
#pragma once
#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/media/default_answers.h"
#include "vorexcore/media/sound/audio_bus.h"
#include "vorexcore/media/sound/instrument_bank.h"
#include "vorexcore/media/sound/music_bank.h"
#include "vorexrecord/json.h"

namespace vorex {

/// Answers a request with the first of `answers`, else as if all went well.
class RecordingSpeakers : public AudioBackend {
public:
    Result<> send(AudioCommand command) override {
        std::lock_guard hold(lock);
        commands.push_back(std::move(command));
        return {};
    }
    Result<AudioEvent> send_blocking(AudioCommand command, const std::stop_token&) override {
        std::lock_guard hold(lock);
        commands.push_back(std::move(command));
        if (answers.empty()) return default_answer(commands.back());
        AudioEvent answer = std::move(answers.front());
        answers.pop_front();
        return answer;
    }

    /// What was sent since the last call.
    std::vector<AudioCommand> take() {
        std::lock_guard hold(lock);
        return std::exchange(commands, {});
    }

    std::deque<AudioEvent> answers;

private:
    std::mutex lock;
    std::vector<AudioCommand> commands;
};

class SoundingGame : public TestBasic {
public:
    explicit SoundingGame(Side side = alone) : TestBasic(side) {
        program.audio = std::make_shared<AudioBus>(program, speakers);
    }

    /// The audio commands since the last look, as JSON, one a line, without `Init`.
    std::string heard() {
        std::string lines;
        for (const AudioCommand& command : speakers->take())
            if (!command.value.is_any<AudioCommand::Init>())
                lines += (lines.empty() ? "" : "\n") + record::to_json(command);
        return lines;
    }
    /// Only their kinds: "Init Beep".
    std::string heard_kinds() {
        std::string kinds;
        for (const AudioCommand& command : speakers->take())
            (kinds += kinds.empty() ? "" : " ") += AudioCommand::cases[command.value.index()].name;
        return kinds;
    }
    /// Those of one kind.
    template <class Command>
    std::vector<Command> heard_of() {
        std::vector<Command> all;
        for (const AudioCommand& command : speakers->take())
            if (const auto* one = command.value.get_if<Command>()) all.push_back(*one);
        return all;
    }

    /// The values of some expressions, with blanks between them, or what was reported.
    std::string values(std::initializer_list<std::string> expressions) {
        std::string all;
        for (const std::string& expression : expressions) {
            if (std::string reported = run("value = " + expression); !reported.empty()) return reported;
            all += (&expression == expressions.begin() ? "" : " ") + (*this)["VALUE"];
        }
        return all;
    }

    const std::shared_ptr<RecordingSpeakers> speakers = std::make_shared<RecordingSpeakers>();
};

/// A text of a program, and what is expected of it.
struct Example {
    std::string text, expected;
};

}  // namespace vorex
