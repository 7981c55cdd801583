/*
 * Turns directories into what the explorer shows: a sorted page of one directory, a tree of
 * limited depth and size, or the plain names of its files. Pages and trees use the same order and
 * the same way of making a node from an entry. The tree is built by recursion, with one count of
 * nodes passed through all levels.
 */
#include "workspaces/files/list_directory.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>

#include "base/async/cancel.h"
#include "base/failure.h"
#include "base/files/directory_tree.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/utf8.h"
#include "workspaces/files/directory_listing.h"

template struct brask::RecordCode<brask::ExplorerNodeDto>;

namespace brask {

namespace {

namespace fs = std::filesystem;

// Puts those from `begin` to `end` into their places.
void sort(std::vector<ListedEntry>& children, std::size_t begin, std::size_t end) {
  // The sides are swapped for is_directory, as false sorts before true and directories have to
  // come first. The exact name decides between "README" and "Readme", so that the order is the
  // same in each call and pages fit together.
  const auto is_before = [](const ListedEntry& a, const ListedEntry& b) {
    return std::tie(b.is_directory, a.folded, a.name) < std::tie(a.is_directory, b.folded, b.name);
  };
  const auto place = [&](std::size_t at) {
    return children.begin() + static_cast<std::ptrdiff_t>(at);
  };
  if (begin == 0 && end == children.size()) {
    std::ranges::sort(children, is_before);
    return;
  }
  // Puts the smaller entries before `begin` without sorting them, then sorts only the page. For
  // offset 200 and limit 100 of 50,000 entries, just the places 200 to 299 are put in order.
  std::ranges::nth_element(children, place(begin), is_before);
  std::ranges::partial_sort(place(begin), place(end), children.end(), is_before);
}

void add_status(ExplorerNodeDto& node, const struct stat& status) {
  if (!node.is_directory) node.size = status.st_size;
  if (status.st_mtim.tv_sec >= 0) node.last_modified = status.st_mtim.tv_sec;
}

ExplorerNodeDto node_of(const DirectoryListing& directory, const ListedEntry& child) {
  ExplorerNodeDto node{.path = to_utf8(path_in(directory.path, child.name)),
                       .name = to_utf8(child.name),
                       .is_directory = child.is_directory};
  if (!node.is_directory) node.extension = file_extension(child.name);
  struct stat status;
  // Looks the name up in the open directory and follows links. If that fails, as for a link that
  // leads nowhere, the node stays without size and time.
  if (::fstatat(::dirfd(directory.open.get()), child.name.c_str(), &status, 0) == 0) {
    add_status(node, status);
  }
  return node;
}

constexpr std::size_t kMostTreeNodes = 20'000;

// All of a directory comes before what is in those below it.
std::vector<ExplorerNodeDto> tree_in(const fs::path& directory, std::uint64_t depth,
                                     std::size_t& count) {
  constexpr std::array kHidden = {".git", ".svn", ".hg", ".DS_Store", "Thumbs.db"};
  throw_if_cancelled();
  std::vector<ExplorerNodeDto> nodes;
  // Positions are kept rather than pointers, because `nodes` moves its elements as it grows.
  std::vector<std::pair<std::size_t, std::string>> below;  // which of the nodes, and its path
  {
    // The listing ends with this block, before the loop below descends, so that open directories
    // don't pile up with the depth.
    DirectoryListing listing = DirectoryListing::read(directory);
    sort(listing.entries, 0, listing.entries.size());
    for (const ListedEntry& child : listing.entries) {
      if (count == kMostTreeNodes) break;
      if (std::ranges::find(kHidden, child.name) != kHidden.end()) continue;
      ++count;
      // Not following links also keeps a link to a parent directory from leading round in circles.
      // On the last level the children stay absent, which differs from an empty list.
      if (depth > 1 && child.is_directory && !child.is_link) {
        below.emplace_back(nodes.size(), path_in(listing.path, child.name));
      }
      nodes.push_back(node_of(listing, child));
    }
  }
  for (const auto& [at, path] : below) {
    if (count == kMostTreeNodes) break;
    try {
      nodes[at].children = tree_in(path, depth - 1, count);
    } catch (const Failure&) {
      // One that can't be read is shown all the same.
    }
  }
  return nodes;
}

}  // namespace

std::optional<std::string> file_extension(std::string_view name) {
  // "a.tar.gz" gives "gz" and "name." an empty extension; ".bashrc" has none.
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
  DirectoryListing listing = DirectoryListing::read(directory);
  auto& children = listing.entries;
  // An offset behind the end gives an empty page, still with the right total.
  const std::size_t begin = std::min<std::uint64_t>(offset, children.size());
  const std::size_t count = std::min<std::uint64_t>(limit, children.size() - begin);
  sort(children, begin, begin + count);
  DirectoryPage page{.children = {}, .total = children.size()};
  for (std::size_t at = begin; at < begin + count; ++at) {
    page.children.push_back(node_of(listing, children[at]));
  }
  return page;
}

ExplorerNodeDto build_file_tree(const fs::path& root, std::uint64_t depth) {
  check_directory(root);
  // "/work/site/" has no file name, so its parent "/work/site" provides "site". For "/" the name
  // remains empty, and the path is shown instead.
  const fs::path place = root.has_filename() ? root : root.parent_path();
  ExplorerNodeDto node{.path = to_utf8(root.native()),
                       .name = to_utf8(place.filename().native()),
                       .is_directory = true};
  if (node.name.empty()) node.name = node.path;
  struct stat status;
  if (::stat(root.c_str(), &status) == 0) add_status(node, status);
  std::size_t count = 0;
  // The root has a list of children even for depth 0, when nothing is read.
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
             // Leading dots are dropped, so ".cpp" and "cpp" ask for the same. The view is a copy,
             // and the caller's text stays as it is.
             wanted.remove_prefix(std::min(wanted.find_first_not_of('.'), wanted.size()));
             return extension && equal_ignoring_case(*extension, wanted);
           });
  };
  std::vector<std::string> names;
  const auto listing = DirectoryListing::read(directory);
  for (const ListedEntry& child : listing.entries) {
    if (child.is_directory || !is_utf8(child.name) || !is_wanted(child.name)) continue;
    // Follows links and leaves out sockets and the like. A file that has vanished since the
    // listing is skipped, as errors don't throw here.
    if (fs::is_regular_file(directory / child.name, error)) names.push_back(child.name);
  }
  std::ranges::sort(names);
  return names;
}

}  // namespace brask
