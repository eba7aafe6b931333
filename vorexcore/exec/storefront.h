// The shop of a game that runs without a server. It answers at once, takes no money, and forgets all when the run ends.
#pragma once
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/records/catalog.h"
#include "vorexerror/result.h"

namespace vorex {

class Program;

/// For any thread of its one program, whose list of products it keeps up to date.
class Storefront {
public:
    Storefront(Program& program, std::vector<IapProduct> products);

    /// A failure is what a server would say.
    Result<> buy(std::string_view product_id);
    /// The non-consumables, in the order in which they were bought.
    std::vector<std::string> owned() const;

    /// Gives the name of the one user that there is.
    std::string log_in();
    void log_out();
    /// None unless they are logged in.
    std::optional<std::string> user() const;

private:
    Program& program;
    const std::vector<IapProduct> products;

    mutable std::mutex lock;  // guards what follows
    std::vector<std::string> bought;
    std::optional<std::string> logged_in;
};

/// Null on the server, where players' clients do the buying, and for a game that sells nothing.
Storefront* storefront_of(const Program& program);

}  // namespace vorex
