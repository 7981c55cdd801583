// WorkspaceOverlayIndex: an index of what the working tree has over the base snapshot.
//
// It has the text of every file that differs or that the base lacks, and knows which files are
// gone. A search takes whatever it knows about from here, and everything else from the base
// snapshot.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/files/file_lock.h"
#include "search/index/index_engine.h"
#include "search/protocol/status.h"
#include "search/query/index_snapshot_reader.h"
#include "search/workspace/build_config.h"
#include "search/workspace/commit_files.h"
#include "search/workspace/git_queries.h"

namespace brask::search {

// One state of the overlay, for searches.
class OverlaySnapshot {
 public:
  explicit OverlaySnapshot(IndexSnapshotReader reader, std::shared_ptr<const void> stores);

  const IndexSnapshotReader& reader() const { return reader_; }

  const IndexSnapshotReader::Keys& keys() const { return keys_; }

  // The paths of all of these: what a base has there doesn't count.
  const PathSet& paths() const { return paths_; }

 private:
  const std::shared_ptr<const void> stores_;  // that the reader uses
  const IndexSnapshotReader reader_;
  const IndexSnapshotReader::Keys keys_;
  PathSet paths_;
};

// What a refresh has found. It goes together with the snapshot of the same base only.
struct OverlayState {
  std::shared_ptr<const OverlaySnapshot> snapshot;
  protocol::DirtyFileStats dirty_files;  // how many files differ from the base
  // Files and folders of the working tree, relative to it, that are in no index: repositories
  // inside this one, texts in UTF-16, and names that aren't UTF-8. Some may be gone.
  std::vector<std::string> apart;
  std::vector<std::string> too_large;  // files that are left out of every search
};

struct OverlayOptions {
  // So many changes may be lost by a crash; they are found again by the next refresh().
  std::uint64_t max_uncommitted_ops = 256;
  // The overlay starts anew when it has more files than that, and most of them don't differ from
  // the base any more.
  std::size_t max_files_in_vain = 1000;
  // Called when run_requested_merge() has something to do and hadn't before. It may be called
  // on any thread, and must not wait.
  std::function<void()> on_merge_wanted = [] {};
};

// For any number of tasks; those that refresh it take turns. Everything throws AppError, or what
// git_queries.h throws.
//
// Only one process writes an overlay. Others that have the same storage root at the time get
// overlays of their own.
class WorkspaceOverlayIndex {
 public:
  // Goes on with what is there, unless it is damaged.
  WorkspaceOverlayIndex(const BuildConfig& config, std::string repo_id,
                        OverlayOptions options = {});

  // Whether the overlay's files are where they were, and still its own. If not, somebody has
  // deleted them, or is about to delete all around them: refresh() fails, and creates nothing that
  // would be in his way, until take_place() makes new ones.
  bool holds_place() { return known_.lock()->place.is_held(); }
  void take_place();

  // Looks at everything that differs from the commit of `base`, and takes up what has changed.
  // Fails, and creates nothing, when the repository itself is gone. Starts anew when the overlay is
  // damaged.
  // What was found before and is still the same isn't read again. With a scope, absolute paths
  // of files and folders, only what is there is looked at, if `base` is the same as last time.
  using Scope = std::optional<std::vector<std::string>>;
  OverlayState refresh(const IndexSnapshotReader& base, const Scope& scope = {});

  // Gives up all that it has, as when there is no base any more.
  void clear();

  // Writes everything to the disk.
  void checkpoint();

  // Merges what has become too many pieces; false when there was nothing to do. After a
  // failure retry_failed_merge() asks for it again.
  bool run_requested_merge();
  void retry_failed_merge() { request_merge(); }

  protocol::WorkspaceOverlayStatus runtime_stats() const;

 private:
  // Where the overlay lies.
  struct Place {
    std::filesystem::path directory;
    std::optional<FileLock> lock;

    std::filesystem::path lock_path() const { return std::filesystem::path(directory) += ".lock"; }
    bool is_locked() const { return lock && lock->is_at(lock_path()); }
    bool is_held() const;
  };
  struct FileStamp {
    std::uint64_t size = 0;
    std::uint64_t changed_at = 0;  // 0 if it could change again without a new stamp

    bool is_same(const FileStamp& other) const {
      return changed_at != 0 && size == other.size && changed_at == other.changed_at;
    }
  };
  // A file of which no index has a text, so that nobody has to look into it again.
  struct Textless {
    FileStamp stamp;
    FileForm form = FileForm::binary;  // text for one that is too large
  };
  // What one refresh leaves for the next.
  struct Known {
    Place place;
    std::shared_ptr<const OverlaySnapshot> shown;  // nothing before the first
    WorkspaceOverlay source;
    std::map<std::string, bool, std::less<>> base_paths;  // whether the base of that time has them
    // The files of its commit that the base has no text of: binary and large ones, others that
    // weren't there when it was made, and those that had changed just then.
    std::set<std::string, std::less<>> lacking;
    std::map<std::string, Textless> textless;

    // By git, of what belongs in an index.
    enum class Difference { added, modified, deleted };
    std::map<std::string, Difference> differing;
    std::set<std::string> untracked_apart;
    Untold untold;
  };
  using Files = std::map<std::string, bool>;  // and whether there may be one at all

  void claim(Place& place) const;
  void start_anew(Known& known);
  void refresh(Known& known, const IndexSnapshotReader& base, const std::string& commit,
               Scope scope);
  Files ask_git(Known& known, const std::string& commit, const Scope& scope) const;
  void add_former(Files& files, Known& known, const OverlaySnapshot& written,
                  const IndexSnapshotReader& base, const Scope& scope) const;
  void add_lacking(Files& files, const Known& known, const Scope& scope) const;
  void take_up(const Files& files, Known& known, const OverlaySnapshot& written);
  std::optional<std::string> text_of(const std::string& path, const FileStamp& stamp,
                                     std::map<std::string, Textless>& textless) const;
  static std::optional<FileStamp> stamp_of(const std::filesystem::path& root,
                                           const std::filesystem::path& path);
  void publish(Known& known);
  OverlayState state_of(const Known& known) const;

  bool is_in(const Scope& scope, std::string_view path) const;
  // The stores of one life of the overlay. Readers keep them.
  std::shared_ptr<IndexEngine> open_engine(const Place& place) const;
  std::shared_ptr<IndexEngine> engine() const { return *engine_.lock(); }
  std::shared_ptr<const OverlaySnapshot> open_snapshot() const;
  bool has_more_than(const OverlaySnapshot& snapshot) const;
  void request_merge();

  const BuildConfig config_;
  const std::string repo_id_;
  const OverlayOptions options_;
  FairGuarded<Known> known_;
  FairMutex merge_turn_;  // taken after that
  Guarded<std::shared_ptr<IndexEngine>> engine_;
  Guarded<protocol::WorkspaceOverlayStatus> merging_;  // all that it says of merges
};

}  // namespace brask::search
