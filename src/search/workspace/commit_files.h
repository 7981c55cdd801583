// CommitFiles: the texts of a commit, read from the working tree where it has the same.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "search/workspace/build_config.h"
#include "search/workspace/git_blob_reader.h"

namespace brask::search {

struct CommitFile {
  std::string path;       // within the repository
  std::string object_id;  // of its content, in git
  std::uint64_t size = 0;
  bool changed = false;  // the working tree has another one
};

// Whether the index wants a file of this name: hidden ones only if the configuration says so,
// and never what this program keeps in the repository.
bool is_indexed_path(const BuildConfig& config, std::string_view path);

// Whether a file that begins like this is no text.
bool is_binary(std::string_view bytes);

// For any number of threads.
class CommitFiles {
 public:
  // Asks git for the files. Throws as git_queries.h does.
  CommitFiles(const BuildConfig& config, std::string commit);

  // Those that the index wants, in git's order. Symbolic links are none: their text belongs to
  // another file, and nobody would notice that it changed.
  const std::vector<CommitFile>& list() const { return files_; }

  // Nothing for a file that is no text. Throws as GitBlobReader does.
  std::optional<std::string> read_text(const CommitFile& file);

 private:
  bool read_from_worktree(const CommitFile& file, std::string& text) const;

  const std::filesystem::path root_;
  const std::string commit_;
  const std::uint64_t started_;  // by the clock of files, before git looked at the working tree
  std::vector<CommitFile> files_;
  GitBlobReaderPool blobs_;
};

}  // namespace brask::search
