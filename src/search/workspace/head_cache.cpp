/*
 * Keeps the list of manifests as one JSON file that is read and replaced as a whole. remember_head
 * reads it, changes it and writes it back, so two callers at once could lose an entry; hence the
 * build lock. A list that can't be read counts as empty, and the next write takes its place.
 */
#include "search/workspace/head_cache.h"

#include <algorithm>
#include <system_error>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"

namespace brask::search {

namespace {

constexpr std::string_view kFile = "HEAD_MANIFESTS.json";
constexpr std::uint32_t kVersion = 1;

}  // namespace

struct HeadManifestCacheFile {
  std::uint32_t version = kVersion;
  HeadManifestCache entries;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("entries", it.entries, required);
  }
};

}  // namespace brask::search

template struct brask::RecordCode<brask::search::HeadManifestCacheFile>;

namespace brask::search {

HeadManifestCache read_head_cache(const std::filesystem::path& snapshot) {
  try {
    auto file = parse_record<HeadManifestCacheFile>(read_file(snapshot / kFile).value_or(""));
    // A file of another version is dropped and not converted.
    if (file.version == kVersion) return std::move(file.entries);
  } catch (const JsonError&) {
  } catch (const std::system_error&) {
  }
  return {};
}

void write_head_cache(const std::filesystem::path& snapshot, const HeadManifestCache& cache) {
  with_io_errors([&] {
    replace_file(snapshot / kFile, write_record_pretty(HeadManifestCacheFile{kVersion, cache}));
  });
}

void remember_head(const std::filesystem::path& snapshot, HeadManifestCacheEntry entry,
                   std::size_t most) {
  HeadManifestCache cache = read_head_cache(snapshot);
  std::erase_if(cache, [&](const auto& other) { return other.stands_for_same(entry); });
  entry.last_used_unix_secs = static_cast<std::uint64_t>(unix_seconds());
  // With 100 in front and a clock at 90 the entry gets 101, so the front stays the greatest.
  if (!cache.empty()) {
    // Also when the clock was set back.
    entry.last_used_unix_secs =
        std::max(entry.last_used_unix_secs, cache.front().last_used_unix_secs + 1);
  }
  cache.insert(cache.begin(), std::move(entry));
  // Without the minimum, a short list would be filled up with empty entries.
  cache.resize(std::min(cache.size(), most));
  write_head_cache(snapshot, cache);
}

}  // namespace brask::search
