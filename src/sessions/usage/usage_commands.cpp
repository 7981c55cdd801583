/*
 * Answers four commands from the usage store and from statistics over its records. A report comes
 * as loose JSON, is read into one record with defaults for what is missing, and goes to the store
 * together with the caller's events. Queries go the other way: the store's records and the
 * configured model summaries are turned into JSON. The query for one session is the general one
 * with a fixed time range, cut down to some of its members. The handlers keep references to the
 * store and the catalog, so both must live as long as the commands can be called.
 */
#include "models/catalog/model_catalog.h"
#include "sessions/commands.h"
#include "sessions/usage/token_usage.h"
#include "sessions/usage/usage_statistics.h"

namespace brask {

namespace {

// No time means now. A time that can't be read fails the whole report instead, so that no record
// gets a day it doesn't belong to.
Moment read_timestamp(const Json& params) {
  const auto text = filled_deciding_text(params, {"timestamp"});
  if (!text) return std::chrono::system_clock::now();
  const auto moment = from_rfc3339(*text);
  if (!moment) {
    throw Failure("Invalid timestamp '" + *text + "': input contains invalid characters");
  }
  return *moment;
}

// The application reports what it has asked models itself, and says as much as it knows.
StoredTokenUsageRecord read_report(const Json& params) {
  const auto text = [&](MemberNames names) { return filled_deciding_text(params, names); };
  // These stay optional, since further down it matters whether a number came at all: a reported 0
  // is not the same as none.
  const auto input = first_natural(params, {"inputTokens", "input_tokens"});
  const auto output = first_natural(params, {"outputTokens", "output_tokens"});
  const auto total = first_natural(params, {"totalTokens", "total_tokens"});
  const auto cached = first_natural(params, {"cachedTokens", "cached_tokens"});

  StoredTokenUsageRecord record;
  record.id = text({"id"}).value_or("");
  record.attempt_id = text({"attemptId", "attempt_id"});
  record.request_id = text({"requestId", "request_id"});
  record.model_config_id = text({"modelConfigId", "model_config_id", "modelId"}).value_or("");
  // Falls back to the configured id and then to "unknown": a report with nothing but modelId "m1"
  // gets "m1" here as well.
  record.effective_model_name =
      text({"effectiveModelName", "effective_model_name", "modelName", "model_name", "model"})
          .value_or(record.model_config_id.empty() ? "unknown" : record.model_config_id);
  record.response_model = text({"responseModel", "response_model"});
  record.provider_name = text({"providerName", "provider_name", "provider"});
  record.group = text({"group"});
  record.provider_instance_id = text({"providerInstanceId", "provider_instance_id"});
  record.endpoint = public_endpoint(text({"endpoint", "baseUrl", "base_url"}));
  record.workspace_id = text({"workspaceId", "workspace_id"});
  record.assistant_id = text({"assistantId", "assistant_id"});
  record.channel_name = text({"channelName", "channel_name"});
  record.binding_fingerprint = text({"bindingFingerprint", "binding_fingerprint"});
  record.protocol = text({"protocol"});
  record.authentication = text({"authentication"});
  record.engine_kind = text({"engineKind", "engine_kind"});
  record.session_id = text({"sessionId", "session_id"}).value_or("");
  record.turn_id = text({"turnId", "turn_id"}).value_or("");
  record.timestamp = read_timestamp(params);
  record.input_tokens = input.value_or(0);
  record.output_tokens = output.value_or(0);
  record.cached_tokens = cached.value_or(0);
  // Without a flag of its own, any cached count makes this true, even 0. Merging relies on it to
  // tell a real 0 from a missing count.
  record.cached_tokens_available =
      first_boolean(params, {"cachedTokensAvailable", "cached_tokens_available"})
          .value_or(cached.has_value());
  record.cache_reported_input_tokens =
      first_natural(params, {"cacheReportedInputTokens", "cache_reported_input_tokens"});
  record.cache_input_semantics = from_word<CacheInputSemantics>(
      text({"cacheInputSemantics", "cache_input_semantics"}).value_or(""));
  record.cache_write_tokens =
      first_natural(params, {"cacheWriteTokens", "cache_write_tokens"}).value_or(0);
  // A reported total wins even if it differs from the sum. With 1200 in, 300 out and no total it
  // becomes 1500; cached tokens aren't added.
  record.total_tokens = total.value_or(saturating_sum(record.input_tokens, record.output_tokens));
  record.is_subagent = first_boolean(params, {"isSubagent", "is_subagent"}).value_or(false);
  record.failed = first_boolean(params, {"failed"}).value_or(false);
  // One of the three numbers is enough to make the usage known, so outputTokens 0 alone gives
  // false.
  record.unknown_usage = first_boolean(params, {"unknownUsage", "unknown_usage"})
                             .value_or(!input && !output && !total);
  return record;
}

}  // namespace

void add_usage_commands(Router& router, TokenUsage& usage, const DaemonModelCatalog& models) {
  const auto statistics = [&](const Json& query) {
    // Fetches records and summaries anew for each query, so that an answer rests on what both hold
    // at that time.
    return usage_statistics(*usage.records(), query, models.configured()->summaries);
  };
  router.add("record_token_usage", [&](Call& call) {
    return to_json(usage.record(read_report(call.params()), call.events()));
  });
  // Copies `statistics`, a local that is gone when the command runs. The references inside the
  // copy still lead to the caller's objects.
  router.add("get_token_usage_statistics", [=](Call& call) { return statistics(call.params()); });
  router.add("get_session_token_usage", [=](Call& call) -> Json {
    const std::string session = call.deciding_text("sessionId", "session_id");
    // Requests of subagents count towards the session unless the caller says otherwise.
    const bool with_subagents =
        first_boolean(call.params(), {"includeSubagent", "include_subagent"}).value_or(true);
    const Json found = statistics(
        {{"timeRange", "all"}, {"sessionId", session}, {"includeSubagent", with_subagents}});
    Json answer = {{"sessionId", session}};
    for (const char* name :
         {"totalRequests", "totalInputTokens", "totalOutputTokens", "totalCachedTokens",
          "totalCacheWriteTokens", "totalTokens", "cacheHitRate", "byModel"}) {
      answer.set(name, found[name]);
    }
    return answer;
  });
  router.add("reset_token_usage", [&](Call& call) -> Json {
    const auto session = call.optional_deciding_text("sessionId", "session_id");
    const auto counts = usage.reset(session, call.events());
    return {{"removedRecords", counts.removed}, {"remainingRecords", counts.remaining}};
  });
}

}  // namespace brask
