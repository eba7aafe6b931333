// Values on their way into the engine. A language walks its own value; the rules and the limits stand here.
//
//     GameValue read(Value value, Expected expected, Intake& intake) {
//         if (is_number(value)) return intake.whole_or_float(number_of(value));
//         if (is_list(value)) {
//             Intake::List list(intake, expected, length_of(value));
//             while (list.wants_more()) list.add(read(element(value, list.size()), list.element, intake));
//             return list.finish();
//         }
//         return intake.refuse_kind(type_name(value));
//     }
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/ops/signature.h"
#include "vorexcore/script/answer.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex::script {

struct Dialect;

/// Lists and records may lie this deep in each other, on their way in and out.
inline constexpr std::size_t deepest_value = 100;

/// What is wanted at one place of a call.
struct Expected {
    enum Form : std::uint8_t {
        plain,
        separate,    // a list of things each of its own: lists in it never become a further dimension
        per_sprite,  // a value of a pattern's step, which may be a function
        bytes        // a text that is taken as it is, or the language's array of bytes
    };
    ops::ParamKind kind = ops::ParamKind::Value;
    Form form = plain;
    const ops::OpParam* parameter = nullptr;  // knows the fields of a record

    bool takes_function() const { return kind == ops::ParamKind::Function || form == per_sprite; }
    /// What a record that stands here holds under that key.
    Expected field(std::string_view key) const;
};

/// One conversion, or those of one call. After a refusal all that it makes is unset, and the first refusal stays.
class Intake {
public:
    explicit Intake(const Dialect& dialect) : dialect(dialect) {}

    /// A FLOAT; it must be finite.
    GameValue number(double value);
    /// For languages with one kind of number: an INTEGER if it has no fraction and fits.
    GameValue whole_or_float(double value);
    /// What is no UTF-8 is replaced, unless bytes are expected: most languages can cut a letter in two.
    GameValue text(std::string_view bytes, Expected expected = {});
    /// A function where one is taken, by the name that the Session has for it.
    GameValue function(const std::string& name, Expected expected);
    /// From two numbers, or two coordinates of the same size.
    GameValue range(const GameValue& start, const GameValue& end);

    GameValue refuse(Refusal::Kind kind, std::string text);
    /// "a {} cannot be passed to Vorex"
    GameValue refuse_kind(std::string_view name_of_type);
    /// The language has raised an error of its own, in a getter for one: nothing is to be raised on top of it.
    GameValue give_up();

    bool failed() const { return has_failed; }
    /// So much has been read that working on it takes long.
    bool is_large() const { return counted > 10'000; }
    std::optional<Refusal> refusal;

    /// Counts elements that are about to be read; false if they are too many.
    bool count(std::size_t elements);

    class List {
    public:
        /// The length is not trusted: nothing is set aside for one that is too large.
        List(Intake& intake, Expected expected, std::size_t length);
        List(const List&) = delete;
        ~List() { --intake.depth; }

        bool wants_more() const { return !intake.has_failed && size() < length; }
        std::size_t size() const { return rows + elements.size(); }
        void add(GameValue value);
        /// Lists of lists of one size become one array, the outer list first.
        GameValue finish();

        const Expected element;

    private:
        bool join(const Array& list);
        void part();
        GameValue as_point_or_vector() const;
        GameValue whole();

        Intake& intake;
        const Expected expected;
        const std::size_t length;
        std::vector<GameValue> elements;
        bool has_lists = false;
        // As long as all elements are lists of one shape, they are only here: what they hold, one after the other. A
        // large map would take twice the memory otherwise, and getting that is most of the work.
        std::vector<GameValue> joined;
        std::size_t rows = 0;
        Shape row_shape;
    };

    class Record {
    public:
        explicit Record(Intake& intake);
        Record(const Record&) = delete;
        ~Record() { --intake.depth; }

        /// Look at `intake.failed()` before reading each field.
        void add(std::string_view key, GameValue value);
        GameValue finish();

    private:
        Intake& intake;
        const GameValue record = make_object();
    };

private:
    void enter();

    const Dialect& dialect;
    bool has_failed = false;
    std::size_t depth = 0, counted = 0;
    // Tells a list that was read just now from an array that the engine had before, such as a grid.
    const void* last_list = nullptr;
    bool last_is_even = false;  // it is not empty, and none of its elements is a list any more
};

/// The name of the function in a value that Intake::function made for a pattern's step; none for any other value.
std::optional<std::string> step_function(const GameValue& value);

}  // namespace vorex::script
