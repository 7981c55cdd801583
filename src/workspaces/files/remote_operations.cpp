/*
 * A command name is looked up in one table, and the function found there turns the request into a
 * closure that owns its paths and flags and waits for a host. Bad parameters therefore fail while
 * the operation is being built, and failures of the host come only when it is run. Paths go
 * through path_of first, so a host gets absolute ones. Operations that only change something
 * answer with an empty Json, the others with content, a flag, metadata or nodes.
 */
#include "workspaces/files/remote_operations.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <tuple>

#include "base/json/path_text.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/without_slashes.h"
#include "workspaces/files/list_directory.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

const MemberNames kPath = {"path", "filePath", "file_path", "dirPath", "dir_path"};

// Refuses forms that are no POSIX path: a zero byte anywhere and, unless the path begins with a
// slash, a leading backslash, a colon as second character as in "C:\a", or "://". An absolute path
// is returned as it is and needs no root. "src/a.cpp" with the root "/home/me/" gives
// "/home/me/src/a.cpp"; without an absolute root it fails, as there is nothing to put it below.
std::string path_of(const Json& request, MemberNames names = kPath) {
  const std::string path = required_path(request, names);
  const bool is_absolute = path.starts_with('/');
  if (path.find('\0') != path.npos ||
      (!is_absolute &&
       (path.starts_with('\\') || path.substr(1, 1) == ":" || path.find("://") != path.npos))) {
    throw Failure("Expected a POSIX path for SSH file operation");
  }
  if (is_absolute) return path;
  const std::string root = deciding_path(request, {"workspacePath", "workspace_path"}).value_or("");
  if (!root.starts_with('/')) throw Failure("Relative SSH path requires an absolute remote root");
  return std::string(without_slashes_at_end(root)) + "/" + path;
}

// Cuts at the last slash: "/a/b.txt" asks for "/a". For "/b.txt" the slash is at 0 and nothing is
// made, as the root needs no making.
void make_parent(const RemoteHost& host, const std::string& path) {
  const std::size_t end = path.rfind('/');
  if (end != path.npos && end > 0) host.make_directory(path.substr(0, end), true);
}

RemoteOperation read(const Json& request) {
  return [path = path_of(request), as_base64 = request["encoding"].text() == "base64"](
             const RemoteHost& host) { return encode_file_content(host.read(path), as_base64); };
}

RemoteOperation write(const Json& request) {
  const std::string path = path_of(request);
  const auto content = request["content"].text();
  // Only missing content is an error here; an empty text is a valid way to empty a file.
  if (!content) throw Failure("Missing 'content' parameter");
  // No hash and an empty hash stay different on the way to the host, since write_file_checked also
  // gives them different meanings.
  std::optional<std::string> hash;
  if (const auto given = deciding_text(request, {"expectedHash", "expected_hash"})) hash = *given;
  return [path, content = std::string(*content), hash](const RemoteHost& host) {
    host.write(path, content, hash);
    return Json();
  };
}

RemoteOperation create(const Json& request) {
  // Unlike in write, missing content makes an empty file. Without a true "overwrite" the host's
  // create is used instead of its write.
  return [path = path_of(request), content = std::string(request["content"].text().value_or("")),
          replaces = request["overwrite"].boolean() == true](const RemoteHost& host) {
    replaces ? host.write(path, content, std::nullopt) : host.create(path, content);
    return Json();
  };
}

RemoteOperation create_directory(const Json& request) {
  return [path = path_of(request)](const RemoteHost& host) {
    host.make_directory(path, true);
    return Json();
  };
}

RemoteOperation delete_file(const Json& request) {
  return [path = path_of(request)](const RemoteHost& host) {
    host.remove_file(path);
    return Json();
  };
}

RemoteOperation delete_directory(const Json& request) {
  return [path = path_of(request),
          recursive = request["recursive"].boolean() == true](const RemoteHost& host) {
    host.remove_directory(path, recursive);
    return Json();
  };
}

