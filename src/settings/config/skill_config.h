// Settings about skills, tools and plugins.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct SkillMarketSource {
  std::string id = "plumira";
  std::string name = "Plumira";
  std::string provider = "plumira";
  std::string url = "https://plumira.example/";
  bool enabled = true;
  std::string api_token;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("provider", it.provider);
    f("url", it.url);
    f("enabled", it.enabled);
    f("api_token", it.api_token);
  }
  bool operator==(const SkillMarketSource&) const = default;
};

// Also reads the older form, which had a single source.
struct SkillMarketConfig {
  std::vector<SkillMarketSource> sources = {SkillMarketSource()};

  bool operator==(const SkillMarketConfig&) const = default;
};

struct UserToolGroup {
  std::string id;
  std::string name;
  std::vector<std::string> tool_names;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("toolNames", it.tool_names, required);
  }
  bool operator==(const UserToolGroup&) const = default;
};

struct UserToolGroupsConfig {
  std::uint32_t version = 1;
  std::vector<UserToolGroup> groups;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("groups", it.groups, required);
  }
  bool operator==(const UserToolGroupsConfig&) const = default;
};

struct UserSkillGroup {
  std::string id;
  std::string name;
  std::vector<std::string> skill_keys;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("skillKeys", it.skill_keys, required);
  }
  bool operator==(const UserSkillGroup&) const = default;
};

struct UserSkillGroupsConfig {
  std::uint32_t version = 1;
  std::vector<UserSkillGroup> groups;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("groups", it.groups, required);
  }
  bool operator==(const UserSkillGroupsConfig&) const = default;
};

struct SkillSettingsConfig {
  std::vector<std::string> globally_disabled_user_skills;
  std::map<std::string, std::vector<std::string>> globally_disabled_project_skills;

  static void fields(auto& f, auto& it) {
    f("globally_disabled_user_skills", it.globally_disabled_user_skills,
      omit_if(it.globally_disabled_user_skills.empty()));
    f("globally_disabled_project_skills", it.globally_disabled_project_skills,
      omit_if(it.globally_disabled_project_skills.empty()));
  }
  bool operator==(const SkillSettingsConfig&) const = default;
};

struct PluginDeclarationDetails {
  std::string spec;
  std::optional<std::map<std::string, Json>> options;
  std::optional<std::string> base_directory;

  static void fields(auto& f, auto& it) {
    f("spec", it.spec, required);
    f("options", it.options);
    f("baseDirectory", it.base_directory);
  }
  bool operator==(const PluginDeclarationDetails&) const = default;
};

// Its spec alone, or with details.
struct PluginDeclarationConfig : Untagged<std::string, PluginDeclarationDetails> {
  using Untagged::Untagged;
};

}  // namespace brask
