/*
 * Answers the calls by which the application lists, makes, changes, copies and deletes sessions.
 * Handlers take the session id and a SessionScope from the call, leave the lasting work to the
 * store or to the turns, and turn the result into JSON. Parameters are accepted in camel case and
 * snake case, and bad ones end the call with a Failure before anything is stored. Making a session
 * and giving it a title take the most steps here; the others are mostly thin wrappers, registered
 * at the end in add_session_commands().
 */
#include <filesystem>

#include "base/files/drive_answers.h"
#include "base/json/first_member.h"
#include "base/json/only_filled.h"
#include "base/json/path_text.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/rpc/named_places.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "models/catalog/model_catalog.h"
#include "sessions/commands.h"
#include "sessions/place/work_place.h"
#include "sessions/propose_title.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/session_branch.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"
#include "workspaces/files/file_catalog.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

// A parameter that is a record.
template <class Record>
Record read_parameter(const Json& value, const std::string& name) {
  return or_say("Invalid '" + name + "' parameter", [&] { return from_json<Record>(value); });
}

// The first of the names that is there at all.
const Json& required_value(const Call& call, const std::string& name, const char* other = "") {
  const Json* value = call.params().find(name);
  if (!value) value = call.params().find(other);
  if (!value) throw Failure("Missing '" + name + "' parameter");
  return *value;
}

// A target without a root path, or no target at all, passes. The error code keeps is_directory()
// from throwing its own exception, so a path that can't be looked at is reported like one that
// doesn't exist.
void check_worktree(const Json& target) {
  const auto root = path_text(first_member(target, {"rootPath", "root_path"}));
  std::error_code ignored;
  if (root && !std::filesystem::is_directory(*root, ignored)) {
    throw Failure("Execution target worktree directory does not exist: '" + *root + "'");
  }
}

// What the session's model is to be told about thinking, once it is sure that it can be.
Json reasoning_choice(const std::string& preset, const std::optional<std::string>& checked_model,
                      const std::string& model_name, const DaemonModelCatalog& models) {
  const std::string reference = model_name.empty() ? "primary" : model_name;
  const auto model = models.resolve_model(reference);
  if (!model) throw Failure("Cannot bind reasoning to unresolved model `" + reference + "`");
  const std::string& id = model->catalog_model_id;
  // The caller may name the model for which the preset was picked. If that was "a" and the
  // reference now leads to "b", the preset may not fit, and the call fails. Without such a name
  // the id is compared with itself and passes.
  if (checked_model.value_or(id) != id) {
    throw Failure("Draft model deployment changed before applying reasoning");
  }
  if (!models.reasoning_of(id)->canonical(preset)) {
    throw Failure("Unsupported reasoning preset `" + preset + "` for model `" + id + "`");
  }
  // What is kept is the id that was found and not the reference. For an empty model name this is
  // the model that "primary" stood for at this moment.
  return {{"reasoningPreset", preset}, {"reasoningModelId", id}};
}

// Several machines may have a directory of that path. Who names no other thing is told now, and not
// by each message that he writes.
void require_one_machine(const SessionScope& scope, const FileRouting& files) {
  const auto path = path_text(scope.workspace_path);
  // Only an absolute path with nothing beside it can be in doubt: "/srv/app" alone is looked up,
  // but not with a workspace id or with a scope that leads elsewhere.
  if (!path || !path->starts_with('/') || scope.workspace_id || leads_elsewhere(scope)) return;
  // The answer is not used. The call is made for the failure that it raises when the owner of the
  // path can't be settled.
  files.ownership({{"path", ownership_key(*path)}});
}

