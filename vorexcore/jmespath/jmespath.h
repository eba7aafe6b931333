// Queries that pick values out of a JSON document, in the JMESPath language.
#pragma once
#include <memory>
#include <string_view>

#include "vorexerror/result.h"
#include "vorexrecord/json.h"

namespace vorex {

class JmesPath {
public:
    static Result<JmesPath> compile(std::string_view query);
    /// Fails where a function gets what it doesn't take.
    Result<record::Json> search(const record::Json& document) const;

    struct Node;

private:
    explicit JmesPath(std::shared_ptr<const Node> root) : root(std::move(root)) {}
    std::shared_ptr<const Node> root;
};

}  // namespace vorex
