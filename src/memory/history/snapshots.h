// MemorySnapshots: how consolidations found the memories of a directory and left them, so that one
// can be looked at and taken back.
//
// That is a git repository in our own data. It gets copies of the memories: they may have come with
// a project, so no git ever works among them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "base/process/run.h"
#include "memory/files/scope_lock.h"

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

// Whoever changes anything here holds the lock of the memories. Everything throws Failure.
class MemorySnapshots {
 public:
  // `root` has the memories, and `repository` is for their history alone.
  MemorySnapshots(std::filesystem::path root, std::filesystem::path repository)
      : root_(std::move(root)), repository_(std::move(repository)) {}

  // Makes the repository if there is none.
  void prepare() const;

  // The commit's id; nothing when nothing has changed.
  std::optional<std::string> commit(const MemoryScopeLock& files, const std::string& message) const;

  // The full id of a commit of this repository, which may be given by its first digits.
  std::optional<std::string> find(const std::string& id) const;
  MemoryConsolidationDiff diff(const std::string& id) const;
  // Begins a new history if the files had that word in it, such as an entry's id: what was done
  // before can't be taken back then.
  void forget(const std::string& word) const;
  // Nothing when another change was noted since.
  std::optional<std::string> last_consolidation() const;
  // Takes back what a consolidation has changed. What others have changed since must not be in the
  // way.
  MemoryRollbackResult roll_back(const MemoryScopeLock& files, const std::string& id) const;

 private:
  Output git(std::vector<std::string> arguments) const;
  std::string read(const std::string& what, std::vector<std::string> arguments) const;
  bool exists() const;
  std::string head() const;
  void move_earlier() const;
  void remove_old_locks() const;
  std::filesystem::path copies() const { return repository_ / "files"; }
  // Where earlier versions had it, also in a project.
  std::filesystem::path earlier() const { return root_ / ".index/history"; }

  const std::filesystem::path root_, repository_;
};

}  // namespace brask
