// SparkDatabases: a database for each Spark that wants one, "spark.db" in its directory.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <memory>
#include <string>

#include "base/async/cancel.h"
#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/json/json.h"
#include "base/sqlite/database.h"

namespace brask {

// The open database of a Spark. For any number of tasks, whose statements wait for each other. A
// statement that takes too long is ended. Everything throws Failure.
class SparkDatabase {
 public:
  SparkDatabase(const std::filesystem::path& file, Opening opening) : database_(file, opening) {}

  // The columns and rows of a statement that only reads, as far as they fit into one answer.
  Json query(const std::string& sql, const JsonArray& values);

  // How many rows the statement has changed.
  std::int64_t execute(const std::string& sql, const JsonArray& values);

  // Ends the statement that runs. None begins afterwards.
  void end();

 private:
  friend class SparkDatabases;
  // `work` gets the database, as soon as no other statement runs.
  auto run(const std::string& sql, auto work);

  struct State {
    bool has_ended = false;
    CancelToken statement;  // the one that runs
  };

  FairGuarded<Database> database_;
  Guarded<State> state_;
};

// For any number of tasks. Everything throws Failure.
class SparkDatabases {
 public:
  using Opened = std::shared_ptr<SparkDatabase>;

  // The caller holds the lock of the Spark, and needn't for the statements.
  Opened open(const std::filesystem::path& spark);

  // Ends what runs there, and lets go of the file.
  void close(const std::filesystem::path& spark);

 private:
  Opened open_anew(const std::filesystem::path& spark);

  struct Open {
    Opened database;
    ino_t file = 0;  // which can't be another's as long as it is open
  };
  static constexpr std::size_t kMostOpen = 32;
  Guarded<BoundedLruMap<std::string, Open>> open_{BoundedLruMap<std::string, Open>(kMostOpen)};
};

}  // namespace brask
