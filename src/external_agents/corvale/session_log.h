// CorvaleLog: what happens in a Corvale session, for people and programs that look into its
// directory.
#pragma once

#include <filesystem>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// For any thread. What can't be written is lost.
class CorvaleLog {
 public:
  explicit CorvaleLog(const std::filesystem::path& session) : directory_(session / "log") {}

  // A line of JSON in "journal.jsonl".
  void journal(std::string_view kind, JsonObject entry) const;
  // A line of "harness.log".
  void note(std::string_view text) const;

 private:
  void append(const char* file, const std::string& line) const;

  std::filesystem::path directory_;
};

}  // namespace brask
