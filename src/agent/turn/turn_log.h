// TurnLog: what a turn adds to its session: to the history, and to what the session has used up.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/turn/session_core.h"

namespace brask {

struct TurnLog {
  SessionCore& session;
  std::string id;
  std::uint64_t number = 0;  // from 1

  void append(SessionEntryKind entry) const { session.tree.append(std::move(entry), id); }

  // These add to the conversation. `what` stands in the failure when that's not possible.
  void append_item(Json item, DisplayHint hint, const std::string& what,
                   std::optional<FactReceipt> facts = {}) const;
  void append_user(const std::vector<Json>& parts, DisplayHint hint, const std::string& what,
                   std::optional<FactReceipt> facts = {}) const;
  // What the user says. The model reads `before` before it.
  void append_input(const std::string& text, const std::vector<Json>& images,
                    const std::string& what, const std::vector<std::string>& before = {}) const;
  // The program says something in the user's place.
  void append_feedback(const std::string& tag, const std::string& text) const;
  // A remark of the program's own.
  void append_note(const std::string& text, std::string_view shown) const;

  // A reply costs something, whatever it was for, and so does one that has broken off.
  void count(const ModelReply& reply, const ModelRequest& asked) const;
  // Whether the turn, with all that help it, has used up what one may.
  bool has_used_up_tokens() const;
};

// How an item is shown where there is little room.
DisplayHint display_hint(std::string role, std::string_view text,
                         std::optional<std::string> tool = std::nullopt);

}  // namespace brask
