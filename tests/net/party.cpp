#include "party.h"

#include <fmt/format.h>

#include <fstream>
#include <regex>
#include <thread>

#include "tests/support/patience.h"
#include "tests/support/program.h"
#include "vorexcore/world/basics.h"
#include "vorexgfx-protocol/commands.h"
#include "vorexrecord/binary.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;
using C = GfxCommand;

std::string shown(const GfxCommand& command) {
    std::string text(GfxCommand::cases[command.value.index()].name);
    const auto add_place = [&](const auto& sprite) {
        text += fmt::format(" {} ({}, {})", sprite.id, sprite.x, sprite.y);
    };
    if (const auto* move = command.value.get_if<C::MoveSprite>()) add_place(*move);
    if (const auto* set = command.value.get_if<C::SetSprite>()) add_place(*set);
    if (const auto* update = command.value.get_if<C::SpriteStateUpdate>())
        for (const auto& sprite : update->updates) add_place(sprite);
    if (const auto* enable = command.value.get_if<C::EnableSprite>()) text += fmt::format(" {}", enable->id);
    if (const auto* disable = command.value.get_if<C::DisableSprite>()) text += fmt::format(" {}", disable->id);
    if (const auto* layer = command.value.get_if<C::CreateLayer>()) text += fmt::format(" {}", layer->id);
    if (const auto* layer = command.value.get_if<C::SetLayer>()) text += fmt::format(" {}", layer->id);
    if (const auto* map = command.value.get_if<C::CreateTilemap>())
        text += fmt::format(" {} {}", map->layer_id, map->tileset);
    if (const auto* map = command.value.get_if<C::DestroyTilemap>()) text += fmt::format(" {}", map->layer_id);
    if (const auto* worn = command.value.get_if<C::SetLayerShader>())
        text += fmt::format(" {} {}", worn->id, worn->shader.value_or("none"));
    if (const auto* batch = command.value.get_if<C::Batch>())
        for (const auto& inner : batch->commands) text += " [" + shown(inner) + "]";
    return text;
}

