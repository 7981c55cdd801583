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

struct ExternalHookProviderIdentity {
  std::string provider_id;
  std::string ecosystem_id;
  std::string display_name;

  static void fields(auto& f, auto& it) {
    f("providerId", it.provider_id);
    f("ecosystemId", it.ecosystem_id);
    f("displayName", it.display_name);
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

struct ExternalHookMatcher {
  std::string kind = "any";  // or "pattern"
  std::optional<std::string> display;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind);
    f("display", it.display);
  }
};

struct ExternalHookMapping {
  std::string hook_point;

  static void fields(auto& f, auto& it) { f("hookPoint", it.hook_point); }
};

struct ExternalHookCatalogEntry {
  std::string stable_key;
  ExternalHookSourceKey source;
  std::string native_event;
  ExternalHookMatcher matcher;
  std::string handler_kind;
  std::string projection_status;  // "mapped", or "native_only"
  std::string native_activation = "disabled";
  std::optional<ExternalHookMapping> mapping;
  std::string content_version;

  static void fields(auto& f, auto& it) {
    f("stableKey", it.stable_key);
    f("source", it.source);
    f("nativeEvent", it.native_event);
    f("matcher", it.matcher);
    f("handlerKind", it.handler_kind);
    f("projectionStatus", it.projection_status);
    f("nativeActivation", it.native_activation);
    f("mapping", it.mapping);
    f("contentVersion", it.content_version);
  }
};

// What can be taken over: a command for the shell.
struct ExternalHookImportHandler {
  std::string stable_key;
  std::string event;
  std::optional<std::string> matcher;
  std::string command;
  std::optional<std::string> command_windows;
  std::optional<std::uint64_t> timeout_seconds;
  std::optional<std::string> status_message;
  std::vector<Json> dependencies;

  static void fields(auto& f, auto& it) {
    f("stableKey", it.stable_key);
    f("event", it.event);
    f("matcher", it.matcher);
    f("command", it.command);
    f("commandWindows", it.command_windows);
    f("timeoutSeconds", it.timeout_seconds);
    f("statusMessage", it.status_message);
    f("dependencies", it.dependencies);
  }
};

struct ExternalHookSkippedSummary {
  std::string reason_code;
  std::size_t count = 0;

  static void fields(auto& f, auto& it) {
    f("reasonCode", it.reason_code);
    f("count", it.count);
  }
};

struct ExternalHookCatalogSnapshot {
  std::uint32_t schema_version = 1;
  bool discovery_pending = false;
  std::vector<ExternalHookProviderIdentity> providers;
  std::vector<ExternalHookSource> sources;
  std::vector<ExternalHookCatalogEntry> entries;
  std::vector<std::string> stale_provider_ids;
  std::vector<std::string> failed_provider_ids;
  std::vector<ExternalHookDiagnostic> diagnostics;

  static void fields(auto& f, auto& it) {
    f("schemaVersion", it.schema_version);
    f("discoveryPending", it.discovery_pending);
    f("providers", it.providers);
    f("sources", it.sources);
    f("entries", it.entries);
    f("staleProviderIds", it.stale_provider_ids);
    f("failedProviderIds", it.failed_provider_ids);
    f("diagnostics", it.diagnostics);
  }
};

}  // namespace brask
