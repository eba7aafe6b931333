// TYPEs: their constructors, and the tables by which the machine finds fields and methods.
#include <algorithm>
#include <set>

#include "vorexbasic/compile/compiler.h"
#include "vorexbasic/front/names.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

/// The first entry for a name stays.
void enter(std::vector<std::int32_t>& by_name, std::uint32_t name, std::size_t value) {
    if (name >= by_name.size()) by_name.resize(name + 1, -1);
    if (by_name[name] < 0) by_name[name] = static_cast<std::int32_t>(value);
}

}  // namespace

void Compiler::compile_type(const TypeDeclaration& type) {
    const std::uint32_t type_number =
        symbols.type_numbers.try_emplace(type.name, symbols.type_numbers.size()).first->second;
    begin_function(type.host ? Body{type.path} : Body{type.path, file_index(type.file), type.line});
    Basic2Function record{.name = type.spelled, .line = body.line};
    const Parameter values{"values", "", Basic2Expr()};
    compile_entry({&values, 1}, {}, record);
    body.locals.clear();  // the fields' defaults may mean a variable of that name

    for (const auto& field : type.fields) compile_field_value(type, field);
    emit(Op::MakeObject, type_number);
    emit(Op::LoadLocal, 0);
    emit(Op::Override);

    // A map that was given for a field of another TYPE becomes an object of that.
    std::optional<std::uint32_t> object;
    for (std::size_t position = 0; position < type.fields.size(); ++position) {
        const TypeDeclaration* inner = type_of_field(type, type.fields[position]);
        if (!inner) continue;
        if (!object) emit(Op::StoreLocal, object.emplace(hidden_local(" object")));
        emit(Op::LocalField, *object, position);
        emit_unwritten(Op::Adopt, number_of({.type = inner}));
        emit(Op::SetLocalField, *object, position);
    }
    if (object) emit(Op::LoadLocal, *object);
    emit(Op::Return);
    finish_function(number_of({.type = &type}), std::move(record));
}

void Compiler::compile_field_value(const TypeDeclaration& type, const TypeDeclaration::Field& field) {
    if (field.default_value) return compile_expression(*field.default_value);
    const Constant::Kind kind = prototype_of(field.type).value_or(Constant()).kind;
    const TypeDeclaration* inner = type_of_field(type, field);
    if (kind == Constant::Kind::array)
        emit(Op::MakeArray, 0);
    else if (kind == Constant::Kind::map)
        emit(Op::MakeMap, 0);
    else if (kind != Constant::Kind::null)
        emit(Op::Constant, add_constant({kind}));
    else if (inner && !leads_to(*inner, type))
        emit_unwritten(Op::Call, number_of({.type = inner}), 0);
    else
        emit(Op::Null);
}

/// A TYPE without fields is only a name for something else, as NUMBER is.
const TypeDeclaration* Compiler::type_of_field(const TypeDeclaration& type, const TypeDeclaration::Field& field) const {
    const TypeDeclaration* found = table.find_type(type.path, small_letters(field.type));
    return found && !found->fields.empty() ? found : nullptr;
}

bool Compiler::leads_to(const TypeDeclaration& from, const TypeDeclaration& goal) const {
    std::set seen{&from};
    for (std::vector left{&from}; !left.empty();) {
        const TypeDeclaration& next = *left.back();
        left.pop_back();
        for (const auto& field : next.fields)
            if (const auto* inner = type_of_field(next, field); inner && seen.insert(inner).second)
                left.push_back(inner);
    }
    return seen.contains(&goal);
}

void Compiler::build_type(const TypeDeclaration& type) {
    Basic2Type built{
        .name = type.spelled, .number = symbols.type_numbers.at(type.name), .constructor = number_of({.type = &type})};
    for (const auto& field : type.fields) {
        enter(built.field_of, member_name(field.name), built.fields.size());
        built.fields.push_back(field.name);
    }
    const std::string prefix = type.name + "::";
    for (auto next = table.functions.lower_bound(prefix);
         next != table.functions.end() && next->first.starts_with(prefix); ++next)
        if (type_of_method(next->first) == &type)
            enter(built.method_of, member_name(next->first.substr(prefix.size())), number_of({&next->second}));

    if (built.number >= program.types.size()) program.types.resize(built.number + 1);
    auto& entry = program.types[built.number];
    if (!entry || entry->method_of != built.method_of) entry = std::make_shared<const Basic2Type>(std::move(built));
}

const FunctionDeclaration* Compiler::own_method(const std::string& name) const {
    if (!body.method_type) return nullptr;
    const auto method = table.functions.find(body.method_type->name + "::" + name);
    return method == table.functions.end() ? nullptr : &method->second;
}

std::uint32_t Compiler::field_index(const std::string& name) const {
    if (!body.method_type) refuse("self-outside-method");
    const auto& fields = body.method_type->fields;
    const auto field = std::ranges::find(fields, name, &TypeDeclaration::Field::name);
    if (field == fields.end()) refuse("unknown-field", {{"type", body.method_type->spelled}, {"field", name}});
    return static_cast<std::uint32_t>(field - fields.begin());
}

std::uint32_t Compiler::self_slot() const {
    const std::uint32_t* slot = find_local("self");
    if (!slot) refuse("self-outside-method");
    return *slot;
}

}  // namespace vorex::basic2
