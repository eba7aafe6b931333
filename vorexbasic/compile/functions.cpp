// The code of functions. A function gets its number when it is first named, so the host's cost nothing until then.
#include <utility>

#include "vorexbasic/compile/compiler.h"
#include "vorexbasic/front/names.h"

namespace vorex::basic2 {

// Reserves an empty record and answers its index, so that code can refer to a function before it
// is compiled. finish_function fills the record in later.
std::uint32_t Compiler::new_function() {
    program.functions.emplace_back();
    return static_cast<std::uint32_t>(program.functions.size() - 1);
}

// A callee without a function is a type, and its constructor is numbered under the type's name.
// Only host functions are put off here, since compile_declared goes through those with a body
// itself.
std::uint32_t Compiler::number_of(Callee callee) {
    const FunctionDeclaration* function = callee.function;
    auto& numbers = function ? program.function_numbers : symbols.constructor_numbers;
    const auto [entry, is_new] = numbers.try_emplace(function ? function->name : callee.type->name);
    if (!is_new) return entry->second;
    const std::uint32_t number = entry->second = new_function();
    if (function && function->host) put_off.push_back([=, this] { compile_function(*function, number); });
    return number;
}

std::uint32_t Compiler::accessor_of(const FunctionDeclaration& function, Access access) {
    const auto [entry, is_new] = symbols.accessor_numbers.try_emplace({function.name, access});
    if (!is_new) return entry->second;
    const std::uint32_t number = entry->second = new_function();
    // The task holds a reference to the declaration, so that must stay in place until
    // compile_declared has run.
    put_off.push_back([&function, number, access, this] { compile_function(function, number, access); });
    return number;
}

void Compiler::compile_declared() {
    for (const auto& [name, lines] : function_bodies) {
        const FunctionDeclaration& function = table.functions.at(name);
        // A function declared again keeps its number, and finish_function replaces the record
        // there, so code that already calls that number reaches the new body.
        compile_function(function, number_of({&function}));
    }
    for (const auto& [name, type] : table.types) {
        if (!symbols.type_numbers.contains(name) || files.contains(type.file)) compile_type(type);
        build_type(type);
    }
    // A task may put off more, such as a literal inside a literal, so this runs until nothing is
    // left. Popping comes after the call because it destroys the closure that was running.
    for (; !put_off.empty(); put_off.pop_front()) put_off.front()();
}

// The body member holds one function at a time, so each must be finished before the next begins.
// That is why literals are put off and not compiled on the spot.
void Compiler::begin_function(Body fresh) {
    body = std::move(fresh);
    body.entry = here();
}

void Compiler::finish_function(std::uint32_t number, Basic2Function record) {
    record.local_names = std::move(body.local_names);
    record.namespace_path = body.path;
    record.entry = body.entry;
    record.end = here();
    program.functions[number] = std::move(record);
}

const TypeDeclaration* Compiler::type_of_method(std::string_view function) const {
    if (!is_method_name(function)) return nullptr;
    // For A::B::go the last :: leaves A::B. An unknown type also gives null, so compile_function
    // asks is_method_name again to tell it from a plain function.
    const auto type = table.types.find(function.substr(0, function.rfind("::")));
    return type == table.types.end() ? nullptr : &type->second;
}

void Compiler::compile_function(const FunctionDeclaration& function, std::uint32_t number, Access access) {
    const auto refuse_declaration = [&](const char* code) {
        throw VorexError{code, {{"name", function.spelled}}, function.file, function.line};
    };
    const TypeDeclaration* type = type_of_method(function.name);
    if (function.host && !function.host_number) refuse_declaration("host-function-unattached");
    if (is_method_name(function.name) && !type) refuse_declaration("method-without-type");
    begin_function(function.host ? Body{.method_type = type}
                                 : Body{function.name, file_index(function.file), function.line, type});

    Basic2Function record{.name = function.spelled, .line = body.line};
    // The slots run self, value, part, adds, then parameters, then captures. In a method compiled
    // for set_part the first four take 0 to 3, and the first parameter is slot 4.
    if (type) local_slot("self");
    if (access == Access::set || access == Access::set_part) hidden_local(" value");
    if (access == Access::part || access == Access::set_part) hidden_local(" part");
    if (access == Access::set_part) hidden_local(" adds");
    const auto captured = symbols.captures.find(function.name);
    compile_entry(function.parameters,
                  captured == symbols.captures.end() ? std::span<const std::string>() : captured->second, record);
    if (function.host) {
        // Access indexes this array, so the order must match its values. An accessor may be asked
        // for only where the host gave its number, since that is dereferenced below.
        const std::optional<std::uint32_t> numbers[] = {function.host_number, function.setter_number,
                                                        function.part_number, function.part_setter_number};
        record.host_number = numbers[std::size_t(access)];
        record.accepts_errors = function.accepts_errors;
        record.accepts_futures = function.accepts_futures;
        emit(Op::Host, *record.host_number);
    } else {
        compile_block(*function_bodies.at(function.name));
        emit_unwritten(Op::Null);
    }
    emit_unwritten(Op::Return);
    finish_function(number, std::move(record));
}

/// Gives the parameters and the captured values their locals, and fills in the arguments that a call leaves out.
void Compiler::compile_entry(std::span<const Parameter> parameters, std::span<const std::string> captured,
                             Basic2Function& record) {
    auto slot = static_cast<std::uint32_t>(body.local_names.size());
    // Two parameters of one name still get a place each.
    for (const Parameter& parameter : parameters) body.locals[parameter.name] = hidden_local(parameter.name);
    // Taken before the captures are added, so they are not listed as parameters, while self and
    // the accessor values are.
    record.parameters = body.local_names;
    for (const std::string& name : captured) local_slot(name);

    std::vector<ParameterDefault> constants;
    const auto flush_constants = [&] {
        if (constants.empty()) return;
        emit(Op::Defaults, program.defaults_table.size());
        program.defaults_table.push_back(std::exchange(constants, {}));
    };
    for (auto parameter = parameters.begin(); parameter != parameters.end(); ++parameter, ++slot) {
        if (auto constant = parameter->default_value ? literal_constant(*parameter->default_value) : std::nullopt) {
            constants.push_back({slot, add_constant(std::move(*constant))});
            continue;
        }
        // Constants gathered so far must be stored before code that may read them. For a, b = 1, c
        // = 2, d = b + c, one Defaults fills b and c before d is worked out.
        flush_constants();
        if (parameter->rest) {
            record.rest_index = slot;
        } else if (parameter->required()) {
            emit(Op::Require, slot);
            // Counts every slot up to the last required parameter, self included: a method's only
            // parameter, if required, is slot 1 and gives 2.
            record.required = slot + 1;
        } else {
            const std::uint32_t given = emit(Op::JumpIfPresent, slot);
            compile_expression(*parameter->default_value);
            emit(Op::StoreLocal, slot);
            patch_jump(given);
        }
    }
    flush_constants();
}

void Compiler::compile_function_literal(std::string name, std::vector<Parameter> parameters, const Block& lines,
                                        bool sees_self) {
    NameUses uses = scan_body(parameters, lines);
    // To call a local function it needs what that one captures.
    for (const std::string& used : NameSet(uses.used)) {
        // The loop goes over a copy of the used names, since it adds to the set itself.
        const FunctionDeclaration* function = symbols.captures.empty() ? nullptr : table.find_function(body.path, used);
        if (const auto more = function ? symbols.captures.find(function->name) : symbols.captures.end();
            more != symbols.captures.end())
            uses.used.insert(more->second.begin(), more->second.end());
    }
    std::vector<std::string> captured;
    for (const std::string& used : uses.used)
        if (find_local(used) && !uses.own.contains(used)) captured.push_back(used);
    // Self is the last capture, so in a literal it stands behind the parameters, whereas a method
    // has it in slot 0.
    const bool takes_self = sees_self && uses.self && find_local("self");
    if (takes_self) captured.push_back("self");

    const std::uint32_t number = new_function();
    // The values are loaded in the order in which compile_entry gives the captures their slots.
    // With one parameter and captures x and self, these get slots 1 and 2, and Closure is told 2.
    for (const std::string& local : captured) emit(Op::LoadLocal, *find_local(local));
    captured.empty() ? emit(Op::Function, number) : emit(Op::Closure, number, captured.size());

    // Copied now, because body will belong to another function when the task runs. The lines are
    // held by reference and must outlive compile_declared.
    const Body inside{body.path, body.file, body.line, takes_self ? body.method_type : nullptr};
    put_off.push_back([=, &lines, this] {
        begin_function(inside);
        Basic2Function record{.name = name, .line = body.line};
        compile_entry(parameters, captured, record);
        compile_block(lines);
        emit_unwritten(Op::Null);
        emit_unwritten(Op::Return);
        finish_function(number, std::move(record));
    });
}

// The locals take slots from 0 in the order given, and a repeated name still gets a slot each
// time. A path that names a method gives the snippet that method's type. compile_declared must run
// afterwards, or literals in the snippet stay empty records.
std::uint32_t Compiler::compile_snippet(const std::string& file, const std::vector<std::string>& locals,
                                        const std::string& path) {
    imported_files.insert(file);
    const std::uint32_t number = new_function();
    begin_function({path, file_index(file), 0, type_of_method(path)});
    for (const std::string& name : locals) body.locals[name] = hidden_local(name);
    compile_block(files.at(file));
    emit_unwritten(Op::Evaluated, locals.size());
    finish_function(number, {file, locals});
    return number;
}

}  // namespace vorex::basic2
