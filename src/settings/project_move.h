// ProjectMove: somebody has renamed or moved the folder of a project, and what is written down of
// the project still has the old path.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

class Database;
class Json;

struct ProjectMove {
  std::string before, now;  // absolute, without a slash at the end

  // Where a path of the project leads now; nothing for any other path.
  std::optional<std::string> follow(std::string_view path) const;

  // Bring up to date what somebody has written down. What was followed once isn't changed by doing
  // it again, so whoever is killed in between leaves the rest to the next.
  //
  // In JSON the names of members tell which texts are paths.
  bool follow_in(Json& document) const;  // whether there was any
  // The file is locked meanwhile as by lock_json_file(). What can't be read stays as it is.
  void follow_in(const std::filesystem::path& file) const;
  void follow_in(Database& database, const std::string& table, const std::string& column) const;
};

}  // namespace brask
