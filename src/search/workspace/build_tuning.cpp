/*
 * Chooses the number of workers and the memory for postings. The memory still available, or a
 * variable, decides between modest and generous defaults, and two more variables then replace
 * either value. What can't be read or parsed counts as not given, so a wrong setting falls back to
 * the default.
 */
#include "search/workspace/build_tuning.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

#include "base/async/parallel.h"
#include "base/files/read_file.h"
#include "base/text/definition_file.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask::search {

namespace {

std::string_view variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

// Zero counts as not given, since a build needs at least one worker.
std::optional<std::size_t> size_of(const char* name) {
  const auto size = parse_number<std::size_t>(variable(name));
  return size == 0 ? std::nullopt : size;
}

std::optional<std::uint64_t> number_in(const char* path) {
  return parse_number<std::uint64_t>(trim(read_file(path).value_or("")));
}

std::optional<std::uint64_t> available_to_system() {
  const std::string text = read_file("/proc/meminfo").value_or("");
  constexpr std::string_view kName = "MemAvailable:";
  const std::size_t at = text.find(kName);
  if (at == std::string::npos) return std::nullopt;
  const std::string_view rest = trim_start(std::string_view(text).substr(at + kName.size()));
  // The line looks like "MemAvailable:   2048 kB"; the digits up to the blank give 2048, and times
  // 1024 that is 2097152 bytes.
  const auto kilobytes = parse_number<std::uint64_t>(rest.substr(0, rest.find(' ')));
  if (!kilobytes) return std::nullopt;
  return *kilobytes * 1024;
}

}  // namespace

std::optional<std::uint64_t> available_memory_bytes() {
  const auto system = available_to_system();
  const auto limit = number_in("/sys/fs/cgroup/memory.max");  // "max" when there is none
  const auto used = limit ? number_in("/sys/fs/cgroup/memory.current") : std::nullopt;
  // Use can lie above the limit for a while, and the unsigned difference would then be huge.
  if (!used || *used > *limit) return system;
  // The tighter bound wins: 8 GiB free in the system, but a limit of 4 GiB with 3 used, gives 1
  // GiB. An unknown system figure becomes the maximum so that it never wins.
  return std::min(system.value_or(UINT64_MAX), *limit - *used);
}

BuildTuning BuildTuning::from_environment() {
  const auto available = available_memory_bytes();
  // The variable goes before the measurement. Exactly 2 GiB is still little, and unknown memory
  // isn't.
  const bool low_memory = parse_bool_text(variable("QUARRIX_BASE_SNAPSHOT_LOW_MEMORY"))
                              .value_or(available && *available <= std::uint64_t{2} << 30);
  BuildTuning tuning;
  // Otherwise the defaults of the struct stay: one worker and 16 MiB.
  if (!low_memory) tuning = {processor_count(), 32 << 20};
  tuning.shard_workers =
      size_of("QUARRIX_BASE_SNAPSHOT_SHARD_WORKERS").value_or(tuning.shard_workers);
  tuning.posting_memory = size_of("QUARRIX_BASE_SNAPSHOT_IN_MEMORY_POSTING_THRESHOLD_BYTES")
                              .value_or(tuning.posting_memory);
  return tuning;
}

}  // namespace brask::search
