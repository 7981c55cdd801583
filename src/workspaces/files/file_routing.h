// FileRouting: finds out, before a file command runs, whose files it is about.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/async/guarded.h"
#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_catalog.h"
#include "workspaces/files/remote_host.h"

namespace brask {

// Hears that the user is about to write these files of this machine, or whatever is in these
// folders. He does so until the result is dropped.
using NoteWriting =
    std::function<std::shared_ptr<void>(const std::vector<std::filesystem::path>& places)>;
// Hears that these files are the user's as they are, whoever has written them: he has staged or
// committed them.
using NoteTaking = std::function<void(const std::vector<std::filesystem::path>& files)>;
// Hears that he has given a file or a folder another name.
using NoteRenaming =
    std::function<void(const std::filesystem::path& from, const std::filesystem::path& to)>;

// For any number of tasks.
class FileRouting {
 public:
  // Without hosts no other machine is ever connected.
  FileRouting(
      const WorkspaceStore& workspaces, const WorkspaceExtState& remote,
      const RemoteHosts* hosts = nullptr,
      NoteWriting note_writing = [](const auto&) { return nullptr; },
      NoteTaking note_taking = [](const auto&) {},
      NoteRenaming note_renaming = [](const auto&, const auto&) {})
      : note_taking(std::move(note_taking)),
        note_renaming(std::move(note_renaming)),
        workspaces_(workspaces),
        remote_(remote),
        hosts_(hosts),
        note_writing_(std::move(note_writing)) {}

  // For each command by which the user writes. Throws Failure where the folder of a project isn't
  // there, as on a disk that was pulled out, or has another name now.
  std::shared_ptr<void> note_writing(const std::vector<std::filesystem::path>& places) const;
  // The file that the user means by one of this machine: what a link names, if both lie in one
  // project. Any other link is replaced by what he writes.
  std::filesystem::path file_to_write(const std::filesystem::path& path) const;
  const NoteTaking note_taking;
  const NoteRenaming note_renaming;

  // Throws Failure when it isn't clear, or can't be found out.
  FileOwner ownership(const Json& request) const;
  // Where the workspace of that id is. Nothing when nobody has written it down.
  std::optional<FileOwner> find_workspace(const std::string& id) const;

  // The workspaces that have a directory of a machine, which is named by its connection unless it's
  // this one. Those of the innermost root around the directory come first.
  std::vector<KnownWorkspace> workspaces_around(const std::string& connection,
                                                const std::string& directory) const;

  // The machine with the files that a request names; null when that is this one. Throws Failure.
  std::unique_ptr<const RemoteHost> machine_of(const Json& request) const;

  // A path of another machine, from its root also where the user has written "~".
  std::string path_there(const std::string& connection, const std::string& path) const {
    return hosts_ ? hosts_->in_home(connection, path) : path;
  }

  // The connections to one machine, by any of them. This machine has none: "".
  std::vector<std::string> ways_to_machine_of(const std::string& connection) const {
    return hosts_ && !connection.empty() ? hosts_->ways_to_machine_of(connection)
                                         : std::vector{connection};
  }

  // What a command does with files of this machine. A relative path in the request is below
  // its "workspacePath".
  using LocalCommand = std::function<Json(const Json& request, const EventBus& events)>;

  // Makes a handler of it, which is called by one of these names. What it does on other machines
  // is a `remote_operation`.
  void add(Router& router, std::initializer_list<const char*> names, const Taking& taking,
           LocalCommand command) const;
  void add(Router& router, std::initializer_list<const char*> names, LocalCommand command) const {
    add(router, names, {}, std::move(command));
  }

  // For commands that read their parameters more leniently, and work on this machine only: the path
  // that the first of these parameters means, or the root of the workspace that the request is
  // about. `params` are all that the request says of its files, as unwrap_file_request() gives it.
  // Both throw Failure when the files are on another machine.
  std::filesystem::path local_path(const std::string& command, const Json& params,
                                   MemberNames names = {"path"}) const;
  std::filesystem::path local_root(const std::string& command, const Json& params,
                                   MemberNames path_names = {"workspacePath",
                                                             "workspace_path"}) const;

 private:
  using Catalog = std::shared_ptr<const FileCatalog>;
  Catalog catalog() const;
  Json call_remote(const std::string& command, const Json& request,
                   const std::string& connection) const;
  FileOwner local_owner(const std::string& command, const Json& params,
                        const std::optional<std::string>& path) const;

  struct Known {
    WorkspaceStore::Catalog workspaces;
    std::optional<JsonFileStamp> remote;
    Catalog catalog;
  };
  const WorkspaceStore& workspaces_;
  const WorkspaceExtState& remote_;
  const RemoteHosts* const hosts_;
  const NoteWriting note_writing_;
  mutable Guarded<Known> known_;
};

// The parameters of a file command. Those that name its workspace may stand around a member
// "request" or in it. Throws Failure.
Json unwrap_file_request(const Json& params);

// A path of this machine, as the disk has it. Relative ones are below `workspace`. Throws Failure.
std::filesystem::path resolve_local_path(std::string_view path,
                                         const std::optional<std::string>& workspace);

// The same for a parameter, by its names; the first one stands in messages unless there is
// another for them.
std::filesystem::path required_local_path(const Json& request, MemberNames names,
                                          std::string_view shown_name = {});

}  // namespace brask
