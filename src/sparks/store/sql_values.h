// The values of SQL as Sparks have them: {"type": "integer", "value": 7}.
#pragma once

#include <cstddef>

#include "base/json/json.h"
#include "base/sqlite/database.h"

namespace brask {

// Throws JsonError when it is no such value.
void check_sql_value(const Json& value);

// Binds a checked value. Throws Failure when it is longer than that.
void bind_sql_value(Query& query, int place, const Json& value, std::size_t most_bytes);

struct SqlCell {
  Json value;
  std::size_t size = 0;  // in the database
};
SqlCell read_sql_value(Query& query, int column);

}  // namespace brask
