// ProjectFollowers: all who have written down paths of projects, and hear when a folder was
// renamed.
#pragma once

#include <utility>
#include <vector>

#include "base/log/attempt.h"
#include "workspaces/catalog/renamed_projects.h"

namespace brask {

class ProjectFollowers {
 public:
  void add(FollowProject follow) { all_.push_back(std::move(follow)); }
  // The store has to outlive this.
  template <class Store>
  requires requires(Store& store, const ProjectMove& move) { store.follow(move); }
  void add(Store& store) {
    add(FollowProject([&store](const ProjectMove& move) { store.follow(move); }));
  }

  // What one of them can't bring up to date costs the others nothing, and nobody his project.
  void operator()(const ProjectMove& move) const {
    for (const FollowProject& follow : all_) {
      attempt("storage", "Paths stay out of date", [&] { follow(move); });
    }
  }

 private:
  std::vector<FollowProject> all_;
};

}  // namespace brask
