// check_spark_sql: keeps the statements of Sparks to their own tables.
#pragma once

#include <string_view>

namespace brask {

// The table that tells what was imported into a Spark's database. No Spark gets to see it.
inline constexpr std::string_view kImportTable = "__brask_legacy_json_v1";

// One statement without literals and comments, which attaches nothing, reads no files and leaves
// transactions and settings alone. Throws Failure for anything else.
void check_spark_sql(std::string_view sql);

}  // namespace brask
