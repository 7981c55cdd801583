// WorkspaceStore: the owner of "workspace_data.json". Whoever wants to know which workspace
// an id or a path means asks it.
//
//   CatalogUpdate update = workspaces.begin_catalog_update();
//   update.catalog.make_current(id);
//   update.commit();
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/files/json_file.h"
#include "settings/storage_roots.h"
#include "workspaces/catalog/workspace_catalog.h"

namespace brask {

class WorkspaceStore;

// An open change, based on the newest content. All others who change the catalogue wait for
// its end, in other processes too. Dropped without commit() it changes nothing.
class CatalogUpdate {
 public:
  WorkspaceCatalog catalog;

  // Saves what has changed, if anything has. Throws Failure; the file is then as it was.
  void commit();

 private:
  friend class WorkspaceStore;
  CatalogUpdate(WorkspaceStore& store, FairMutex::Held turn);

  WorkspaceStore& store_;
  FairMutex::Held turn_;
  FileLock lock_;
  std::shared_ptr<const WorkspaceCatalog> before_;
  std::optional<std::string> next_start_;
};

// For any number of tasks.
class WorkspaceStore {
 public:
  using Catalog = std::shared_ptr<const WorkspaceCatalog>;

  // Touches nothing yet.
  explicit WorkspaceStore(const StorageRoots& roots);

  const StorageRoots& roots() const { return roots_; }

  // The catalogue as it is now, with this process's own current workspace: each window has another,
  // and the file only says with which one the next start begins. A file that holds none is set
  // aside: its newest good backup takes its place, or else an empty catalogue. Throws Failure when
  // the file can't be read.
  Catalog catalog_snapshot() const;
  CatalogUpdate begin_catalog_update();
  // Rises with every change that this process makes.
  const Watched<std::uint64_t>& revision() const { return revision_; }
  // Hears of what no command has asked for: a workspace has moved, or a backup has taken the place
  // of a damaged catalogue. To be set before anybody uses the store.
  using Tell = std::function<void(const std::optional<std::string>& id, const char* reason)>;
  void when_changed(Tell tell) { tell_ = std::move(tell); }

  // The look-ups below never fail: without a catalogue they find nothing. Ids and
  // names may have white space around them. What they give has its availability looked up.
  std::optional<WorkspaceInfoDto> get_active() const;
  std::optional<WorkspaceInfoDto> find_workspace_any(const std::string& id) const;
  // By its root, to which links may lead. A path inside a workspace isn't found.
  std::optional<WorkspaceInfoDto> find_workspace_by_path(const std::string& path) const;
  // Where workspaces of the catalogue were before they came to this directory, to which links lead
  // from there today. Looks at all their directories, which takes long where a disk doesn't answer.
  std::vector<std::string> former_roots(const std::filesystem::path& directory) const;
  // By id, assistant id or name. "assistant-default" is the one without an assistant id.
  std::optional<WorkspaceInfoDto> find_assistant_workspace(const std::string& key) const;
  // The workspace whose data a workspace shares: for a linked git worktree that of its main
  // one, which need not be in the catalogue; for all others they themselves.
  std::optional<WorkspaceInfoDto> resolve_project_storage_info(const std::string& id) const;

 private:
  friend class CatalogUpdate;
  using CurrentId = std::optional<std::string>;
  struct Known {
    std::optional<JsonFileStamp> stamp;
    Catalog catalog;
    CurrentId next_start;  // what the file has as the current one
  };
  Known load() const;
  // For who has the lock of the file.
  Known load_or_restore() const;
  Catalog catalog_or_null() const;

  const StorageRoots roots_;
  const std::filesystem::path path_;
  FairMutex writers_;
  mutable Guarded<Known> known_;
  mutable Guarded<std::optional<CurrentId>> current_;  // nothing before the file was first read
  Watched<std::uint64_t> revision_;
  Tell tell_ = [](const auto&, const char*) {};
};

}  // namespace brask