RemoteOperation rename(const Json& request) {
  return [from = path_of(request, {"oldPath", "old_path", "from", "sourcePath", "source_path"}),
          to = path_of(request, {"newPath", "new_path", "to", "destinationPath",
                                 "destination_path"})](const RemoteHost& host) {
    // Comes before the move, so that a destination in a directory that doesn't exist yet has
    // somewhere to go.
    make_parent(host, to);
    host.rename(from, to);
    return Json();
  };
}

RemoteOperation exists(const Json& request) {
  return [path = path_of(request)](const RemoteHost& host) { return Json(host.exists(path)); };
}

RemoteOperation metadata(const Json& request) {
  return [path = path_of(request)](const RemoteHost& host) {
    const auto entry = host.look_at(path);
    if (!entry) throw Failure("Remote file does not exist: " + path);
    // A time or size that the host doesn't give becomes 0, and a directory reports size 0 even
    // when the host gives one.
    return Json{{"path", path},
                {"modified", entry->modified.value_or(0) * 1000},
                {"size", entry->is_dir ? 0 : entry->size.value_or(0)},
                {"isFile", entry->is_file},
                {"isDir", entry->is_dir},
                {"isSymlink", entry->is_symlink},
                {"isRemote", true}};
  };
}

std::vector<ExplorerNodeDto> children_of(const RemoteHost& host, const std::string& path) {
  std::vector<ExplorerNodeDto> nodes;
  for (RemoteFileEntry& entry : host.list(path)) {
    ExplorerNodeDto node{
        .path = std::move(entry.path), .name = std::move(entry.name), .is_directory = entry.is_dir};
    if (!entry.is_dir) {
      node.size = entry.size;
      // Takes the name from the node, because the entry's own was moved out above.
      node.extension = file_extension(node.name);
    }
    if (entry.modified) node.last_modified = *entry.modified;
    nodes.push_back(std::move(node));
  }
  // False sorts before true, so directories come first. Then case is ignored, and the exact name
  // settles names that differ in case only: the directory "src" and the files "Makefile" and
  // "a.txt" come out as src, a.txt, Makefile.
  std::ranges::sort(nodes, {}, [](const ExplorerNodeDto& node) {
    return std::tuple(!node.is_directory, to_lower(node.name), node.name);
  });
  return nodes;
}

RemoteOperation list(const Json& request) {
  return [path = path_of(request)](const RemoteHost& host) {
    return to_json(children_of(host, path));
  };
}

RemoteOperation list_page(const Json& request) {
  return [path = path_of(request), range = PageRange::of(request)](const RemoteHost& host) {
    DirectoryPage page{.children = children_of(host, path)};
    // Taken before the cut, so it counts the whole directory and not the page. Both numbers are
    // clamped to it, as drop and take need counts that fit a signed type. Of 10 children, offset 8
    // and limit 5 give the last 2, and offset 50 gives none.
    page.total = page.children.size();
    const auto rest = page.children | std::views::drop(std::min(range.offset, page.total)) |
                      std::views::take(std::min(range.limit, page.total));
    // The view reads from page.children, so a separate vector is filled before the old one is
    // replaced.
    page.children = std::vector(rest.begin(), rest.end());
    return to_json(page, range);
  };
}

const std::map<std::string, RemoteOperation (*)(const Json&), std::less<>> kOperations = {
    {"read_file_content", read},       {"write_file_content", write},
    {"create_file", create},           {"create_directory", create_directory},
    {"delete_file", delete_file},      {"delete_directory", delete_directory},
    {"rename_file", rename},           {"check_file_exists", exists},
    {"check_path_exists", exists},     {"get_file_metadata", metadata},
    {"explorer_get_children", list},   {"get_directory_children", list},
    {"list_directory_children", list}, {"get_directory_children_paginated", list_page},
};

}  // namespace

// The name must match a table entry exactly. The parameters are read in this call, so the request
// needn't outlive it.
RemoteOperation remote_operation(const std::string& command, const Json& request) {
  const auto found = kOperations.find(command);
  if (found == kOperations.end()) {
    throw Failure(fill_in("'{}' is not supported for SSH workspaces", command));
  }
  return found->second(request);
}

}  // namespace brask
