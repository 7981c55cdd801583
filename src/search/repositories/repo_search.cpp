// What RepoRuntime finds: lines with search(), files with glob().
#include <algorithm>
#include <iostream>
#include <utility>

#include "base/files/alike_name.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "search/files/ignore_rules.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/repositories/repo_runtime.h"
#include "search/repositories/tree_search.h"
#include "search/workspace/commit_files.h"

namespace brask::search {

namespace {

using namespace std::chrono_literals;

// So long a search waits for the index to come up with the working tree. Looking into all files
// hardly takes longer.
constexpr auto kLongestWait = 500ms;
constexpr std::size_t kMostKnownScopes = 32;
// Beyond that it is quicker to look into all files than into these and the index.
constexpr std::size_t kMostPlaces = 500;

// Whether rules leave out a file or folder, or one that it is in.
bool is_ignored(const std::string& root, const std::string& path) {
  // Goes down from the root one name at a time, since each folder may bring rules of its own: for
  // root /r and path /r/a/b it enters /r and asks about /r/a, then enters that and asks about
  // /r/a/b. The root itself is never asked about.
  IgnoreRules rules = IgnoreRules::around(root);
  for (std::string at = root; at != path;) {
    rules = rules.enter(at, {true, true, true});
    at = path.substr(0, path.find('/', at.size() + 1));
    std::error_code unseen;
    if (rules.ignores(at, std::filesystem::is_directory(at, unseen)) == true) return true;
  }
  return false;
}

}  // namespace

// Where a search has to look into the files themselves, since the index has nothing of them: what
// it leaves out, but the scope names, and what it can't have.
std::vector<std::filesystem::path> RepoRuntime::beside_index(const PathScope& scope,
                                                             const View& view) const {
  std::vector<std::filesystem::path> places;
  for (const std::filesystem::path& root : scope.roots) {
    const std::string_view below = path_within(root_, root.native()).value_or("");
    if (!is_indexed_path(settings_.build, below) ||
        (settings_.build.corpus_mode == protocol::CorpusModeConfig::respect_ignore &&
         is_ignored(root_, root))) {
      places.push_back(root);
    }
  }
  for (const std::string& name : view->apart) {
    // Of a place and a scope root the inner one is taken: with the scope /r/a the place /r/a/b is
    // searched as it is, but with the scope /r/a/b the place /r/a gives only /r/a/b. Where both
    // are the same it is added twice, and the last loop drops one.
    const std::filesystem::path place = root_ + "/" + name;
    if (scope.roots.empty()) places.push_back(place);
    for (const std::filesystem::path& root : scope.roots) {
      if (path_within(root.native(), place.native())) places.push_back(place);
      if (path_within(place.native(), root.native())) places.push_back(root);
    }
  }
  std::ranges::sort(places);  // a folder comes right before what is in it
  std::vector<std::filesystem::path> all;
  for (std::filesystem::path& place : places) {
    std::error_code gone;
    const bool is_empty = std::filesystem::is_empty(place, gone);
    // Empty files, empty folders and what is gone would only count against kMostPlaces.
    if (is_empty || gone) continue;
    // It is enough to compare with the last one kept, as paths are ordered name by name: a/x comes
    // before a-b, though as plain text it would come after.
    if (all.empty() || !path_within(all.back().native(), place.native())) {
      all.push_back(std::move(place));
    }
  }
  return all;
}

PathScope RepoRuntime::scope_of(PathScope scope) const {
  for (std::filesystem::path& root : scope.roots) {
    root = picked_on_disk(normalize_path(root, root_));
    if (!path_within(root_, root.native())) {
      throw AppError(AppError::Kind::protocol,
                     "scope root escapes repo boundary: " + to_utf8(root.native()));
    }
  }
  return scope;
}

// Takes the index for all it can answer and the files for the rest, or only the files if there is
// no clear view in time. A degraded repository is an error, not a reason to look into the files.
RepoSearchResult RepoRuntime::search(const protocol::SearchParams& params) {
  const PathScope scope = scope_of(params.scope);
  std::optional<PathFilter> filter;
  if (scope != PathScope()) filter.emplace(scope, root_);

  const auto known = look_by(after(kLongestWait));
  protocol::RepoStatus status = this->status();
  if (status.phase == protocol::RepoPhase::degraded) {
    throw AppError(AppError::Kind::protocol,
                   status.last_error.value_or("repo runtime is degraded"));
  }
  const View view = known && known->sight == Sight::clear ? known->view : nullptr;
  const auto beside = view ? beside_index(scope, view) : std::vector<std::filesystem::path>();
  if (view && beside.size() <= kMostPlaces) {
    QueryRequest request{params.query};
    std::vector<std::string> left_out;  // the same places, as the index writes paths
    for (const auto& place : beside) left_out.push_back(to_utf8(place.native()));
    if (filter || !beside.empty()) {
      request.path_filter = [&](std::string_view path) {
        // The index gives paths from the root on, while scope and places are full paths. What lies
        // in one of the places is refused here because search_tree() looks there below, and its
        // matches would be told twice.
        const std::string file = (root_ + "/").append(path);
        return (!filter || filter->matches_file(file)) &&
               std::ranges::none_of(left_out, [&](const std::string& place) {
                 return path_within(place, file).has_value();
               });
      };
    }
    try {
      SearchResults results = view->search(request);
      const auto limit = remaining_limit(request, results);
      if (limit && !beside.empty()) {
        // What the index has found counts against the limit, so the files beside it only get the
        // rest.
        request.global_max_results = *limit;
        add_results(
            results,
            search_tree(settings_.build, request, beside, filter ? &*filter : nullptr).results);
      }
      const bool is_clean = status.phase == protocol::RepoPhase::ready_clean;
      return {repo_id_,
              is_clean ? protocol::SearchBackend::indexed_clean
                       : protocol::SearchBackend::indexed_workspace_view,
              std::move(status), std::move(results)};
    } catch (const AppError& error) {
      // Only an index that can't be read is made up for by the files. Any other AppError goes to
      // the caller.
      if (error.kind != AppError::Kind::io &&
          error.kind != AppError::Kind::unsupported_index_format) {
        throw;
      }
      std::clog << fill_in("quarrix[query][warn] searching {} without its index: {}\n", root_,
                           error.what());
      // Leaves word for the next look to see the base again; `asked` stays as it is.
      known_.update([](Known& it) { it.anew.base = true; });
    }
  }
  // Starts from nothing: the whole scope is searched with the query as it came, not with
  // `request`, whose limit may have been cut.
  auto [backend, results] =
      search_tree(settings_.build, params.query, scope.roots, filter ? &*filter : nullptr);
  return {repo_id_, backend, this->status(), std::move(results)};
}

protocol::response::GlobCompleted RepoRuntime::glob(const protocol::GlobParams& params) {
  const PathScope scope = scope_of(params.scope);
  const auto looks = look_by(after(kLongestWait));
  if (looks) {
    const auto known = known_files_.lock();
    // A list holds only for the number of changes it was made at. If the lists are from 7 and the
    // look says 8, all of them go, and new ones are kept for 8.
    if (std::exchange(known->changes, looks->changes) != looks->changes) known->by_scope.clear();
    const auto found = known->by_scope.find(scope);
    if (found != known->by_scope.end()) return {repo_id_, status(), found->second};
  }

  const PathFilter filter(scope, root_);
  const std::vector<std::filesystem::path> roots =
      scope.roots.empty() ? std::vector<std::filesystem::path>{root_} : scope.roots;
  std::vector<std::string> paths;
  for (const RepositoryFile& file : scan_paths(roots, files_of(settings_.build), &filter)) {
    paths.push_back(to_utf8(file.path));
  }
  std::ranges::sort(paths);
  // A list may be kept only if changes in every root are heard of. Otherwise the number wouldn't
  // grow with them, and an old list would be given out.
  if (looks && std::ranges::all_of(roots, [&](const auto& it) { return watch_.hears_of(it); })) {
    const auto known = known_files_.lock();
    if (known->by_scope.size() >= kMostKnownScopes) known->by_scope.clear();
    // The lock was open during the scan. If another glob has moved the number on meanwhile, this
    // list is of another state and isn't kept.
    if (known->changes == looks->changes) known->by_scope.emplace(scope, paths);
  }
  return {repo_id_, status(), std::move(paths)};
}

}  // namespace brask::search
