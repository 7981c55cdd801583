// Ripgrep, made to search the same files as the index.
#pragma once

#include <cstdint>
#include <string>

#include "search/bench/bench_repo.h"
#include "search/bench/benchmarks.h"

namespace brask::search {

// Notes which files of the repository, as it is now, a server doesn't search. Throws AppError,
// or what git_queries.h throws.
void prepare_ripgrep(const BenchRepo& repo);

// The number of matching lines. Throws std::system_error when ripgrep can't be started, and
// AppError when it fails.
std::uint64_t count_with_ripgrep(const BenchRepo& repo, const Benchmark& benchmark,
                                 const std::string& pattern);

}  // namespace brask::search
