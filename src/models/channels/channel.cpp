#include "models/channels/channel.h"

#include <algorithm>
#include <limits>
#include <set>

#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "models/providers/mask_secrets.h"
#include "models/providers/provider_access.h"

namespace brask {

template struct RecordCode<ChannelModel>;

namespace {

bool has_space(std::string_view text) {
  return std::ranges::any_of(characters_of(text), [](char32_t letter) {
    std::string written;
    append_utf8(written, letter);
    return is_blank(written);
  });
}

bool is_web_address(std::string_view url) {
  url = trim(url);
  for (const std::string_view scheme : {"https://", "http://"}) {
    if (!url.starts_with(scheme) || has_space(url)) continue;
    const std::string_view host = url.substr(scheme.size());
    return !host.empty() && !host.starts_with('/') && !host.starts_with(':');
  }
  return false;
}

std::string listing_url(const ModelChannel& channel) {
  if (!is_web_address(channel.address())) {
    throw ChannelError("invalid_channel",
                       "invalid_channel: base URL must be an absolute http(s) URL");
  }
  return channel.address_with_version() + "/models";
}

HttpClient channel_client() {
  return HttpClient(
      {.user_agent = "BraskChannelSync/1.2.0", .connect_timeout = std::chrono::seconds(2)});
}

HttpHeaders headers_of(const ModelChannel& channel) {
  HttpHeaders headers = {{"accept", "application/json"}};
  switch (channel.protocol) {
    case ChannelProtocol::anthropic:
      headers.emplace_back("x-api-key", channel.api_key);
      headers.emplace_back("anthropic-version", "2023-06-01");
      break;
    case ChannelProtocol::gemini:
      headers.emplace_back("x-goog-api-key", channel.api_key);
      break;
    default:
      headers.emplace_back("authorization", "Bearer " + channel.api_key);
  }
  return headers;
}

std::optional<std::uint32_t> context_window(const Json& entry) {
  auto tokens =
      first_member(entry, {"context_window", "contextWindow", "inputTokenLimit", "context_length"})
          .natural();
  if (!tokens) tokens = entry["limit"]["context"].natural();
  const std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
  if (tokens.value_or(0) == 0 || *tokens > most) return std::nullopt;
  return static_cast<std::uint32_t>(*tokens);
}

std::vector<ChannelModel> read_models(const Json& listing) {
  const JsonArray* entries = listing["data"].array();
  if (!entries) entries = listing["models"].array();
  if (!entries) throw Failure("model listing payload has no models array");
  std::vector<ChannelModel> models;
  std::set<std::string_view> ids;  // a list may be as long as its service likes
  for (const Json& entry : *entries) {
    std::string_view id =
        (entry.text() ? entry.text() : deciding_text(entry, {"id", "name"})).value_or("");
    if (id.starts_with("models/")) id.remove_prefix(7);
    id = trim(id);
    if (id.empty() || !ids.insert(id).second) continue;
    const auto owner = first_member(entry, {"owned_by", "ownedBy"}).text();
    models.push_back(
        {.id = std::string(id),
         .display_name = trimmed_text(first_member(entry, {"display_name", "displayName"})),
         .owned_by = std::optional<std::string>(owner),
         .context_window = context_window(entry)});
  }
  return models;
}

std::string code_of(int status) {
  static const std::map<int, const char*> kCodes = {{401, "unauthorized"}, {403, "unauthorized"},
                                                    {404, "not_found"},    {408, "request_timeout"},
                                                    {409, "conflict"},     {429, "rate_limited"}};
  const auto known = kCodes.find(status);
  if (known != kCodes.end()) return known->second;
  return status / 100 == 5 ? "server_error" : "http_error";
}

std::string code_of(HttpError::Kind kind) {
  using enum HttpError::Kind;
  if (kind == timeout) return "request_timeout";
  const bool connected = kind == broken || kind == too_large || kind == invalid_request;
  return connected ? "request_failed" : "connect_failed";
}

std::string sanitized_key(std::string_view text) {
  std::string key;
  for (const char32_t letter : characters_of(trim(text))) {
    const char c = letter < 0x80 ? to_lower(static_cast<char>(letter)) : '-';
    if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
      key += c;
    } else if (!key.empty() && key.back() != '-') {
      key += '-';
    }
  }
  if (key.ends_with('-')) key.pop_back();
  return key;
}

}  // namespace

ChannelProtocol parse_channel_protocol(std::string_view name) {
  const std::string word = to_lower(trim(name));
  const auto protocol = from_word<ChannelProtocol>(word);
  if (!protocol) {
    throw Failure("unsupported_protocol: Unsupported channel protocol '" + word + "'");
  }
  return *protocol;
}

