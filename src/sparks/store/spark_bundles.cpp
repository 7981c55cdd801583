/*
 * Writes Sparks out as bundles, and installs bundles in two steps. export_bundle packs a Spark's
 * files, writes the archive and then tries it as an importer would. inspect reviews an archive and
 * puts the result into pending_ under a new id; install takes it out by that id, so it installs
 * the reviewed bytes from memory, whatever has become of the archive since. publish builds a new
 * Spark in a staging directory and renames it into place, while replace rewrites an installed one.
 * install holds the store's lock for the Spark during either.
 */
#include "sparks/store/spark_bundles.h"

#include <algorithm>
#include <set>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/rename.h"
#include "base/files/replace_file.h"
#include "base/files/unfinished_path.h"
#include "base/json/json_or_null.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "sparks/store/review_bundle.h"
#include "sparks/store/spark_files.h"
#include "sparks/store/spark_snapshots.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kMostReviews = 16;
// Each review keeps its contents in memory. At 8 MiB each, eight fit, and a ninth makes 72 MiB and
// is refused, long before there are 16.
constexpr std::uint64_t kMostReviewed = 64 * 1024 * 1024;
constexpr auto kReviewTime = std::chrono::minutes(30);
// tidy() knows leftovers by this prefix. After a change it would no longer find those with the old
// one.
constexpr std::string_view kStaging = ".spark-import-";

[[noreturn]] void fail_installed(const std::string& id) {
  throw Failure(fill_in("Spark '{}' is already installed", id));
}

void write_manifest(const fs::path& directory, const SparkManifest& manifest) {
  write_spark_file(directory, "manifest.json", write_json_pretty(to_json(manifest)) + "\n");
}

// A directory for one installation, which goes with it.
struct Staging {
  // Lies within the root of the store, so that the rename in publish() stays on one file system,
  // where it is a single step.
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
    // After a successful publish() the Spark itself has already been moved out of here.
    fs::remove_all(path, ignored);
  }
  // A copy would remove the directory while the other still uses it.
  Staging(const Staging&) = delete;
  Staging& operator=(const Staging&) = delete;

  const fs::path path;
};

// Nobody installs these. Both name directories of the maker's, and can be made of the rest.
constexpr std::string_view kMadeForHere[] = {"compiled.html", "meta.json"};

// Where Sparks keep what their users enter. That goes to nobody.
constexpr std::string_view kEntered[] = {"data", "spark.db", "storage.json"};

// The record without what only holds on the maker's machine. Whoever gets the bundle is told by it
// what won't work there.
std::string record_for_others(const std::string& record) {
  Json spark = json_or_null(record);
  // A record that can't be read is replaced, not passed on as it is.
  if (!spark.object()) return "{}";
  for (const auto name : {"workspace_dir", "compiled_html"}) spark.object()->erase(name);
  // The rights to programs and hosts stay in: add_warnings and hosts_in read them where the bundle
  // is imported.
  if (JsonObject* permissions = spark.object("permissions")) permissions->erase("fs");
  return write_json_pretty(spark);
}

}  // namespace

Json export_bundle(const SparkStore& store, const SparkManifest& manifest,
                   const std::string& archive) {
  const fs::path directory = store.existing_directory(manifest.id);
  SparkContents contents = contents_of(directory, manifest.entry);
  // One such name, as editors give to their copies, would spoil the bundle for all who get it.
  const auto unsafe = std::ranges::stable_partition(contents.files, is_safe_bundle_path);
  // The range points into contents.files, so it has to be copied before the erasure makes it
  // invalid.
  contents.omitted.insert(contents.omitted.end(), unsafe.begin(), unsafe.end());
  contents.files.erase(unsafe.begin(), unsafe.end());
  for (const std::string_view name : kMadeForHere) {
    if (std::erase(contents.files, name) > 0) contents.omitted.emplace_back(name);
  }
  std::ranges::sort(contents.omitted);
  check_distinct(contents.files);
  SparkBundle bundle = {.format_version = manifest.format_version, .manifest = manifest};
  std::uint64_t total = 0;
  std::map<std::string, std::string> packed;
  for (const std::string& path : contents.files) {
    auto bytes = read_spark_file(directory, path);
    if (!bytes) throw Failure(fill_in("Expected a regular Spark file: '{}'", path));
    // Comes before the size and the digest are taken, which must fit the shortened record.
    if (path == "spark.json") bytes = record_for_others(*bytes);
    total += bytes->size();
    // The mode is the same for each file, whatever it is on this disk.
    bundle.files.push_back({path, to_hex(sha256(*bytes)), to_base64(*bytes), bytes->size(), 0644});
    packed[path] = *std::move(bytes);
  }
  const std::string text = write_record_pretty(bundle);
  try {
    // A bare file name has an empty parent path, so the path is made absolute first.
    fs::create_directories(fs::absolute(archive).parent_path());
    replace_file(archive, text);
  } catch (const std::system_error& error) {
    throw Failure(fill_in("Failed to write bundle '{}': {}", archive, os_error(error.code())));
  }
  // Needs the archive in place, since it is read back. What it finds becomes warnings: the export
  // counts as done even if nobody can import the result.
  JsonArray warnings = faults_of_bundle(bundle, archive, packed);
  if (std::ranges::find_first_of(contents.omitted, kEntered) != contents.omitted.end()) {
    warnings.push_back("What you have entered in this Spark isn't in the bundle: it stays here");
  }
  return {{"archivePath", archive},
          {"archiveSha256", to_hex(sha256(text))},
          {"manifest", to_json(manifest)},
          {"fileCount", bundle.files.size()},
          {"totalBytes", total},
          {"strippedPaths", JsonArray(contents.omitted.begin(), contents.omitted.end())},
          {"warnings", std::move(warnings)}};
}

