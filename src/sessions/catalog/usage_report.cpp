/*
 * Builds the usage report of one session as JSON. Totals first sums up all turns, with time,
 * errors, models, tools, compactions and tokens. If the ledger has requests of the session, its
 * token counts then replace those of the turns, so the ledger must be taken after the turns. Calls
 * and durations come from the turns in either case.
 */
#include "sessions/catalog/usage_report.h"

#include <algorithm>
#include <map>

#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "sessions/store/session_view.h"
#include "sessions/usage/usage_record.h"

namespace brask {

namespace {

// Numbers from files may be anything.
void add(std::uint64_t& sum, std::uint64_t more) { sum = saturating_sum(sum, more); }

// The times are unsigned, so an end before the begin would wrap to a huge number; 10 to 7 gives 0
// instead.
std::uint64_t between(std::uint64_t begin, std::uint64_t end) {
  return end > begin ? end - begin : 0;
}

// Serves for a model, where a call is one round, and for a tool, where it is one item. Only tools
// count failures here.
struct Uses {
  std::uint64_t calls = 0;
  std::uint64_t failed = 0;
  std::uint64_t duration = 0;
};

// Sums that begin at zero and grow with each count(). The two flags tell a sum that is really 0
// from one that nobody has reported.
struct Totals {
  std::uint64_t active_time = 0;
  std::uint64_t model_errors = 0;
  std::uint64_t tool_errors = 0;
  std::uint64_t input = 0;
  std::uint64_t output = 0;
  std::uint64_t cached = 0;
  std::uint64_t all_tokens = 0;
  bool knows_tokens = false;
  bool knows_cache = false;
  Compactions compactions;
  std::map<std::string, Uses> models;
  std::map<std::string, Uses> tools;

  void count(const DialogTurnData& turn, const std::string& usual_model) {
    // A recorded duration goes before the difference of the times. A turn with neither adds
    // nothing.
    if (turn.duration_ms) {
      add(active_time, *turn.duration_ms);
    } else if (turn.end_time) {
      add(active_time, between(turn.start_time, *turn.end_time));
    }
    // A turn with both the status and an error still counts once.
    if (turn.status == TurnStatus::error || turn.error) ++model_errors;
    if (const auto& usage = turn.token_usage) {
      knows_tokens = true;
      add(input, usage->input_tokens);
      add(output, usage->output_tokens.value_or(0));
      add(all_tokens, usage->total_tokens);
      // One turn that reports cached tokens is enough, even if it reports 0.
      knows_cache |= usage->cached_tokens.has_value();
      add(cached, usage->cached_tokens.value_or(0));
    }
    for (const ModelRoundData& round : turn.model_rounds) {
      std::string model = round.effective_model_name.value_or("");
      // An empty name counts like a missing one. Rounds without a name are booked on the usual
      // model, and on "unknown" if that is empty too.
      if (model.empty()) model = usual_model.empty() ? "unknown" : usual_model;
      Uses& uses = models[model];
      ++uses.calls;
      add(uses.duration, round.duration_ms.value_or(0));
      for (const ToolItemData& item : round.tool_items) count(item);
    }
    const Compactions in_turn = compactions_of(turn);
    compactions.manual += in_turn.manual;
    compactions.automatic += in_turn.automatic;
  }

  void count(const ToolItemData& item) {
    Uses& uses = tools[item.tool_name];
    ++uses.calls;
    add(uses.duration, item.duration_ms.value_or(0));
    // A call without a result counts as a call but not as failed. A result that claims success and
    // yet has an error does count as failed.
    if (!item.tool_result || (item.tool_result->success && !item.tool_result->error)) return;
    ++uses.failed;
    ++tool_errors;
  }

  void take_tokens(const Json& ledger) {
    // Each of these members has to be a natural number in the ledger, as value() throws when there
    // is none.
    const auto counted = [&](const char* name) { return ledger[name].natural().value(); };
    knows_tokens = true;
    // One comparable request is enough: with 4 of 5 uncomparable the cache is known, with 5 of 5
    // it isn't.
    knows_cache = counted("totalCacheUncomparableRequests") < counted("totalRequests");
    // These are assigned and not added, or the tokens of the turns would be counted twice.
    input = counted("totalInputTokens");
    output = counted("totalOutputTokens");
    cached = counted("totalCachedTokens");
    all_tokens = counted("totalTokens");
  }

