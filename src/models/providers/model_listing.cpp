#include "models/providers/model_listing.h"

#include <algorithm>
#include <limits>
#include <set>
#include <span>

#include "base/containers/add_once.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/without_slashes.h"
#include "models/custom_headers.h"
#include "models/providers/mask_secrets.h"
#include "models/providers/opencode_plan.h"
#include "models/public_catalog/vendor_endpoints.h"

namespace brask {

template struct RecordCode<ListedModel>;

namespace {

constexpr std::string_view kCodex = "chatgpt.com/backend-api/codex";

std::optional<std::uint32_t> context_window(const Json& entry) {
  for (const Json* value :
       {&entry["max_model_len"], &entry["context_length"], &entry["context_window"],
        &entry["contextWindow"], &entry["inputTokenLimit"], &entry["limits"]["context"],
        &entry["limit"]["context"], &entry["top_provider"]["context_length"]}) {
    const auto tokens = value->natural().value_or(0);
    if (tokens == 0) continue;
    if (tokens > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
    return static_cast<std::uint32_t>(tokens);
  }
  return std::nullopt;
}

std::vector<std::string> efforts(const Json& entry) {
  std::vector<std::string> efforts;
  const JsonArray* const listed =
      first_member(entry, {"supported_reasoning_efforts", "reasoning_efforts", "thinking_levels"})
          .array();
  if (!listed) return efforts;
  constexpr std::size_t kMost = 64;  // far more than any model has
  for (const Json& item : std::span(*listed).first(std::min(listed->size(), kMost))) {
    std::string effort = to_lower(trim(item.text().value_or("")));
    if (!effort.empty()) add_once(efforts, std::move(effort));
  }
  return efforts;
}

bool is_embedding(std::string_view name) {
  return contains_any(to_lower(name), {"embed", "rerank", "bge-"});
}

std::string without_prefix(std::string_view id) {
  id = trim(id);
  if (id.starts_with("models/")) id.remove_prefix(7);
  return std::string(id);
}

// Each model once. A list may be as long as its service likes.
struct Listing {
  void add(ListedModel model, std::optional<std::string_view> name) {
    model.id = std::string(trim(model.id));
    if (model.id.empty() || !ids.insert(model.id).second) return;
    const std::string_view shown = trim(name.value_or(""));
    if (!shown.empty() && shown != model.id) model.display_name = shown;
    models.push_back(std::move(model));
  }

  std::vector<ListedModel> models;
  std::set<std::string> ids;
};

std::vector<ListedModel> read_usual(const Json& answer) {
  const JsonArray* entries = answer["data"].array();
  if (!entries) entries = answer["models"].array();
  if (!entries) entries = answer.array();
  if (!entries) {
    throw Failure("Model listing response does not contain a 'data' or 'models' array");
  }
  Listing listing;
  for (const Json& entry : *entries) {
    const auto id = entry.text() ? entry.text() : deciding_text(entry, {"id", "slug", "name"});
    if (!id) continue;
    const std::string name = without_prefix(*id);
    const bool embedding = is_embedding(name) || is_embedding(entry["root"].text().value_or("")) ||
                           is_embedding(entry["type"].text().value_or(""));
    listing.add({name, {}, context_window(entry), efforts(entry), embedding},
                first_member(entry, {"display_name", "displayName", "name"}).text());
  }
  return std::move(listing.models);
}

const JsonArray& models_of(const Json& answer, const char* service) {
  const JsonArray* const entries = answer["models"].array();
  if (!entries) {
    throw Failure(std::string(service) + " model listing payload has no 'models' array");
  }
  return *entries;
}

std::vector<ListedModel> read_gemini(const Json& answer) {
  Listing listing;
  for (const Json& entry : models_of(answer, "Gemini")) {
    const JsonArray* const methods = entry["supportedGenerationMethods"].array();
    if (methods && !methods->empty() &&
        std::ranges::find(*methods, Json("generateContent")) == methods->end()) {
      continue;
    }
    const std::string id = without_prefix(first_member(entry, {"name", "id"}).text().value_or(""));
    listing.add({id, {}, context_window(entry), {}, is_embedding(id)},
                first_member(entry, {"displayName", "display_name"}).text());
  }
  return std::move(listing.models);
}

std::vector<ListedModel> read_codex(const Json& answer) {
  struct Ranked {
    std::int64_t priority;
    std::string_view id;
    std::optional<std::string_view> name;
  };
  std::vector<Ranked> ranked;
  for (const Json& entry : models_of(answer, "Codex")) {
    const std::string visibility = to_lower(trim(entry["visibility"].text().value_or("")));
    const std::string_view id = trim(entry["slug"].text().value_or(""));
    if (id.empty() || visibility == "hide" || visibility == "hidden") continue;
    constexpr std::int64_t kLast = 10'000;
    ranked.push_back(
        {entry["priority"].integer().value_or(kLast), id, entry["display_name"].text()});
  }
  std::ranges::stable_sort(ranked, {},
                           [](const Ranked& it) { return std::pair(it.priority, it.id); });
  Listing listing;
  for (const Ranked& it : ranked) listing.add({std::string(it.id)}, it.name);
  return std::move(listing.models);
}

HttpHeaders headers_of(const ProviderAccess& access) {
  HttpHeaders headers;
  if (!access.only_custom_headers) {
    headers.emplace_back("accept", "application/json");
    const bool anthropic = access.kind == ProviderKind::anthropic;
    if (access.api_key) {
      if (anthropic && !takes_bearer_token(access.base_url)) {
        headers.emplace_back("x-api-key", *access.api_key);
      } else if (access.kind == ProviderKind::gemini) {
        headers.emplace_back("x-goog-api-key", *access.api_key);
      } else {
        headers.emplace_back("authorization", "Bearer " + *access.api_key);
      }
    }
    if (anthropic) headers.emplace_back("anthropic-version", "2023-06-01");
  }
  for (const auto& [name, value] : access.custom_headers) set_header(headers, name, value);
  return headers;
}

// Without the ending, if the text has it in any case.
bool cut(std::string& text, std::string_view ending) {
  if (!to_lower(text).ends_with(ending)) return false;
  text.resize(text.size() - ending.size());
  return true;
}

std::string root_of(std::string_view base_url) {
  std::string root(trim(base_url));
  while (root.ends_with('#')) root.pop_back();
  root.resize(without_slashes_at_end(root).size());
  return root;
}

}  // namespace

std::string listing_url(ProviderKind kind, std::string_view base_url) {
  if (const std::size_t query = base_url.find('?'); query != base_url.npos) {
    const std::string_view rest = trim(base_url.substr(query));
    return listing_url(kind, base_url.substr(0, query))
        .append(rest.substr(0, rest.find_last_not_of('#') + 1));
  }
  std::string root = root_of(base_url);
  switch (kind) {
    case ProviderKind::anthropic:
      for (const char* ending : {"/v1/messages", "/v1/models", "/v1"}) {
        if (cut(root, ending)) break;
      }
      return root + "/v1/models";
    case ProviderKind::gemini: {
      const std::string lower = to_lower(root);
      std::size_t end = lower.find("/v1beta");
      if (end == lower.npos) end = lower.find("/models/");
      if (end != lower.npos) {
        root.resize(end);
      } else {
        cut(root, "/models");
      }
      root.resize(without_slashes_at_end(root).size());
      return root + "/v1beta/models";
    }
    case ProviderKind::openai_responses:
    case ProviderKind::openai_chat:
      break;
  }
  for (const char* ending : {"/chat/completions", "/responses", "/models"}) {
    if (cut(root, ending)) break;
  }
  return root.empty() ? "models" : root + "/models";
}

std::vector<ListedModel> read_listing(const Json& answer, ListingForm form) {
  switch (form) {
    case ListingForm::gemini:
      return read_gemini(answer);
    case ListingForm::codex:
      return read_codex(answer);
    case ListingForm::usual:
      break;
  }
  return read_usual(answer);
}

std::vector<ListedModel> list_models(const ProviderAccess& access,
                                     const PublicCatalogService& known, Duration limit) {
  const auto address = access.web_address();
  if (!address) {
    const bool is_url = split_url(root_of(access.base_url)).has_value();
    throw Failure(
        (is_url ? "API base URL must be an absolute http(s) URL: '" : "Invalid API base URL: '") +
        access.base_url + "'");
  }
  std::string url = listing_url(access.kind, access.base_url);
  const bool codex = contains_any(url, {kCodex});
  if (codex) url += std::string(contains_any(url, {"?"}) ? "&" : "?") + "client_version=1.0.0";

  const auto masked = [&](const std::string& text) { return mask_secrets(text, access.secrets()); };
  const HttpClient client({.user_agent = "Brask/1.2.0",
                           .connect_timeout = std::chrono::seconds(10),
                           .check_certificates = !access.skip_ssl_verify,
                           .proxy = proxy_settings(access.proxy)});
  if (const auto plan = opencode_plan(access.base_url)) {
    return list_opencode_models(*plan, known, client);
  }
  const HttpHeaders headers = headers_of(access);
  std::optional<Fetched> answer;
  try {
    answer = within(limit, [&] { return fetch(client, url, headers); });
    const bool may_lack_version =
        access.kind == ProviderKind::openai_chat || access.kind == ProviderKind::openai_responses;
    if (answer && answer->status == 404 && may_lack_version && !codex &&
        split_url(*address)->path == "/") {
      const auto other =
          within(limit, [&] { return fetch(client, *address + "/v1/models", headers); });
      if (other && other->status / 100 == 2) answer = other;
    }
  } catch (const HttpError& error) {
    throw HttpError(error.kind, masked("Failed to fetch models from " + url + ": " + error.what()));
  }
  if (!answer) {
    throw HttpError(HttpError::Kind::timeout,
                    masked("Failed to fetch models from " + url + ": the request timed out"));
  }

  if (answer->status / 100 != 2) {
    const std::string status = "Failed to list models: HTTP " + std::to_string(answer->status);
    const auto message = provider_message(answer->body, access.proxy);
    throw Failure(masked(message ? status + " (" + *message + ")" : status + " from " + url));
  }
  Json listing;
  try {
    listing = parse_json(answer->body);
  } catch (const JsonError&) {
    throw Failure("Failed to list models: response body is not valid JSON");
  }
  const bool gemini = access.kind == ProviderKind::gemini;
  return read_listing(listing, codex    ? ListingForm::codex
                               : gemini ? ListingForm::gemini
                                        : ListingForm::usual);
}

}  // namespace brask