Json SparkBundles::inspect(const std::string& archive) {
  ReviewedBundle bundle = review_bundle(archive);
  const fs::path directory = store_.directory(bundle.manifest.id);
  // What can't be installed is no question for the user.
  spark_from(bundle, directory);
  const std::string id = new_uuid();
  // A copy, because the bundle is moved into pending_ below.
  Json review = bundle.review;
  // Only tells the user how things stand now. install() looks again, under the lock.
  if (const auto former = installed(bundle.manifest.id)) {
    JsonArray& warnings = *review.member("warnings").array();
    warnings.insert(
        warnings.begin(),
        former->is_isolated()
            ? fill_in("'{}' takes the place of your Spark '{}', and gets all that it has stored",
                      bundle.manifest.name, former->title())
            : fill_in(
                  "Can't be installed as long as the Spark '{}' is there, which wasn't reviewed",
                  former->title()));
  }
  // Locked only after the slow work of reading and compiling. Expired reviews go first, so that
  // they don't count against the limits.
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
  // The node was taken out under the lock, so of two calls with one id only one gets it. A failure
  // further down uses up the review too.
  if (!taken || taken.mapped().until <= Clock::now()) {
    throw Failure(fill_in("spark import review not found or expired: {}", review));
  }
  const ReviewedBundle& bundle = taken.mapped().bundle;
  const std::string& id = bundle.manifest.id;
  // Held until the end, so that what is found out about the directory still holds when it is
  // written.
  const auto turn = store_.lock(id);
  // Approvals beyond the manifest have no effect, since the rights are made from the manifest
  // alone.
  for (const SparkPermission permission : bundle.manifest.permissions) {
    if (std::ranges::find(approved, permission) == approved.end()) {
      throw Failure(
          fill_in("Spark bundle requires unapproved permission: {}", permission_title(permission)));
    }
  }
  const fs::path directory = store_.directory(id);
  remove_late_storage(directory);
  const auto former = installed(id);
  // Doesn't follow links, so even one that leads nowhere counts as taken. So does a directory
  // without a spark.json, which has no former Spark to replace and therefore fails.
  const bool is_free = fs::symlink_status(directory).type() == fs::file_type::not_found;
  if (!is_free && !(former && former->is_isolated())) fail_installed(id);
  if (former) {
    replace(*former, bundle);
  } else {
    publish(bundle);
  }
  JsonArray files, granted;
  for (const auto& [path, bytes] : bundle.contents) files.push_back(path);
  for (const SparkPermission permission : bundle.manifest.permissions) {
    granted.push_back(to_word(permission));
  }
  return {{"sparkId", id},
          {"installPath", to_utf8(directory.string())},
          {"archiveSha256", bundle.digest},
          {"files", std::move(files)},
          {"permissions", std::move(granted)}};
}

std::optional<SparkRecord> SparkBundles::installed(const std::string& id) const {
  if (!fs::exists(fs::symlink_status(store_.directory(id) / "spark.json"))) return std::nullopt;
  return store_.load(id);
}

void SparkBundles::publish(const ReviewedBundle& bundle) const {
  const std::string& id = bundle.manifest.id;
  const fs::path directory = store_.directory(id);
  // Compiled before anything is on the disk, and for the final directory instead of the staging
  // one.
  const SparkRecord spark = spark_from(bundle, directory);
  const Staging staging(store_.root());
  // Named by the id, because the store made for the staging directory below looks for the Spark
  // under that name.
  fs::create_directory(staging.path / id);
  for (const auto& [path, bytes] : bundle.contents) {
    write_spark_file(staging.path / id, path, bytes);
  }
  write_manifest(staging.path / id, bundle.manifest);
  // It keeps the manifest, which says what was approved.
  SparkStore(staging.path).save(spark);
  try {
    // The Spark appears whole or not at all. Whoever is killed before this leaves only a staging
    // directory.
    rename_to_new(staging.path / id, directory);
  } catch (const std::system_error& error) {
    if (error.code() == std::errc::file_exists) fail_installed(id);
    throw Failure(fill_in("Failed to publish Spark '{}': {}", id, os_error(error.code())));
  }
}

// All that the Spark has stored stays where it is.
void SparkBundles::replace(const SparkRecord& former, const ReviewedBundle& bundle) const {
  const fs::path directory = store_.directory(former.id);
  SparkRecord spark = spark_from(bundle, directory);
  // What belongs to the user's Spark and not to the bundle is carried over. The version has to be
  // set before the next one is begun.
  spark.created_at = former.created_at;
  spark.display_name = former.display_name;
  spark.version = store_.last_version(former);
  begin_next_version(spark, &former.source, false);

  // Has to come before the first write, or it would hold a mixture of both Sparks.
  take_snapshot(directory, "pre-import");
  std::set<std::string> removed;
  for (const std::string& path : contents_of(directory).files) {
    // Only assets are removed: an old "assets/a.png" that the bundle lacks goes, while stored data
    // isn't touched.
    if (path.starts_with("assets/") && !bundle.contents.contains(path)) removed.insert(path);
  }
  // Whoever is killed in the middle leaves a Spark without rights, not one with those of another.
  SparkManifest manifest = bundle.manifest;
  manifest.permissions.clear();
  write_manifest(directory, manifest);
  replace_spark_files(directory, bundle.contents, removed);
  store_.save(spark);
  // Only now do the files and the record match these permissions, so this stays the last step.
  write_manifest(directory, bundle.manifest);
}

void SparkBundles::tidy() const {
  remove_leftovers(store_.root(), kStaging);
  remove_leftovers(store_.root(), kDeletedSpark);
}

}  // namespace brask
