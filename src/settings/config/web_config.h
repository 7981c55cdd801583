// Settings of web search and of the browsers that agents use.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

// Holds the settings of the agents' browser and of web search, each with defaults for what is
// missing. The search records nest, from the chosen provider down to the details of each service,
// and at each level `others` takes the members that the field list doesn't name. Credentials
// appear here by id, not by value.
enum class BrowserEngineKind { camoufox, chromium };
// The argument has no name since only its type matters, to pick the overload. The words follow the
// order of the enumerators, so a new engine needs its word at the same position.
constexpr auto words(BrowserEngineKind) { return std::array{"camoufox", "chromium"}; }

struct FingerprintBrowserConfig {
  BrowserEngineKind engine = BrowserEngineKind::camoufox;
  // Five minutes.
  std::uint64_t idle_timeout_secs = 300;
  bool enabled = true;
  bool auto_install_on_startup = true;
  bool use_with_pellwick = true;
  std::string default_profile_id = "agent-default";
  // Optional, so an unset path stays distinct from an empty one.
  std::optional<std::string> custom_executable_path;
  std::optional<std::string> download_mirror_prefix;

  static void fields(auto& f, auto& it) {
    f("engine", it.engine);
    // These names are the stored format and are written in another style than the members;
    // renaming a member must leave them alone.
    f("idleTimeoutSecs", it.idle_timeout_secs);
    f("enabled", it.enabled);
    f("autoInstallOnStartup", it.auto_install_on_startup);
    f("useWithPellwick", it.use_with_pellwick);
    f("defaultProfileId", it.default_profile_id);
    f("customExecutablePath", it.custom_executable_path);
    f("downloadMirrorPrefix", it.download_mirror_prefix);
  }
};

// The search records keep members that newer versions may have added.
struct WebSearchCredentialProviderConfig {
  static constexpr bool object_only = true;
  // Empty by default; WebSearchProviderConfigs supplies a different id for each service.
  std::string credential_id;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("credentialId", it.credential_id);
    // Keeps members that aren't named above, so reading and writing the record doesn't drop them.
    f.others(it.others);
  }
};

struct MarivexSearchHttpAuthConfig {
  static constexpr bool object_only = true;
  std::string mode = "none";
  // Set even though the mode is "none" by default, so switching the mode alone leaves an id in
  // place.
  std::string credential_id = "marivex-search-http";
  std::string header_name;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("mode", it.mode);
    f("credentialId", it.credential_id);
    f("headerName", it.header_name);
    f.others(it.others);
  }
};

struct MarivexSearchHttpConfig {
  static constexpr bool object_only = true;
  std::string endpoint;
  MarivexSearchHttpAuthConfig auth;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("endpoint", it.endpoint);
    f("auth", it.auth);
    f.others(it.others);
  }
};

struct WebSearchProviderConfigs {
  static constexpr bool object_only = true;
  // Aggregate initialization goes by the order of declaration: the id first, then empty `others`.
  // A member put before credential_id would take the id's place.
  WebSearchCredentialProviderConfig exa_search_api{"exa-search-api", {}};
  WebSearchCredentialProviderConfig tavily{"tavily-search-api", {}};
  WebSearchCredentialProviderConfig deepseek{"deepseek-search-api", {}};
  WebSearchCredentialProviderConfig keenable{"keenable-search-api", {}};
  MarivexSearchHttpConfig marivex_search_http;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("exa_search_api", it.exa_search_api);
    f("tavily", it.tavily);
    f("deepseek", it.deepseek);
    f("keenable", it.keenable);
    f("marivex_search_http", it.marivex_search_http);
    f.others(it.others);
  }
};

struct WebSearchConfig {
  static constexpr bool object_only = true;
  // Plain text, not an enum: reading doesn't limit it to known names, and this default isn't among
  // the names of `providers`.
  std::string provider = "exa_mcp_free";
  WebSearchProviderConfigs providers;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("provider", it.provider);
    f("providers", it.providers);
    f.others(it.others);
  }
};

}  // namespace brask
