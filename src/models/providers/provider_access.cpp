/*
 * Settles where a model service is and which credentials may go there, and makes the plain GETs to
 * it. provider_access merges the request, the saved model and the provider's defaults, in this
 * order of precedence; keys and headers are also tied to the hosts they were entered for. The
 * finished ProviderAccess then yields engine settings, secrets and a tidy address. fetch and
 * provider_message deal with what comes back, and neither may carry credentials to where they
 * don't belong.
 */
#include "models/providers/provider_access.h"

#include <algorithm>
#include <initializer_list>
#include <set>

#include "base/crypto/encoding.h"
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "models/custom_headers.h"
#include "models/engine_settings.h"
#include "models/wire/redact.h"

namespace brask {

namespace {

// 16 << 20 is 16,777,216 bytes, the limit that fetch gives to read_all.
constexpr std::size_t kLargestListing = 16 << 20;

// Two names are settled here before the catalogue of kinds is asked. An unknown name counts as a
// service that speaks chat completions.
ProviderKind kind_of(std::string_view provider) {
  const std::string name = to_lower(trim(provider));
  if (name == "codex") return ProviderKind::openai_responses;
  if (name == "anthropic-messages" || name == "anthropic_messages") return ProviderKind::anthropic;
  return provider_kind_of_catalog(name).value_or(ProviderKind::openai_chat);
}

// Who asks for chat completions without an address means those of their inventor.
std::string usual_url(ProviderKind kind) {
  return std::string(
      usual_base(kind == ProviderKind::openai_chat ? ProviderKind::openai_responses : kind));
}

// Who gets to see what is sent to a service: questions go to the whole address, if there is one,
// and models are listed below the base.
std::set<std::string> hosts_of(std::initializer_list<std::optional<std::string>> addresses) {
  std::set<std::string> hosts;
  for (const auto& address : addresses) {
    // An address without a readable host goes in as an empty name. Left out, it would be missing
    // from the hosts asked, and the comparison in provider_access would pass without it.
    if (address) hosts.insert(url_host(*address).value_or(""));
  }
  return hosts;
}

// Returns a reference into saved_models, or to a lasting null, so saved_models has to outlive the
// result. Of several entries with the same id the first one counts.
const Json& saved_model(const Json& request, const Json& saved_models) {
  static const Json kNone;
  static const MemberNames kIds = {"id", "modelId", "model_id"};
  const auto id = first_text(request, kIds);
  const JsonArray* const models = saved_models.array();
  if (!id || !models) return kNone;
  const auto found =
      std::ranges::find_if(*models, [&](const Json& it) { return first_text(it, kIds) == id; });
  return found == models->end() ? kNone : *found;
}

// Where a redirect leads, if that is the same server.
std::optional<std::string> next_url(const std::string& url, std::string_view location) {
  const auto server = [](std::string_view address) {
    const std::size_t host = address.find("://");
    return host == address.npos ? "" : address.substr(0, address.find_first_of("/?#", host + 3));
  };
  // A path alone stays on the server. "//host/path" names a host of its own, so it mustn't be
  // taken for a path.
  if (location.starts_with('/') && !location.starts_with("//")) {
    return std::string(server(url)) + std::string(location);
  }
  if (server(location).empty() || server(location) != server(url)) return std::nullopt;
  return std::string(location);
}

}  // namespace

// only_custom_headers isn't copied: provider_access has already applied that mode to
// custom_headers with keep_our_login_away.
EngineSettings ProviderAccess::settings() const {
  EngineSettings config;
  config.provider = kind;
  config.model = std::string(trim(model_name.value_or("")));
  config.api_base = base_url;
  config.request_url = request_url;
  config.api_key = api_key;
  config.custom_headers = custom_headers;
  config.skip_ssl_verify = skip_ssl_verify;
  config.proxy_url = proxy.url;
  config.proxy_username = proxy.username;
  config.proxy_password = proxy.password;
  return config;
}

std::vector<std::string> ProviderAccess::secrets() const { return secrets_of(settings(), api_key); }

std::optional<std::string> ProviderAccess::web_address() const {
  std::string_view url = trim(base_url);
  while (url.ends_with('#')) url.remove_suffix(1);
  url = without_slashes_at_end(url);
  const auto parts = split_url(url);
  if (!parts || (parts->scheme != "http" && parts->scheme != "https")) return std::nullopt;
  return std::string(url);
}

ProviderAccess provider_access(const Json& request, const Json& saved_models,
                               const ParsedProxy& proxy, const ParsedProviders& providers) {
  const Json& saved = saved_model(request, saved_models);
  const auto defaults_of = [&](const std::optional<std::string>& provider) {
    const auto* const known = find_provider(providers, provider.value_or(""));
    return known ? *known : ParsedProviderDefaults();
  };
  // Reads a member from the request and, where that has none, from the saved model. It mustn't be
  // used for credentials without looking at the hosts first; that is what secret is for.
  const auto text = [&](MemberNames names) {
    const auto own = first_text(request, names);
    return own ? own : first_text(saved, names);
  };
  ProviderAccess access;
  static const MemberNames kProvider = {"provider", "format"};
  access.provider = text(kProvider).value_or("openai");
  const ParsedProviderDefaults usual = defaults_of(access.provider);
  // A kind from the settings goes before what the provider's name suggests.
  access.kind = usual.kind.value_or(kind_of(access.provider));
  static const MemberNames kBase = {"base_url", "baseUrl", "api_base", "apiBase"};
  static const MemberNames kWhole = {"request_url", "requestUrl"};
  access.request_url = text(kWhole);
  // The address as written, then the provider's, then the whole request address, then the usual
  // one of the kind. There is always some base, so asked below is never empty.
  access.base_url = text(kBase).value_or(
      usual.base_url.value_or(access.request_url.value_or(usual_url(access.kind))));
  access.model_name = text({"model_name", "modelName", "model"});
  // What is stored was entered for its hosts. Who tries out another one enters it again.
  auto saved_base = first_text(saved, kBase);
  // A saved model without an address was reached at its provider's, so its key belongs there.
  if (!saved_base) saved_base = defaults_of(first_text(saved, kProvider)).base_url;
  auto entered_for = hosts_of({saved_base, first_text(saved, kWhole)});
  // Nothing stored names an address, so the usual host of the kind is taken as the one that was
  // meant.
  if (entered_for.empty()) entered_for = hosts_of({usual_url(access.kind)});
  const auto asked = hosts_of({access.base_url, access.request_url});
  // Every host asked has to be among those known; the sets are sorted, as includes needs. With
  // relay.example stored and just the base changed to other.example, both are asked and the stored
  // key stays behind.
  const bool is_same = std::ranges::includes(entered_for, asked);
  // Without an address from the provider its set is empty, and this is false.
  const bool is_providers = std::ranges::includes(hosts_of({usual.base_url}), asked);
  const auto secret = [&](MemberNames names) {
    return is_same ? text(names) : first_text(request, names);
  };
  access.api_key = secret({"api_key", "apiKey"});
  if (!access.api_key && is_providers) access.api_key = usual.api_key;
  if (!access.api_key) {
    auto variable = secret({"api_key_env", "apiKeyEnv"});
    if (!variable && is_providers) variable = usual.api_key_env;
    // A variable that is named decides alone: when it yields nothing, the usual key isn't tried.
    if (variable) {
      access.api_key = environment_value(*variable);
    } else if (usual_api_key(access.kind, access.base_url)) {
      // The base has to have a usual key at all; the key itself is then the one for the request
      // address, if there is one.
      access.api_key = usual_api_key(access.kind, access.request_url.value_or(access.base_url));
    }
  }
  if (is_providers) access.custom_headers = usual.custom_headers;
  // Headers can hold a login too, so the stored ones follow the same rule as the stored key.
  if (is_same) add_custom_headers(access.custom_headers, saved);
  add_custom_headers(access.custom_headers, request);
  const auto mode = text({"custom_headers_mode", "customHeadersMode"});
  // Without headers there is nothing to replace the login with, so the mode is ignored and the key
  // is still sent.
  access.only_custom_headers =
      equal_ignoring_case(mode.value_or(""), "replace") && !access.custom_headers.empty();
  if (access.only_custom_headers) keep_our_login_away(access.custom_headers);
  static const MemberNames kUnchecked = {"skip_ssl_verify", "skipSslVerify"};
  // A written false counts as an answer: false in the request beats true in the saved model.
  access.skip_ssl_verify =
      first_member(request, kUnchecked)
          .boolean()
          .value_or(first_member(saved, kUnchecked).boolean().value_or(usual.skip_ssl_verify));
  access.proxy = proxy;
  return access;
}

Fetched fetch(const HttpClient& client, std::string url, const HttpHeaders& headers) {
  constexpr int kMostRedirects = 5;
  // Follows five redirects at most, which makes six requests. One more, or one that leads
  // elsewhere, is returned as it is, so callers see its 3xx status.
  for (int redirects = 0;; ++redirects) {
    const HttpReply reply =
        client.send({.url = url, .headers = headers, .accept_compressed = true});
    const HttpHead head = wait_for(reply.head());
    const auto location = head.header("location");
    const auto next = head.status / 100 == 3 && location && redirects < kMostRedirects
                          ? next_url(url, *location)
                          : std::nullopt;
    if (!next) return {head.status, to_utf8(reply.read_all(kLargestListing))};
    url = *next;
  }
}

std::optional<std::string> provider_message(std::string_view body, const ParsedProxy& proxy) {
  const Json reply = json_or_null(body);
  // Tries {"error": {"message": ...}}, then {"error": "..."}, then {"message": "..."}.
  auto message = reply["error"]["message"].text();
  if (!message) message = reply["error"].text();
  if (!message) message = reply["message"].text();
  if (!message) return std::nullopt;
  const std::string user = proxy.username.value_or("");
  const std::string password = proxy.password.value_or("");
  const auto repeats = [&](const std::string& secret) {
    return !secret.empty() && contains_any(*message, {secret});
  };
  // A proxy address with "@" may hold a login that isn't compared piece by piece here, so then no
  // message is shown at all. The Base64 text is the form in which Basic authentication sends user
  // and password.
  if (proxy.url && (contains_any(*proxy.url, {"@"}) || repeats(user) || repeats(password) ||
                    repeats(to_base64(user + ":" + password)))) {
    return std::nullopt;
  }
  constexpr std::size_t kMostCharacters = 300;
  const std::string_view beginning = first_characters(*message, kMostCharacters);
  // Judged after the cut: 300 blanks before the first word count as no message.
  return is_blank(beginning) ? std::nullopt : std::optional(std::string(beginning));
}

}  // namespace brask
