/*
 * Reads and writes the state that says where a Spark came from and which updates its user has
 * declined, as a JSON file in the Spark's directory. Loading tells a missing file from a damaged
 * one, and each caller picks what damage means: an exception, "imported", or a file that is set
 * aside. Deleted built-in Sparks are noted apart from that, as marker files below the root.
 */
#include "sparks/store/customization.h"

#include <ranges>

#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "sparks/store/spark_files.h"

template struct brask::RecordCode<brask::SparkCustomization>;

namespace brask {

namespace {

constexpr std::string_view kFile = ".customization.json";
constexpr std::string_view kOldFile = "customization.json";
constexpr std::string_view kDeletedBuiltIns = ".deleted-built-ins";  // a file for each

}  // namespace

bool SparkCustomization::has_declined(std::string_view source_hash, std::uint32_t app_version,
                                      std::int64_t app_updated_at) const {
  // The latest entry for a hash decides, so the search runs from the end and stops at the first
  // match.
  for (const DeclinedBuiltinUpdate& declined : declined_builtin_updates | std::views::reverse) {
    if (declined.source_hash != source_hash) continue;
    // With both values noted, the Spark must still have exactly these: declined at version 3, an
    // update is offered again at version 4. Entries without them go by the draft that was applied
    // last, where none then and none now count as equal.
    if (declined.local_app_version && declined.local_app_updated_at) {
      return declined.local_app_version == app_version &&
             declined.local_app_updated_at == app_updated_at;
    }
    return declined.last_applied_draft_id == last_applied_draft_id;
  }
  return false;
}

SparkCustomization customized_built_in(const std::string& id, std::uint32_t version) {
  return {
      .origin = {.kind = SparkOriginKind::builtin, .builtin_id = id, .builtin_version = version},
      .local_override = true,
      .updated_at = unix_milliseconds()};
}

std::optional<SparkCustomization> load_customization(const std::filesystem::path& directory) {
  // The old name counts only when there is no file by the new one. A damaged new file throws, and
  // doesn't fall back to the old.
  for (const std::string_view name : {kFile, kOldFile}) {
    const auto text = read_spark_file(directory, name);
    if (!text) continue;
    try {
      return parse_record<SparkCustomization>(*text);
    } catch (const JsonError& error) {
      throw DamagedCustomization(fill_in("Corrupt customization metadata: {}", error.what()),
                                 directory / name);
    }
  }
  return std::nullopt;
}

bool is_imported(const std::filesystem::path& directory) {
  try {
    const auto state = load_customization(directory);
    return state && state->origin.kind == SparkOriginKind::imported;
  } catch (const DamagedCustomization&) {
    // Nobody can tell the origin any more, so the stricter answer is given.
    return true;
  }
}

std::optional<SparkCustomization> take_customization(const std::filesystem::path& directory) {
  try {
    return load_customization(directory);
  } catch (const DamagedCustomization& damaged) {
    // Moves the damaged file out of the way before the caller saves a new state.
    set_aside(damaged.file, damaged.what());
    return std::nullopt;
  }
}

void save_customization(const std::filesystem::path& directory, const SparkCustomization& state) {
  // Goes to the new name even if the state was loaded from the old one, which is then no longer
  // read.
  write_spark_file(directory, kFile, write_record_pretty(state));
}

void note_deleted_built_in(const std::filesystem::path& root, std::string_view id) {
  // The file is empty; its name alone says which Spark was deleted.
  write_spark_file(root / kDeletedBuiltIns, id, "");
}

bool is_deleted_built_in(const std::filesystem::path& root, std::string_view id) {
  return std::filesystem::exists(root / kDeletedBuiltIns / id);
}

}  // namespace brask
