// Postgres addresses, which hold a password more often than not.
#pragma once
#include <string>

namespace vorex {

/// Whether it is clear where the password in it ends.
bool is_readable_postgres_address(const std::string& address);

/// An address as people may see it. Takes every form that Postgres does.
std::string shown_postgres_address(const std::string& address);

}  // namespace vorex
