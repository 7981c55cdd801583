// The files of a commit, and their texts.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "search/workspace/build_config.h"
#include "search/workspace/git_blob_reader.h"
#include "search/workspace/git_queries.h"

namespace brask::search {

// Whether the index wants a file of this name: hidden ones only if the configuration says so,
// and never what this program keeps in the repository.
bool is_indexed_path(const BuildConfig& config, std::string_view path);

// What an index can have of a file, as its beginning says.
enum class FileForm {
  text,
  utf16,  // with a mark: no index has such a text
  binary,
};
FileForm form_of(std::string_view beginning);
// Binary when it can't be read.
FileForm form_of_file(const std::filesystem::path& path);

// The files of a commit that the index wants, in git's order. Symbolic links are none: their text
// belongs to another file, and nobody would notice that it changed. Throws as git_queries.h does.
std::vector<CommitFile> commit_files(const BuildConfig& config, const std::string& commit);

// The texts as people have them before their eyes: from the working tree, unless git says that
// it has something else there than the commit, or nothing. For any number of threads.
class CommitTexts {
 public:
  // Asks git what differs. Throws as git_queries.h does.
  CommitTexts(const BuildConfig& config, std::string commit);

  // Nothing for a file that is no text, too large, or neither in the working tree nor surely here:
  // nothing is fetched for an index. Throws as GitBlobReader does.
  std::optional<std::string> read(const std::string& path);

 private:
  std::optional<std::string> read_from_worktree(const std::string& path) const;

  const std::filesystem::path root_;
  const std::uint64_t max_size_;
  const std::string commit_;
  const std::uint64_t started_;  // by the clock of files, before git looked at the working tree
  const std::unordered_set<std::string> changed_;
  const bool is_head_;  // else git has compared with another commit
  const bool has_blobs_;
  GitBlobReaderPool blobs_;
};

}  // namespace brask::search
