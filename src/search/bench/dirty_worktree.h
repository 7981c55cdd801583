// A copy of a repository in which some files differ from the commit that is indexed, so that a
// search has to look at more than the index of the commit.
#pragma once

#include <string>
#include <vector>

#include "search/bench/bench_repo.h"
#include "search/bench/benchmarks.h"

namespace brask::search {

// Takes the place of an earlier copy, and has all the files that are searched, or a sample of
// them. Their content is the same; those that differ from the commit are, as far as possible,
// such that the benchmarks find something in them. Throws AppError, GitError, or
// std::system_error.
BenchRepo prepare_dirty_worktree(const BenchConfig& config, const BenchTarget& target,
                                 const BenchRepo& repo, std::vector<std::string> searched);

}  // namespace brask::search
