// Ripgrep, made to search the same files as the index.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "search/bench/bench_repo.h"
#include "search/bench/benchmarks.h"

namespace brask::search {

// Lets ripgrep leave out these files, with their paths in the repository. Throws
// std::system_error.
void exclude_from_ripgrep(const BenchRepo& repo, const std::vector<std::string>& files);

// The number of matching lines. Throws std::system_error when ripgrep can't be started, and
// AppError when it fails.
std::uint64_t count_with_ripgrep(const BenchRepo& repo, const Benchmark& benchmark,
                                 const std::string& pattern);

}  // namespace brask::search
