// Which model serves which purpose.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The configured models by role; each holds the id of an entry of "ai.models".
struct DefaultModelsConfig {
  std::optional<std::string> primary;
  std::optional<std::string> fast;
  std::optional<std::string> economy;
  std::optional<std::string> search;
  std::optional<std::string> image_understanding;
  std::optional<std::string> image_generation;
  std::optional<std::string> speech_recognition;

  static void fields(auto& f, auto& it) {
    f("primary", it.primary, null_when_absent);
    f("fast", it.fast, null_when_absent);
    f("economy", it.economy, null_when_absent);
    f("search", it.search, null_when_absent);
    f("image_understanding", it.image_understanding, null_when_absent);
    f("image_generation", it.image_generation, null_when_absent);
    f("speech_recognition", it.speech_recognition, null_when_absent);
  }
};

// Elsewhere a model is chosen by the id of its entry or by "primary" or "fast".
struct FixedModel {
  static constexpr std::string_view tag = "fixed";
  std::string model_id;
  static void fields(auto& f, auto& it) { f("model_id", it.model_id, required); }
  bool operator==(const FixedModel&) const = default;
};
struct InheritedModel {
  static constexpr std::string_view tag = "inherit";
  static void fields(auto&, auto&) {}
  bool operator==(const InheritedModel&) const = default;
};
struct TaskModelSelection : Tagged<"kind", InheritedModel, FixedModel> {
  using Tagged::Tagged;
};
struct SubagentModelSelection : Tagged<"kind", FixedModel, InheritedModel> {
  using Tagged::Tagged;
};

struct TaskModelsConfig {
  TaskModelSelection session_title = FixedModel{"fast"};
  TaskModelSelection git_commit = FixedModel{"fast"};

  static void fields(auto& f, auto& it) {
    const TaskModelSelection usual = FixedModel{"fast"};
    f("session_title", it.session_title, omit_if(it.session_title == usual));
    f("git_commit", it.git_commit, omit_if(it.git_commit == usual));
  }
  bool operator==(const TaskModelsConfig&) const = default;
};

// The older form of the agents' selections.
struct SubagentModelDefaultsConfig {
  SubagentModelSelection standard = FixedModel{"fast"};
  std::map<std::string, SubagentModelSelection> builtin = {
      {"ResearchSpecialist", InheritedModel()}};
  SubagentModelSelection fork = InheritedModel();

  static void fields(auto& f, auto& it) {
    f("default", it.standard);
    f("builtin", it.builtin);
    f("fork", it.fork);
  }
};
struct AgentModelDefaultsConfig {
  std::string mode = "primary";
  SubagentModelDefaultsConfig subagents;

  static void fields(auto& f, auto& it) {
    f("mode", it.mode);
    f("subagents", it.subagents);
  }
};

// A model, a pool of models or, for agents that have a parent, the parent's choice.
struct ModelChoice {
  static constexpr std::string_view tag = "model";
  std::string model_ref;
  static void fields(auto& f, auto& it) { f("model_ref", it.model_ref, required); }
  bool operator==(const ModelChoice&) const = default;
};
struct PoolChoice {
  static constexpr std::string_view tag = "pool";
  std::string pool_id;
  static void fields(auto& f, auto& it) { f("pool_id", it.pool_id, required); }
  bool operator==(const PoolChoice&) const = default;
};
struct ModelSelection : Tagged<"kind", ModelChoice, PoolChoice> {
  using Tagged::Tagged;
};
struct AgentModelSelection : Tagged<"kind", ModelChoice, PoolChoice, InheritedModel> {
  using Tagged::Tagged;
};

struct SubagentModelSelections {
  AgentModelSelection standard = ModelChoice{"fast"};
  std::map<std::string, AgentModelSelection> builtin = {{"ResearchSpecialist", InheritedModel()}};
  AgentModelSelection fork = InheritedModel();

  static void fields(auto& f, auto& it) {
    f("default", it.standard, required);
    f("builtin", it.builtin, required);
    f("fork", it.fork, required);
  }
};
struct AgentModelSelections {
  ModelSelection mode = ModelChoice{"primary"};
  SubagentModelSelections subagents;

  static void fields(auto& f, auto& it) {
    f("mode", it.mode, required);
    f("subagents", it.subagents, required);
  }

  static AgentModelSelections from_legacy(const AgentModelDefaultsConfig& legacy);
  // What is wrong, if anything: a reference that names nothing.
  std::optional<std::string> fault() const;
};

struct ModelPoolDefinition {
  static constexpr bool object_only = true;
  std::string id;
  std::string name;
  std::string strategy;  // "ordered" or "balanced"
  std::vector<std::string> member_model_ids;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("strategy", it.strategy, required);
    f("member_model_ids", it.member_model_ids);
    f.others(it.others);
  }

  std::optional<std::string> fault() const;
};

// The pools stay as they were written, so that one that needs repair spoils no other.
struct ModelPoolDocument {
  static constexpr bool object_only = true;
  std::uint32_t version = 1;
  std::vector<Json> pools;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("pools", it.pools);
    f.others(it.others);
  }

  // Throws Failure when there is no such pool, or it can't be used.
  ModelPoolDefinition get(std::string_view id) const;
  // The same without looking for faults in it.
  ModelPoolDefinition read(std::string_view id) const;
};

}  // namespace brask
