// Titles of sessions, made from what the user wrote first.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// The first line of what the user wrote, or "[Image]" when there is nothing but
// pictures. Nothing for any other turn.
std::optional<std::string> title_from(const DialogTurnData& turn);

// The same from the first two turns of a session, where words count more than pictures.
// `sessions` is the directory that holds it.
std::optional<std::string> title_of_session(const std::filesystem::path& sessions,
                                            const std::string& session_id);

// Older versions called a session "[Image]" for good when it began with a picture. Gives such a
// session the title that it would have today.
void show_title(const std::filesystem::path& sessions, SessionMetadata& session);

// What the branches of a session are called: "Plan (4)" beside "Plan (3)".
struct BranchTitle {
  std::string base;
  std::uint64_t number = 1;
};
BranchTitle branch_title(const SessionMetadata& source, std::span<const SessionRecord> others);

}  // namespace brask
