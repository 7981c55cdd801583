/*
 * Weighs what a request says against the registered workspaces and settles on one host, or throws
 * Failure when the statements disagree. Each registration carries a normalised key of its root,
 * and a path belongs to the workspaces with the longest key around it. resolve gathers the IDs,
 * paths and signs of a machine, then goes on by workspace ID or, without one, by the paths; both
 * ways read records through owner_of. with_opened comes before resolve, with the same request, and
 * gives a copy of the catalog that also has fitting directories opened on other machines.
 */
#include "workspaces/files/file_catalog.h"

#include <algorithm>
#include <array>
#include <set>
#include <span>
#include <utility>

#include "base/containers/add_once.h"
#include "base/failure.h"
#include "base/files/is_within.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/text/fill_in.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

using Names = std::span<const char* const>;
using Text = std::optional<std::string>;

// In the lists that go to common_identity, the first name stands for all of them in the message
// about a conflict.
constexpr std::array kWorkspaceId = {"workspaceId", "workspace_id"};
constexpr std::array kWorkspacePath = {"workspacePath", "workspace_path"};
constexpr std::array kConnection = {"connectionId", "connection_id", "remoteConnectionId",
                                    "remote_connection_id"};
constexpr std::array kKind = {"workspaceKind", "workspace_kind"};
// operands_of looks at these names and at the lists of source paths, nowhere else. A path under
// another name would not be checked for its machine.
constexpr std::array kOperands = {"path",
                                  "filePath",
                                  "file_path",
                                  "dirPath",
                                  "dir_path",
                                  "oldPath",
                                  "old_path",
                                  "from",
                                  "sourcePath",
                                  "source_path",
                                  "newPath",
                                  "new_path",
                                  "to",
                                  "destinationPath",
                                  "destination_path",
                                  "rootPath",
                                  "root_path",
                                  "src",
                                  "dst",
                                  "destPath",
                                  "dest_path",
                                  "targetPath",
                                  "target_path",
                                  "targetDirectory",
                                  "target_directory"};

Text root_of(const Json& record) { return deciding_path(record, {"rootPath", "root_path"}); }

// Members that aren't texts are passed over. A text that yields no path stays as "", which join
// turns into the workspace itself: "/w" and "" give "/w/", with the key "/w".
std::vector<std::string> operands_of(const Json& request) {
  std::vector<std::string> operands;
  const auto add = [&](const Json& value) {
    if (value.text()) operands.push_back(path_text(value).value_or(""));
  };
  for (const char* name : kOperands) add(request[name]);
  if (const auto* paths = first_member(request, {"sourcePaths", "source_paths"}).array()) {
    std::ranges::for_each(*paths, add);
  }
  return operands;
}

// The one text that all who say something agree on.
Text common_identity(std::initializer_list<const Json*> places, Names names,
                     bool skip_nulls = false) {
  Text agreed;
  for (const Json* place : places) {
    for (const char* name : names) {
      const Json* value = place->find(name);
      // In a request a null is a fault, as it names an identity without giving one. Records are
      // read with skip_nulls, where a null connection means that there is none.
      if (!value || (skip_nulls && value->is_null())) continue;
      const Text text = trimmed_text(*value);
      if (!text) throw Failure(fill_in("Missing or invalid '{}' identity", name));
      if (agreed && agreed != text) {
        // Names count as one identity across all places: "connectionId" of "c1" beside
        // "connection_id" of "c2" in the remote object ends here.
        throw Failure(fill_in("Conflicting '{}' identities", names.front()));
      }
      agreed = text;
    }
  }
  return agreed;
}

// A member that isn't a text is refused, while a text that yields no path is passed over as if it
// weren't there.
Text workspace_path_of(const Json& request) {
  Text agreed;
  for (const char* name : kWorkspacePath) {
    const Json* value = request.find(name);
    if (!value) continue;
    if (!value->text()) throw Failure("Invalid workspace path");
    const Text path = path_text(*value);
    if (path && agreed && agreed != path) throw Failure("Conflicting workspace paths");
    if (path) agreed = path;
  }
  return agreed;
}

// "localhost" is no other machine, so it gives no sign of SSH.
bool names_ssh_host(const Json& value, MemberNames names) {
  const Text host = filled_deciding_text(value, names);
  return host && host != "localhost";
}