  Json tokens() const {
    if (!knows_tokens) return {{"source", "unavailable"}, {"cacheCoverage", "unavailable"}};
    // Without input there is nothing to divide by, and the rate is then null rather than 0.
    const bool comparable = knows_cache && input > 0;
    // 300 cached of 1200 input tokens give 0.25. More cached than input tokens give 1.
    const double rate =
        comparable ? std::min(static_cast<double>(cached) / static_cast<double>(input), 1.0) : 0;
    return {{"source", "token_usage_records"},
            {"inputTokens", input},
            {"outputTokens", output},
            {"totalTokens", all_tokens},
            {"cachedTokens", cached},
            {"cacheCoverage", knows_cache ? "available" : "unavailable"},
            {"cacheHitRate", comparable ? Json(rate) : Json()}};
  }
};

// One sign of a remote connection, in the session or its scope, outweighs a local path. The host
// name counts only if is_remote_host() accepts it, while a connection id counts by being there.
std::string kind_of_workspace(const SessionMetadata& session, const SessionScope& scope) {
  const auto& host = session.remote_ssh_host;
  const bool remote = host && is_remote_host(std::string(trim(*host)));
  if (remote || session.remote_connection_id || scope.remote_connection_id) return "remote_ssh";
  return session.workspace_path || session.workspace_id ? "local" : "unknown";
}

}  // namespace

Json usage_report(const SessionMetadata& session, const std::vector<DialogTurnData>& turns,
                  const Json& ledger, const SessionScope& scope, bool includes_subagents,
                  std::uint64_t now) {
  Totals totals;
  // What the engine has told of a turn doesn't name the first model of the session.
  const JsonArray& by_model = *ledger["byModel"].array();
  // If the ledger names a single model, rounds without a name must have used that one. With none
  // or several it can't be told, and the session's own model is taken.
  const std::string usual_model(by_model.size() == 1 ? by_model[0]["name"].text().value()
                                                     : std::string_view(session.model_name));
  for (const DialogTurnData& turn : turns) totals.count(turn, usual_model);
  const bool is_recorded = ledger["totalRequests"] != 0;
  if (is_recorded) totals.take_tokens(ledger);
  // Tokens known only from the turns leave the report partial, and so does a single request of
  // unknown usage.
  const bool is_complete = is_recorded && ledger["unknownUsageRequests"] == 0;

  // The maps are sorted by name, so the same turns give the same order in each report.
  JsonArray models;
  for (const auto& [model, uses] : totals.models) {
    models.push_back({{"modelId", model},
                      {"modelIdSource", "recorded"},
                      {"callCount", uses.calls},
                      {"durationMs", uses.duration}});
  }
  JsonArray tools;
  for (const auto& [tool, uses] : totals.tools) {
    tools.push_back({{"toolName", tool},
                     {"callCount", uses.calls},
                     {"successCount", uses.calls - uses.failed},
                     {"errorCount", uses.failed},
                     {"durationMs", uses.duration},
                     {"redacted", false}});
  }
  // The session's own value goes first, and the scope fills in only what is missing.
  const auto known = [](const auto& own, const auto& of_scope) { return own ? own : of_scope; };
  JsonArray available = {"turns", "tools"};
  // Puts the tokens in the middle, which gives "turns", "tokens", "tools".
  if (totals.knows_tokens) available.insert(available.begin() + 1, "tokens");
  // Bound by position, so the order of the members of Compactions matters here.
  const auto& [manual, automatic] = totals.compactions;
  // The first and last turn are asked for only if there are turns, because front() and back() of
  // an empty vector are undefined.
  return {
      {"schemaVersion", 1},
      {"reportId", fill_in("usage-{}-{}", session.session_id, now)},
      {"sessionId", session.session_id},
      {"generatedAt", now},
      {"workspace",
       {{"kind", kind_of_workspace(session, scope)},
        {"pathLabel", known(session.workspace_path, scope.workspace_path)},
        {"workspaceId", known(session.workspace_id, scope.workspace_id)},
        {"remoteConnectionId", known(session.remote_connection_id, scope.remote_connection_id)},
        {"remoteSshHost", known(session.remote_ssh_host, scope.remote_ssh_host)}}},
      {"scope",
       {{"kind", "entire_session"},
        {"turnCount", turns.size()},
        {"fromTurnId", turns.empty() ? Json() : Json(turns.front().turn_id)},
        {"toTurnId", turns.empty() ? Json() : Json(turns.back().turn_id)},
        {"includesSubagents", includes_subagents}}},
      {"coverage",
       {{"level", is_complete ? "complete" : "partial"},
        {"available", std::move(available)},
        {"missing", totals.knows_tokens ? JsonArray() : JsonArray{"tokens"}},
        {"notes", JsonArray()}}},
      {"time",
       {{"accounting", "approximate"},
        {"denominator", "session_wall_time"},
        {"wallTimeMs", between(session.created_at, session.last_active_at)},
        {"activeTurnMs", totals.active_time}}},
      {"tokens", totals.tokens()},
      {"models", std::move(models)},
      {"tools", std::move(tools)},
      {"files", {{"scope", "unavailable"}, {"files", JsonArray()}}},
      {"compression",
       {{"manualCompactionCount", manual},
        {"automaticCompactionCount", automatic},
        {"compactionCount", manual + automatic}}},
      {"errors",
       {{"toolErrors", totals.tool_errors},
        {"modelErrors", totals.model_errors},
        {"totalErrors", totals.tool_errors + totals.model_errors},
        {"examples", JsonArray()}}},
      {"slowest", JsonArray()},
      {"privacy",
       {{"promptContentIncluded", false},
        {"toolInputsIncluded", false},
        {"commandOutputsIncluded", false},
        {"fileContentsIncluded", false},
        {"redactedFields", JsonArray()}}},
  };
}

}  // namespace brask
