// Settings about skills, tools and plugins.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "settings/config/only_checked.h"

namespace brask {

// Describes the sources of skills, the groups that users make of tools and skills, the skills
// switched off, and how a plugin is declared. Sources and plugin details are kept in members for
// use here, while groups and disabled skills are only checked for their form. Their required
// fields make a group without an id, name or list unreadable.
struct SkillMarketSource {
  std::string id = "plumira";
  std::string name = "Plumira";
  std::string provider = "plumira";
  std::string url = "https://plumira.example/";
  bool enabled = true;
  // The name contains "token", so is_sensitive_config_key counts it as a secret and redaction
  // masks it.
  std::string api_token;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("provider", it.provider);
    f("url", it.url);
    f("enabled", it.enabled);
    f("api_token", it.api_token);
  }
};

// Also reads the older form, which had a single source.
struct SkillMarketConfig {
  // One source with its defaults unless others are given; it has no field list of its own.
  std::vector<SkillMarketSource> sources = {SkillMarketSource()};
};

struct UserToolGroup {
  static void fields(auto& f, auto&) {
    only_checked(f, "id", "", required);
    only_checked(f, "name", "", required);
    // Required even when the group is empty: an empty list must be written out.
    only_checked(f, "toolNames", std::vector<std::string>(), required);
  }
};

struct UserToolGroupsConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "version", 1u, required);
    // The element type brings in the field list of UserToolGroup, so one bad group makes the whole
    // record unreadable.
    only_checked(f, "groups", std::vector<UserToolGroup>(), required);
  }
};

struct UserSkillGroup {
  static void fields(auto& f, auto&) {
    only_checked(f, "id", "", required);
    only_checked(f, "name", "", required);
    only_checked(f, "skillKeys", std::vector<std::string>(), required);
  }
};

struct UserSkillGroupsConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "version", 1u, required);
    only_checked(f, "groups", std::vector<UserSkillGroup>(), required);
  }
};

struct SkillSettingsConfig {
  static void fields(auto& f, auto&) {
    using Skills = std::vector<std::string>;
    // The condition is a constant, not a comparison with the default, so leaving it out doesn't
    // depend on the value.
    only_checked(f, "globally_disabled_user_skills", Skills(), omit_if(true));
    only_checked(f, "globally_disabled_project_skills", std::map<std::string, Skills>(),
                 omit_if(true));
  }
};

struct PluginDeclarationDetails {
  std::string spec;
  // Optional, so that missing options differ from an empty map; the values stay raw JSON.
  std::optional<std::map<std::string, Json>> options;
  std::optional<std::string> base_directory;

  static void fields(auto& f, auto& it) {
    f("spec", it.spec, required);
    f("options", it.options);
    f("baseDirectory", it.base_directory);
  }
};

// Its spec alone, or with details.
struct PluginDeclarationConfig : Untagged<std::string, PluginDeclarationDetails> {
  using Untagged::Untagged;
};

}  // namespace brask