// One sign is enough, whatever the other members say. owner_of looks for contradictions
// afterwards.
bool has_ssh_identity(const Json& record) {
  const Json& remote = record["remote"];
  if (deciding_text(record, {"workspaceKind", "workspace_kind"}) == "remote" ||
      deciding_text(record, {"workspaceType", "workspace_type"}) == "remoteProject" ||
      remote.object() || remote.boolean() == true || record["isRemote"].boolean() == true) {
    return true;
  }
  return std::ranges::any_of(
      std::array{&record, &record["metadata"], &remote}, [](const Json* place) {
        // Anything but null counts, even a value that is no text, so a malformed connection
        // doesn't let a record pass for a local one.
        return std::ranges::any_of(kConnection,
                                   [&](const char* name) { return !(*place)[name].is_null(); }) ||
               names_ssh_host(*place, {"sshHost", "ssh_host"});
      });
}

// Reads host and root out of one record, and throws where they are missing or contradict each
// other, rather than lean to either side.
FileOwner owner_of(const std::string& id, const Json& record, bool known_remote) {
  const auto fail = [&](const char* text) -> Failure { return Failure(fill_in(text, id)); };
  const Text root = root_of(record);
  if (!root) throw fail("Workspace '{}' has no root");
  const Text connection =
      common_identity({&record, &record["metadata"], &record["remote"]}, kConnection, true);
  const Text kind = common_identity({&record}, kKind);

  if (known_remote || has_ssh_identity(record)) {
    // Being remote must not be denied anywhere in the record. One from the remote list with the
    // kind "normal", or with isRemote false, is refused.
    if ((kind && kind != "remote") || record["remote"].boolean() == false ||
        record["isRemote"].boolean() == false) {
      throw fail("Conflicting local and SSH ownership for workspace '{}'");
    }
    // A root like "." can be registered, but asking for that workspace by its ID ends here.
    if (!root->starts_with('/')) throw fail("Invalid SSH root for workspace '{}'");
    if (!connection) throw fail("Remote workspace '{}' has no connection ID");
    return {{connection}, root};
  }
  // No connection can get lost on this way: has_ssh_identity looks for the same names in the same
  // three places, so a record with one has taken the branch above. What remains must have no kind
  // or one of these two.
  const bool is_local = !kind || kind == "assistant" || kind == "normal";
  if (!is_local || !root->starts_with('/')) throw fail("Invalid local workspace '{}'");
  return {{}, root};
}

// Whether the request is for another machine, as far as it says so in any of its ways.
std::optional<bool> wants_ssh(const Json& request, const Text& connection) {
  const auto flag = [&](const char* name, const char* fault) {
    const Json* value = request.find(name);
    // A flag that is there has to be a boolean, so null is refused too. One that is missing says
    // nothing.
    if (value && !value->boolean()) throw Failure(fault);
    return value ? value->boolean() : std::nullopt;
  };
  const auto signal = [](bool there, bool meaning) {
    return there ? std::optional(meaning) : std::nullopt;
  };
  // Each entry is yes, no or silent. An object under "remote" means yes, anything else there must
  // be a boolean. controllerLocal speaks only when it is true, and then for this machine; a false
  // one leaves the question open.
  const std::optional<bool> signals[] = {
      request["remote"].object() ? true : flag("remote", "Invalid remote filesystem identity"),
      flag("isRemote", "Invalid isRemote flag"),
      signal(request["controllerLocal"].boolean() == true, false),
      signal(connection.has_value(), true),
      signal(names_ssh_host(request, {"remoteSshHost", "remote_ssh_host"}), true)};
  std::optional<bool> agreed;
  for (const auto& said : signals) {
    // For example, isRemote false says no and a connection says yes, so the two together are
    // refused.
    if (said && agreed && said != agreed) throw Failure("Conflicting local and SSH identity");
    if (said) agreed = said;
  }
  return agreed;
}

// An empty directory would turn "x" into "/x". Callers therefore join a relative path only when
// they have a workspace.
std::string join(std::string_view directory, const std::string& path) {
  if (path.starts_with('/')) return path;
  return std::string(without_slashes_at_end(directory)) + "/" + path;
}

bool leads_up(std::string_view path) {
  // With a slash added at both ends, one search finds ".." at the start, in the middle and at the
  // end, but not in a name such as "a..b".
  return ("/" + std::string(path) + "/").find("/../") != std::string::npos;
}

}  // namespace

