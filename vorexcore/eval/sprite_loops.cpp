// FOR SPRITES and FOR COLLISIONS. They visit what the world held when they began, whatever their bodies change.
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

/// The first args are the loop's variables; `values` gives at least as many for an item.
template <class Items, class Values>
void visit(const Stmt& s, std::size_t variables, const Items& items, Values values, ExecContext& c) {
    const Looping loop(ExecContext::EXIT_FOR, c);
    for (const auto& item : items) {
        if (c.should_stop()) break;
        const auto all = values(item);
        for (std::size_t i = 0; i < variables; ++i) store(s.args[i], all[i], c);
        run_block(s.blocks[0], c);
        if (!goes_on(c)) break;
    }
}

void for_sprites(const Stmt& s, ExecContext& c) {
    const auto sprites = c.program.world->sprites_with_tag(display(s.args[1].eval(c)));
    visit(
        s, 1, sprites, [](SpriteId sprite) { return std::array{GameValue(sprite)}; }, c);
}

/// Boundaries count only where there is a variable for their tag.
void for_collisions(const Stmt& s, ExecContext& c) {
    const auto all = c.program.world->collisions(s.args.size() > 2);
    const auto values = [](const SpriteWorld::Collision& one) {
        return std::array<GameValue, 4>{one.a, one.b, one.tag, one.edge};
    };
    visit(s, s.args.size(), all, values, c);
}

template <auto loop>
void build_loop(Pair pair, Stmt& made, Builder& b) {
    for (Pair child : pair.children())
        if (child.rule() == classic::ident) made.args.push_back(b.loop_variable(child));
    if (const Pair tag = pair.find(classic::expression)) made.args.push_back(b.expression(tag));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.run = loop;
}

constexpr StatementRule rules[] = {
    {classic::for_sprites_stmt, build_loop<for_sprites>},
    {classic::for_collisions_stmt, build_loop<for_collisions>},
};

}  // namespace

const std::span<const StatementRule> sprite_loop_statements = rules;

}  // namespace vorex
