/*
 * Opens HTML pages of local workspaces and hands out their resources one at a time, in base64.
 * Creating a preview checks the page and keeps it under a new id. Reads name that id until it is
 * released or pushed out, and a read without an id opens the page for that one request. The open
 * pages are the state that the three commands share, behind a lock. Each resource is looked up
 * from the directory that was opened with the page, after its path has been checked.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/confined.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/percent_encoded.h"
#include "base/time/rfc3339.h"
#include "workspaces/catalog/project.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/commands.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// A page that is open. Copies share the directory, which stays the same one whatever happens to
// its path.
struct HtmlPreviewBundle {
  std::string entry_name;
  confined::Directory directory;
  bool allow_scripts = false;
  bool entry_in_root = false;  // beside it lies all of the workspace
};

struct FileType {
  std::string_view extension;
  std::string_view type;
  bool is_for_pages = true;  // and not only a page itself
};
constexpr std::string_view kBytes = "application/octet-stream";
// The entries with kBytes are not superfluous: they let a page load such a file, while an
// extension that isn't listed gets the same type but is refused by check_is_for_pages().
constexpr FileType kTypes[] = {
    {"html", "text/html; charset=utf-8", false},
    {"htm", "text/html; charset=utf-8", false},
    {"css", "text/css; charset=utf-8"},
    {"js", "application/javascript; charset=utf-8"},
    {"mjs", "application/javascript; charset=utf-8"},
    {"svg", "image/svg+xml"},
    {"png", "image/png"},
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"gif", "image/gif"},
    {"webp", "image/webp"},
    {"ico", "image/x-icon"},
    {"woff", "font/woff"},
    {"woff2", "font/woff2"},
    {"ttf", "font/ttf"},
    {"avif", kBytes},
    {"otf", kBytes},
    {"mp3", kBytes},
    {"mp4", kBytes},
    {"webm", kBytes},
    {"ogg", kBytes},
    {"wav", kBytes},
};

// "Logo.PNG" has the extension ".PNG", is looked up as "png" and gives "image/png". The size is
// compared first because substr(1) would throw on the empty extension of a name without a dot.
FileType type_of(const fs::path& path) {
  const std::string extension = to_lower(path.extension().native());
  const auto known = std::ranges::find_if(kTypes, [&](const FileType& it) {
    return extension.size() > 1 && extension.substr(1) == it.extension;
  });
  return known == std::end(kTypes) ? FileType{"", kBytes, false} : *known;
}

bool is_page(const fs::path& path) { return type_of(path).type.starts_with("text/html"); }

// Pages of other devices are a matter of these.
void check_is_local(const Json& params) {
  for (const auto& [id, mode] : {std::pair("peerDeviceId", "peerDeviceMode"),
                                 std::pair("peer_device_id", "peer_device_mode")}) {
    // Both spellings have to pass. The id may be absent or "local", and the mode absent or false;
    // a mode that is no boolean is refused like true.
    const bool is_here = params[id].is_null() || params[id].text() == "local";
    if (is_here && (params[mode].is_null() || params[mode].boolean() == false)) continue;
    throw Failure("Electron does not support HTML preview for peer devices");
  }
}

class Previews {
 public:
  Previews(const FileRouting& routing, const WorkspaceStore& workspaces,
           const WorkspaceExtState& remote)
      : routing_(routing), workspaces_(workspaces), remote_(remote) {}

  Json create(const Json& params) {
    check_is_local(params);
    // Whatever is wrong with the page throws here, before an id exists or anything is kept.
    HtmlPreviewBundle page = open(params, params["allowScripts"].boolean() == true);
    const std::string id = new_hex_id();
    Json answer = {{"url", fill_in("brask-preview://{}/{}?previewToken={}", id,
                                   percent_encoded(page.entry_name), new_hex_id())},
                   {"sessionId", id},
                   {"confinedPreview", true},
                   {"scriptsAllowed", page.allow_scripts}};
    // Comes after the answer is built, since that still reads the page which is moved away here.
    pages_.lock()->put(id, std::move(page));
    return answer;
  }

  void release(const Call& call) {
    const std::string id = call.filled_text("sessionId", "session_id");
    pages_.lock()->erase(id);
  }

  Json read(const Json& params) {
    check_is_local(params);
    // The page is copied under the lock, which is gone once the lambda returns. So a slow read
    // doesn't hold up other previews, and a release in the meantime doesn't take the directory
    // away from it. Without a session id scripts are off, whatever the request says.
    const auto page = [&] {
      const auto id = first_text(params, {"sessionId", "session_id"});
      if (!id) return open(params, false);
      const auto pages = pages_.lock();
      if (const HtmlPreviewBundle* known = pages->find(*id)) return *known;
      throw Failure("Unknown HTML preview session");
    }();
    const auto path = first_path(params, {"resourcePath", "resource_path"});
    return read_resource(page, path.value_or(page.entry_name),
                         first_boolean(params, {"metadataOnly", "metadata_only"}).value_or(false),
                         params["offset"].natural().value_or(0));
  }

 private:
  std::optional<std::string> root_of(const Json& params) const;
  HtmlPreviewBundle open(const Json& params, bool allow_scripts) const;
  static Json read_resource(const HtmlPreviewBundle& page, const std::string& path,
                            bool only_metadata, std::uint64_t offset);

  const FileRouting& routing_;
  const WorkspaceStore& workspaces_;
  const WorkspaceExtState& remote_;
  // Holds 32 pages. One more pushes out the least recently used, and reading with its id then
  // fails as an unknown session.
  Guarded<BoundedLruMap<std::string, HtmlPreviewBundle>> pages_{
      BoundedLruMap<std::string, HtmlPreviewBundle>(32)};
};

// The directory that the page has to lie in. Without a workspace id it is what the request gives,
// possibly nothing. With an id it comes from the catalog, and a path in the request counts only if
// it leads to a linked working tree of that project.
std::optional<std::string> Previews::root_of(const Json& params) const {
  const auto id = first_text(params, {"workspaceId", "workspace_id"});
  if (!id) return first_path(params, {"workspacePath", "workspace_path"});
  if (remote_.get()->remote_workspaces.contains(*id)) {
    throw Failure("Remote workspace HTML preview requires a remote resource provider");
  }
  const auto workspace = workspaces_.find_workspace_any(*id);
  if (!workspace) throw Failure("Unknown preview workspace");
  if (workspace->has_remote_identity()) {
    throw Failure("Remote HTML preview requires a remote resource provider");
  }
  // A chat may show what it has made in a working tree of its own.
  for (const auto& path : {first_path(params, {"workspacePath", "workspace_path"}),
                           first_path(params, {"filePath", "file_path", "path"})}) {
    // The workspace path is tried before that of the file. A relative path can't tell which tree
    // is meant, so it is skipped.
    if (!path || !path->starts_with('/')) continue;
    const auto tree = linked_tree_around(fs::path(*path));
    if (tree && is_part_of({.root = workspace->root_path}, tree->top)) return tree->top;
  }
  return workspace->root_path;
}

HtmlPreviewBundle Previews::open(const Json& params, bool allow_scripts) const {
  const auto root = root_of(params);
  const auto file = first_path(params, {"filePath", "file_path", "path"});
  if (!file) throw Failure("Missing preview filePath");
  fs::path entry = *file;
  // A relative path is checked by itself before it is joined to the root, and is refused without
  // one. An absolute path may do without a root.
  if (!entry.is_absolute()) {
    confined::validate_relative(entry);
    if (!root) throw Failure("Missing preview workspace");
    entry = *root / entry;
  }
  // Both paths are compared as keys, made in the same way. Without a root, "/" takes its place.
  const std::string top = workspace_path_key(root.value_or("/"));
  if (!is_within(workspace_path_key(entry.native()), top)) {
    throw Failure("Preview entry outside workspace");
  }
  // It may still be a path of another machine.
  entry = routing_.local_path("html_preview_create", {{"path", entry.native()}});

  // Refuses a path like "/work/site/", which ends in a slash and so names no file.
  if (!entry.has_filename() || !entry.has_parent_path()) throw Failure("Invalid preview entry");
  const std::string name = entry.filename();
  return or_os_error("", [&]() -> HtmlPreviewBundle {
    // Refuses ".." and links below the root, so that the page is where it seems to be.
    const auto page = confined::Entry::authorized(root.value_or(entry.parent_path()), entry);
    // The name alone isn't enough, as a directory can be called "index.html" too.
    if (!is_page(name) || !S_ISREG(page.metadata().st_mode)) {
      throw Failure("Invalid HTML preview entry");
    }
    return {.entry_name = name,
            .directory = page.parent(),
            .allow_scripts = allow_scripts,
            .entry_in_root = !root || workspace_path_key(entry.parent_path().native()) == top};
  });
}

// Decides what a page may load besides itself. Other HTML pages and files of unlisted types are
// refused wherever they are.
void check_is_for_pages(const HtmlPreviewBundle& page, const fs::path& path) {
  constexpr std::array<std::string_view, 8> kDirectories = {"js",    "css",   "img",    "images",
                                                            "fonts", "media", "assets", "static"};
  // Looks at each part of the path, so "img/.cache/a.png" is refused as well as ".env".
  const bool is_hidden = std::ranges::any_of(
      path, [](const fs::path& name) { return name.native().starts_with('.'); });
  // For a page right in the root, "logo.png" and "img/a.png" pass, but "src/app.js" doesn't. Only
  // the first directory counts, so "assets/src/app.js" passes. For a page in a folder below the
  // root, "src/app.js" is fine too.
  const bool is_elsewhere = page.entry_in_root && path.has_parent_path() &&
                            std::ranges::count(kDirectories, path.begin()->native()) == 0;
  if (!type_of(path).is_for_pages || is_hidden || is_elsewhere) {
    throw Failure("Forbidden HTML preview resource");
  }
}

// Changes with the file.
std::string revision_of(const std::string& path, const struct stat& status) {
  // Nanoseconds are included so that two writes within one second can be told apart.
  const Moment modified{std::chrono::seconds(status.st_mtim.tv_sec) +
                        std::chrono::nanoseconds(status.st_mtim.tv_nsec)};
  std::string time = to_rfc3339(modified, " UTC");
  // Finds the first "T", the one between date and time, not that of "UTC".
  time[time.find('T')] = ' ';
  // A path can't contain a null character, so the parts can't run into each other: "a1" with size
  // 2 differs from "a" with size 12. The literal "\0" would give an empty string here.
  const std::string end(1, '\0');
  return sha256_hex(path + end + std::to_string(status.st_size) + end + time);
}

std::string content_of(const Descriptor& file, std::uint64_t size) {
  constexpr std::uint64_t kLargest = 256 << 20;
  if (size > kLargest) {
    throw Failure("Failed to read preview resource: it is larger than 256 MiB");
  }
  // One byte more than expected shows whether the file has grown. For 10 bytes there is room for
  // 11: reading 11 or only 9 both differ from the size and fail below.
  std::string content(size + 1, '\0');
  std::size_t length = 0;
  or_os_error("Failed to read preview resource", [&] {
    while (const std::size_t count = read_some(file.get(), std::span(content).subspan(length))) {
      length += count;
    }
  });
  if (length != size) throw Failure("Preview resource changed while reading");
  content.resize(length);
  return content;
}

Json Previews::read_resource(const HtmlPreviewBundle& page, const std::string& path,
                             bool only_metadata, std::uint64_t offset) {
  confined::validate_relative(path);
  // The page itself is exempt, since its own type is not one that pages may load.
  if (path != page.entry_name) check_is_for_pages(page, path);

  Descriptor file;
  // Zeroed because S_ISDIR() below looks at it even when an error came before it was filled.
  struct stat status {};
  std::error_code refused;
  try {
    const confined::Entry entry = page.directory.entry(path);
    if (only_metadata) {
      status = entry.metadata();
    } else {
      // The status is taken from the open file, so size, revision and content belong to the same
      // file even if another takes over its path meanwhile.
      file = entry.open_regular_file(O_RDONLY);
      if (::fstat(file.get(), &status) != 0) refused = {errno, std::generic_category()};
    }
  } catch (const std::system_error& error) {
    refused = error.code();
  } catch (const confined::Forbidden& forbidden) {
    throw Failure(std::string("Forbidden or unreadable preview resource: ") + forbidden.what());
  }
  // A missing resource is an ordinary answer with "ok" false, and so is a directory. Other errors
  // throw.
  if (refused == std::errc::no_such_file_or_directory || S_ISDIR(status.st_mode)) {
    return {{"ok", false},
            {"error", {{"code", "not_found"}, {"message", "Preview resource not found"}}}};
  }
  if (refused) {
    throw Failure("Forbidden or unreadable preview resource: " + os_error(refused));
  }
  Json data;
  if (!only_metadata) {
    const std::string content = content_of(file, static_cast<std::uint64_t>(status.st_size));
    // An offset behind the end gives empty data, where substr() alone would throw: 500 in a file
    // of 200 bytes becomes 200. The rest of the file is sent in one piece, which is why "eof" is
    // always true. With metadata only, the data stays null.
    data = to_base64(std::string_view(content).substr(std::min(offset, content.size())));
  }
  return {{"ok", true},
          {"resource",
           {{"metadata",
             {{"entryPath", page.entry_name},
              {"scriptsAllowed", page.allow_scripts},
              {"mimeType", type_of(path).type},
              {"size", status.st_size},
              {"revision", revision_of(path, status)},
              {"source", "local"}}},
            {"offset", offset},
            {"eof", true},
            {"dataBase64", std::move(data)}}}};
}

}  // namespace

void add_html_preview_commands(Router& router, const FileRouting& routing,
                               const WorkspaceStore& workspaces, const WorkspaceExtState& remote) {
  // The three handlers share one object, so that an id from the first is known to the others. It
  // lives as long as one of them does, and keeps references to the routing and both stores, which
  // must outlive it.
  const auto previews = std::make_shared<Previews>(routing, workspaces, remote);
  router.add("html_preview_create",
             [previews](Call& call) { return previews->create(call.params()); });
  router.add("html_preview_release", [previews](Call& call) {
    previews->release(call);
    return nullptr;
  });
  router.add("html_preview_read_resource",
             [previews](Call& call) { return previews->read(call.params()); });
}

}  // namespace brask
