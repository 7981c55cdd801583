// What RepoRuntime finds: lines with search(), files with glob().
#include <algorithm>
#include <iostream>
#include <utility>

#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "search/files/repository_files.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/repositories/repo_runtime.h"
#include "search/repositories/tree_search.h"

namespace brask::search {

namespace {

using namespace std::chrono_literals;

// So long a search waits for the index to come up with the working tree. Looking into all files
// hardly takes longer.
constexpr auto kLongestWait = 500ms;
constexpr std::size_t kMostKnownScopes = 32;

// The same for the same scope only.
std::string key_of(const PathFilterArgs& scope) {
  std::string key;
  for (const auto& root : scope.roots) key.append(root.string()) += '\0';
  for (const auto* list : {&scope.globs, &scope.iglobs, &scope.type_add, &scope.type_clear,
                           &scope.types, &scope.type_not}) {
    key += '\1';
    for (const std::string& item : *list) key.append(item) += '\0';
  }
  return key;
}

}  // namespace

PathFilterArgs RepoRuntime::scope_of(const protocol::PathScope& scope) const {
  PathFilterArgs args{{},          scope.globs,   scope.iglobs, scope.type_add, scope.type_clear,
                      scope.types, scope.type_not};
  for (const auto& root : scope.roots) {
    args.roots.emplace_back(normalize_path(root, root_));
    if (!path_within(root_, args.roots.back().native())) {
      throw AppError(AppError::Kind::protocol,
                     "scope root escapes repo boundary: " + to_utf8(args.roots.back().native()));
    }
  }
  return args;
}

RepoSearchResult RepoRuntime::search(const protocol::SearchParams& params) {
  const PathFilterArgs scope = scope_of(params.scope);
  std::optional<PathFilter> filter;
  if (scope != PathFilterArgs()) filter.emplace(scope, root_);

  const auto looks = look_by(after(kLongestWait));
  protocol::RepoStatus status = this->status();
  if (status.phase == protocol::RepoPhase::degraded) {
    throw AppError(AppError::Kind::protocol,
                   status.last_error.value_or("repo runtime is degraded"));
  }
  const View view = looks && looks->sight == Sight::clear ? *view_.lock() : nullptr;
  if (view) {
    QueryRequest request{params.query};
    if (filter) {
      request.path_filter = [&](std::string_view path) {
        return filter->matches_file((root_ + "/").append(path));
      };
    }
    try {
      SearchResults results = view->search(std::move(request));
      const bool is_clean = status.phase == protocol::RepoPhase::ready_clean;
      return {repo_id_,
              is_clean ? protocol::SearchBackend::indexed_clean
                       : protocol::SearchBackend::indexed_workspace_view,
              std::move(status), std::move(results)};
    } catch (const AppError& error) {
      if (error.kind != AppError::Kind::io &&
          error.kind != AppError::Kind::unsupported_index_format) {
        throw;
      }
      std::clog << fill_in("quarrix[query][warn] searching {} without its index: {}\n", root_,
                           error.what());
      base_changed_ = true;
    }
  }
  auto [backend, results] =
      search_tree(settings_.build, params.query, scope.roots, filter ? &*filter : nullptr);
  return {repo_id_, backend, this->status(), std::move(results)};
}

RepoGlobResult RepoRuntime::glob(const protocol::GlobParams& params) {
  const PathFilterArgs scope = scope_of(params.scope);
  const std::string key = key_of(scope);
  const auto looks = look_by(after(kLongestWait));
  if (looks) {
    const auto known = known_files_.lock();
    if (std::exchange(known->changes, looks->changes) != looks->changes) known->by_scope.clear();
    const auto found = known->by_scope.find(key);
    if (found != known->by_scope.end()) return {repo_id_, status(), found->second};
  }

  std::optional<PathFilter> filter;
  if (scope != PathFilterArgs()) filter.emplace(scope, root_);
  const std::vector<std::filesystem::path> roots =
      scope.roots.empty() ? std::vector<std::filesystem::path>{root_} : scope.roots;
  std::vector<std::string> paths;
  for (const RepositoryFile& file :
       scan_paths(roots, files_of(settings_.build), filter ? &*filter : nullptr)) {
    paths.push_back(to_utf8(file.path));
  }
  std::ranges::sort(paths);
  if (looks && std::ranges::all_of(roots, [&](const auto& it) { return watch_.hears_of(it); })) {
    const auto known = known_files_.lock();
    if (known->by_scope.size() >= kMostKnownScopes) known->by_scope.clear();
    if (known->changes == looks->changes) known->by_scope.emplace(key, paths);
  }
  return {repo_id_, status(), std::move(paths)};
}

}  // namespace brask::search
