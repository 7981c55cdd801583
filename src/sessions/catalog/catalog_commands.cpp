/*
 * Answers the router's commands about stored sessions: handlers read parameters from the Call, ask
 * the stores, and turn what comes back into JSON. A listing has two ways through it. Ids in the
 * request lead to activities alone; otherwise catalog_page cuts a page, and the activities go
 * beside its sessions. Both ways pass through catalog_now, which has left turns ended before
 * anything is shown. The handlers work on the caller's store, turns and usage by reference, so one
 * command sees what another has changed.
 */
#include <algorithm>
#include <optional>
#include <string>

#include "base/json/only_filled.h"
#include "base/or_say.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/catalog/catalog_page.h"
#include "sessions/catalog/content_search.h"
#include "sessions/catalog/families.h"
#include "sessions/catalog/usage_report.h"
#include "sessions/commands.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_title.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"
#include "sessions/usage/usage_statistics.h"

namespace brask {

namespace {

// The turn that the user hasn't looked at yet.
Json unread_turn(const SessionMetadata& session) {
  if (!session.unread_completion) return {};
  // A target in the custom metadata comes first. Without one, or with one that can't be read as a
  // SessionLastTurn, the last turn stands in, so a malformed entry doesn't fail the whole listing.
  if (const Json& target = session.custom("unreadCompletionTarget"); !target.is_null()) {
    try {
      return to_json(from_json<SessionLastTurn>(target));
    } catch (const JsonError&) {
      // The last one is as good a guess as any.
    }
  }
  return to_json(session.last_turn);
}

Json activity(const SessionMetadata& session, const ActiveTurn& active_turn) {
  // Asked once, so that execution and activeTurnId can't disagree when a turn ends in between.
  const auto active = active_turn(session.session_id);
  return only_filled({{"sessionId", session.session_id},
                      {"execution", active ? "running" : "idle"},
                      {"pendingApprovals", 0},
                      {"pendingQuestions", 0},
                      {"activeTurnId", active},
                      {"lastTurn", to_json(session.last_turn)},
                      {"unreadCompletion", session.unread_completion},
                      {"unreadTurn", unread_turn(session)}});
}

template <class Record>
std::optional<Record> optional_record(const Json& value, const char* name) {
  if (value.is_null()) return std::nullopt;
  return or_say(std::string("Invalid '") + name + "' parameter",
                [&] { return from_json<Record>(value); });
}

bool wishes_refresh(const Call& call) {
  return first_boolean(call.params(), {"refresh_external_discovery", "refreshExternalDiscovery"})
      .value_or(false);
}

SessionCatalog catalog_now(const Call& call, SessionStore& store, SessionTurns& turns) {
  const SessionScope scope = SessionScope::of(call);
  SessionCatalog catalog = store.catalog(scope);
  // The records in a catalog are const, so turns ended here don't show in the one at hand; it has
  // to be read again when end_left_turns reports a change.
  if (turns.end_left_turns(catalog)) catalog = store.catalog(scope);
  return catalog;
}

// What some sessions are doing, for an application that shows them already and asks often.
Json activities_of(const JsonArray& ids, const Call& call, const SessionCatalog& catalog,
                   const ActiveTurn& active_turn) {
  // Every id costs a search through the catalog, and this bounds the work. Of 200 ids the last 72
  // get no entry, and no error either.
  constexpr std::size_t kMost = 128;
  JsonArray activities;
  for (const Json& id : std::span(ids).first(std::min(ids.size(), kMost))) {
    const auto found = std::ranges::find_if(
        catalog.sessions, [&](const auto& it) { return it->session_id == id.text(); });
    if (found != catalog.sessions.end()) activities.push_back(activity(**found, active_turn));
  }
  JsonObject answer = {{"sessions", JsonArray()},
                       {"totalTopLevelCount", count_top_level(catalog)},
                       {"loadedTopLevelCount", 0},
                       {"hasMore", false},
                       {"activities", std::move(activities)}};
  if (wishes_refresh(call)) answer.set("discoveryRefreshed", true);
  return answer;
}

Json list_page(Call& call, SessionStore& store, SessionTurns& turns,
               const ActiveTurn& active_turn) {
  if (const Json& ids = call.value("session_ids", "sessionIds"); !ids.is_null()) {
    const auto is_text = [](const Json& id) { return id.text().has_value(); };
    // An empty array passes and is answered with the total but no activities. The check comes
    // before catalog_now, so a bad request ends no turns.
    if (!ids.array() || !std::ranges::all_of(*ids.array(), is_text)) {
      throw Failure("Invalid 'session_ids' parameter: expected an array of strings");
    }
    return activities_of(*ids.array(), call, catalog_now(call, store, turns), active_turn);
  }
  auto query = optional_record<SessionCatalogQuery>(call.value("query"), "query");
  const SessionCatalog catalog = catalog_now(call, store, turns);
  // A scope without a workspace id agrees with any query that names one, since value_or hands back
  // the query's own id. With w1 in the scope, a query for w2 is dropped.
  const auto& workspace = catalog.scope.workspace_id;
  // One for another workspace is left from before the user went on to this.
  if (query && (query->workspace_id.empty() ||
                query->workspace_id != workspace.value_or(query->workspace_id))) {
    // From here on it is as if no query had been sent: default order, every source, and no
    // catalogQuery or catalogRevision in the answer.
    query.reset();
  }
  const SessionPage page = catalog_page(catalog, query, call.optional_deciding_text("cursor"),
                                        call.value("limit").natural().value_or(20));
  JsonArray sessions;
  JsonArray activities;
  for (const SessionRecord& record : page.sessions) {
    // A copy, because the record is const and shared: the workspace id and the title are filled in
    // for this answer alone.
    SessionMetadata session = *record;
    if (!session.workspace_id) session.workspace_id = workspace;
    show_title(catalog.directory_of(session.session_id), session);
    // Both arrays grow together, so the activity at an index belongs to the session at the same
    // index.
    sessions.push_back(to_json(session));
    activities.push_back(activity(session, active_turn));
  }
  JsonObject answer = {{"sessions", std::move(sessions)},
                       {"totalTopLevelCount", page.total},
                       {"loadedTopLevelCount", page.loaded},
                       {"hasMore", page.next.has_value()},
                       {"activities", std::move(activities)}};
  // These keys are there only when they have something to say. With catalogReset the sessions are
  // those of the first page, whatever cursor was sent.
  if (page.next) answer.set("nextCursor", *page.next);
  if (page.revision) answer.set("catalogRevision", *page.revision);
  if (query) answer.set("catalogQuery", to_json(*query));
  if (page.was_reset) answer.set("catalogReset", true);
  if (wishes_refresh(call)) answer.set("discoveryRefreshed", true);
  return answer;
}

Json lineage_entry(const SessionCatalog& catalog, const SessionRecord& record) {
  SessionMetadata session = *record;
  show_title(catalog.directory_of(session.session_id), session);
  // The relationship's own field wins; the custom metadata is asked when there is no relationship
  // or that field is empty. If neither has it, only_filled drops the null.
  const auto of_relationship = [&](std::optional<std::string> SessionRelationship::*member,
                                   const char* name) {
    const auto& known = session.relationship;
    return known && (*known).*member ? Json((*known).*member) : Json(session.custom(name).text());
  };
  const auto known = [](const auto& own, const auto& of_scope) { return own ? own : of_scope; };
  return only_filled(
      {{"sessionId", session.session_id},
       {"sessionName", session.session_name},
       {"agentType", session.agent_type},
       {"createdAtMs", session.created_at},
       {"status", to_word(session.status)},
       {"parentSessionId", session.parent_session_id()},
       {"parentToolCallId",
        of_relationship(&SessionRelationship::parent_tool_call_id, "parentToolCallId")},
       {"subagentType", of_relationship(&SessionRelationship::subagent_type, "subagentType")},
       {"workspaceId", known(session.workspace_id, catalog.scope.workspace_id)},
       {"workspacePath", known(session.workspace_path, catalog.scope.workspace_path)},
       {"remoteConnectionId", session.remote_connection_id},
       {"remoteSshHost", session.remote_ssh_host},
       {"unreadCompletion", session.unread_completion},
       {"needsUserAttention", session.needs_user_attention}});
}

// The whole family of a session, from the one that all others descend from.
Json get_lineage(Call& call, SessionStore& store) {
  const std::string id = call.deciding_text("session_id", "sessionId");
  const auto catalog = store.catalog_with(id, SessionScope::of(call));
  // An unknown session is answered with null and not with a failure, unlike in get_usage_report.
  if (!catalog) return {};
  const auto& sessions = catalog->sessions;
  const auto found = std::ranges::find(sessions, id, [](const auto& it) { return it->session_id; });
  if (found == sessions.end()) return {};
  // Made from every session of the catalog, while catalog_page first drops those that navigation
  // hides, so a lineage can show sessions that no page has.
  const SessionFamilies families(sessions, &SessionMetadata::parent_session_id);
  const std::size_t root = families.root_of(static_cast<std::size_t>(found - sessions.begin()));
  const auto older_first = [](const SessionMetadata& a, const SessionMetadata& b) {
    return a.created_at != b.created_at ? a.created_at < b.created_at : a.session_id < b.session_id;
  };
  JsonArray entries;
  for (const SessionRecord& session :
       families.descent(root, older_first, [](const auto&) { return true; })) {
    entries.push_back(lineage_entry(*catalog, session));
  }
  return {{"rootSessionId", sessions[root]->session_id}, {"sessions", std::move(entries)}};
}

// With a usual 40 and a most of 100, a missing limit gives 40, 0 gives 1 and 500 gives 100.
// std::clamp needs a most of at least 1.
std::size_t limit_of(const Call& call, std::uint64_t usual, std::uint64_t most) {
  return std::clamp<std::uint64_t>(call.value("limit").natural().value_or(usual), 1, most);
}

Json search_content(Call& call, SessionStore& store) {
  const std::string query = call.text("query");
  // With no catalogs and a limit of 0, a blank query costs no reading of the store, yet its answer
  // comes from the same function as any other.
  if (is_blank(query)) return search_session_content({}, query, 0, false);
  const bool archived =
      first_boolean(call.params(), {"includeArchived", "include_archived"}).value_or(false);
  const SessionScope scope = SessionScope::of(call);
  std::vector<SessionCatalog> catalogs;
  if (scope.names_workspace()) {
    catalogs.push_back(store.catalog(scope));
  } else {
    catalogs = store.catalogs();
  }
  return search_session_content(catalogs, query, limit_of(call, 40, 100), archived);
}

Json get_usage_report(Call& call, SessionTurns& turns, TokenUsage& usage) {
  const std::string id = call.deciding_text("session_id", "sessionId");
  const SessionScope scope = SessionScope::of(call);
  const auto window = turns.load_window(id, scope, LastTurns());
  if (!window) throw Failure("Session not found: '" + id + "'");
  // Unlike the other switches here, this one is on when left out. It goes to the ledger's filter
  // and to the report alike, so that what is counted fits what the report says it includes.
  const bool subagents =
      first_boolean(call.params(), {"include_hidden_subagents", "includeHiddenSubagents"})
          .value_or(true);
  const Json ledger = usage_statistics(
      *usage.records(), {{"timeRange", "all"}, {"sessionId", id}, {"includeSubagent", subagents}},
      {});
  return usage_report(window->metadata, window->turns, ledger, scope, subagents,
                      unix_milliseconds());
}

}  // namespace

void add_session_catalog_commands(Router& router, SessionStore& store, SessionTurns& turns,
                                  TokenUsage& usage, ActiveTurn active_turn) {
  // active_turn is moved into the handler, since the parameter is gone when this function returns;
  // a plain [&] would leave a dangling reference.
  router.add("list_persisted_sessions_page",
             [&store, &turns, active_turn = std::move(active_turn)](Call& call) {
               return list_page(call, store, turns, active_turn);
             });
  // In the handlers from here on, [&] reaches the caller's objects through reference parameters,
  // so turns has to outlive the router too.
  router.add("get_session_lineage", [&](Call& call) { return get_lineage(call, store); });
  router.add("search_session_content", [&](Call& call) { return search_content(call, store); });
  router.add("search_referenceable_sessions", [&](Call& call) {
    // Usual and most are both 30, so a request can only lower the number.
    return Json(find_referenceable_sessions(store.catalogs(), call.optional_text("query"),
                                            limit_of(call, 30, 30)));
  });
  router.add("reveal_session_storage_directory", [&](Call& call) {
    const SessionScope scope{
        .workspace_id = call.optional_deciding_text("workspace_id", "workspaceId"),
        .workspace_path = call.optional_deciding_text("workspace_path", "workspacePath")};
    store.storage_directory(scope, call.optional_text("session_id", "sessionId"));
    return Json();
  });
  router.add("get_session_usage_report",
             [&](Call& call) { return get_usage_report(call, turns, usage); });
}

}  // namespace brask
