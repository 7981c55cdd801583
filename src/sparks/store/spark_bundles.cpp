#include "sparks/store/spark_bundles.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/rename.h"
#include "base/files/replace_file.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sparks/page/compile_page.h"
#include "sparks/store/review_bundle.h"
#include "sparks/store/spark_files.h"
#include "sparks/store/spark_snapshots.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kMostReviews = 16;
constexpr std::uint64_t kMostReviewed = 64 * 1024 * 1024;
constexpr auto kReviewTime = std::chrono::minutes(30);
constexpr std::string_view kStaging = ".spark-import-";

// What a permission opens at first: the Spark may ask for it, and the user says where.
Json rights_of(const std::vector<SparkPermission>& approved) {
  JsonObject rights = {{"node", {{"enabled", false}}}};
  for (const SparkPermission permission : approved) {
    switch (permission) {
      case SparkPermission::fs:
        rights.set("fs", {{"read", JsonArray()}, {"write", JsonArray()}});
        break;
      case SparkPermission::shell:
      case SparkPermission::net:
        rights.set(to_word(permission), {{"allow", JsonArray()}});
        break;
      default:
        rights.set(to_word(permission), true);
    }
  }
  return rights;
}

std::string text_in(const ReviewedBundle& bundle, const std::string& path) {
  const auto file = bundle.contents.find(path);
  if (file == bundle.contents.end()) return "";
  if (!is_utf8(file->second)) {
    throw Failure(fill_in("Invalid UTF-8 in '{}': {}", path, "invalid utf-8 sequence"));
  }
  return file->second;
}

SparkRecord spark_from(const ReviewedBundle& bundle, const fs::path& directory) {
  const SparkManifest& manifest = bundle.manifest;
  SparkRecord spark = {.id = manifest.id,
                       .name = manifest.name,
                       .description = manifest.description.value_or(""),
                       .icon = manifest.icon.value_or(std::string(kSparkIcon)),
                       .version = 1,
                       .created_at = unix_milliseconds(),
                       .permissions = rights_of(manifest.permissions),
                       .runtime_profile = std::string(kMarketStrict)};
  spark.updated_at = spark.created_at;
  spark.source = {.html = text_in(bundle, manifest.entry),
                  .css = text_in(bundle, "source/styles.css"),
                  .ui_js = text_in(bundle, "source/ui.js"),
                  .worker_js = text_in(bundle, "source/worker.js")};
  try {
    spark.compiled_html = compile_spark_page(spark, directory);
  } catch (const Failure& failure) {
    throw Failure(fill_in("Spark failed strict marketplace compilation: {}", failure.what()));
  }
  return spark;
}

// A page may have stored something after its Spark was deleted. Nobody sees that, and it would keep
// the Spark from coming back.
void remove_late_storage(const fs::path& directory) {
  constexpr std::string_view kNames[] = {"storage.json", "storage.json.lock"};
  if (!fs::is_directory(fs::symlink_status(directory))) return;
  for (const fs::directory_entry& entry : fs::directory_iterator(directory)) {
    if (std::ranges::find(kNames, entry.path().filename().string()) == std::end(kNames)) return;
  }
  for (const std::string_view name : kNames) fs::remove(directory / name);
  fs::remove(directory);
}

// A directory for one installation, which goes with it.
struct Staging {
  explicit Staging(const fs::path& root) : path(root / (std::string(kStaging) + new_uuid())) {
    std::error_code error;
    fs::create_directories(root, error);
    if (error) throw Failure("Failed to create Spark installation root: " + os_error(error));
    fs::create_directory(path, error);
    if (error) throw Failure("Failed to create Spark staging directory: " + os_error(error));
    fs::permissions(path, fs::perms::owner_all, error);
  }
  ~Staging() {
    std::error_code ignored;  // tidy() tries again
    fs::remove_all(path, ignored);
  }
  Staging(const Staging&) = delete;
  Staging& operator=(const Staging&) = delete;

  const fs::path path;
};

}  // namespace