// Keeps a stack of names. For "a/../../b", "a" is pushed and taken back, the second ".." finds
// nothing and stays, and "b" follows: "../b". Links are not followed, since nothing but the text
// is read.
std::string ownership_key(std::string_view path) {
  const bool absolute = path.starts_with('/');
  std::vector<std::string_view> names;
  for (std::size_t begin = 0; begin <= path.size();) {
    // find gives npos behind the last slash; cut down to the size, the addition below can't wrap
    // around, and the loop ends.
    const std::size_t end = std::min(path.find('/', begin), path.size());
    const std::string_view name = path.substr(begin, end - begin);
    begin = end + 1;
    if (name.empty() || name == ".") continue;
    if (name != "..") {
      // A ".." takes back the name before it, but not another "..". With none left, a relative
      // path keeps it, while an absolute one drops it, as nothing lies above "/".
      names.push_back(name);
    } else if (!names.empty() && names.back() != "..") {
      names.pop_back();
    } else if (!absolute) {
      names.push_back(name);
    }
  }
  std::string key = absolute ? "/" : "";
  for (const std::string_view name : names) {
    // The key "/" already ends with a slash, so the first name gets no second one. No key but "/"
    // itself ends with a slash.
    if (!key.empty() && !key.ends_with('/')) key += '/';
    key += name;
  }
  return key;
}

void FileCatalog::add(std::string id, Json record, bool known_remote) {
  // Has to come before the record is moved away. A missing root and a root of "." both give an
  // empty key, and host_of tells them apart.
  std::string key = ownership_key(root_of(record).value_or(""));
  // Shared and constant, so a copy of the catalog, as with_opened makes one, copies pointers and
  // not records.
  registrations_.push_back(std::make_shared<const Registration>(std::move(id), std::move(record),
                                                                known_remote, std::move(key)));
}

bool FileCatalog::has_workspace(std::string_view id) const {
  return std::ranges::any_of(registrations_, [&](const auto& it) { return it->id == id; });
}

// The ID may be registered several times, so all of its registrations are read. They have to agree
// on host and root, and one that is malformed fails the whole lookup.
FileOwner FileCatalog::workspace(const std::string& id) const {
  std::optional<FileOwner> found;
  for (const auto& it : registrations_) {
    if (it->id != id) continue;
    const FileOwner owner = owner_of(it->id, it->record, it->known_remote);
    if (found && (found->host != owner.host || found->root != owner.root)) {
      throw Failure(fill_in("Conflicting workspace registrations for '{}'", id));
    }
    found = owner;
  }
  if (!found) throw Failure(fill_in("Unknown workspace ID '{}'", id));
  return *found;
}

// The host of the innermost workspace that the path lies in; nothing when it lies in none.
std::optional<FileHost> FileCatalog::host_of(std::string_view path,
                                             const std::optional<FileHost>& wanted) const {
  const std::filesystem::path key = ownership_key(path);
  std::size_t depth = 0;
  std::vector<const Registration*> innermost;
  for (const auto& it : registrations_) {
    // A record without any root could be around every path, so no lookup by path goes on while
    // there is one.
    if (it->root_key.empty()) {
      if (!root_of(it->record)) throw Failure("Invalid registered workspace root");
      continue;  // "." on another machine, into which no path leads
    }
    // All keys that get past this are around the same path, so the longer one is the deeper. For
    // "/w/sub/x" the key "/w" has 2 characters and "/w/sub" has 6: the longer one clears the list,
    // an equal one joins it.
    if (!is_within(key, it->root_key) || it->root_key.size() < depth) continue;
    if (it->root_key.size() > depth) innermost.clear();
    depth = it->root_key.size();
    innermost.push_back(it.get());
  }
  if (innermost.empty()) {
    // With some workspaces unread, a path in none of the others is refused even if the request
    // says it is local. Only a named connection lets it through.
    if (fault_ && !(wanted && wanted->connection)) throw Failure(*fault_);
    return std::nullopt;
  }

  std::vector<FileHost> hosts;
  for (const Registration* it : innermost) {
    // Only the innermost records are examined, so a malformed one elsewhere doesn't get in the
    // way. Several lists with the same host count as one.
    const FileHost host = owner_of(it->id, it->record, it->known_remote).host;
    add_once(hosts, host);
  }
  if (wanted && std::ranges::find(hosts, *wanted) == hosts.end()) {
    throw Failure("Requested host conflicts with registered workspace");
  }
  // Without a wanted host nothing can choose between two machines that have the same root.
  if (!wanted && hosts.size() > 1) {
    throw Failure("Ambiguous filesystem host: supply a workspace ID or SSH connection");
  }
  return wanted ? wanted : hosts.front();
}

