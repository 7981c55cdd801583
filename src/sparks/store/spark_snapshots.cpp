/*
 * Copies the files that make up a Spark into "snapshots/<version>/files", notes their sizes and
 * hashes in "meta.json", and puts them back on demand. Rules about paths decide what belongs to
 * the Spark and what is its user's, and the same rules hold for taking and for restoring. A
 * restore first checks the copies, then takes a snapshot of the present state, and only then
 * changes files. The record is written last when a snapshot is taken, and reading one starts from
 * it.
 */
#include "sparks/store/spark_snapshots.h"

#include <algorithm>
#include <limits>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/case_fold.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sparks/records/names.h"
#include "sparks/store/spark_files.h"
#include "sparks/store/spark_store.h"

template struct brask::RecordCode<brask::SparkSnapshot>;

namespace brask {

namespace fs = std::filesystem;

namespace {

// Noted for each copy and given to each file that is put back. The mode a file has in the Spark
// isn't looked at.
constexpr std::uint32_t kFileMode = 0644;

// The number in "v12-0c3e9a7f".
std::uint32_t revision_of(std::string_view name) {
  // In "v12-0c3e9a7f" the hyphen is at 3, so two characters from 1 on give "12". Names of another
  // form count as 0 and don't raise the highest revision.
  if (!name.starts_with('v')) return 0;
  return parse_number<std::uint32_t>(name.substr(1, name.find('-') - 1)).value_or(0);
}

SparkSnapshot read_snapshot(const fs::path& spark, const std::string& version_id) {
  if (version_id.find('/') != version_id.npos) {
    throw Failure(fill_in("Invalid snapshot version id: '{}'", version_id));
  }
  const auto text = read_spark_file(spark, fill_in("snapshots/{}/meta.json", version_id));
  if (!text) {
    throw Failure(fill_in("Missing snapshot directory '{}'",
                          to_utf8((spark / "snapshots" / version_id).string())));
  }
  auto snapshot = or_say(fill_in("Corrupt Spark snapshot '{}'", version_id),
                         [&] { return parse_record<SparkSnapshot>(*text); });
  // A record that was copied under another version's name, or came along from another Spark, is
  // refused here although it parses.
  if (snapshot.spark_id != spark.filename() || snapshot.version_id != version_id) {
    throw Failure(fill_in("Snapshot '{}' identity does not match its directory", version_id));
  }
  return snapshot;
}

std::vector<std::string> snapshot_names(const fs::path& spark) {
  std::vector<std::string> names;
  if (inspect_spark_entry(spark, "snapshots") == SparkEntry::missing) return names;
  std::error_code error;
  for (fs::directory_iterator at(spark / "snapshots", error), end; !error && at != end;
       at.increment(error)) {
    names.push_back(at->path().filename());
  }
  // An iterator that fails becomes the end, which would pass for a complete list. take_snapshot
  // would then miss revisions and could give one out twice.
  if (error) throw Failure("Cannot list Spark snapshots: " + os_error(error));
  return names;
}

// Whether the first name in the path is one of these, in any letter case.
bool begins_with_one(std::string_view path, std::initializer_list<std::string_view> names) {
  // Only the path is lowered, so the names have to be given in lower case. "Source/main.js" gives
  // "source", and a path without a slash is compared whole.
  const std::string first = to_lower(path.substr(0, path.find('/')));
  return std::ranges::find(names, first) != names.end();
}

// Whether the path belongs to what a Spark is made of. All else in its directory stays there.
bool is_part_of_spark(std::string_view path, std::string_view entry) {
  // The user's data wins over everything before it: an entry that points into "drafts" is still no
  // part of the Spark.
  return (path == entry ||
          begins_with_one(path, {"source", "assets", "spark.json", "meta.json", "manifest.json",
                                 "package.json", "compiled.html"})) &&
         !is_data_of_spark(path);
}

// Where a Spark that came as a bundle has its page.
std::string entry_in(const fs::path& directory) {
  try {
    const auto text = read_spark_file(directory, "manifest.json");
    return text ? parse_record<SparkManifest>(*text).entry : "";
  } catch (const JsonError&) {
    return "";  // somebody has damaged it, and the page lies where all others do
  }
}

using Contents = std::map<std::string, std::string>;  // bytes by paths

// Reads the copies into memory and compares them with the record, so that one bad copy stops a
// restore before anything is written. Where the page lies is taken from the snapshot's own
// manifest, as the present one may name another.
Contents checked_contents(const fs::path& spark, const SparkSnapshot& snapshot) {
  Contents contents;
  const fs::path files = spark / "snapshots" / snapshot.version_id / "files";
  const std::string entry = entry_in(files);
  for (const SparkSnapshotFile& file : snapshot.files) {
    // Whatever a record lists, files that don't belong to a Spark are passed over, so a restore
    // can't write over the user's data.
    if (!is_part_of_spark(file.path, entry)) continue;
    if (!is_safe_spark_relative_path(file.path)) throw UnsafeSparkPath(file.path);
    auto bytes = read_spark_file(files, file.path);
    if (!bytes || bytes->size() != file.bytes || sha256_hex(*bytes) != file.sha256) {
      throw Failure(fill_in("Snapshot content mismatch for '{}'", file.path));
    }
    contents[file.path] = *std::move(bytes);
  }
  return contents;
}

// A directory in the place of a file goes only with what is to go anyway.
void check_removable(const fs::path& spark, const std::string& directory,
                     const std::set<std::string>& removed) {
  for (const auto& entry : fs::recursive_directory_iterator(spark / directory)) {
    const std::string path = entry.path().lexically_relative(spark);
    // is_directory follows links, hence the question about links first: a link to a directory has
    // to be among the removed like a file. Empty directories don't stand in the way.
    if (!entry.is_symlink() && entry.is_directory()) continue;
    if (!removed.contains(path)) throw UnsafeSparkPath(path);
  }
}

}  // namespace

bool is_data_of_spark(std::string_view path) {
  if (begins_with_one(path, {"drafts", "versions", "workspaces", "spark_db.json"})) return true;
  // Asks about each directory on the way, for "a/b/c" about "a" and "a/b", so that whatever lies
  // below a directory of user data is user data as well.
  for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
    if (is_user_data_path(path.substr(0, end))) return true;
  }
  return is_user_data_path(path);
}

