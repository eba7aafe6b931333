// Programs in Vorex BASIC 2 with their outcomes, as files that need no compiling.
//
// A case begins with "== " and its title. Then come the lines of main.vorex, and after "@ path" those of another file.
// Lines that begin with "? ", "> " or "! " are its outcome.
#pragma once
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "tests/support/folders.h"

namespace vorex {

struct WrittenCase {
    std::string title;
    std::map<std::string, std::string> files{{"main.vorex", ""}};
    std::string outcome = {};
};

/// Paths count from the project's root.
inline std::vector<WrittenCase> read_cases(const std::string& case_file) {
    std::ifstream file(source_folder() + "/" + case_file);
    std::vector<WrittenCase> cases;
    std::string path;
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with("== ")) {
            cases.push_back({line.substr(3)});
            path = "main.vorex";
        } else if (line.starts_with("@ ")) {
            path = line.substr(2);
        } else if (line.starts_with("? ") || line.starts_with("> ") || line.starts_with("! ")) {
            cases.back().outcome += line + "\n";
        } else {
            cases.back().files[path] += line + "\n";
        }
    }
    for (WrittenCase& read : cases)
        if (std::string& text = read.files["main.vorex"]; !text.empty()) text.pop_back();
    return cases;
}

/// Each ```vorex block of a page with the ```text block after it, which holds what it prints.
inline std::vector<WrittenCase> read_examples(const std::string& page) {
    std::ifstream file(source_folder() + "/" + page);
    std::vector<WrittenCase> cases;
    std::string block;
    int number = 0;
    for (std::string line; ++number, std::getline(file, line);) {
        if (line.starts_with("```")) {
            block = line.substr(3);
            if (block == "vorex") cases.push_back({"line " + std::to_string(number)});
        } else if (block == "vorex") {
            cases.back().files["main.vorex"] += line + "\n";
        } else if (block == "text") {
            cases.back().outcome += "> " + line + "\n";
        }
    }
    return cases;
}

}  // namespace vorex
