// Snapshots: copies of all that a Spark is made of, to which it can be put back. They lie in its
// directory, and nobody changes them. What the user has in the Spark is not in them, such as files
// that its page has written.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct SparkSnapshotFile {
  std::string path;
  std::string sha256;
  std::uint64_t bytes = 0;
  std::uint32_t mode = 0;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("sha256", it.sha256, required);
    f("bytes", it.bytes, required);
    f("mode", it.mode, required);
  }
};

struct SparkSnapshot {
  std::string version_id;  // "v12-0c3e9a7f", also the name of its directory
  std::string spark_id;
  std::uint32_t revision = 0;
  std::string reason;
  std::string content_hash;
  std::int64_t created_at_ms = 0;
  std::vector<SparkSnapshotFile> files;
  std::vector<std::string> omitted;
  std::uint64_t total_bytes = 0;

  static void fields(auto& f, auto& it) {
    f("versionId", it.version_id, required);
    f("sparkId", it.spark_id, required);
    f("revision", it.revision, required);
    f("reason", it.reason, required);
    f("contentHash", it.content_hash, required);
    f("createdAtMs", it.created_at_ms, required);
    f("files", it.files, required);
    f("omitted", it.omitted, required);
    f("totalBytes", it.total_bytes, required);
  }
};

// What a Spark's directory holds, by relative paths in their order.
struct SparkContents {
  std::vector<std::string> files;    // what the Spark is made of
  std::vector<std::string> omitted;  // links, the user's data, what the store itself notes
};
// Its page may lie anywhere, if it came as a bundle: `entry` says where, or else its manifest.
SparkContents contents_of(const std::filesystem::path& spark, std::string entry = {});

// Whether a path belongs to what a Spark holds for its user, or to its drafts and former versions.
bool is_data_of_spark(std::string_view path);

// Throws when two paths are the same on some disks, or one would be a file and a directory.
void check_distinct(const std::vector<std::string>& paths);

// Writes files, whose bytes stand by their paths, and removes others, also where one takes the
// place of a directory. Throws UnsafeSparkPath, and changes nothing, when more would have to go.
void replace_spark_files(const std::filesystem::path& spark,
                         const std::map<std::string, std::string>& written,
                         const std::set<std::string>& removed);

// All take the directory of a Spark whose lock the caller holds, and throw Failure. One that is
// damaged costs itself only.
std::vector<SparkSnapshot> list_snapshots(const std::filesystem::path& spark);  // the latest first
SparkSnapshot take_snapshot(const std::filesystem::path& spark, const std::string& reason);
// Where the copies of a snapshot lie.
std::filesystem::path files_of_snapshot(const std::filesystem::path& spark,
                                        const std::string& version_id);
// Takes a snapshot of what is there now, and puts back the files of the one that is named, but for
// the records that say what the Spark may do: the caller saves these. Nothing changes when a copy
// isn't what it was. Gives what the application is told of it.
Json restore_snapshot(const std::filesystem::path& spark, const std::string& version_id);

}  // namespace brask