// Enters each leading part of each path under its folded name. "Assets/a.png" and "assets/b.png"
// clash at the first part, because one directory has two spellings. "a" and "a/b" clash because
// "a" would be both file and directory, and a path given twice clashes with itself.
void check_distinct(const std::vector<std::string>& paths) {
  // The spelling of each name, and whether it is a directory.
  std::map<std::string, std::pair<std::string, bool>> seen;
  for (const std::string& path : paths) {
    if (!is_safe_spark_relative_path(path)) throw UnsafeSparkPath(path);
    for (std::size_t end = 0; end != path.npos;) {
      end = path.find('/', end + 1);
      const std::pair name(path.substr(0, end), end != path.npos);
      std::string folded;
      fold_case(name.first, folded);
      const auto [known, is_new] = seen.try_emplace(folded, name);
      // Only a directory may come up again, and only in the same spelling.
      if (!is_new && (!name.second || known->second != name)) {
        throw Failure(fill_in("spark snapshot is corrupt at {}: conflicting snapshot paths", path));
      }
    }
  }
}

SparkContents contents_of(const fs::path& spark, std::string entry) {
  SparkContents found;
  if (entry.empty()) entry = entry_in(spark);
  std::error_code error;
  fs::recursive_directory_iterator at(spark, error);
  for (; !error && at != fs::recursive_directory_iterator(); at.increment(error)) {
    const std::string path = at->path().lexically_relative(spark);
    const bool is_directory = at->symlink_status().type() == fs::file_type::directory;
    const bool is_copied = is_safe_spark_relative_path(path) && is_part_of_spark(path, entry);
    // Directories that lead to the page are entered without being part of the Spark. With the
    // entry "web/index.html", "web" is entered and the page found, while "web/notes.txt" goes to
    // the omitted.
    if (is_directory && (is_copied || entry.starts_with(path + "/"))) continue;
    // Such a directory is noted as one name and not entered. "snapshots" is among them, which
    // keeps a snapshot from copying the earlier ones.
    if (is_directory) at.disable_recursion_pending();
    const bool is_file = at->symlink_status().type() == fs::file_type::regular;
    (is_copied && is_file ? found.files : found.omitted).push_back(to_utf8(path));
  }
  if (error) {
    throw Failure(fill_in("Cannot list '{}': {}", to_utf8(spark.string()), os_error(error)));
  }
  // Directories are listed in no certain order, and the content hash of a snapshot depends on the
  // order of the files.
  std::ranges::sort(found.files);
  std::ranges::sort(found.omitted);
  return found;
}

std::vector<SparkSnapshot> list_snapshots(const fs::path& spark) {
  std::vector<SparkSnapshot> all;
  for (const std::string& name : snapshot_names(spark)) {
    attempt<Failure>("sparks", "", [&] { all.push_back(read_snapshot(spark, name)); });
  }
  // By number, since names in falling order would put "v9" before "v12".
  std::ranges::stable_sort(all, std::greater(), &SparkSnapshot::revision);
  return all;
}

