/*
 * Answers questions about a session and brings a stored record into its present form. Much of what
 * it asks lies in custom_metadata, free JSON that is reached through custom and set_custom, where
 * a missing member reads as null. So the questions need no checks before they look, and often
 * accept a typed field or a loose member that says the same. normalize settles the kind, then the
 * agent, then the model, since each step depends on the ones before it.
 */
#include "sessions/records/session_metadata.h"

#include <algorithm>

#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "sessions/records/local_model.h"
#include "sessions/records/session_id.h"
#include "settings/config/agent_identity.h"

namespace brask {

template struct RecordCode<SessionRelationship>;
template struct RecordCode<SessionLastTurn>;
template struct RecordCode<SessionMetadata>;

namespace {

const Json& member(const JsonObject& object, std::string_view name) {
  // Static, because the function returns a reference that has to outlive the call.
  static const Json null;
  const Json* value = object.find(name);
  return value ? *value : null;
}

// Doesn't trim: a text of blanks counts as filled here, but not for trimmed_text.
bool is_filled(const Json& value) { return !value.text().value_or("").empty(); }

bool is_nothing(const std::optional<Json>& value) { return !value || value->is_null(); }

// Sessions that were imported, or continue one of another program.
bool is_imported(const Json& from, std::string_view program) {
  // The name of the program is at "importedFrom" in the metadata itself, but at "ecosystemId"
  // within "externalBranchOf", so the caller says which. Without the id of the source session
  // neither counts.
  const auto name = from[program].text();
  return (name == "codex" || name == "zcode") && is_filled(from["sourceSessionId"]);
}

// The agent of another program that runs the session: "acp:" and its client.
std::optional<std::string> external_agent(const SessionMetadata& session) {
  std::string agent(trim(session.agent_type));
  if (agent.starts_with("acp:")) return agent;
  const auto client = trimmed_text(session.custom("acpClientId"));
  // The client names the agent only if no particular one is set: with client "x", an empty agent
  // becomes "acp:x", while any other name stays unless the provider is "acp".
  const bool unnamed = agent.empty() || equal_ignoring_case(agent, kStandardAgent) ||
                       session.custom("provider").text() == "acp";
  return client && unnamed ? std::optional("acp:" + *client) : std::nullopt;
}

void normalize_agent(std::string& agent) {
  if (is_legacy_agent_id(agent)) agent = kStandardAgent;
}

}  // namespace

// The result refers into custom_metadata, so copy it if set_custom is called before its last use.
const Json& SessionMetadata::custom(std::string_view name) const {
  static const Json none;
  return (custom_metadata ? *custom_metadata : none)[name];
}

void SessionMetadata::set_custom(std::string_view name, Json value) {
  // Also covers removing what isn't there, so that no empty object is made for it.
  if (value == custom(name)) return;
  // Metadata that isn't an object can't hold members and is replaced.
  if (!custom_metadata || !custom_metadata->object()) custom_metadata = JsonObject();
  JsonObject& members = *custom_metadata->object();
  if (value.is_null()) {
    members.erase(name);
  } else {
    members.set(name, std::move(value));
  }
  // Removing the last member drops the metadata as a whole, so "none" has one form. The reference
  // to the members ends here.
  if (members.empty()) custom_metadata.reset();
}

JsonObject SessionMetadata::custom_members() const {
  const JsonObject* members = custom_metadata ? custom_metadata->object() : nullptr;
  return members ? *members : JsonObject();
}

bool SessionMetadata::only_reads() const { return custom("agentModeOnlyReads") == true; }

const Json& SessionMetadata::mode_tools() const { return custom("agentModeTools"); }

void SessionMetadata::set_mode_limits(bool reads, const Json& tools) {
  // False is stored as no member, so a session without limits carries no trace of them.
  set_custom("agentModeOnlyReads", reads ? Json(true) : Json());
  set_custom("agentModeTools", tools);
}

bool SessionMetadata::allows_automatic_compaction() const {
  // Either place can forbid it. The qualified name is needed because the method hides the free
  // function of the same name.
  return brask::allows_automatic_compaction(others) &&
         (!custom_metadata || brask::allows_automatic_compaction(*custom_metadata));
}

bool allows_automatic_compaction(const Json& config) {
  constexpr std::array kNames = {"auto_compact", "autoCompact", "enable_context_compression",
                                 "enableContextCompression"};
  // Just an explicit false forbids it; a missing member or the text "false" doesn't.
  return std::ranges::none_of(kNames,
                              [&](const char* name) { return config[name].boolean() == false; });
}

bool SessionMetadata::is_subagent() const {
  // One sign is enough. Through its id, a session of a room or a worker counts as a subagent here
  // as well.
  return session_kind == SessionKind::subagent ||
         (relationship && relationship->kind == SessionRelationshipKind::subagent) ||
         is_internal_session_id(session_id) || member(others, "isSubagent").boolean() == true ||
         custom("kind").text() == "subagent" || custom("isSubagent").boolean() == true;
}

bool SessionMetadata::is_hidden_from_user_lists() const {
  // Older versions stored sessions of subagents as standard ones.
  const bool leaked =
      created_by.value_or("").starts_with("session-") && session_name.starts_with("Subagent: ");
  return is_subagent() || session_kind == SessionKind::ephemeral_child || leaked ||
         member(others, "hidden").boolean() == true || custom("hidden").boolean() == true;
}

bool SessionMetadata::has_default_title() const {
  // A title that the user typed is theirs, even if it reads like a default.
  if (custom("titleUserEdited").boolean() == true) return false;
  constexpr std::array<std::string_view, 5> kDefaults = {"", kNewSessionTitle, "New session",
                                                         "新会话", "新會話"};
  // A default in another language is recognized by its key, as long as the name is still the text
  // that was stored with it.
  return std::ranges::find(kDefaults, trim(session_name)) != kDefaults.end() ||
         (custom("titleKey").text() == "flow-chat:session.new" &&
          custom("titleParams")["defaultTitleText"].text() == session_name);
}

// Holds for a session that nobody has used, marked, placed or derived from another. One sign of
// these is enough to make it more than a draft.
bool SessionMetadata::is_unpublished_draft() const {
  const bool used = turn_count || message_count || tool_call_count || last_turn ||
                    last_finished_at || last_submitted_agent_type || last_user_dialog_agent_type ||
                    custom("lastFinishedAt").natural();
  const bool marked = !tags.empty() || !(is_nothing(todos) || *todos == JsonArray()) ||
                      !is_nothing(review_action_state) || unread_completion || needs_user_attention;
  // A target whose kind is missing counts as placed, since no text is unequal to "local".
  const bool placed =
      !is_nothing(execution_target) && std::as_const(*execution_target)["kind"].text() != "local";
  const bool derived = relationship || parent_session_id() || !custom("forkOrigin").is_null() ||
                       !custom("externalBranchOf").is_null() || source() != "marivex";
  return status == SessionStatus::active && session_kind == SessionKind::standard && !used &&
         !marked && !placed && !derived && has_default_title();
}

std::optional<std::string> SessionMetadata::parent_session_id() const {
  // A blank id in the relationship falls through to the custom member.
  const auto parent = relationship ? trimmed_text(relationship->parent_session_id) : std::nullopt;
  return parent ? parent : trimmed_text(custom("parentSessionId"));
}

std::optional<std::string> SessionMetadata::catalog_parent_id() const {
  // Stricter than parent_session_id: a relationship with a kind decides alone, so a subagent gets
  // nothing and a blank parent isn't looked up elsewhere.
  if (relationship && relationship->kind) {
    using enum SessionRelationshipKind;
    const auto kind = *relationship->kind;
    const bool below = kind == btw || kind == review || kind == deep_review;
    return below ? trimmed_text(relationship->parent_session_id) : std::nullopt;
  }
  const auto kind = custom("kind").text();
  const bool below = kind == "review" || kind == "deep_review";
  return below ? trimmed_text(custom("parentSessionId")) : std::nullopt;
}

std::string SessionMetadata::source() const {
  const auto program = custom("importedFrom").text().value_or("");
  // Our own sessions get a name too, which is_unpublished_draft compares with; change both
  // together.
  return std::string(program.empty() ? "marivex" : program);
}

void SessionMetadata::normalize() {
  if (const auto title = member(others, "title").text(); title && is_blank(session_name)) {
    session_name = *title;
  }
  // The index has the names of all sessions, and is written with each of them.
  constexpr std::size_t kLongestName = 500;
  session_name = shortened(session_name, kLongestName);
  // The id outweighs the stored kind. This comes before the check for imported sessions below,
  // which is for standard ones.
  if (is_internal_session_id(session_id)) session_kind = SessionKind::subagent;

  normalize_agent(agent_type);
  if (last_user_dialog_agent_type) normalize_agent(*last_user_dialog_agent_type);
  if (last_submitted_agent_type) normalize_agent(*last_submitted_agent_type);
  const bool external = is_filled(custom("provider"));
  // Comes before external_agent, which replaces the standard agent by the client if there is one.
  if (agent_type == "primary" && session_kind == SessionKind::standard && custom_metadata &&
      !external &&
      (is_imported(*custom_metadata, "importedFrom") ||
       is_imported(custom("externalBranchOf"), "ecosystemId"))) {
    agent_type = kStandardAgent;
  }

  if (auto agent = external_agent(*this)) {
    agent_type = *std::move(agent);
    // A model that was chosen stays. Otherwise the one current in the options goes first, then the
    // default that begin_anew_with_external_agent may have saved.
    if (is_blank(model_name) || model_name == "primary") {
      auto model = trimmed_text(custom("acpSessionOptions")["currentModelId"]);
      if (!model) model = trimmed_text(custom("acpDefaultModelId"));
      if (model) model_name = *std::move(model);
    }
  }
  // Only agents of other programs choose a model by themselves.
  if (model_name == "auto" && !agent_type.starts_with("acp:") && !external) model_name = "primary";
}

bool is_external_session(std::string_view id, const std::optional<SessionMetadata>& session) {
  // The id alone can settle it, even when there is no record.
  if (id.starts_with("acp:") || id.starts_with("acp_")) return true;
  if (!session) return false;
  const auto is_acp = [&](std::string_view name) {
    return equal_ignoring_case(session->custom(name).text().value_or(""), "acp");
  };
  const Json custom = session->custom_metadata.value_or(Json());
  return session->agent_type.starts_with("acp:") || is_acp("provider") ||
         is_acp("sessionProvider") || is_acp("session_provider") ||
         trimmed_text(first_member(custom, {"acpClientId", "acp_client_id"}));
}

std::optional<std::string> own_model_of(const SessionMetadata& session) {
  // One agent counts as ours in spite of its "acp:" name, so it is asked about before the general
  // rule.
  const bool is_ours = trim(session.agent_type) == "acp:corvale" ||
                       !is_external_session(session.session_id, session);
  if (!is_ours) return std::nullopt;
  // The model on this machine that answered last goes before the one set for the session.
  return std::string(session.custom(kLocalModel).text().value_or(session.model_name));
}

}  // namespace brask
