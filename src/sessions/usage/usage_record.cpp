/*
 * Reads usage records from JSON, those of older layouts included, and names them so that
 * duplicates can be recognised. parse() sets the older details aside, reads the rest with the
 * strict reader and then fills the gaps from those details. Totals and cache flags that weren't
 * told are derived last, and strong_keys() and scalar_identity() build their texts from the
 * finished record.
 */
#include "sessions/usage/usage_record.h"

#include "base/json/first_member.h"
#include "base/json/record_code.h"

namespace brask {

template <>
struct JsonForm<Moment> {
  static Moment read(JsonInput& in) {
    const auto found = in.next();
    if (found.kind != Json::Kind::text) fail_type(in, found, "an RFC 3339 formatted date and time");
    const auto moment = from_rfc3339(found.text);
    if (!moment) in.fail("input contains invalid characters");
    return *moment;
  }
  static void write(JsonOutput& out, Moment moment) { out.text(to_rfc3339(moment)); }
};

// The code for the record is generated here, so the form of Moment has to be declared above.
template struct RecordCode<StoredTokenUsageRecord>;

namespace {

// Older versions told who asked in details of their own. They fill in what is missing.
void fill_from_details(StoredTokenUsageRecord& record, const Json& details) {
  const Json& channel = details["channel"];
  // Fills a member only while it is empty, so of two calls for the same member the earlier one
  // wins: "requestedModel" goes before the channel's "model".
  const auto fill = [](auto& member, const Json& source, MemberNames names) {
    if constexpr (std::is_same_v<decltype(member), std::string&>) {
      if (!member.empty()) return;
    } else {
      if (member) return;
    }
    if (auto text = filled_deciding_text(source, names)) member = *std::move(text);
  };
  fill(record.attempt_id, details, {"attemptId"});
  fill(record.request_id, details, {"requestId"});
  fill(record.workspace_id, details, {"workspaceId"});
  fill(record.assistant_id, details, {"assistantId"});
  fill(record.channel_name, channel, {"name"});
  fill(record.protocol, channel, {"protocol"});
  fill(record.provider_name, channel, {"providerName", "provider"});
  fill(record.provider_name, details["account"], {"provider"});
  fill(record.authentication, details, {"authentication"});
  fill(record.model_config_id, channel, {"modelConfigId"});
  fill(record.response_model, details, {"responseModel"});
  fill(record.effective_model_name, details, {"requestedModel"});
  fill(record.effective_model_name, channel, {"model"});
  fill(record.binding_fingerprint, channel, {"bindingFingerprint"});
  // The details can set these two flags but never take them back.
  if (details["usageKnown"] == false) record.unknown_usage = true;
  if (details["outcome"] == "failed") record.failed = true;
}

}  // namespace

void UsageCounts::clear_if_unknown() {
  // The time and the failure are kept; the counts fall back to zero and the cache's figures to
  // absent.
  if (!unknown_usage) return;
  *this = {.timestamp = timestamp, .failed = failed, .unknown_usage = true};
}

std::optional<StoredTokenUsageRecord> StoredTokenUsageRecord::parse(Json value) {
  JsonObject* members = value.object();
  if (!members) return std::nullopt;
  Json details;
  // Only the first name that is found is used. If the other one is there too, it stays in the
  // value and is passed over like any unknown member.
  for (const char* name : {"token_details", "tokenDetails"}) {
    if (Json* found = members->find(name)) {
      details = std::move(*found);
      members->erase(name);
      break;
    }
  }
  StoredTokenUsageRecord record;
  try {
    record = from_json<StoredTokenUsageRecord>(value);
  } catch (const JsonError&) {
    return std::nullopt;
  }
  if (const Json& request = details["marivexModelRequest"]; request.object()) {
    fill_from_details(record, request);
  }
  // The value is asked, not the record, where a missing total and a total of zero look the same.
  // With 3 and 4 tokens a missing total becomes 7, but a told 0 stays 0.
  if (!first_natural(value, {"totalTokens", "total_tokens"})) {
    record.total_tokens = saturating_sum(record.input_tokens, record.output_tokens);
  }
  if (!first_boolean(value, {"cachedTokensAvailable", "cached_tokens_available"})) {
    record.cached_tokens_available = record.cached_tokens > 0 || record.cache_reported_input_tokens;
  }
  // This has to follow fill_from_details(), which may be what marks the usage as unknown.
  record.clear_if_unknown();
  return record;
}

// The prefixes keep an id and an attempt of the same text apart: "1" gives "id:1" or "attempt:1".
std::vector<std::string> StoredTokenUsageRecord::strong_keys() const {
  std::vector<std::string> keys;
  if (!id.empty()) keys.push_back("id:" + id);
  if (attempt_id && !attempt_id->empty()) keys.push_back("attempt:" + *attempt_id);
  return keys;
}

// The turn isn't part of it, so records that differ only in their turn count as the same.
std::string StoredTokenUsageRecord::scalar_identity() const {
  return write_json(JsonArray{to_rfc3339(timestamp), session_id, effective_model_name, input_tokens,
                              output_tokens});
}

}  // namespace brask