std::string channel_base_url(std::string_view written) {
  return std::string(directory_without_slashes(trim(written)));
}

std::string ModelChannel::key() const {
  for (const std::string& text : {id, name}) {
    if (std::string key = sanitized_key(text); !key.empty()) return key;
  }
  // A name in another script. Other versions make the same key from it.
  std::uint32_t hash = 0;
  for (const char32_t letter : characters_of(trim(name))) hash = hash * 31 + letter;
  if (hash >> 31) hash = -hash;
  std::string digits;
  do {
    digits.insert(digits.begin(), "0123456789abcdefghijklmnopqrstuvwxyz"[hash % 36]);
    hash /= 36;
  } while (hash != 0);
  return "channel-" + digits.substr(0, 6);
}

std::string ModelChannel::address() const {
  std::string url = channel_base_url(base_url);
  for (const std::string_view ending :
       {"/chat/completions", "/completions", "/models", "/messages"}) {
    if (url.size() <= ending.size() || !url.ends_with(ending)) continue;
    url.resize(url.size() - ending.size());
    break;
  }
  return url;
}

std::string ModelChannel::address_with_version() const {
  const std::string url = address();
  const bool has_version = url.ends_with("/v1");
  if (protocol == ChannelProtocol::anthropic && !has_version) return url + "/v1";
  if (protocol == ChannelProtocol::gemini && !has_version && !url.ends_with("/v1beta")) {
    return url + "/v1beta";
  }
  return url;
}

std::string ModelChannel::address_without_version() const {
  std::string url = address();
  if (url.ends_with("/v1")) url.resize(url.size() - 3);
  return url;
}

std::vector<ChannelModel> list_channel_models(const ModelChannel& channel, const ParsedProxy& proxy,
                                              Duration limit) {
  if (!is_web_address(channel.base_url)) {
    throw ChannelError("invalid_channel", "base URL must be an absolute http(s) URL");
  }
  if (is_blank(channel.api_key) || has_space(channel.api_key)) {
    throw ChannelError("invalid_channel", "API key is required and must not contain whitespace");
  }
  const std::string url = listing_url(channel);
  const ParsedProxy used = is_loopback_url(url) ? ParsedProxy() : proxy;
  const auto masked = [&](const std::string& text) {
    return mask_secrets(text, {channel.api_key, used.password.value_or("")});
  };
  const Deadline start = Clock::now();
  const auto elapsed = [&] {
    const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
    return " after " + std::to_string(time.count()) + " ms";
  };

  std::optional<Fetched> answer;
  try {
    const HttpClient client = channel_client();
    answer = within(limit, [&] { return fetch(client, url, headers_of(channel)); });
  } catch (const HttpError& error) {
    const bool late = error.kind == HttpError::Kind::timeout;
    throw ChannelError(code_of(error.kind), masked((late ? "request timed out" : "request failed") +
                                                   elapsed() + ": " + error.what()));
  }
  if (!answer) throw ChannelError("request_timeout", "request timed out" + elapsed());

  const int status = answer->status;
  if (status / 100 != 2) {
    const std::string head = "HTTP " + std::to_string(status);
    const auto message = provider_message(answer->body, used);
    throw ChannelError(code_of(status),
                       masked(message ? head + ": " + *message : head + " from " + url), status);
  }
  Json listing;
  try {
    listing = parse_json(answer->body);
  } catch (const JsonError&) {
    throw ChannelError("json_parse_failed", "model listing is not valid JSON", status);
  }
  try {
    return read_models(listing);
  } catch (const Failure& failure) {
    throw ChannelError("json_parse_failed", failure.what(), status);
  }
}

bool answers_responses(const ModelChannel& channel) {
  if (channel.address() == usual_base(ProviderKind::openai_responses)) return true;
  const std::string url = channel.address() + "/responses";
  HttpHeaders headers = {{"content-type", "application/json"}};
  headers.emplace_back("authorization", "Bearer " + channel.api_key);
  try {
    const HttpClient client = channel_client();
    // It lacks everything, so whoever knows such requests refuses it. Others know no such address,
    // or show a web page there.
    const auto head = within(std::chrono::seconds(10), [&] {
      const HttpReply reply =
          client.send({.url = url, .method = "POST", .headers = headers, .body = "{}"});
      return wait_for(reply.head());
    });
    return head && head->status < 500 && head->status != 404 && head->status != 405 &&
           !contains_any(to_lower(head->header("content-type").value_or("")), {"html"});
  } catch (const HttpError&) {
    return false;
  }
}

}  // namespace brask
