#include "models/wire/continuation.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>

#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

constexpr std::array kMembers = {"previous_response_id", "thread_id",  "conversation",
                                 "conversation_id",      "session_id", "prompt_cache_key"};

constexpr std::array kHeaders = {
    "x-thread-id",  "thread-id",  "thread_id",  "x-conversation-id",
    "x-session-id", "session-id", "session_id", "x-previous-response-id"};

// As it stands in the list; null for any other.
const char* known_header(std::string_view name) {
  const auto found = std::ranges::find_if(
      kHeaders, [&](const char* known) { return equal_ignoring_case(known, trim(name)); });
  return found == kHeaders.end() ? nullptr : *found;
}

// Whether the text says that a conversation isn't there any more, and that it is ours.
std::optional<bool> says_forgotten(std::string_view text, bool names_previous_response) {
  static const RE2 kStale(R"re((?i)\b(unknown|expired|invalid|no\s+such)\s+['"]?)re"
                          R"re((previous[\s_-]response|thread|conversation)([\s_-]id)?\b|)re"
                          R"re(\b(previous[\s_-]response|thread|conversation)([\s_-]id)?\b['"]?)re"
                          R"re((?:\s+(?:with\s+id\s+)?['"][^'"\r\n]+['"])?)re"
                          R"re(\s*[:=]?\s*(?:(?:is|was|has(?:\s+been)?)\s+)?)re"
                          R"re((not[\s_-]found|expired|unknown|invalid|does\s+not\s+exist)\b)re");
  std::string before, subject, id, other_subject, other_id, after;
  if (!RE2::PartialMatch(text, kStale, &before, &subject, &id, &other_subject, &other_id, &after)) {
    return std::nullopt;
  }
  // Something about a thread may be invalid that isn't the thread.
  const bool is_vague = equal_ignoring_case(before.empty() ? after : before, "invalid");
  if (is_vague && id.empty() && other_id.empty()) return std::nullopt;
  const std::string what = to_lower(subject.empty() ? other_subject : subject);
  return !what.starts_with("previous") || names_previous_response;
}

}  // namespace

std::optional<Continuation> Continuation::of(const ModelRequest& request,
                                             const std::optional<std::string>& session_header) {
  std::vector<std::pair<std::string, std::string>> references;
  const auto add = [&](std::string_view name, std::string_view value) {
    if (!is_blank(value)) references.emplace_back(name, value);
  };
  if (session_header) add(*session_header, request.session_id);
  if (const auto& extra = request.config.request_extra) {
    for (const std::string name : kMembers) {
      const auto found = extra->find(name);
      if (found == extra->end()) continue;
      const Json& value = found->second;
      const bool is_object = name == "conversation" && value.object();
      add(name, (is_object ? value["id"] : value).text().value_or(""));
    }
  }
  for (const auto& [name, value] : request.config.custom_headers) {
    if (const char* known = known_header(name)) add(known, value);
  }
  if (references.empty()) return std::nullopt;

  std::ranges::sort(references);
  JsonArray id = {request.session_id};
  Continuation continuation{.id = {}, .names_previous_response = false};
  for (const auto& [name, value] : references) {
    id.push_back(JsonArray{name, value});
    continuation.names_previous_response |=
        name == "previous_response_id" || name == "x-previous-response-id";
  }
  continuation.id = write_json(id);
  return continuation;
}

bool Continuation::is_forgotten(const AttemptError& failure) const {
  if (failure.status != 400) return false;
  const Json reply = json_or_null(failure.message);
  if (reply.is_null()) {
    return says_forgotten(failure.message, names_previous_response).value_or(false);
  }
  const Json& error = described_error(reply);
  const std::string message(
      error.text() ? *error.text()
                   : deciding_text(error, {"message", "detail", "error_description"}).value_or(""));
  std::string code = error_code(error).value_or("");
  std::ranges::replace(code, '_', ' ');
  for (const std::string& text : {code, message}) {
    if (const auto forgotten = says_forgotten(text, names_previous_response)) return *forgotten;
  }
  return names_previous_response && error["param"] == "previous_response_id" &&
         contains_any(to_lower(message), {"not found", "expired", "does not exist"});
}

EngineSettings without_continuation(EngineSettings config, std::string_view conversation) {
  config.prompt_cache_key = false;
  std::erase_if(config.custom_headers,
                [](const auto& header) { return known_header(header.first); });
  if (config.request_extra) {
    config.request_extra->erase(std::string(conversation));
    for (const char* name : kMembers) config.request_extra->erase(name);
  }
  return config;
}

}  // namespace brask
