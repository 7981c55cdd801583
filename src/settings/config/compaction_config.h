// CompactionConfig: when a conversation is compacted, and what is kept. "ai.compaction" has to be
// one, since the engine works with it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

// An empty optional means that this budget says nothing about the figure, which is not the same as
// 0.
struct CompactionBudgetSettings {
  std::optional<std::uint64_t> threshold_tokens;
  std::optional<std::uint64_t> reserve_tokens;
  std::optional<std::uint64_t> keep_recent_tokens;

  static void fields(auto& f, auto& it) {
    f("threshold_tokens", it.threshold_tokens);
    f("reserve_tokens", it.reserve_tokens);
    f("keep_recent_tokens", it.keep_recent_tokens);
  }
  bool operator==(const CompactionBudgetSettings&) const = default;
};

struct ContextCompactionSettings {
  static constexpr bool object_only = true;
  bool enabled = true;
  CompactionBudgetSettings budget;
  std::map<std::string, CompactionBudgetSettings> model_overrides;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    // Called directly, not through f with a name, so the three figures stand beside "enabled" in
    // the JSON and not in a "budget" object.
    CompactionBudgetSettings::fields(f, it.budget);
    f("model_overrides", it.model_overrides, omit_if(it.model_overrides.empty()));
  }
};

// Unlike ContextCompactionSettings, this starts as off. compaction_in relies on it: when a section
// can't be read, the untouched object is what leaves compaction disabled. ChosenSettings asks for
// enabled = true explicitly.
struct CompactionConfig {
  bool enabled = false;
  std::optional<std::uint64_t> threshold_tokens;
  // Plain numbers, so these two have a value even if the user sets none; only the threshold can be
  // unset.
  std::uint64_t reserve_tokens = 16'384;
  std::uint64_t keep_recent_tokens = 20'000;
  std::map<std::string, CompactionBudgetSettings> model_overrides;  // by "{provider}/{model}"

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("threshold_tokens", it.threshold_tokens);
    f("reserve_tokens", it.reserve_tokens);
    f("keep_recent_tokens", it.keep_recent_tokens);
    f("model_overrides", it.model_overrides, omit_if(it.model_overrides.empty()));
  }
  bool operator==(const CompactionConfig&) const = default;
};

}  // namespace brask
