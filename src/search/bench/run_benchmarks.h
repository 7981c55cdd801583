// run_benchmarks: prepares what is searched, and measures everybody who can search it.
#pragma once

#include "search/bench/bench_config.h"
#include "search/bench/bench_report.h"

namespace brask::search {

// Indexes are kept in the directory of the suite for the next time. Throws Failure or
// std::system_error.
BenchReport run_benchmarks(const BenchConfig& config);

}  // namespace brask::search
