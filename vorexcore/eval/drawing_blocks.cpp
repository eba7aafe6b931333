// BEGIN SCENE and BEGIN MEMORYBUFFER. Each is closed however its body ends: by EXIT, RETURN, GOTO or a stop.
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/host/pictures/memory_buffer.h"
#include "vorexcore/host/scenes.h"

namespace vorex {
namespace {

// ---- BEGIN SCENE: args are the name ----

template <bool fast>
void scene(const Stmt& s, ExecContext& c) {
    s.args[0].eval(c);
    if (c.stopped()) return;
    begin_scene(c, fast);
    run_block(s.blocks[0], c);
    end_scene(c);
}

void build_scene(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.run = pair.find(classic::scene_mode) ? scene<true> : scene<false>;
}

// ---- BEGIN MEMORYBUFFER: args are the name, then width and height and the source as far as they are written ----

template <bool has_source>
void memory_buffer(const Stmt& s, ExecContext& c) {
    BufferArguments given{s.args[0].eval(c)};
    if (s.args.size() > 2) given.width = s.args[1].eval(c), given.height = s.args[2].eval(c);
    if (has_source) given.from = s.args.back().eval(c);
    if (c.stopped() || !begin_memory_buffer(c, given)) return;
    run_block(s.blocks[0], c);
    c.position = &s.at;  // what fails now isn't the fault of the body's last statement
    end_memory_buffer(c);
}

void build_memory_buffer(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    const Pair source = pair.find(classic::membuf_from);
    if (source) made.args.push_back(b.expression(source.child()));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.run = source ? memory_buffer<true> : memory_buffer<false>;
}

constexpr StatementRule rules[] = {
    {classic::scene_stmt, build_scene, "BEGIN SCENE"},
    {classic::memorybuffer_stmt, build_memory_buffer, "a nested BEGIN MEMORYBUFFER"},
};

}  // namespace

const std::span<const StatementRule> drawing_block_statements = rules;

}  // namespace vorex
