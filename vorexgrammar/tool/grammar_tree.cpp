// grammar-tree GRAMMAR_FILE START_RULE < text
// Prints the tree as nested arrays [rule, begin, end, children...], or the error text with status 1.
#include <exception>
#include <fstream>
#include <iostream>
#include <iterator>

#include "vorexgrammar/grammar.h"

namespace {

std::string read_all(std::istream& from) { return {std::istreambuf_iterator<char>(from), {}}; }

void print(const vorex::Grammar& grammar, vorex::Pair pair) {
    std::cout << "[\"" << grammar.rule_name(pair.rule()) << "\"," << pair.begin() << ',' << pair.end();
    for (vorex::Pair inner : pair.children()) {
        std::cout << ',';
        print(grammar, inner);
    }
    std::cout << ']';
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 3) {
        std::cerr << "usage: grammar-tree GRAMMAR_FILE START_RULE < text\n";
        return 2;
    }
    std::ifstream file(arguments[1], std::ios::binary);
    if (!file) {
        std::cerr << "can't read " << arguments[1] << '\n';
        return 2;
    }
    vorex::Grammar grammar(read_all(file));
    vorex::RuleNumber start = grammar.find_rule(arguments[2]);
    if (start < 0) {
        std::cerr << "there is no rule " << arguments[2] << '\n';
        return 2;
    }
    std::string text = read_all(std::cin);
    vorex::ParsedText parsed = grammar.parse(start, text);
    if (!parsed) {
        std::cout << parsed.error().text << '\n';
        return 1;
    }
    print(grammar, parsed.pair());
    std::cout << '\n';
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 2;
}