SparkSnapshot take_snapshot(const fs::path& spark, const std::string& reason) {
  std::uint32_t revision = 0;
  // Also of those that can't be read, so that no two have the same.
  for (const std::string& name : snapshot_names(spark)) {
    revision = std::max(revision, revision_of(name));
  }
  // One more would wrap around to 0, and the newest snapshot would sort as the oldest.
  if (revision == std::numeric_limits<std::uint32_t>::max()) {
    throw Failure("Spark snapshot revision overflow");
  }
  SparkContents contents = contents_of(spark);
  // Comes before the first write, so that a refusal leaves no unfinished snapshot behind.
  check_distinct(contents.files);
  SparkSnapshot snapshot = {
      .version_id = fill_in("v{}-{}", revision + 1, new_hex_id().substr(0, 8)),
      .spark_id = spark.filename(),
      .revision = revision + 1,
      .reason = reason,
      .created_at_ms = unix_milliseconds(),
      .omitted = std::move(contents.omitted)};
  // Covers a line with path and hash for each file, but neither time nor reason: two snapshots of
  // the same files have the same content hash.
  Sha256 all;
  for (const std::string& path : contents.files) {
    const auto bytes = read_spark_file(spark, path);
    if (!bytes) continue;  // gone meanwhile
    write_spark_file(spark, fill_in("snapshots/{}/files/{}", snapshot.version_id, path), *bytes);
    snapshot.files.push_back({path, sha256_hex(*bytes), bytes->size(), kFileMode});
    snapshot.total_bytes += bytes->size();
    all.add(fill_in("{}:{}\n", path, snapshot.files.back().sha256));
  }
  snapshot.content_hash = to_hex(all.digest());
  // Without this it is none.
  write_spark_file(spark, fill_in("snapshots/{}/meta.json", snapshot.version_id),
                   write_record_pretty(snapshot));
  return snapshot;
}

// Goes through the written paths first and only looks, noting the directories that stand where a
// file is to be. Removing comes before writing, because a file "a" has to be gone before "a/b" can
// be made, and a directory "a" before a file "a".
void replace_spark_files(const fs::path& spark, const Contents& written,
                         const std::set<std::string>& removed) {
  std::vector<std::string> in_the_way;
  // Looking up "a/b" while "a" is still a file would throw, so such paths are skipped when "a" is
  // to be removed.
  for (const auto& [path, bytes] : written) {
    // A file on the way to this one is among those that go.
    if (std::ranges::any_of(removed, [&](auto& file) { return path.starts_with(file + "/"); })) {
      continue;
    }
    if (inspect_spark_entry(spark, path) != SparkEntry::directory) continue;
    check_removable(spark, path, removed);
    in_the_way.push_back(path);
  }

  for (const std::string& path : removed) {
    inspect_spark_entry(spark, path);
    fs::remove(spark / path);
    std::error_code not_empty;
    // Clears away directories that have become empty, from the inside out. After "source/a/b.js"
    // it tries "source/a" and then "source", and stops at the first that still holds something.
    for (fs::path parent = fs::path(path).parent_path(); !parent.empty() && !not_empty;
         parent = parent.parent_path()) {
      fs::remove(spark / parent, not_empty);
    }
  }
  // Only directories can be left in these, as check_removable found nothing else that wasn't to be
  // removed. Some may be gone already, which remove_all accepts.
  for (const std::string& directory : in_the_way) fs::remove_all(spark / directory);
  for (const auto& [path, bytes] : written) {
    write_spark_file(spark, path, bytes, {.mode = kFileMode});
  }
}

fs::path files_of_snapshot(const fs::path& spark, const std::string& version_id) {
  // Called for its checks alone: it throws when the record is missing, damaged or another's. The
  // copies themselves aren't compared with their hashes here.
  read_snapshot(spark, version_id);
  return spark / "snapshots" / version_id / "files";
}

Json restore_snapshot(const fs::path& spark, const std::string& version_id) {
  Contents contents = checked_contents(spark, read_snapshot(spark, version_id));
  std::vector<std::string> restored;
  for (const auto& [path, bytes] : contents) restored.push_back(path);
  check_distinct(restored);

  const SparkSnapshot safety = take_snapshot(spark, "pre-rollback:" + version_id);
  std::set<std::string> removed;
  // Only files that the safety snapshot has copied can be removed, so what it omitted stays. If it
  // holds "source/a.js" and "source/b.js" and the target only the first, "source/b.js" goes.
  for (const SparkSnapshotFile& file : safety.files) {
    if (!contents.contains(file.path)) removed.insert(file.path);
  }
  // Taken out of both sets, so that these records are neither written over nor removed when the
  // target snapshot has none.
  for (const char* record : {"spark.json", "meta.json", "manifest.json"}) {
    contents.erase(record);
    removed.erase(record);
  }
  replace_spark_files(spark, contents, removed);
  return {{"sparkId", spark.filename().native()},
          {"targetVersionId", version_id},
          {"safetyVersionId", safety.version_id},  // what was there before
          {"restoredFiles", JsonArray(restored.begin(), restored.end())},
          {"removedFiles", JsonArray(removed.begin(), removed.end())}};
}

}  // namespace brask
