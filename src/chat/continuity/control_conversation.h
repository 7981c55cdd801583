// ControlConversation: the one session with which the user steers the application itself, and what
// was spoken there.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "base/rpc/router.h"
#include "settings/activity.h"

namespace brask {

struct VoiceExchangeEntry {
  std::string exchange_id;
  std::string session_id;
  std::string user_text;
  std::string assistant_text;
  std::uint64_t recorded_at_ms = 0;

  static void fields(auto& f, auto& it) {
    f("assistantText", it.assistant_text, required);
    f("exchangeId", it.exchange_id, required);
    f("recordedAtMs", it.recorded_at_ms, required);
    f("sessionId", it.session_id, required);
    f("userText", it.user_text, required);
  }
};

struct ControlConversationRecord {
  std::vector<VoiceExchangeEntry> exchanges;
  std::string session_id;  // empty when there is no such conversation yet
  std::string workspace_id;
  std::string workspace_path;

  static void fields(auto& f, auto& it) {
    f("exchanges", it.exchanges);
    f("sessionId", it.session_id, required);
    f("workspaceId", it.workspace_id, required);
    f("workspacePath", it.workspace_path, required);
  }
};
using ControlConversation = SavedDocument<ControlConversationRecord>;

// `directory` is where that session works. The others have to outlive the router.
void add_control_conversation_commands(Router& router, ControlConversation& conversation,
                                       const std::filesystem::path& directory, Activity& activity);

}  // namespace brask
