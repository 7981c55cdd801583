// MemorySnapshots: a private git repository in the directory of a scope, so that a consolidation
// can be looked at and taken back. It knows memory files only, whatever else is there, and has
// nothing to do with a repository of the user's.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "base/process/run.h"

namespace brask {

enum class MemoryFileChangeStatus { added, modified, removed };
constexpr auto words(MemoryFileChangeStatus) { return std::array{"added", "modified", "removed"}; }

struct MemoryConsolidationFile {
  std::string path;
  MemoryFileChangeStatus status{};
  std::string diff;
  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("status", it.status);
    f("diff", it.diff);
  }
};

struct MemoryConsolidationDiff {
  std::string commit_id;
  std::string committed_at;
  std::string summary;
  std::vector<MemoryConsolidationFile> files;
  static void fields(auto& f, auto& it) {
    f("commitId", it.commit_id);
    f("committedAt", it.committed_at);
    f("summary", it.summary);
    f("files", it.files);
  }
};

struct MemoryRollbackResult {
  std::string commit_id;
  std::uint64_t restored_files = 0;
  static void fields(auto& f, auto& it) {
    f("commitId", it.commit_id);
    f("restoredFiles", it.restored_files);
  }
};

// Whoever changes anything here holds the lock of the scope. Everything throws Failure.
class MemorySnapshots {
 public:
  explicit MemorySnapshots(std::filesystem::path root) : root_(std::move(root)) {}

  // Makes the repository if there is none, and gives up a rollback that a crash has left half done.
  void prepare() const;

  // The commit's id; nothing when nothing has changed.
  std::optional<std::string> commit(const std::string& message) const;

  // The full id of a commit of this repository, which may be given by its first digits.
  std::optional<std::string> find(const std::string& id) const;
  MemoryConsolidationDiff diff(const std::string& id) const;
  // Begins a new history if the files had that word in it, such as an entry's id: what was done
  // before can't be taken back then.
  void forget(const std::string& word) const;
  // The consolidation that made the files what they are now; nothing when they have changed since.
  std::optional<std::string> last_consolidation() const;
  // Takes back what a consolidation has changed. What others have changed since must not be in the
  // way.
  MemoryRollbackResult roll_back(const std::string& id) const;

 private:
  Output git(std::vector<std::string> arguments) const;
  Output git(std::vector<std::string> arguments, const std::string& directory) const;
  std::string read(const std::string& what, std::vector<std::string> arguments) const;
  bool exists() const;
  void refuse_links(const std::filesystem::path& repository) const;
  void check_ours() const;
  void keep_programs_out(const std::filesystem::path& repository) const;
  void remove_old_locks() const;
  void abandon_rollback() const;
  bool has_changes() const;
  std::string head() const;
  void take_over_older() const;
  void stage(const std::vector<std::string>& paths, const std::string& directory) const;
  // Of what is staged.
  void commit_paths(const std::string& message, const std::vector<std::string>& paths,
                    const std::string& directory) const;
  std::vector<std::string> files(const std::string& directory) const;
  Failure unavailable(const std::string& why) const;

  const std::filesystem::path root_;
};

}  // namespace brask
