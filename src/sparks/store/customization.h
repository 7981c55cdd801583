// Where a Spark came from, and whether it is the user's own by now: ".customization.json".
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

enum class SparkOriginKind { builtin, imported, user_created, market };
constexpr auto words(SparkOriginKind) {
  return std::array{"builtin", "imported", "user_created", "market"};
}

struct SparkOrigin {
  SparkOriginKind kind = SparkOriginKind::builtin;
  std::optional<std::string> builtin_id;
  std::optional<std::uint32_t> builtin_version;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind, required);
    f("builtin_id", it.builtin_id, null_when_absent);
    f("builtin_version", it.builtin_version, null_when_absent);
  }
};

struct DeclinedBuiltinUpdate {
  std::uint32_t builtin_version = 0;
  std::string source_hash;
  std::int64_t declined_at = 0;
  // What the Spark was like then.
  std::optional<std::uint32_t> local_app_version;
  std::optional<std::int64_t> local_app_updated_at;
  std::optional<std::string> last_applied_draft_id;

  static void fields(auto& f, auto& it) {
    f("builtin_version", it.builtin_version, required);
    f("source_hash", it.source_hash, required);
    f("declined_at", it.declined_at, required);
    f("local_app_version", it.local_app_version, null_when_absent);
    f("local_app_updated_at", it.local_app_updated_at, null_when_absent);
    f("last_applied_draft_id", it.last_applied_draft_id, null_when_absent);
  }
};

struct SparkCustomization {
  SparkOrigin origin;
  bool local_override = false;  // no newer version may be installed over it
  std::optional<std::string> last_applied_draft_id;
  std::optional<Json> available_builtin_update;  // its version, its hash, and since when
  std::vector<DeclinedBuiltinUpdate> declined_builtin_updates;
  std::int64_t updated_at = 0;
  JsonObject extra;

  static void fields(auto& f, auto& it) {
    f("origin", it.origin, required);
    f("local_override", it.local_override, required);
    f("last_applied_draft_id", it.last_applied_draft_id, null_when_absent);
    f("available_builtin_update", it.available_builtin_update, null_when_absent);
    f("declined_builtin_updates", it.declined_builtin_updates);
    f("updated_at", it.updated_at, required);
    f.others(it.extra);
  }

  // Whether the user has declined that update, and the Spark is still as it was then.
  bool has_declined(std::string_view source_hash, std::uint32_t app_version,
                    std::int64_t app_updated_at) const;
};

// For a built-in Spark that is the user's own from now on.
SparkCustomization customized_built_in(const std::string& id, std::uint32_t version);

// Nothing when the Spark has none. Throws DamagedCustomization when it can't be read: nobody knows
// then what is the user's own.
struct DamagedCustomization : Failure {
  DamagedCustomization(const std::string& why, std::filesystem::path at)
      : Failure(why), file(std::move(at)) {}
  const std::filesystem::path file;
};
std::optional<SparkCustomization> load_customization(const std::filesystem::path& directory);
// Whether the Spark came from somebody else's folder. One that nobody knows of counts as such.
bool is_imported(const std::filesystem::path& directory);
// Loads the state for whoever saves it next: a damaged one is set aside, and counts as none.
std::optional<SparkCustomization> take_customization(const std::filesystem::path& directory);
void save_customization(const std::filesystem::path& directory, const SparkCustomization& state);

// Below the Sparks' root it is noted which of ours the user has deleted, so that none comes back.
void note_deleted_built_in(const std::filesystem::path& root, std::string_view id);
bool is_deleted_built_in(const std::filesystem::path& root, std::string_view id);

}  // namespace brask
