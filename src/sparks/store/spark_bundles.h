// Bundles: a Spark as one file, for another machine. What comes with one is looked at first, and
// gets no rights but those that the user then approves.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "sparks/records/spark.h"
#include "sparks/store/spark_store.h"

namespace brask {

struct SparkBundleFile {
  std::string path;
  std::optional<std::string> sha256;
  std::string content_base64;
  std::uint64_t bytes = 0;
  std::uint32_t mode = 0;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("sha256", it.sha256);
    f("contentBase64", it.content_base64, required);
    f("bytes", it.bytes, required);
    f("mode", it.mode, required);
  }
};

struct SparkBundle {
  std::uint32_t format_version = 1;
  SparkManifest manifest;
  std::vector<SparkBundleFile> files;

  static void fields(auto& f, auto& it) {
    f("formatVersion", it.format_version, required);
    f("manifest", it.manifest, required);
    f("files", it.files, required);
  }
};

// Writes the Spark that the manifest names. The caller holds its lock. Gives what was written, for
// the application.
Json export_bundle(const SparkStore& store, const SparkManifest& manifest,
                   const std::string& archive);

// A bundle that was looked at, and what of it would be installed.
struct ReviewedBundle {
  SparkManifest manifest;
  std::string digest;  // of the file
  std::map<std::string, std::string> contents;
  std::vector<std::string> hosts;  // that its page may reach
  std::uint64_t total_bytes = 0;
  Json review;  // for the user
};

// For any number of tasks. Everything throws Failure.
class SparkBundles {
 public:
  explicit SparkBundles(const SparkStore& store) : store_(store) {}

  // Reads a bundle, and keeps it for half an hour. Gives the id of the review, and the review.
  Json inspect(const std::string& archive);

  // Installs what the review has shown, and never more, also in the place of a Spark that came from
  // another bundle. A review serves once.
  Json install(const std::string& review, const std::vector<SparkPermission>& approved);

  // Removes what is left of installations and deletions that were killed.
  void tidy() const;

 private:
  std::optional<SparkRecord> installed(const std::string& id) const;
  void publish(const ReviewedBundle& bundle) const;
  void replace(const SparkRecord& former, const ReviewedBundle& bundle) const;

  struct Pending {
    ReviewedBundle bundle;
    Deadline until;
  };

  const SparkStore& store_;
  Guarded<std::map<std::string, Pending>> pending_;
};

}  // namespace brask
