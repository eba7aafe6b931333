/*
 * Turns the debugger's exchange of JSON lines into short texts that a test can compare. A command
 * goes out as one line, and `next` then picks the following debugger line out of the output that
 * the game shares. The helpers parse that line and pull out its members. `next` moves a count of
 * lines forward and can't go back, so answers have to be taken in the order in which they were
 * written.
 */
#include "editor.h"

#include <fmt/format.h>

#include "vorexerror/text_lines.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using record::Json;
using Members = std::map<std::string, Json>;

Json parsed(std::string_view line) {
    Json document;
    if (const auto fault = read_json(line, document)) ADD_FAILURE() << *fault << ": " << line;
    return document;
}

// A missing key, or a value that isn't an object, gives a default `Json`, so lookups can be
// chained without checks.
Json member(const Json& of, const std::string& key) {
    const auto* members = of.value.get_if<Members>();
    return members && members->contains(key) ? members->at(key) : Json();
}

/// A text without its quotes, and anything else as it is written.
std::string text(const Json& of, const std::string& key) {
    // A boolean true becomes "true" this way, which `inspect` and `push` compare with.
    const Json found = member(of, key);
    const auto* plain = found.value.get_if<std::string>();
    return plain ? *plain : to_json(found);
}

template <class Shown>
std::string joined(std::string_view event, const std::string& key, std::string_view between, Shown shown) {
    const Json list = member(parsed(event), key);
    const auto* items = list.value.get_if<std::vector<Json>>();
    // An error event has no such list; given back whole, it shows up in the failed comparison.
    if (!items) return std::string(event);
    std::vector<std::string> parts;
    for (const Json& item : *items) parts.push_back(shown(item));
    return fmt::to_string(fmt::join(parts, between));
}

}  // namespace

std::string place_of_stop(std::string_view event) {
    const Json stop = parsed(event);
    if (text(stop, "event") != "stopped") return std::string(event);
    const std::string reason = text(stop, "reason");
    // An exception's reason is an object, so its text starts with a brace, while other reasons are
    // plain words.
    return fmt::format("{} {}:{}", reason.starts_with('{') ? "exception" : reason, text(stop, "file"),
                       text(stop, "line"));
}

Editor::Editor(const Files& files)
    : folder(make_folder_with(files)), game("play-alone", {"--debug-client", folder.path()}, std::nullopt) {
    stop = next();
}

std::string Editor::next() {
    // Waits for one more line break than the lines already read, so a half-written line isn't
    // taken. Skipped lines of the game count as read too.
    while (game.wrote("\n", lines_read + 1)) {
        const std::string output = game.output();
        const std::string_view line = lines_of(output)[lines_read++];
        for (const std::string_view start : {R"({"event":)", R"({"pushed":)", R"({"log":)"})
            if (line.starts_with(start)) return std::string(line);
    }
    return "nothing more after " + game.output();
}

std::string Editor::ask(std::string_view line) {
    send(line);
    return next();
}

std::string Editor::command(std::string_view name) { return ask(fmt::format(R"({{"cmd":"{}"}})", name)); }

void Editor::set_breakpoint(int line, std::string_view more) {
    EXPECT_THAT(ask(fmt::format(R"({{"cmd":"set_breakpoint","line":{}{}{}}})", line, more.empty() ? "" : ",", more)),
                testing::EndsWith(R"("success":true})"));
}

std::string Editor::run(std::string_view how) {
    // The `resumed` answer has to be taken first, or `next` would give it as the stop.
    EXPECT_EQ(command(how), R"({"event":"resumed"})");
    return place_of_stop(stop = next());
}

int Editor::finish() {
    EXPECT_EQ(command("continue"), R"({"event":"resumed"})");
    return game.status();
}

std::string Editor::inspect(std::string_view name) {
    const Json answer = parsed(ask(fmt::format(R"({{"cmd":"inspect","name":"{}"}})", name)));
    return text(answer, "found") == "true" ? text(answer, "value") : "?";
}

std::string Editor::push(std::string_view code) {
    // Code is encoded as JSON because it may hold quotes and line breaks; `inspect` puts its name
    // in unchanged.
    const Json result =
        member(parsed(ask(fmt::format(R"({{"push":{},"id":1}})", record::to_json(std::string(code))))), "pushed");
    return text(result, "ok") == "true" ? text(result, "output") : "!" + text(result, "error");
}

std::string Editor::calls() {
    return joined(command("get_call_stack"), "frames", " < ", [](const Json& frame) {
        return fmt::format("{} {}:{}", text(frame, "name"), text(frame, "file"), text(frame, "line"));
    });
}

std::string Editor::variables(std::string_view line) {
    return joined(ask(line), "variables", ", ", [](const Json& variable) {
        return fmt::format("{}={} {}", text(variable, "name"), text(variable, "value"), text(variable, "scope"));
    });
}

}  // namespace vorex
