// Hooks: commands that users have run when an agent works, as they stand in files of ours and of
// other tools.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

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

}  // namespace brask
