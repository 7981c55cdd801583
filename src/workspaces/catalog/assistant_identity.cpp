/*
 * Reads the front matter of an assistant's identity file, takes it over into the catalogue record
 * and announces the outcome. Loading tells three cases apart, and the later steps rely on it: no
 * file, a file that says nothing (null), and an object with at least one member. Whether a name
 * from the file may replace the one in the record depends on two notes in the record's metadata:
 * where the present name came from, and what the file said when the user chose it.
 */
#include "workspaces/catalog/assistant_identity.h"

#include <array>

#include "base/containers/add_once.h"
#include "base/files/read_file.h"
#include "base/json/as_list.h"
#include "base/json/first_member.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/utf8.h"
#include "base/yaml/yaml.h"

namespace brask {

namespace {

// Only these are loaded and compared; other front matter is dropped.
constexpr std::array kMembers = {"name", "creature", "vibe", "avatar", "emoji"};
constexpr std::string_view kFileName = "IDENTITY.md";
constexpr const char* kNameThen = "nameInIdentityFile";

std::optional<std::string> read_identity(const std::filesystem::path& path) {
  const std::string what = fill_in("Failed to read identity file '{}'", path.string());
  auto text = or_os_error(what, [&] { return read_file(path); });
  if (text && !is_utf8(*text)) throw Failure(what + ": stream did not contain valid UTF-8");
  return text;
}

}  // namespace

DiskIdentity load_identity_from_workspace_root_sync(const std::filesystem::path& root) {
  const auto text = read_identity(root / kFileName);
  if (!text) return {};
  const Json values = split_front_matter(*text).values;
  JsonObject identity;
  for (const char* name : kMembers) {
    // A member without text is left out, so a file with only such members ends as null and not as
    // an empty object.
    if (const auto value = trimmed_text(values[name])) identity.set(name, *value);
  }
  return identity.empty() ? Json() : Json(std::move(identity));
}

bool is_identity_markdown_path(const std::filesystem::path& path) {
  return equal_ignoring_case(path.filename().native(), kFileName);
}

std::vector<std::string> apply_disk_identity_to_workspace(WorkspaceInfoDto& record,
                                                          const DiskIdentity& file) {
  // Without a file a known identity stays. With neither, both sides below are null and nothing
  // counts as changed.
  if (!record.is_assistant() || (!file && record.identity)) return {};
  const Json before = record.identity.value_or(Json());
  const Json after = file.value_or(Json());

  std::vector<std::string> changed;
  for (const char* name : kMembers) {
    // Both sides are trimmed, so a change of surrounding spaces alone is none.
    if (trimmed_text(before[name]) != trimmed_text(after[name])) changed.push_back(name);
  }
  const auto name = trimmed_text(after["name"]);
  const Json metadata = record.metadata.value_or(Json());
  // What the user has chosen holds until the file gets another name than it had then. Older
  // versions noted that only as the identity, which the user may have replaced since.
  const Json* const then = metadata.find(kNameThen);
  // Say the user chose "Rex" while the file said "Milo". As long as it says "Milo", "Rex" stays;
  // once it says "Otis", the record becomes "Otis".
  const bool may_change = metadata["assistantNameSource"].text() != "custom" ||
                          trimmed_text(then ? *then : before["name"]) != name;
  if (name && may_change && trim(record.name) != *name) {
    record.name = *name;
    // From here on the name counts as the file's, and its next change is taken without asking what
    // the user chose.
    if (metadata.object()) record.metadata->set("assistantNameSource", "identity");
    // The record's name can differ though the identity is the same, and then the loop above hasn't
    // listed it.
    add_once(changed, "name");
  }
  if (!changed.empty()) record.identity = after.is_null() ? std::nullopt : file;
  return changed;
}

void note_name_in_identity_file(WorkspaceInfoDto& record) {
  if (!record.is_assistant() || record.has_remote_identity()) return;
  Json name;
  // If reading fails, the note becomes null, and any name that the file has later counts as a new
  // one.
  attempt<Failure>("workspaces", "", [&] {
    name = load_identity_from_workspace_root_sync(record.root_path).value_or(Json())["name"];
  });
  record.metadata->set(kNameThen, std::move(name));
}

void emit_workspace_identity_changed(const EventBus& events, const WorkspaceInfoDto& record,
                                     const std::vector<std::string>& changed_fields) {
  // The values come from the record as passed, so it has to be the changed one.
  Json payload = {{"workspaceId", record.id},
                  {"workspacePath", record.root_path},
                  {"name", record.name},
                  {"identity", record.identity},
                  {"changedFields", as_list(changed_fields)}};
  const Json metadata = record.metadata.value_or(Json());
  const Json& number = first_member(metadata, {"defaultNameNumber", "default_name_number",
                                               "assistantNameNumber", "assistant_name_number"});
  // The number may be stored under any of four spellings, but goes out under one, and only when it
  // is a natural number.
  if (number.natural()) payload.set("defaultNameNumber", number);
  events.emit("workspace-identity-changed", std::move(payload));
}

}  // namespace brask