Json export_bundle(const SparkStore& store, const SparkManifest& manifest,
                   const std::string& archive) {
  const fs::path directory = store.existing_directory(manifest.id);
  SparkContents contents = contents_of(directory);
  check_distinct(contents.files);
  SparkBundle bundle = {.format_version = manifest.format_version, .manifest = manifest};
  std::uint64_t total = 0;
  for (const std::string& path : contents.files) {
    const auto bytes = read_spark_file(directory, path);
    if (!bytes) throw Failure(fill_in("Expected a regular Spark file: '{}'", path));
    total += bytes->size();
    bundle.files.push_back({path, to_hex(sha256(*bytes)), to_base64(*bytes), bytes->size(), 0644});
  }
  const std::string text = write_record_pretty(bundle);
  try {
    replace_file(archive, text);
  } catch (const std::system_error& error) {
    throw Failure(fill_in("Failed to write bundle '{}': {}", archive, os_error(error.code())));
  }
  return {{"archivePath", archive},
          {"archiveSha256", to_hex(sha256(text))},
          {"manifest", to_json(manifest)},
          {"fileCount", bundle.files.size()},
          {"totalBytes", total},
          {"strippedPaths", JsonArray(contents.omitted.begin(), contents.omitted.end())},
          {"warnings", JsonArray()}};
}

Json SparkBundles::inspect(const std::string& archive) {
  ReviewedBundle bundle = review_bundle(archive);
  const std::string id = new_uuid();
  Json review = bundle.review;
  const auto pending = pending_.lock();
  std::erase_if(*pending, [](const auto& it) { return it.second.until <= Clock::now(); });
  std::uint64_t total = bundle.total_bytes;
  for (const auto& [other, it] : *pending) total += it.bundle.total_bytes;
  if (pending->size() >= kMostReviews || total > kMostReviewed) {
    throw Failure("Too many pending Spark import reviews");
  }
  pending->emplace(id, Pending{std::move(bundle), after(kReviewTime)});
  return {{"reviewId", id}, {"review", std::move(review)}};
}

Json SparkBundles::install(const std::string& review,
                           const std::vector<SparkPermission>& approved) {
  // Whatever becomes of it, it was looked at for this attempt.
  const auto taken = pending_.lock()->extract(review);
  if (!taken || taken.mapped().until <= Clock::now()) {
    throw Failure(fill_in("spark import review not found or expired: {}", review));
  }
  const ReviewedBundle& bundle = taken.mapped().bundle;
  const std::string& id = bundle.manifest.id;
  const auto turn = store_.lock(id);
  for (const SparkPermission permission : bundle.manifest.permissions) {
    if (std::ranges::find(approved, permission) == approved.end()) {
      throw Failure(
          fill_in("Spark bundle requires unapproved permission: {}", permission_title(permission)));
    }
  }
  const fs::path directory = store_.directory(id);
  const std::string installed = fill_in("Spark '{}' is already installed", id);
  remove_late_storage(directory);
  if (fs::symlink_status(directory).type() != fs::file_type::not_found) throw Failure(installed);

  const SparkRecord spark = spark_from(bundle, directory);
  const Staging staging(store_.root());
  fs::create_directory(staging.path / id);
  JsonArray files;
  for (const auto& [path, bytes] : bundle.contents) {
    write_spark_file(staging.path / id, path, bytes);
    files.push_back(path);
  }
  write_spark_file(staging.path / id, "manifest.json",
                   write_json_pretty(to_json(bundle.manifest)) + "\n");
  // It keeps the manifest, which says what was approved.
  SparkStore(staging.path).save(spark);
  try {
    rename_to_new(staging.path / id, directory);
  } catch (const std::system_error& error) {
    if (error.code() == std::errc::file_exists) throw Failure(installed);
    throw Failure(fill_in("Failed to publish Spark '{}': {}", id, os_error(error.code())));
  }
  JsonArray granted;
  for (const SparkPermission permission : bundle.manifest.permissions) {
    granted.push_back(to_word(permission));
  }
  return {{"sparkId", id},
          {"installPath", to_utf8(directory.string())},
          {"archiveSha256", bundle.digest},
          {"files", std::move(files)},
          {"permissions", std::move(granted)}};
}

void SparkBundles::tidy() const {
  std::error_code error;
  for (fs::directory_iterator at(store_.root(), error), end; !error && at != end;
       at.increment(error)) {
    const std::string name = at->path().filename();
    if (!name.starts_with(kStaging) && !name.starts_with(kDeletedSpark)) continue;
    std::error_code ignored;
    // Another daemon may be at it.
    const auto age = fs::file_time_type::clock::now() - at->last_write_time(ignored);
    if (!ignored && age > std::chrono::hours(1)) fs::remove_all(at->path(), ignored);
  }
}

}  // namespace brask
