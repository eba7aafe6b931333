// INSTRUMENT with its LAYERs, and the blocks that change one. What a block's lines say gathers in its map "fields".
#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/records.h"
#include "vorexcore/basic2/runner.h"

namespace vorex::basic2 {
namespace {

/// The first `own` arguments say which instrument and which layer; the others that were given are fields.
template <std::size_t own>
Value open_fields(HostCall& call) {
    // The record holds this same map, so what is set through `fields` below shows up in the
    // record.
    const Value fields = call.heap().new_map();
    Value record = call.heap().new_map({{"fields", fields}});
    // With `own` as 1 and the arguments A, NULL, C, the record gets A under the first parameter's
    // name, the NULL is skipped, and `fields` gets C under the third's. A skipped argument leaves
    // no entry, so end_block does not pass it on as a setting.
    for (std::size_t place = 0; place < call.arguments.size(); ++place)
        if (!call[place].is_nothing())
            map_of(place < own ? record : fields).set(call.function.parameters[place], call[place]);
    return record;
}

Value open_instrument(HostCall& call) {
    Value record = open_fields<1>(call);
    // Starts as an empty array, so that end_layer has something to append to and end_block finds a
    // list even when no LAYER was written.
    map_of(record).set("layers", call.heap().new_array());
    return record;
}

Value end_layer(HostCall& call) {
    // Only the fields go into the enclosing instrument's list; the record around them was needed
    // just while the block was open.
    append_to_block(call, "INSTRUMENT", "layers", BlockRecord(call[0], "a LAYER")["fields"]);
    return {};
}

/// A sample's loop is a range, written as its two ends.
Value sample_loop(HostCall& call) {
    // An end that is not a number counts as 0, so a loop given only its second end, 2.5, runs from
    // 0 to 2.5.
    const auto end = [&](std::size_t place) { return call[place].is_number() ? call[place].number() : 0.0; };
    return call.heap().new_map({{"looping", Value(Kind::real_range, {.real = end(0)}, {.real = end(1)})}});
}

/// The row's key is the operation.
Value end_block(HostCall& call) {
    // The key has to name an existing operation, because the result is dereferenced directly. A
    // new `closing` row must keep to that.
    const ops::OpSpec& operation = *ops::find_op(call.row<NativeRow>().key);
    const BlockRecord block(call[0], "an instrument's block");
    const auto fields = BlockRecord(block["fields"], "what an instrument's lines set").entries();
    // Only SET INSTRUMENT is refused for having no fields; the other blocks go on to their
    // operation, which judges for itself.
    if (fields.empty() && operation.name == "set_instrument")
        refuse_call("SET INSTRUMENT changes the settings written inside it, and this one has none");

    ops::OpArgs arguments(operation);
    // Positional values are looked up in the record by the operation's parameter names. What
    // open_fields stored under the BASIC function's parameter names must therefore be spelled the
    // same.
    for (const ops::OpParam& parameter : operation.positional_parameters())
        arguments.add(converted(block[parameter.name], parameter.name));
    // The key serves twice, as the option's name and as the subject of the refusal, so a bad
    // volume reads "volume must be ...".
    for (const auto& [key, value] : fields) arguments.set_named(key, converted(value, key));
    // Layers stand beside `fields` in the record and not in it, so the loop above has not passed
    // them.
    if (operation.name == "instrument") arguments.set_named("layers", converted(block["layers"], "the layers"));
    run_operation(call, operation, arguments);
    return {};
}

constexpr NativeRow closing(std::string_view name, std::string_view operation) {
    return {.name = name, .sort = NativeRow::in_game, .run = end_block, .key = operation};
}

// Both forms of a block take the same lines, so each list names all the blocks that its rows below
// belong to.
constexpr std::string_view instrument = "INSTRUMENT,SET INSTRUMENT";
constexpr std::string_view layer = "LAYER,SET INSTRUMENT LAYER,CREATE INSTRUMENT LAYER";

using enum NativeRow::Sort;
// Opening a block only gathers values and is `plain`, while a row made by `closing` runs an
// operation and is `in_game`. The end of a LAYER is plain too, as it only appends to its
// instrument. The number given to open_fields is how many leading arguments pick the target: none
// for LAYER, one for an instrument, two for an instrument and its layer.
constexpr NativeRow rows[] = {
    {"definitions.instrument", plain, open_instrument},
    closing("definitions.instrument_end", "instrument"),
    {"definitions.set_instrument", plain, open_fields<1>},
    closing("definitions.set_instrument_end", "set_instrument"),
    line("definitions.instrument_name", set_field, instrument, "fields.name"),
    line("definitions.instrument_volume", set_field, instrument, "fields.volume"),
    line("definitions.instrument_pan", set_field, instrument, "fields.pan"),
    line("definitions.instrument_fixedfreq", set_field, instrument, "fields.fixedfreq"),
    line("definitions.instrument_percussion", set_field, instrument, "fields.percussion"),
    line("definitions.instrument_envelope", set_record, instrument, "fields.envelope"),
    line("definitions.instrument_filter", set_record, instrument, "fields.filter"),
    line("definitions.instrument_filterenvelope", set_record, instrument, "fields.filterenvelope"),
    line("definitions.instrument_vibrato", set_record, instrument, "fields.vibrato"),
    line("definitions.instrument_tremolo", set_record, instrument, "fields.tremolo"),
    line("definitions.instrument_pitchenvelope", set_record, instrument, "fields.pitchenvelope"),
    {"instrumentparts", options},

    {"definitions.layer", plain, open_fields<0>},
    {"definitions.layer_end", plain, end_layer},
    {"definitions.set_instrument_layer", plain, open_fields<2>},
    closing("definitions.set_instrument_layer_end", "set_instrument_layer"),
    {"definitions.create_instrument_layer", plain, open_fields<1>},
    closing("definitions.create_instrument_layer_end", "create_instrument_layer"),
    {"layeroptions", options},
    line("definitions.layer_unison", set_record, layer, "fields.unison"),
    line("definitions.layer_sample", set_record, layer, "fields.sample"),
    line("definitions.layer_wavetable", set_record, layer, "fields.wavetable"),
    line("definitions.layer_fmenvelope", set_record, layer, "fields.fmenvelope"),
    line("definitions.layer_pitchenvelope", set_record, layer, "fields.pitchenvelope"),
    {"layerparts.sample.loop", plain, sample_loop},
    {"layerparts", options},
};

}  // namespace

const Family instruments_family{rows};

}  // namespace vorex::basic2
