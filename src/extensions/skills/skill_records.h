// What is known of a skill: a folder with a file "SKILL.md", which tells an agent how to do
// something.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

// Whether all of the user's projects have it, or one.
enum class SkillLocation { user, project };
constexpr auto words(SkillLocation) { return std::array{"user", "project"}; }

// Says that we have installed a skill, and from where. Stands in its folder.
struct SkillReceipt {
  std::uint32_t version = 1;
  std::string level;
  std::string dir_name;
  std::optional<std::string> installation_id;  // of a marketplace
  std::optional<std::string> local_source;     // the folder that it was copied from

  bool operator==(const SkillReceipt&) const = default;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("level", it.level, required);
    f("dirName", it.dir_name, required);
    f("installationId", it.installation_id, null_when_absent);
    f("localSource", it.local_source);
  }
};

// Says that a skill is a copy of one that another tool has. Stands in its folder, too.
struct SkillImportOrigin {
  std::string fingerprint;  // of its files
  std::string import_id;    // new with every import
  std::uint32_t schema_version = 1;
  std::string source_id;
  std::string source_key;
  std::string source_label;
  std::string source_path;
  std::string source_slot;

  bool operator==(const SkillImportOrigin&) const = default;

  static void fields(auto& f, auto& it) {
    f("fingerprint", it.fingerprint, required);
    f("importId", it.import_id, required);
    f("schemaVersion", it.schema_version, required);
    f("sourceId", it.source_id, required);
    f("sourceKey", it.source_key, required);
    f("sourceLabel", it.source_label, required);
    f("sourcePath", it.source_path, required);
    f("sourceSlot", it.source_slot, required);
  }
};

struct SkillInfo {
  std::string key;  // "user::home.claude::pdf-tools"
  std::string name;
  std::string description;
  std::string path;
  std::string entry_file = "SKILL.md";
  SkillLocation level{};
  std::string source_slot;
  std::string source_id;
  std::string source_label;
  std::optional<std::string> installation_source;
  std::optional<std::string> installation_id;
  std::optional<SkillImportOrigin> import_origin;
  std::string dir_name;
  bool is_builtin = false;
  std::optional<std::string> group_key;
  bool is_shadowed = false;  // an earlier one has the name
  std::optional<std::string> shadowed_by_key;
  bool allow_user_invocation = true;
  std::optional<std::string> argument_hint;

  // The folder, if we have put it there: only then may we remove it. Nobody else is told.
  std::optional<std::filesystem::path> managed_folder;

  static void fields(auto& f, auto& it) {
    f("key", it.key);
    f("name", it.name);
    f("description", it.description);
    f("path", it.path);
    f("entryFile", it.entry_file);
    f("level", it.level);
    f("sourceSlot", it.source_slot);
    f("sourceId", it.source_id);
    f("sourceLabel", it.source_label);
    f("installationSource", it.installation_source);
    f("installationId", it.installation_id);
    f("importOrigin", it.import_origin);
    f("dirName", it.dir_name);
    f("isBuiltin", it.is_builtin);
    f("groupKey", it.group_key, null_when_absent);
    f("isShadowed", it.is_shadowed);
    f("shadowedByKey", it.shadowed_by_key);
    f("allowUserInvocation", it.allow_user_invocation);
    f("argumentHint", it.argument_hint);
  }
};

}  // namespace brask
