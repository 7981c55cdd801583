// What agents can ask of the Chief, and tell him, whoever passes it on.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "work/chief/chief_desk.h"

namespace brask {

// Whose call it is. The results of what one of the Chief's own conversations has asked for go
// there.
struct ChiefCaller {
  std::filesystem::path workspace;
  std::optional<std::string> session;
};

struct ChiefCall {
  const char* name;
  const char* description;
  Json schema;  // of its arguments
  // Throws ChiefFailure, or Failure when something went wrong by itself.
  Json (*run)(const ChiefDesk& desk, const Json& arguments, const ChiefCaller& caller);
};
std::span<const ChiefCall> chief_calls();

}  // namespace brask
