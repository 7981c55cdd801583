// What a session's metadata say of its agent: the custom members whose names begin with "acp".
#pragma once

#include <optional>
#include <string>

#include "external_agents/sessions/session_options.h"
#include "sessions/records/session_metadata.h"
#include "sessions/store/session_store.h"

namespace brask {

// How an agent is started for one session.
struct AcpSessionLaunchOverrides {
  std::optional<std::string> profile_dir = {};
  std::optional<std::string> model_id = {};
  std::optional<std::string> thought_level = {};
  std::optional<bool> fast_mode = {};

  bool operator==(const AcpSessionLaunchOverrides&) const = default;

  // Without white space around the texts, and without those that are blank.
  AcpSessionLaunchOverrides normalized() const;
  // Takes what is missing here from the other. A level of thinking goes with its own model only.
  void complete(const AcpSessionLaunchOverrides& other);
};

// The session on the agent's side, as far as there is one.
struct RemoteBinding {
  std::optional<std::string> session_id = {};
  bool restore_required = false;  // a turn of unknown outcome is there: no other session will do
};

inline constexpr const char* kSeedPending = "acpSeedHistoryContextPending";
inline constexpr const char* kNothingSent = "acpNothingSent";  // since the session was made
inline constexpr const char* kHistoryGap = "acpHistoryGap";
// The agent has refused its session at the last message, for no reason that would pass.
inline constexpr const char* kSessionRefused = "acpSessionRefused";
inline constexpr const char* kSelectionUnconfirmed = "acpSelectionUnconfirmed";
inline constexpr const char* kPendingTurn = "acpPendingTurn";
inline constexpr const char* kRuntimeFromTurn = "acpRuntimeFromTurn";
inline constexpr const char* kRepairAttempt = "acpHistoryRepairAttempt";

// Reads anything, also metadata that others have written.
class AgentFields {
 public:
  explicit AgentFields(const SessionMetadata& session) : session_(session) {}

  // The id of the client that the session belongs to; nothing for other sessions.
  std::optional<std::string> client_id() const;
  RemoteBinding binding() const;
  AcpSessionLaunchOverrides launch_overrides() const;
  std::optional<std::string> account_id() const;
  // Throws JsonError when there are some that can't be read.
  std::optional<AcpSessionOptions> options() const;
  bool is(const char* flag) const { return session_.custom(flag).boolean() == true; }
  // Turns that no agent has ever got are none.
  bool has_history() const {
    return !is(kNothingSent) && (session_.turn_count != 0 || session_.message_count != 0);
  }

  // The agent knows turns that aren't stored here, or ended in a way that nobody saw.
  bool has_history_gap() const;
  // Whether a repair has failed for exactly this state.
  bool repair_was_tried() const;
  std::string repair_fingerprint() const;

 private:
  const SessionMetadata& session_;
};

// "codex" for "acp:codex"; nothing for agents of our own.
std::optional<std::string> client_of(std::string_view agent_type);

// Lets `change` work on the custom members. A value that was no object is kept among them.
void change_custom(SessionMetadata& session, auto change) {
  JsonObject members = session.custom_members();
  const bool legacy = session.custom_metadata && !session.custom_metadata->is_null() &&
                      !session.custom_metadata->object();
  if (legacy) members.set("acpLegacyCustomMetadata", *session.custom_metadata);
  change(members);
  session.custom_metadata = std::move(members);
}
// The same for a stored session.
void change_custom(SessionStore& store, const std::string& session_id, const SessionScope& scope,
                   auto change) {
  store.change_session(session_id, scope, [&](SessionMetadata& session) {
    change_custom(session, change);
    return true;
  });
}

// A flag that is there only when it's true.
void set_flag(JsonObject& custom, const char* flag, bool on);
void bind_remote_session(JsonObject& custom, const std::string& session_id, bool restore_required);

}  // namespace brask