std::vector<KnownWorkspace> FileCatalog::around(const FileHost& host,
                                                std::string_view directory) const {
  const std::filesystem::path key = ownership_key(directory);
  std::vector<KnownWorkspace> all;
  for (const auto& it : registrations_) {
    if (it->id.empty() || it->root_key.empty() || !is_within(key, it->root_key)) continue;
    try {
      if (owner_of(it->id, it->record, it->known_remote).host != host) continue;
    } catch (const Failure&) {
      continue;  // nobody can tell where it is
    }
    // The root handed out is the normalised key, not the text of the record.
    all.push_back({it->id, it->root_key});
  }
  // Longer keys are deeper, as all of them are around one directory. Equal roots stay in the order
  // of registration.
  std::ranges::stable_sort(all, std::greater(), [](const auto& it) { return it.root.size(); });
  return all;
}

FileCatalog FileCatalog::with_opened(const std::vector<OpenedRemoteDirectory>& opened,
                                     const Json& request, const std::string& ours) const {
  FileCatalog all = *this;
  const Json& remote = request["remote"];
  // Read in the same way as in resolve, so a request that contradicts itself in these already
  // fails here.
  const Text id = common_identity({&request, &remote}, kWorkspaceId);
  const Text workspace = workspace_path_of(request);
  const Text connection = common_identity({&request, &remote}, kConnection);
  // Who names a connection alone means whatever is there.
  if (opened.empty() || (connection && !id && !workspace)) return all;

  std::set<std::string> paths;
  for (const std::string& operand : operands_of(request)) {
    // A relative operand has a place only under an absolute workspace path; otherwise it is left
    // out. The set keeps each place once.
    if (operand.starts_with('/') || workspace.value_or("").starts_with('/')) {
      paths.insert(ownership_key(join(workspace.value_or(""), operand)));
    }
  }
  // Registered as known to be remote. One without an ID gets an empty one, which around leaves
  // out.
  const auto add = [&](const OpenedRemoteDirectory& it) {
    all.add(it.workspace_id.value_or(""), {{"rootPath", it.path}, {"connectionId", it.connection}},
            true);
  };
  const auto active = std::ranges::find(opened, true, &OpenedRemoteDirectory::is_active);
  // The active directory comes in without a look at whether it holds the paths; host_of does that
  // later. With an ID the search by paths is skipped.
  if (active != opened.end() && (id || !paths.empty())) add(*active);
  if (id) return all;

  for (const std::string& path : paths) {
    if (is_within(path, ownership_key(ours))) continue;
    // The same search for the longest root as in host_of, here among the opened directories.
    std::size_t depth = 0;
    std::vector<const OpenedRemoteDirectory*> innermost;
    for (const OpenedRemoteDirectory& it : opened) {
      const std::string root = ownership_key(it.path);
      // One that was opened long ago isn't meant in a workspace of this machine.
      const bool is_here =
          !it.is_connected && std::ranges::any_of(registrations_, [&](const auto& known) {
            // Neither a registration from the remote list nor one with a sign of SSH makes a place
            // one of this machine.
            return !known->known_remote && !has_ssh_identity(known->record) &&
                   is_within(root, known->root_key);
          });
      if (is_here || (connection && it.connection != connection) || !is_within(path, root) ||
          root.size() < depth) {
        continue;
      }
      if (root.size() > depth) innermost.clear();
      depth = root.size();
      innermost.push_back(&it);
    }
    // Who is connected now comes before those who were once.
    if (std::ranges::any_of(innermost, &OpenedRemoteDirectory::is_connected)) {
      // The active one stays as well, even if it isn't connected.
      std::erase_if(innermost, [](const auto* it) { return !it->is_connected && !it->is_active; });
    }
    if (innermost.size() > 1) {
      // Of several, those on the active connection stay. Without an active one all of them go, and
      // the path is refused.
      std::erase_if(innermost, [&](const auto* it) {
        return active == opened.end() || it->connection != active->connection;
      });
      if (innermost.empty()) {
        throw Failure("Ambiguous live SSH workspace; provide a workspace ID and connection");
      }
    }
    // This may be the active one a second time. That does no harm: equal hosts count once, and
    // registrations under one ID may repeat if they agree.
    if (!innermost.empty()) add(*innermost.front());
  }
  return all;
}

