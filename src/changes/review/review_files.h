// ReviewFiles: the records of one workspace as they lie on disk. The edits of each session have a
// file of their own, so one more costs what its chat holds; "index.json" has the rest.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "base/files/json_file.h"
#include "changes/review/review_records.h"

namespace brask {

// Whoever reads or saves holds the lock of the directory, but for those who only want a look.
class ReviewFiles {
 public:
  explicit ReviewFiles(std::filesystem::path directory) : directory_(std::move(directory)) {}

  static std::filesystem::path edits_path(const std::filesystem::path& directory,
                                          const std::string& session_id);

  // Where a content lies. Earlier versions had them all in one folder.
  static std::filesystem::path content_path(const std::filesystem::path& directory,
                                            const std::string& blob_id);
  static std::filesystem::path content_apart(const std::filesystem::path& directory,
                                             const std::string& blob_id);

  // What files hold that are about to change, until that is on record.
  static std::filesystem::path coming_contents(const std::filesystem::path& directory) {
    return directory / "blobs/coming";
  }

  // Reads what has changed since the last time. Gives what is damaged, which counts as missing, and
  // why. Throws Failure.
  std::map<std::filesystem::path, std::string> read();
  // Writes the edits of these sessions, or removes their files, and writes the rest if
  // `with_index`, or if there is none. Throws Failure.
  void save(std::set<std::string> sessions, bool with_index);

  // Whoever changes it saves that.
  ReviewIndex index;

 private:
  struct Known {
    JsonFileStamp stamp;
    std::string session_id;
  };

  std::filesystem::path index_path() const { return directory_ / "index.json"; }

  const std::filesystem::path directory_;
  std::optional<JsonFileStamp> stamp_;  // of the index
  std::map<std::filesystem::path, Known> edits_;
  bool has_old_edits_ = false;  // in "index.json", where earlier versions had them all
};

}  // namespace brask
