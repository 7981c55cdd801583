/*
 * Decides from a path alone whether a file is in scope, by roots, then globs, then types. The
 * constructor does the work that is needed once: it normalizes the roots, finds the directory that
 * globs are seen from, and loads globs and types. matches_file() then refuses what no root holds,
 * lets the globs answer if they can, and asks the types last.
 */
#include "search/files/path_filter.h"

#include "base/failure.h"
#include "search/files/repository_paths.h"

namespace brask::search {

// The try spans the whole constructor, so a BadGlob, which is a Failure too, leaves with the same
// prefix as an error about a type.
PathFilter::PathFilter(const PathScope& scope, const std::filesystem::path& repo_root) try {
  for (const std::filesystem::path& path : scope.roots) {
    // Entered as no directory at first, because the lookup below needs the normalized path. With
    // an error code it doesn't throw: a root that doesn't exist stays a "file".
    const Root& root = roots_.emplace_back(normalize_path(path, repo_root), false);
    std::error_code error;
    roots_.back().is_directory = std::filesystem::is_directory(root.path, error);

    const std::string directory =
        root.is_directory ? root.path : std::filesystem::path(root.path).parent_path().string();
    // The first root sets the directory, and later ones cut it back name by name until it holds
    // them too: "/r/a/x" and then "/r/a/y" leave "/r/a".
    if (roots_.size() == 1) globs_from_ = directory;
    while (!path_within(globs_from_, directory)) globs_from_.resize(globs_from_.rfind('/'));
  }
  if (roots_.empty()) globs_from_ = normalize_lexical_path(repo_root.native());

  // The order matters, since the last glob that matches wins.
  add_globs(scope.globs, false);
  add_globs(scope.iglobs, true);

  // With `types_` left empty, matches_file() puts no limit on types.
  if (scope.type_add.empty() && scope.type_clear.empty() && scope.types.empty() &&
      scope.type_not.empty()) {
    return;
  }
  types_.emplace();
  // Clearing comes before adding, so a known type can be defined anew, and choosing comes last, so
  // that it sees the added types and misses the cleared ones.
  for (const std::string& name : scope.type_clear) types_->clear(name);
  for (const std::string& definition : scope.type_add) types_->add(definition);
  for (const std::string& name : scope.types) types_->select(name);
  for (const std::string& name : scope.type_not) types_->negate(name);
} catch (const Failure& failure) {
  throw Failure(std::string("ignore error: ") + failure.what());
}

void PathFilter::add_globs(const std::vector<std::string>& globs, bool ignore_case) {
  for (const std::string& glob : globs) {
    const std::size_t before = globs_.size();
    globs_.add(glob, ignore_case);
    // An empty glob or a comment adds no rule. Without the comparison it would count as a wanted
    // glob that nothing matches, and every file would be refused.
    only_wanted_ |= globs_.size() > before && !glob.starts_with('!');
  }
}

bool PathFilter::matches_file(std::string_view path) const {
  std::string_view below = path;  // the deepest root that holds it
  if (!roots_.empty()) {
    bool found = false;
    for (const Root& root : roots_) {
      const auto rest = path_within(root.path, path);
      // A root that is a file holds only itself, so nothing may be left of the path.
      if (!rest || (!root.is_directory && !rest->empty())) continue;
      if (rest->size() <= below.size()) below = *rest;
      found = true;
    }
    if (!found) return false;
  }

  if (globs_.size() > 0) {
    path = path_within(globs_from_, path).value_or(path);
    // Without roots `below` is still the full path and longer than the shortened one, and the
    // subtraction that follows would wrap around.
    if (below.size() > path.size()) below = path;
    // A walk would not enter a directory that isn't wanted.
    for (std::size_t at = path.size() - below.size(); (at = path.find('/', at)) != path.npos;
         ++at) {
      // In this list "ignored" means wanted, and only an explicit false refuses; no answer lets
      // the walk go on. Only directories below the root are asked. For "!x" and the file "x/1.rs",
      // seen from "a", the root "a" asks about "x" and refuses, while the root "a/x" starts behind
      // it and never asks.
      if (globs_.ignores(path.substr(0, at), true) == false) return false;
    }
    const auto wanted = globs_.ignores(path, false);
    // An answer is final, so a wanted file skips the types. Without one, a file is refused if some
    // glob names what is wanted, and goes on to the types if there are only globs with `!`.
    if (wanted || only_wanted_) return wanted.value_or(false);
  }
  return !types_ || types_->wants(path.substr(path.rfind('/') + 1));
}

}  // namespace brask::search
