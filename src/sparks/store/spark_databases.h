// SparkDatabases: a database for each Spark that wants one, "spark.db" in its directory.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/json/json.h"
#include "base/sqlite/database.h"

namespace brask {

// For any number of tasks; one at a time works for one Spark, and holds its lock. Everything throws
// Failure. A statement that takes too long is ended.
class SparkDatabases {
 public:
  // The columns and rows of a statement that only reads, as far as they fit into one answer.
  Json query(const std::filesystem::path& spark, const std::string& sql, const JsonArray& values);

  // How many rows the statement has changed.
  std::int64_t execute(const std::filesystem::path& spark, const std::string& sql,
                       const JsonArray& values);

  // Lets go of the file.
  void close(const std::filesystem::path& spark);

 private:
  std::shared_ptr<Database> open(const std::filesystem::path& spark);

  struct Open {
    std::shared_ptr<Database> database;
    ino_t file = 0;  // which can't be another's as long as it is open
  };
  static constexpr std::size_t kMostOpen = 32;
  Guarded<BoundedLruMap<std::string, Open>> open_{BoundedLruMap<std::string, Open>(kMostOpen)};
};

}  // namespace brask
