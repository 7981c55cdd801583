// RetiredTurns: the turns of a session that the user has taken back. A window that hasn't heard of
// it may still save one of them, which must not bring it back.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct RetiredTurns {
  std::vector<std::string> turn_ids;  // the latest ones, the newest last

  bool contains(std::string_view turn_id) const;
  void add(std::string turn_id);

  static void fields(auto& f, auto& it) { f("turnIds", it.turn_ids); }

  // `session` is the directory of the session.
  static std::filesystem::path path(const std::filesystem::path& session) {
    return session / "retired-turns.json";
  }
  // None when there is no such file. One that says nothing is set aside first, so that nobody
  // writes over it. Throws Failure when it can't be read.
  static RetiredTurns read(const std::filesystem::path& session);
};

}  // namespace brask
