// find_hooks: all hooks that the user has, as they stand in the files now. Nothing is ever run.
#pragma once

#include <compare>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "extensions/user_places.h"

namespace brask {

// Hooks are commands that users have run when an agent works. They stand in files of ours and of
// other tools.
struct ExternalHookSourceKey {
  static constexpr std::string_view record_name = "ExternalHookSourceKey";
  std::string provider_id;
  std::string source_id;

  auto operator<=>(const ExternalHookSourceKey&) const = default;

  static void fields(auto& f, auto& it) {
    f("providerId", it.provider_id, required);
    f("sourceId", it.source_id, required);
  }
};

struct ExternalHookDiagnostic {
  std::string severity;
  std::string asset_kind;
  std::string code;
  std::string message;
  std::optional<ExternalHookSourceKey> source;

  static void fields(auto& f, auto& it) {
    f("severity", it.severity, required);
    f("assetKind", it.asset_kind, required);
    f("code", it.code, required);
    f("message", it.message, required);
    f("source", it.source);
  }
};

// A file with hooks.
struct ExternalHookSource {
  ExternalHookSourceKey key;
  std::string ecosystem_id;
  std::string display_name;
  std::string source_kind;  // "hooks_file" or "settings"
  std::string scope;        // "user_global", "project" or "workspace_local"
  std::string location_hint;
  std::string health;           // "available", or "degraded" when it is no JSON
  std::string content_version;  // changes with its content
  std::vector<ExternalHookDiagnostic> diagnostics;

  static void fields(auto& f, auto& it) {
    f("key", it.key, required);
    f("ecosystemId", it.ecosystem_id, required);
    f("displayName", it.display_name, required);
    f("sourceKind", it.source_kind, required);
    f("scope", it.scope, required);
    f("locationHint", it.location_hint, required);
    f("health", it.health, required);
    f("contentVersion", it.content_version, required);
    f("diagnostics", it.diagnostics, omit_if(it.diagnostics.empty()));
  }
};

struct DiscoveredHookScan {
  std::vector<ExternalHookSource> sources;
  // As the application gets them.
  JsonArray providers, entries;
  // By their source: the commands that can be taken over, and how many other hooks there are.
  std::map<ExternalHookSourceKey, JsonArray> handlers;
  std::map<ExternalHookSourceKey, std::size_t> skipped;

  Json catalog() const;
};

// Never fails: what is wrong with a file stands in the catalogue.
DiscoveredHookScan find_hooks(const UserPlaces& places,
                              const std::optional<std::filesystem::path>& project);

// Where our own hooks stand.
std::filesystem::path user_hooks_file(const UserPlaces& places);
inline constexpr const char* kProjectHooks = ".brask/hooks.json";  // in a project

}  // namespace brask
