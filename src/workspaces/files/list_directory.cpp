#include "workspaces/files/list_directory.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>
#include <tuple>

#include "base/async/cancel.h"
#include "base/failure.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"

template struct brask::RecordCode<brask::ExplorerNodeDto>;

namespace brask {

namespace {

namespace fs = std::filesystem;

struct Child {
  std::string name;
  std::string folded;
  bool is_directory;
  bool is_link;
};

void check_directory(const fs::path& directory) {
  std::error_code ignored;
  const auto status = fs::status(directory, ignored);
  if (!fs::exists(status)) {
    throw Failure(fill_in("Directory does not exist: '{}'", directory.string()));
  }
  if (!fs::is_directory(status)) {
    throw Failure(fill_in("Path is not a directory: '{}'", directory.string()));
  }
}

// In order. Costs no look at the single files, unless they are links.
std::vector<Child> children_of(const fs::path& directory) {
  const auto fail = [&] {
    throw Failure(
        fill_in("Failed to read directory '{}': {}", directory.string(), os_error(errno)));
  };
  const std::unique_ptr<DIR, int (*)(DIR*)> listing(::opendir(directory.c_str()), ::closedir);
  if (!listing) fail();
  std::vector<Child> children;
  for (errno = 0; const dirent* entry = ::readdir(listing.get()); errno = 0) {
    std::string name = entry->d_name;
    if (name == "." || name == "..") continue;
    std::error_code ignored;
    const bool is_clear = entry->d_type != DT_LNK && entry->d_type != DT_UNKNOWN;
    const fs::path path = is_clear ? fs::path() : directory / name;
    std::string folded = to_lower(name);
    children.push_back(
        {.name = std::move(name),
         .folded = std::move(folded),
         .is_directory = is_clear ? entry->d_type == DT_DIR : fs::is_directory(path, ignored),
         .is_link = !is_clear && fs::is_symlink(path, ignored)});
  }
  if (errno != 0) fail();
  std::ranges::sort(children, [](const Child& a, const Child& b) {
    return std::tie(b.is_directory, a.folded, a.name) < std::tie(a.is_directory, b.folded, b.name);
  });
  return children;
}

ExplorerNodeDto node_of(const fs::path& directory, const Child& child) {
  const fs::path path = directory / child.name;
  ExplorerNodeDto node{.path = to_utf8(path.native()),
                       .name = to_utf8(child.name),
                       .is_directory = child.is_directory};
  if (!node.is_directory) node.extension = file_extension(child.name);
  struct stat status;
  if (::stat(path.c_str(), &status) != 0) return node;
  if (!node.is_directory) node.size = status.st_size;
  if (status.st_mtim.tv_sec >= 0) node.last_modified = status.st_mtim.tv_sec;
  return node;
}

constexpr std::size_t kMostTreeNodes = 20'000;

std::vector<ExplorerNodeDto> tree_in(const fs::path& directory, std::uint64_t depth,
                                     std::size_t& count) {
  constexpr std::array kHidden = {".git", ".svn", ".hg", ".DS_Store", "Thumbs.db"};
  throw_if_cancelled();
  std::vector<ExplorerNodeDto> nodes;
  for (const Child& child : children_of(directory)) {
    if (count == kMostTreeNodes) break;
    if (std::ranges::find(kHidden, child.name) != kHidden.end()) continue;
    ++count;
    nodes.push_back(node_of(directory, child));
    if (depth <= 1 || !child.is_directory || child.is_link) continue;
    try {
      nodes.back().children = tree_in(directory / child.name, depth - 1, count);
    } catch (const Failure&) {
      // One that can't be read is shown all the same.
    }
  }
  return nodes;
}

}  // namespace

std::optional<std::string> file_extension(std::string_view name) {
  const std::size_t dot = name.rfind('.');
  if (dot == name.npos || dot == 0 || !is_utf8(name.substr(dot))) return std::nullopt;
  return std::string(name.substr(dot + 1));
}

PageRange PageRange::of(const Json& request) {
  return {.offset = request["offset"].natural().value_or(0),
          .limit = request["limit"].natural().value_or(100)};
}

Json to_json(const DirectoryPage& page, PageRange range) {
  const auto [offset, limit] = range;
  return {{"children", to_json(page.children)},
          {"total", page.total},
          {"hasMore", offset < page.total && limit < page.total - offset},
          {"offset", offset},
          {"limit", limit}};
}

DirectoryPage list_directory(const fs::path& directory, std::uint64_t offset, std::uint64_t limit) {
  check_directory(directory);
  const auto children = children_of(directory);
  const std::size_t begin = std::min<std::uint64_t>(offset, children.size());
  const std::size_t count = std::min<std::uint64_t>(limit, children.size() - begin);
  DirectoryPage page{.children = {}, .total = children.size()};
  for (std::size_t at = begin; at < begin + count; ++at) {
    page.children.push_back(node_of(directory, children[at]));
  }
  return page;
}

ExplorerNodeDto build_file_tree(const fs::path& root, std::uint64_t depth) {
  check_directory(root);
  const fs::path place = root.has_filename() ? root : root.parent_path();
  ExplorerNodeDto node = node_of(place.parent_path(), {place.filename(), "", true, false});
  node.path = to_utf8(root.native());
  if (node.name.empty()) node.name = node.path;
  std::size_t count = 0;
  node.children.emplace();
  if (depth > 0) node.children = tree_in(root, depth, count);
  return node;
}

std::vector<std::string> list_directory_files(const fs::path& directory,
                                              const std::vector<std::string>& extensions) {
  std::error_code error;
  if (!fs::exists(fs::status(directory, error))) return {};
  check_directory(directory);
  const auto is_wanted = [&](const std::string& name) {
    const auto extension = file_extension(name);
    return extensions.empty() || std::ranges::any_of(extensions, [&](std::string_view wanted) {
             wanted.remove_prefix(std::min(wanted.find_first_not_of('.'), wanted.size()));
             return extension && equal_ignoring_case(*extension, wanted);
           });
  };
  std::vector<std::string> names;
  for (const Child& child : children_of(directory)) {
    if (child.is_directory || !is_utf8(child.name) || !is_wanted(child.name)) continue;
    if (fs::is_regular_file(directory / child.name, error)) names.push_back(child.name);
  }
  std::ranges::sort(names);
  return names;
}

}  // namespace brask
