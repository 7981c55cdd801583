// What the application sends with the commands for automations.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

struct AutomationIdRequest {
  std::string id;

  static void fields(auto& f, auto& it) { f("id", it.id, required); }
};

struct SetAutomationEnabledRequest {
  std::string id;
  bool enabled = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("enabled", it.enabled, required);
  }
};

struct AutomationRunsRequest {
  std::string id;
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("limit", it.limit);
  }
};

struct TestAutomationEventRequest {
  std::string source;
  std::optional<std::string> kind;
  std::optional<std::string> path;
  std::optional<std::string> repository;
  std::optional<std::string> action;
  std::optional<std::string> delivery_id;
  Json payload;

  static void fields(auto& f, auto& it) {
    f("source", it.source, required);
    f("kind", it.kind);
    f("path", it.path);
    f("repository", it.repository);
    f("action", it.action);
    f("deliveryId", it.delivery_id);
    f("payload", it.payload);
  }
};

}  // namespace brask