std::string shown(std::string json) {
    static const std::pair<std::regex, const char*> shortenings[] = {
        {std::regex(R"re(\{"t":"(?:int|float|string)","v":([^{}]*)\})re"), "$1"},
        {std::regex(R"re(^\{"type":"client_signal","name":"([^"]*)","args":\[(.*)\]\}$)re"), "$1($2)"},
        {std::regex(R"re(^\{"type":"client_signal","name":"([^"]*)","args":\[(.*)\],"reply_token":(\d+)\}$)re"),
         "$1($2) #$3"},
        {std::regex(R"re(^\{"type":"net_host_data_update","host_data":(.*)\}$)re"), "host $1"},
        {std::regex(R"re(,?\{"slot":0,.*?"custom_data":\{.*?\}\})re"), ""},
        {std::regex(R"re(,?\{"slot":(\d+),.*?"room":"([^"]*)","custom_data":\{"SCORE":(.*?)\}\})re"), " $1:$2:$3"},
        {std::regex(R"re(^\{"type":"net_state_update","tick":\d+,"players":\[(.*)\],"host_data".*$)re"), "players$1"},
        {std::regex(R"re(^\{"type":"net_(joined|player_joined|player_left)","slot":(\d+).*$)re"), "$1 $2"},
    };
    for (const auto& [form, shorter] : shortenings) json = std::regex_replace(json, form, shorter);
    return json;
}

}  // namespace

SentMessage take_message(std::string_view& bytes) {
    const auto byte = [&](std::size_t i) { return std::size_t(static_cast<unsigned char>(bytes[i])); };
    const std::size_t start = byte(1) < 126 ? 2 : byte(1) == 126 ? 4 : 10;
    std::size_t size = start == 2 ? byte(1) : 0;
    for (std::size_t i = 2; i < start; ++i) size = size << 8 | byte(i);
    SentMessage message{websocket::Opcode(byte(0) & 15), bytes.substr(start, size)};
    bytes.remove_prefix(start + size);
    if (message.kind == websocket::Opcode::binary) {
        EXPECT_EQ(record::read_binary(decode_token_frame(message.payload).value().payload, message.graphics.emplace()),
                  record::Payload::good);
    }
    return message;
}

static std::string shown(const SentMessage& message) {
    if (message.kind == websocket::Opcode::close) return "closed";
    return message.graphics ? shown(*message.graphics) : shown(std::string(message.payload));
}

std::string Listening::until(std::string_view last) {
    const auto give_up = std::chrono::steady_clock::now() + patience;
    std::string all;
    for (;;) {
        while (!heard.empty()) {
            const std::string next = std::move(heard.front());
            heard.erase(heard.begin());
            all += (all.empty() ? "" : "; ") + next;
            if (next.starts_with(last)) return all;
        }
        const Outbox::Batch batch = outbox->take();
        for (std::string_view bytes = batch.bytes(); !bytes.empty();) heard.push_back(shown(take_message(bytes)));
        for (const char* of_own_screen : {"CreateWindow", "BeginFrame", "EndFrame"}) std::erase(heard, of_own_screen);
        if (!batch.bytes().empty()) continue;
        if (!outbox->is_open() || std::chrono::steady_clock::now() > give_up) return all + "; and no more";
        std::this_thread::sleep_for(1ms);
    }
}

Party::Party(const std::string& common, const std::vector<std::string>& steps, const std::string& settings) {
    {
        std::ofstream main(folder / "main.bas");
        main << "VOREXNET\n"
             << settings << "\nPLAYER DATA\nscore AS INTEGER\nEND PLAYER DATA\n"
             << "HOST DATA\nmode$ AS STRING\nboard AS INTEGER\nEND HOST DATA\nEND VOREXNET\n"
             << common << "\n";
        for (std::size_t i = 0; i < steps.size(); ++i)
            main << fmt::format("SUB Step{0}()\n{1}\nEND SUB\nCALL EVENT Step{0}() AS \"step {0}\"\n", i, steps[i]);
        main << "SAVETEXT \"ready\", \"\"\nDO\nDELAY 60000\nLOOP\n";
    }
    auto game = load_game_program(folder, find_main_file(folder));
    if (!game) throw std::runtime_error(game.error());
    store = *open_store({StoreConfig::Backend::sqlite, ":memory:", ""});
    manager = std::make_unique<NetManager>(
        GameSetup{.program = game->program, .room = **game->room, .game_dir = folder, .store = store});
    await_program({});
}

Party::~Party() { manager->stop(); }

/// Events wait only so long for their handlers, and the machine may be slow.
void Party::await_program(const FileOwner& owner) const {
    if (!eventually([&] { return *store->file_exists(owner, "ready"); }))
        throw std::runtime_error("a program never got to its end");
}

int Party::join(const std::string& name) {
    Listening newcomer;
    newcomer.player = manager->admit({.sub = name, .name = name}, newcomer.outbox);
    const int slot = newcomer.player->slot();
    clients.erase(slot);
    clients.emplace(slot, std::move(newcomer));
    await_program({name});
    return slot;
}

void Party::leave(int slot) {
    clients.at(slot).player->left();
    clients.erase(slot);
    eventually([&] { return !state().player_identity(ProgramSlot(slot)); });
}

std::string Party::heard(int slot) {
    state().send_client_signal(Address::only(*state().player_identity(ProgramSlot(slot))), {.name = "so far"});
    const std::string all = client(slot).until("so far");
    return std::regex_replace(all, std::regex(R"((; )?so far\(\)$)"), "");
}

std::uint64_t Party::begin(int slot, std::size_t step) {
    const std::uint64_t id = state().register_pending(ProgramSlot(slot), false);
    state().push_slot_event(ProgramSlot(slot), {.name = fmt::format("step {}", step), .pending = id});
    return id;
}

void play(const std::vector<Step>& steps, const std::string& common) {
    std::vector<std::string> texts;
    for (const Step& step : steps) texts.push_back(step.text);
    Party party(common, texts);
    party.join("Ann"), party.join("Bob");
    // A step of the world that meets a statement tells again where the sprite is, and so may the statement.
    const auto heard = [&](int slot) {
        static const std::regex repeated(R"(SpriteStateUpdate [^;]*(; |$)|; SpriteStateUpdate [^;]*$)");
        static const std::regex shown_again(R"((SetSprite [^;]*)(; \1)+(?=;|$))");
        return std::regex_replace(std::regex_replace(party.heard(slot), repeated, ""), shown_again, "$1");
    };
    heard(1), heard(2);
    for (std::size_t i = 0; i < steps.size(); ++i) {
        party.run(steps[i].program, i);
        EXPECT_EQ(heard(1), steps[i].first) << "Ann, after " << steps[i].text;
        EXPECT_EQ(heard(2), steps[i].second) << "Bob, after " << steps[i].text;
    }
}

}  // namespace vorex
