/*
 * Reads what a session's metadata say of its external agent, and changes the members that bind it
 * to a session on the agent's side. AgentFields keeps a reference and looks everything up anew at
 * each call, so the metadata must outlive it. Blank texts count as missing, and older ways of
 * naming things serve as fallbacks. The functions at the end work on a JsonObject that the caller
 * has to put back, as change_custom does.
 */
#include "external_agents/sessions/custom_fields.h"

#include "base/json/first_member.h"
#include "base/text/filled.h"

namespace brask {

AcpSessionLaunchOverrides AcpSessionLaunchOverrides::normalized() const {
  return {filled(profile_dir), filled(model_id), filled(thought_level), fast_mode};
}

// The model must be completed before the level. With nothing here and {m1, high} in the other,
// both are taken; with m2 here, the level stays missing, as it belongs to m1.
void AcpSessionLaunchOverrides::complete(const AcpSessionLaunchOverrides& other) {
  if (!profile_dir) profile_dir = other.profile_dir;
  if (!model_id) model_id = other.model_id;
  if (!thought_level && model_id == other.model_id) thought_level = other.thought_level;
  if (!fast_mode) fast_mode = other.fast_mode;
}

namespace {
constexpr std::string_view kPrefix = "acp:";
}

std::optional<std::string> client_of(std::string_view agent_type) {
  const std::string_view agent = trim(agent_type);
  if (!agent.starts_with(kPrefix)) return std::nullopt;
  return filled(std::string(agent.substr(kPrefix.size())));
}

// The agent type goes first, then the custom members, then the id. The second spelling is read
// only if "acpClientId" is null, not if it is blank.
std::optional<std::string> AgentFields::client_id() const {
  if (auto client = client_of(session_.agent_type)) return client;
  const Json& named = session_.custom("acpClientId");
  if (auto client = trimmed_text(named.is_null() ? session_.custom("acp_client_id") : named)) {
    return client;
  }
  // Older sessions say it in their id only: "acp_codex_…" or "acp:codex:…".
  const std::string_view id = session_.session_id;
  if (!id.starts_with("acp_") && !id.starts_with(kPrefix)) return std::nullopt;
  // Both prefixes have four characters, and the last of them is the separator to look for next:
  // "acp_codex_17" leaves "codex_17", which gives "codex". Without a second separator the whole
  // rest is taken.
  const std::string_view rest = id.substr(kPrefix.size());
  return filled(std::string(rest.substr(0, rest.find(id[kPrefix.size() - 1]))));
}

RemoteBinding AgentFields::binding() const {
  return {trimmed_text(session_.custom("acpRemoteSessionId")), is("acpRestoreRequired")};
}

AcpSessionLaunchOverrides AgentFields::launch_overrides() const {
  const Json& options = session_.custom("acpSessionOptions");
  AcpSessionLaunchOverrides it{.profile_dir = trimmed_text(session_.custom("acpProfileDir")),
                               .model_id = trimmed_text(options["currentModelId"])};
  if (!it.model_id) it.model_id = trimmed_text(session_.custom("acpDefaultModelId"));
  // The preset counts only as long as no options are stored. Once there are some, the level comes
  // from them or stays unknown.
  if (options.is_null()) {
    const auto preset = session_.custom("acpDefaultReasoningPreset").text();
    if (preset && !is_blank(*preset)) it.thought_level = std::string(*preset);
  } else {
    try {
      it.thought_level = confirmed_thought(from_json<AcpSessionOptions>(options));
    } catch (const JsonError&) {
      // The level isn't known then.
    }
  }
  return it;
}

std::optional<std::string> AgentFields::account_id() const {
  return trimmed_text(session_.custom("acpAntigravityAccountId"));
}

std::optional<AcpSessionOptions> AgentFields::options() const {
  const Json& options = session_.custom("acpSessionOptions");
  if (options.is_null()) return std::nullopt;
  return from_json<AcpSessionOptions>(options);
}

// Messages or a last turn without any counted turns are a gap only if there is a remote session
// that could know more.
bool AgentFields::has_history_gap() const {
  if (is(kHistoryGap)) return true;
  if (session_.turn_count != 0) return false;
  const bool had_some = session_.message_count != 0 || session_.last_turn;
  return had_some && binding().session_id;
}

bool AgentFields::repair_was_tried() const {
  return session_.custom(kRepairAttempt).text() == repair_fingerprint();
}

// For session s1 with three turns, the last being t3, and none pending this is "s1|3|t3|". When
// one of the four parts changes, repair_was_tried is false again and a new attempt is possible.
std::string AgentFields::repair_fingerprint() const {
  const auto pending = session_.custom(kPendingTurn)["turnId"].text();
  return binding().session_id.value_or("") + '|' + std::to_string(session_.turn_count) + '|' +
         (session_.last_turn ? session_.last_turn->turn_id : "") + '|' +
         std::string(pending.value_or(""));
}

void set_flag(JsonObject& custom, const char* flag, bool on) {
  if (on) {
    custom.set(flag, true);
  } else {
    custom.erase(flag);
  }
}

void bind_remote_session(JsonObject& custom, const std::string& session_id, bool restore_required) {
  custom.set("acpRemoteSessionId", session_id);
  set_flag(custom, "acpRestoreRequired", restore_required);
}

}  // namespace brask