// Checks come first and the store last, so that a refused call leaves no session behind. What the
// caller sends is gathered in one SessionMetadata, which the store completes; the answer is made
// from what the store gives back.
Json create_session(Call& call, SessionStore& store, const DaemonModelCatalog& models,
                    const FileRouting& files) {
  // Stands before the steps that look at the named places, such as check_worktree() below.
  require_answers(named_places(call.params()));
  const Call config(call.value("config"), call.events());  // is read like parameters
  SessionScope scope = SessionScope::of(call);
  // The remote machine may be named in the call itself or in its config, and the call wins. Both
  // members must be filled in before require_one_machine(), which judges by the scope and would
  // otherwise take a remote path for one that names no machine.
  if (!scope.remote_connection_id) {
    scope.remote_connection_id =
        config.optional_deciding_text("remoteConnectionId", "remote_connection_id");
  }
  if (!scope.remote_ssh_host) {
    scope.remote_ssh_host = config.optional_deciding_text("remoteSshHost", "remote_ssh_host");
  }

  require_one_machine(scope, files);

  SessionMetadata wanted{
      .session_id = call.optional_deciding_text("sessionId", "session_id").value_or(""),
      .session_name = call.optional_deciding_text("sessionName", "session_name").value_or(""),
      .agent_type = call.optional_deciding_text("agentType", "agent_type").value_or(""),
      .model_name = config.optional_deciding_text("modelName", "model_name").value_or("")};
  const auto kind = call.value("sessionKind", "session_kind").text().value_or("");
  // A kind that is missing or unknown quietly becomes a standard session, unlike a relationship,
  // which must be readable if it is given.
  wanted.session_kind = from_word<SessionKind>(kind).value_or(SessionKind::standard);
  if (const Json& relationship = call.value("relationship"); !relationship.is_null()) {
    wanted.relationship = read_parameter<SessionRelationship>(relationship, "relationship");
  }
  if (const auto preset = config.optional_deciding_text("reasoningPreset", "reasoning_preset")) {
    const auto model = config.optional_deciding_text("reasoningModelId", "reasoning_model_id");
    // Sets the custom metadata as a whole, which is right only while nothing else has been put
    // there.
    wanted.custom_metadata = reasoning_choice(*preset, model, wanted.model_name, models);
  }
  // Only the refusal is written down. It has no member of its own in SessionMetadata and so goes
  // among the others, which are written back with the record.
  if (!allows_automatic_compaction(config.params())) wanted.others.set("autoCompact", false);
  // Null counts as not given, so that the member stays empty and is not stored as a JSON null.
  const auto take = [&](std::optional<Json>& member, const char* name) {
    if (const Json& value = call.value(name); !value.is_null()) member = value;
  };
  take(wanted.execution_target, "executionTarget");
  take(wanted.deep_review_run_manifest, "deepReviewRunManifest");
  take(wanted.review_target_evidence, "reviewTargetEvidence");
  // Has to come before create_session(), or a missing directory would be noticed only when the
  // session is already there.
  check_worktree(call.value("executionTarget"));

  // The wishes are moved away here, so from now on only the returned record may be read. It also
  // has what the caller left open, such as the id.
  const SessionMetadata session = store.create_session(scope, std::move(wanted), call.events());
  return only_filled({{"sessionId", session.session_id},
                      {"sessionName", session.session_name},
                      {"agentType", session.agent_type},
                      {"modelId", is_blank(session.model_name) ? Json() : Json(session.model_name)},
                      {"workspacePath", session.workspace_path},
                      {"workspaceId", session.workspace_id},
                      {"projectWorkspacePath", session.project_workspace_path}});
}

Json restore_session(Call& call, SessionStore& store) {
  const std::string id = call.deciding_text("sessionId", "session_id");
  const auto session = store.find_metadata(id, SessionScope::of(call));
  if (!session) throw Failure("Session not found: '" + id + "'");
  return session_view_header(*session);
}

// With what each has used up, if that is known in time.
Json list_sessions(Call& call, SessionStore& store, TokenUsage& usage) {
  // The list itself must not depend on the usage. If the records fail or take longer than 200
  // milliseconds, "used" stays empty and the sessions are sent without token counts. With no
  // sessions the usage isn't asked for at all.
  const auto sessions = store.list_sessions(SessionScope::of(call));
  std::optional<std::map<std::string, SessionUsageSummary>> used;
  if (!sessions.empty()) {
    std::vector<SessionOfWorkspace> wanted;
    for (const auto& it : sessions) wanted.push_back({it.session_id, it.workspace_id});
    attempt("sessions", "Could not enrich session list with token usage", [&] {
      const auto records = usage.records_within(std::chrono::milliseconds(200));
      if (records) used = session_usage_summaries(*records, wanted);
    });
  }
  JsonArray answer;
  for (const auto& session : sessions) {
    Json& header = answer.emplace_back(session_view_header(session));
    if (!used) continue;
    // A session without a summary gets a fresh one from operator[] and is shown with its initial
    // total. The model name in the header is touched only when the summary knows one.
    const SessionUsageSummary& summary = (*used)[session.session_id];
    header.set("totalTokens", summary.total_tokens);
    if (summary.model) header.set("modelName", *summary.model);
  }
  return answer;
}

