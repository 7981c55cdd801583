/*
 * Runs the benchmarks in a task of their own and waits for their end or a stop signal, whichever
 * comes first, then prints the report.
 */
#include "search/bench/bench_command.h"

#include <unistd.h>

#include <iostream>
#include <string>

#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/failure.h"
#include "base/process/stop_signals.h"
#include "search/bench/run_benchmarks.h"
#include "search/index/app_error.h"

namespace brask::search {

namespace {

void bench(const BenchConfig& config) {
  const StopSignals stop;
  auto running = spawn([&] { return run_benchmarks(config); });
  // Index 1 is the second argument, the signal.
  if (wait_any(running.end(), stop).index() == 1) throw Failure("the benchmarks were stopped");
  const BenchReport report = running.join();
  with_io_errors([&] { write_all(STDOUT_FILENO, render_report(report)); });
  const std::string faults = find_faults(report);
  // Differences go to stderr, so that stdout holds nothing but the report, and the command still
  // succeeds.
  if (!faults.empty()) std::clog << "quarrix[bench][warn] these searches differ:\n" + faults;
}

}  // namespace

Command bench_command() { return command("bench", bench); }

}  // namespace brask::search
