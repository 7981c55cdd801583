// SparkStore: the Sparks of the user, a directory each below one root.
//
// "spark.json" is the truth about a Spark. Every save also writes what others look for: the
// sources as files, "meta.json", "manifest.json", "package.json", the page, and a copy of the
// record under its version.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/files/file_lock.h"
#include "settings/project_move.h"
#include "sparks/records/spark.h"

namespace brask {

// The file in the directory of a built-in Spark that says which one it is.
inline constexpr std::string_view kBuiltInMarker = ".builtin-manifest.json";

// How the name of a directory begins whose Spark is being deleted.
inline constexpr std::string_view kDeletedSpark = ".spark-deleted-";

// A page may have stored something after its Spark was deleted. Nobody sees that, and it would keep
// the Spark from coming back.
void remove_late_storage(const std::filesystem::path& directory);

struct InstalledSpark {
  std::string id;  // the name of its directory
  std::filesystem::path directory;
  Json metadata;  // "meta.json", or what stands in for it
};

// For any number of tasks. What reads a Spark and saves it again holds lock() meanwhile, and lets
// go of it before a worker, a model or an agent goes to work. Everything throws Failure.
class SparkStore {
 public:
  explicit SparkStore(const std::filesystem::path& root);

  struct Held {
    KeyedMutex<std::string>::Held turn;
    std::optional<FileLock> directory;  // against other daemons, when the Spark is there
  };
  [[nodiscard]] Held lock(const std::string& id) const;
  // For a new Spark, which never takes the place of another: an id that can't be, or that somebody
  // has, becomes one made of the name.
  [[nodiscard]] Held lock_new(std::string& id, std::string_view name) const;

  const std::filesystem::path& root() const { return root_; }
  // Where the Spark lies, if there is one.
  std::filesystem::path directory(std::string_view id) const;
  // Where it lies; throws when there is none, or a link in its place.
  std::filesystem::path existing_directory(std::string_view id) const;

  std::vector<InstalledSpark> installed() const;

  // As it was saved last, also when "spark.json" is damaged.
  SparkRecord load(const std::string& id) const;
  // The same from a copy of its directory.
  SparkRecord load_from(const std::filesystem::path& directory, const std::string& id) const;

  // `customizes` says that it is the user's own from now on, also if we brought it along: no update
  // of ours may replace it. Sources that somebody has edited as files, and nobody has read yet, get
  // into a snapshot before others take their place.
  void save(const SparkRecord& spark, bool customizes = true) const;

  // The folder of a project has another name: Sparks that were made there find it.
  void follow(const ProjectMove& move) const;

  // What the user has allowed the Spark. For a reviewed one that is what its review says.
  std::vector<SparkPermission> granted(const std::string& id) const;
  // Gives a reviewed Spark the manifest of a copy, with no permission that it lacks now. The caller
  // holds its lock.
  void restore_manifest(const std::string& id, const std::filesystem::path& copy) const;
  // Throws `refusal` unless the Spark has the permission.
  void require(const std::string& id, SparkPermission permission, const std::string& refusal) const;

  // The copies that saves have left, the lowest first.
  std::vector<std::uint32_t> versions(const std::string& id) const;
  // The highest version that the Spark or a copy has: the next one writes over no copy.
  std::uint32_t last_version(const SparkRecord& spark) const;
  SparkRecord load_version(const std::string& id, std::uint32_t version) const;

 private:
  std::optional<SparkRecord> keep_former(const SparkRecord& spark) const;
  void fill_from_files(SparkRecord& spark, const std::filesystem::path& directory) const;

  const std::filesystem::path root_;
  mutable KeyedMutex<std::string> turns_;
};

}  // namespace brask