FileOwner FileCatalog::resolve(const Json& request, const IsTree& is_tree) const {
  const Json& remote = request["remote"];
  const Text id = common_identity({&request, &remote}, kWorkspaceId);
  const Text path = workspace_path_of(request);
  const Text connection = common_identity({&request, &remote}, kConnection);
  const std::optional<bool> ssh = wants_ssh(request, connection);

  std::optional<FileHost> wanted;
  // When the request says it is local, wants_ssh has made sure that there is no connection, so
  // this is then the host without one. A request that is remote but names no connection leaves it
  // empty.
  if (connection || ssh == false) wanted = FileHost{connection};
  FileOwner owner = id ? resolve_in_workspace(*id, path, request, is_tree)
                       : resolve_by_paths(path, wanted, request);
  // Catches what the two ways leave open: a workspace ID whose host isn't the wanted one, and a
  // request for SSH that ended on this machine.
  if ((wanted && wanted != owner.host) || (ssh && ssh != owner.host.connection.has_value())) {
    throw Failure("Missing or conflicting SSH workspace connection");
  }
  return owner;
}

FileOwner FileCatalog::resolve_in_workspace(const std::string& id, const Text& path,
                                            const Json& request, const IsTree& is_tree) const {
  FileOwner owner = workspace(id);
  // Compared by key, so "/w/" fits the root "/w". Another directory is accepted only on this
  // machine and only if is_tree confirms it; without that function it is a conflict.
  if (path && ownership_key(*path) != ownership_key(*owner.root)) {
    if (owner.host.connection || !is_tree || !is_tree(*owner.root, *path)) {
      throw Failure("Workspace ID and workspace path conflict");
    }
    // From here on relative operands count from that working tree, so this has to come before the
    // key below.
    owner.root = path;
  }
  const std::string root = ownership_key(*owner.root);
  // Other places are fine, unless they belong to another machine.
  for (const std::string& operand : operands_of(request)) {
    const std::string place = join(*owner.root, operand);
    // Called for its exceptions, the result isn't needed. What lies inside the root isn't looked
    // up, even if another workspace is nested there. From "/w", "../srv/x" becomes "/w/../srv/x",
    // with the key "/srv/x", and has to fit the owner's host.
    if (!is_within(ownership_key(place), root)) host_of(place, owner.host);
  }
  return owner;
}

FileOwner FileCatalog::resolve_by_paths(const Text& workspace,
                                        const std::optional<FileHost>& wanted,
                                        const Json& request) const {
  const auto operands = operands_of(request);
  const auto owner = workspace ? host_of(*workspace, wanted) : std::nullopt;
  std::optional<FileHost> expected = owner ? owner : wanted;
  // Where ".." ends up depends on a place that nobody has named, so some host must be known by
  // now, from the workspace path or from the request.
  if (!expected && (leads_up(workspace.value_or("")) || std::ranges::any_of(operands, leads_up))) {
    throw Failure("Unscoped parent-relative operand requires a filesystem owner");
  }
  // Who names a connection alone means whatever is there.
  const bool looks_up = owner || !wanted || !wanted->connection;
  for (const std::string& operand : operands) {
    // A relative operand without a workspace path tells nothing about a machine.
    if (!looks_up || (!operand.starts_with('/') && !workspace)) continue;
    const auto found = host_of(join(workspace.value_or(""), operand), owner ? owner : wanted);
    // A path in no registered workspace goes with the workspace path's host, or else counts as
    // this machine's. The first operand sets what the later ones must match: "/w/a" here and
    // "/w/sub/a" on a connection can't go together.
    const FileHost host = found.value_or(owner.value_or(FileHost()));
    if (expected && expected != host) {
      throw Failure("Operands belong to different filesystem hosts");
    }
    expected = host;
  }
  // When nothing has named a host, it is this machine. The root is the workspace path of the
  // request, and missing if that gave none.
  return {expected.value_or(FileHost()), workspace};
}

}  // namespace brask
