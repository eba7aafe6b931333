// Postgres addresses, which hold a password more often than not.
#pragma once
#include <string>

namespace vorex {

/// An address as people may see it. Takes every form that Postgres does.
std::string shown_postgres_address(const std::string& address);

}  // namespace vorex
