#include "search/bench/bench_command.h"

#include <iostream>
#include <string>

#include "base/failure.h"
#include "search/bench/run_benchmarks.h"

namespace brask::search {

namespace {

void bench(const BenchConfig& config) {
  const BenchReport report = run_benchmarks(config);
  std::cout << render_report(report) << std::flush;
  const std::string faults = find_faults(report);
  if (!faults.empty()) throw Failure("these searches can't be compared:\n" + faults);
}

}  // namespace

Command bench_command() { return command("bench", bench); }

}  // namespace brask::search
