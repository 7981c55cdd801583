// ProviderAccess: a model service that the user is about to configure, and all it takes to
// reach it.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/http_client.h"
#include "models/catalog/model_catalog.h"
#include "models/provider_kind.h"

namespace brask {

struct EngineSettings;

struct ProviderAccess {
  std::string provider;
  ProviderKind kind = ProviderKind::openai_chat;
  std::string base_url;  // as written
  std::optional<std::string> request_url;
  std::optional<std::string> model_name;
  std::optional<std::string> api_key;
  std::map<std::string, std::string> custom_headers;
  bool only_custom_headers = false;  // when models are listed
  bool skip_ssl_verify = false;
  ParsedProxy proxy;

  // For a question to the model.
  EngineSettings settings() const;
  // All that must never be shown.
  std::vector<std::string> secrets() const;
  // The base URL without what people leave at its end. Nothing when it is no address of the web.
  std::optional<std::string> web_address() const;
};

// What the application asks for, completed by the saved model with its "id", and that by what is
// usual for the provider, as the settings or else we know it. All may name the members in either
// form.
ProviderAccess provider_access(const Json& request, const Json& saved_models,
                               const ParsedProxy& proxy, const ParsedProviders& providers = {});

// One GET. Redirects are followed on the same server only, since the headers hold the key.
struct Fetched {
  int status = 0;
  std::string body;
};
// Throws HttpError.
Fetched fetch(const HttpClient& client, std::string url, const HttpHeaders& headers);

// The short message in a service's error. Nothing when it has none, or when it might repeat how
// to get through the proxy.
std::optional<std::string> provider_message(std::string_view body, const ParsedProxy& proxy);

}  // namespace brask
