// The VOREXNET block, CALL PLAYER and CALL HOST, and blocks that run in another program.
#include "vorexcore/eval/multiplayer.h"

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/procedures.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/net/game_events.h"
#include "vorexcore/net/player_objects.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

// ---- VOREXNET ----

void read_fields(Pair section, std::vector<DataField>& fields) {
    for (Pair field : section.children())
        if (field.rule() == classic::vorexnet_data_field)
            fields.push_back({Builder::name(field.child()), lower_case(field.find(classic::type_name).trimmed())});
}

void read_stream(Pair line, InputSnapshot& stream) {
    for (Pair kind : line.children()) {
        const std::string words = upper_case(kind.trimmed());
        (words == "KEYBOARD" ? stream.keyboard : stream.mouse_buttons) = true;
        if (words == "MOUSE") stream.mouse_position = true;
    }
}

VorexnetBlock read_block(Pair pair) {
    VorexnetBlock block;
    for (Pair item : pair.children()) {
        if (item.rule() != classic::vorexnet_item) continue;
        const Pair line = item.child();
        switch (line.rule()) {
            case classic::vorexnet_max_players: block.max_players = parse_float(line.child().text()); break;
            case classic::vorexnet_tick_rate: block.tick_rate = parse_float(line.child().text()); break;
            case classic::vorexnet_particles: block.particles = true; break;
            case classic::vorexnet_stream: read_stream(line, block.stream); break;
            case classic::vorexnet_player_data: read_fields(line, block.player_data); break;
            default: read_fields(line, block.host_data);
        }
    }
    return block;
}

struct Declaration : StmtDetail {
    VorexnetBlock block;
};

void build_vorexnet(Pair pair, Stmt& made, Builder&) {
    auto declaration = std::make_shared<Declaration>();
    declaration->block = read_block(pair);
    made.detail = std::move(declaration);
    made.run = [](const Stmt& s, ExecContext& c) {
        apply_vorexnet_block(c, static_cast<const Declaration&>(*s.detail).block);
    };
}

// ---- CALL PLAYER, CALL HOST: args are the id and the SUB's name ----

struct Registered : StmtDetail {
    std::size_t arguments = 0;  // which are refused, not evaluated
    std::optional<Guard> guard;
};

template <auto hand_over>
void register_handler(const Stmt& s, ExecContext& c) {
    const auto& given = static_cast<const Registered&>(*s.detail);
    const Expr& sub = s.args[1];
    const Symbol& name = sub.qualified && is_callable(*sub.qualified) ? *sub.qualified : *sub.symbol;
    hand_over(c, name.name, display(s.args[0].eval(c)), given.arguments, given.guard ? &*given.guard : nullptr);
}

template <auto hand_over>
void build_registration(Pair pair, Stmt& made, Builder& b) {
    auto given = std::make_shared<Registered>();
    given->arguments = b.expressions(pair.find(classic::arg_list)).size();
    given->guard = guard_of(pair);
    made.args = b.expressions(pair);
    made.args.push_back(b.variable(pair.find(classic::ident)));
    made.detail = std::move(given);
    made.run = register_handler<hand_over>;
}

constexpr StatementRule rules[] = {
    {classic::vorexnet_block, build_vorexnet},
    {classic::call_player_stmt, build_registration<register_call_player>},
    {classic::call_host_stmt, build_registration<register_call_host>},
};

// ---- WITH PLAYER, WITH CLIENT: args are the player, if there is one, and the variables that go along ----

struct SentBlock : StmtDetail {
    std::shared_ptr<Function> body;
    bool to_player = false, sync = false;
};

/// Any program may be the one to run it, whether or not it ever gets to the statement.
void offer_block(const Stmt& s, ExecContext& c) {
    const Function& body = *static_cast<const SentBlock&>(*s.detail).body;
    body.name->function.store(&body, std::memory_order_release);
    register_event(c, body.name->name, {body.name->name}, true);
}

void send_block(const Stmt& s, ExecContext& c) {
    const auto& sent = static_cast<const SentBlock&>(*s.detail);
    EventCall call{.name = sent.body->name->name,
                   .target = sent.to_player ? EventCall::server_of : EventCall::clients_auto,
                   .sync = sent.sync};
    if (sent.to_player) call.to = s.args[0].eval(c);
    call.arguments = eval_all(std::span(s.args).subspan(sent.to_player), c);
    send_event(c, std::move(call));
}

}  // namespace

const std::span<const StatementRule> multiplayer_rules = rules;

std::optional<VorexnetBlock> find_vorexnet_block(Pair program) {
    for (Pair statement : program.children()) {
        if (statement.rule() != classic::statement || statement.child().rule() != classic::net_stmt) continue;
        if (const Pair block = statement.child().find(classic::vorexnet_block)) return read_block(block);
    }
    return {};
}

void build_sent_block(Pair pair, Stmt& made, Builder& b) {
    const Pair target = pair.child().child();
    auto sent = std::make_shared<SentBlock>();
    sent->to_player = target.rule() == classic::with_player;
    made.args = b.expressions(target);
    std::vector<Builder::Parameter> parameters;
    if (const Pair dispatch = target.find(classic::with_dispatch)) {
        sent->sync = dispatch.child().rule() == classic::with_sync;
        if (const Pair names = dispatch.child().find(classic::with_arg_list))
            for (Pair name : names.children()) {
                parameters.push_back({b.symbol(name), false});
                made.args.push_back(b.variable(name));
            }
    }
    // Clients count the blocks as we do, inner ones first, so the number is known only once the body is built.
    const std::string prefix = "__WITH_ANON_";
    sent->body = b.procedure(b.program.intern(prefix), parameters, pair.find(classic::block), made.at);
    sent->body->name = b.program.intern(prefix + std::to_string(b.moved_blocks++));
    b.front.push_back({.run = offer_block, .at = made.at, .detail = sent});
    made.detail = std::move(sent);
    made.run = send_block;
}

}  // namespace vorex