// The method is "ai" only for a title that a model has made. A title typed by the user is
// announced as "fallback" too, since update_session_title passes false.
void tell_title(const Call& call, const std::string& id, const std::string& title, bool by_model) {
  call.events().emit("session_title_generated", {{"sessionId", id},
                                                 {"title", title},
                                                 {"method", by_model ? "ai" : "fallback"},
                                                 {"timestamp", unix_milliseconds()}});
}

// The session gets a title that tells what it is about, unless the user has given it one.
Json generate_session_title(Call& call, SessionStore& store, const ConfigStore& settings,
                            const DaemonModelCatalog& models) {
  const std::string id = call.deciding_text("sessionId", "session_id");
  const Json& params = call.params();
  // Without a message the default title serves as one, so there is something to propose from.
  TitleRequest request{
      .user_message = std::string(
          deciding_text(params, {"userMessage", "user_message"}).value_or(kNewSessionTitle)),
      .force_model = first_boolean(params, {"forceAi", "force_ai"}).value_or(false)};
  if (const auto reply = deciding_text(params, {"assistantReply", "assistant_reply"})) {
    request.assistant_reply = *reply;
  }
  if (const auto most = first_natural(params, {"maxLength", "max_length"})) {
    request.most_characters = *most;
  }
  // The record is wanted only for the model of the chat. If it is missing or can't be read,
  // chat_model stays empty and a title is proposed without it.
  try {
    const auto chat = store.find_metadata(id, SessionScope::of(call));
    if (chat) request.chat_model = own_model_of(*chat);
  } catch (const Failure&) {
    // As below.
  }
  ProposedTitle title = propose_title(request, *settings.config(), models);
  try {
    // The store has the last word: what it returns replaces the proposal, and both the event and
    // the answer carry that. When it throws, the assignment doesn't happen and the proposed text
    // remains.
    title.text = store.suggest_title(id, title.text, SessionScope::of(call));
  } catch (const Failure&) {
    // The application may not have saved the session yet, and shows the title all the same.
  }
  tell_title(call, id, title.text, title.by_model);
  return title.text;
}

Json save_session_metadata(Call& call, SessionStore& store) {
  auto session = read_parameter<SessionMetadata>(required_value(call, "metadata"), "metadata");
  // Both parameters are read before anything is saved, so unreadable fields leave the stored
  // session as it was. Absent or null fields reach the store as nothing, which differs from an
  // empty record.
  std::optional<UiSessionMetadataFields> fields;
  if (const Json& given = call.value("fields"); !given.is_null()) {
    fields = read_parameter<UiSessionMetadataFields>(given, "fields");
  }
  store.save_metadata(std::move(session), fields, SessionScope::of(call), call.events());
  return {};
}

// Serves both fork_session, which names the last turn to take over, and copy_session, which names
// none.
Json branch(Call& call, SessionStore& store, SessionTurns& turns,
            const std::optional<std::string>& last_turn_id) {
  const SessionMetadata session =
      branch_session(store, turns, call.deciding_text("source_session_id", "sourceSessionId"),
                     SessionScope::of(call), last_turn_id, call.events());
  return {{"sessionId", session.session_id},
          {"sessionName", session.session_name},
          {"agentType", session.agent_type}};
}

}  // namespace

constexpr Taking kSaves = saves("session", {"session_id", "sessionId"});
// The id lies inside the record that is sent, so the paths lead into it. The parameter and the
// member each have two spellings, which makes four paths.
constexpr Taking kSavesTurn = saves("session", {"turn_data.sessionId", "turn_data.session_id",
                                                "turnData.sessionId", "turnData.session_id"});
constexpr Taking kSavesMetadata = saves("session", {"metadata.sessionId", "metadata.session_id"});

