#include "vorexcore/eval/operands.h"

#include <algorithm>
#include <stdexcept>

#include "vorexcore/host/statement.h"

namespace vorex {
namespace {

using Label = Grammar::Label;

/// A label of the grammar, its names looked up.
struct Use {
    Label::Kind kind = Label::value;
    bool record = false, chooses = false;
    std::vector<Name> names;  // the way to it through records; of `forget`, all that it takes back
    GameValue constant;
    const Statement* row = nullptr;  // of `chooses`
};

Use prepare(const Label& label) {
    Use use{.kind = label.kind, .record = label.record, .chooses = label.name == "run"};
    if (use.chooses) {
        use.row = find_statement(label.text);
        if (!use.row) throw std::logic_error("no statement has the row " + label.text);
        return use;
    }
    const char between = label.kind == Label::forget ? ',' : '.';
    for (std::size_t begin = 0; begin <= label.name.size();) {
        const std::size_t end = std::min(label.name.find(between, begin), label.name.size());
        const std::string name = label.name.substr(begin, end - begin);
        use.names.push_back(find_name(name));
        if (use.names.back() == Name::none) throw std::logic_error("names.h lacks the grammar's label " + name);
        begin = end + 1;
    }
    if (label.kind == Label::constant) {
        const auto number = parse_integer(label.text);
        use.constant = number ? GameValue(*number) : GameValue(label.text);
    }
    return use;
}

const Use& use_of(Pair label) {
    static const auto uses = [] {
        std::vector<Use> all;
        for (const Label& each : classic_grammar().labels()) all.push_back(prepare(each));
        return all;
    }();
    return uses[label.label()];
}

class Reader {
public:
    Reader(HostStatement& made, Builder& builder) : made(made), builder(builder) {}

    /// Everything that the labels inside a pair say. Those in a block belong to other statements.
    void read(Pair pair, std::vector<Operand>& into) {
        for (Pair item : pair.items())
            if (item.is_label())
                read_labelled(item, into);
            else if (item.rule() != classic::expression && item.rule() != classic::block)
                read(item, into);
    }

private:
    void read_labelled(Pair item, std::vector<Operand>& into) {
        const Use& use = use_of(item);
        if (use.chooses) {
            made.statement = use.row;
            return read(item, into);
        }
        switch (use.kind) {
            case Label::forget:
                std::erase_if(into, [&](const Operand& o) { return std::ranges::count(use.names, o.name) > 0; });
                return read(item, into);
            case Label::constant: put(into, use, {.given = use.constant}); return read(item, into);
            case Label::value: return put(into, use, use.record ? record(item) : single(item, use.names.back()));
            case Label::place: return put(into, use, place(item.child()));
            case Label::list:
            case Label::add: {
                Operand list{.form = Operand::list};
                if (use.record)
                    list.parts.push_back(record(item));
                else
                    collect(item, list.parts);
                put(into, use, std::move(list));
            }
        }
    }

    Operand record(Pair item) {
        Operand made_record{.form = Operand::record};
        read(item, made_record.parts);
        return made_record;
    }

    /// An expression, or else a keyword's text.
    Operand single(Pair item, Name name) {
        constexpr Name titles[] = {Name::behavior, Name::pattern, Name::shader, Name::tag, Name::own_tag};
        const bool of_boundary = made.statement && made.statement->name.starts_with("BOUNDARY");  // solid in any case
        const bool is_title = std::ranges::count(titles, name) && !of_boundary;
        if (const Pair value = item.child(); value && is_title) return keep(title_node(builder.expression(value)));
        std::vector<Operand> parts;
        collect(item, parts);
        if (parts.empty()) return {.given = item.trimmed()};
        return std::move(parts.front());
    }

    /// Expressions, and the words between them that are pairs.
    void collect(Pair pair, std::vector<Operand>& parts) {
        for (Pair child : pair.children())
            if (child.rule() == classic::expression || child.rule() == classic::string ||
                child.rule() == classic::number)
                parts.push_back(expression(child));
            else if (child.children().empty())
                parts.push_back({.given = child.trimmed()});
            else
                collect(child, parts);
    }

    /// A name, or a reference that holds one and perhaps an index. That stays apart, to be evaluated only once.
    Operand place(Pair pair) {
        const Pair name = pair.rule() == classic::ident ? pair : pair.child();
        Operand made_place = keep(builder.target(name));
        made_place.given = Builder::name(name);
        if (const Pair index = pair.find(classic::expression)) made_place.parts.push_back(expression(index));
        return made_place;
    }

    Operand expression(Pair pair) { return keep(builder.expression(pair)); }

    Operand keep(Expr expression) {
        const auto index = static_cast<std::uint32_t>(made.expressions.size());
        made.expressions.push_back(std::make_unique<Expr>(std::move(expression)));
        return {.index = index, .expression = made.expressions.back().get()};
    }

    static void put(std::vector<Operand>& into, const Use& use, Operand operand) {
        std::vector<Operand>* where = &into;
        const auto find = [&](Name name) { return std::ranges::find(*where, name, &Operand::name); };
        for (const Name outer : std::span(use.names).first(use.names.size() - 1)) {
            auto found = find(outer);
            if (found == where->end()) found = where->insert(where->end(), {.form = Operand::record, .name = outer});
            where = &found->parts;
        }
        operand.name = use.names.back();
        const auto earlier = find(operand.name);
        if (earlier == where->end())
            where->push_back(std::move(operand));
        else if (use.kind == Label::add)
            std::ranges::move(operand.parts, std::back_inserter(earlier->parts));
        else
            *earlier = std::move(operand);
    }

    HostStatement& made;
    Builder& builder;
};

void run_host_statement(const Stmt& s, ExecContext& context) {
    const auto& host = static_cast<const HostStatement&>(*s.detail);
    run_statement(*host.statement, host.operands, context);
}

}  // namespace

std::shared_ptr<HostStatement> read_operands(Pair pair, Builder& builder) {
    auto made = std::make_shared<HostStatement>();
    Reader(*made, builder).read(pair, made->operands);
    return made;
}

void build_host_statement(Pair pair, Stmt& made, Builder& builder) {
    const auto host = read_operands(pair, builder);
    if (!host->statement)
        throw std::logic_error("no label of the grammar chooses a row for " + std::string(pair.text()));
    made.unbuffered = host->statement->unbuffered;
    made.run = run_host_statement;
    made.detail = host;
}

}  // namespace vorex