// The handlers hold references to these services and run long after this function has returned, so
// the services must outlive the router.
void add_session_commands(Router& router, SessionStore& store, SessionTurns& turns,
                          const ConfigStore& settings, const DaemonModelCatalog& models,
                          TokenUsage& usage, const FileRouting& files) {
  router.add("list_sessions", [&](Call& call) { return list_sessions(call, store, usage); });
  router.add("list_persisted_sessions", [&](Call& call) {
    const SessionScope scope = SessionScope::of(call);
    // Must come before the listing: it settles turns that were left unfinished, and the list is to
    // show them as ended.
    turns.end_left_turns(store.catalog(scope));
    return to_json(store.list_sessions(scope));
  });
  router.add("list_archived_sessions", [&](Call& call) {
    auto sessions = store.list_sessions(SessionScope::of(call));
    std::erase_if(sessions, [](const auto& it) { return it.status != SessionStatus::archived; });
    return to_json(sessions);
  });
  router.add("restore_session", [&](Call& call) { return restore_session(call, store); });
  router.add("restore_session_with_turns", [&](Call& call) -> Json {
    const std::string id = call.deciding_text("sessionId", "session_id");
    // First, since this may settle what the summary shows.
    const auto stored = turns.load(id, SessionScope::of(call));
    return {{"session", restore_session(call, store)}, {"turns", to_json(stored)}};
  });
  router.add("create_session",
             [&](Call& call) { return create_session(call, store, models, files); });
  router.add("delete_session", kSaves, [&](Call& call) {
    store.delete_session(call.deciding_text("sessionId", "session_id"), SessionScope::of(call),
                         call.events());
    return Json();
  });
  router.add("delete_persisted_session", kSaves, [&](Call& call) {
    store.delete_session(call.deciding_text("session_id", "sessionId"), SessionScope::of(call),
                         call.events());
    return Json();
  });
  router.add("update_session_title", kSaves, [&](Call& call) {
    const std::string id = call.deciding_text("sessionId", "session_id");
    // The title that the store returns is the one to announce and to answer with, and not the text
    // that was sent.
    const std::string title = store.rename_session(
        id, call.text("title", "sessionName", "session_name"), SessionScope::of(call));
    tell_title(call, id, title, false);
    return Json(title);
  });
  router.add("generate_session_title",
             [&](Call& call) { return generate_session_title(call, store, settings, models); });
  router.add("load_persisted_session_metadata", [&](Call& call) {
    const std::string id = call.deciding_text("session_id", "sessionId");
    return to_json(store.find_metadata(id, SessionScope::of(call)));
  });
  router.add("save_session_metadata", kSavesMetadata,
             [&](Call& call) { return save_session_metadata(call, store); });
  router.add("touch_session_activity", [&](Call& call) {
    const auto touch = [](SessionMetadata& session) {
      // The time never goes back, even if the clock does: with 5000 stored and a clock at 4000 it
      // stays 5000.
      session.last_active_at = std::max(session.last_active_at, now_ms());
      return true;
    };
    store.change_session(call.deciding_text("session_id", "sessionId"), SessionScope::of(call),
                         touch);
    return Json();
  });
  for (const bool archived : {true, false}) {
    // The loop variable is gone when the handler runs, so "archived" is copied. The store is named
    // by reference, since the plain "=" would copy the store itself.
    router.add(archived ? "archive_session" : "unarchive_session", kSaves, [=, &store](Call& call) {
      const std::string id = call.deciding_text("session_id", "sessionId");
      store.set_archived(id, SessionScope::of(call), archived);
      // Comes after the change, so that nobody is told of one that failed.
      emit_session_changed(call.events(), id);
      return Json();
    });
  }
  router.add("archive_all_sessions", [&](Call& call) {
    return Json(store.archive_all(SessionScope::of(call), call.events()));
  });
  router.add("delete_all_archived_sessions", [&](Call& call) {
    return Json(store.delete_archived(SessionScope::of(call), call.events()));
  });
  router.add("save_session_turn", kSavesTurn, [&](Call& call) {
    const Json& data = required_value(call, "turn_data", "turnData");
    turns.save(read_parameter<DialogTurnData>(data, "turn_data"), SessionScope::of(call),
               call.events());
    return Json();
  });
  router.add("load_session_turns", [&](Call& call) {
    return to_json(turns.load(call.deciding_text("session_id", "sessionId"), SessionScope::of(call),
                              call.value("limit").natural()));
  });
  router.add("fork_session", [&](Call& call) {
    // The turn id below is an argument of branch() and is read before branch() asks for the
    // session. Without this line a call that lacks both would be told of the turn first.
    call.deciding_text("source_session_id", "sourceSessionId");  // is missed first
    return branch(call, store, turns, call.deciding_text("source_turn_id", "sourceTurnId"));
  });
  router.add("copy_session", [&](Call& call) { return branch(call, store, turns, std::nullopt); });
}

}  // namespace brask
