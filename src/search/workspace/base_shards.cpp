/*
 * Spreads a commit's files over shards and writes a segment for each shard with several workers.
 * split_into_shards() picks the shard by the path and gives it a fingerprint of its files, which
 * becomes part of the segment's name, so that an unchanged shard can be recognised later. In
 * build_shards() the workers take the next shard from a shared counter and send a signal as they
 * get on; the calling task waits for these signals and does all the reporting.
 */
#include "search/workspace/base_shards.h"

#include <algorithm>
#include <atomic>
#include <iostream>

#include "base/async/channel.h"
#include "base/async/task.h"
#include "base/text/fill_in.h"
#include "search/index/crc32.h"
#include "search/index/segment_writer.h"
#include "search/workspace/build_tuning.h"
#include "search/workspace/stopwatch.h"

namespace brask::search {

namespace {

using protocol::TaskPhase;
using ShardMetadata = WorkspaceBaseSnapshotShardMetadata;

// Part of what decides a file's shard: with another number most files would change shards, and
// segments built before would no longer match.
constexpr std::size_t kMostShards = 16;

// `text` comes in as the beginning that sets the two halves apart, and `tag` goes before each
// file. The zero byte ends the path, which can't contain one, so path and object id can't run into
// each other. Gives eight hexadecimal digits.
std::string fingerprint_half(const std::vector<CommitFile>& files, std::string text, char tag) {
  for (const CommitFile& file : files) {
    text.append(1, tag).append(file.path).append(1, '\0').append(file.object_id);
  }
  return padded(crc32(text), 8, 16);
}

// Runs in several workers at once. Each call has its own writer and terms, while `texts` is
// shared, so reading from it must work from many tasks at the same time.
std::optional<ShardMetadata> build_shard(const std::filesystem::path& directory,
                                         const BuildConfig& config, const std::string& repo_id,
                                         const BaseShard& shard, CommitTexts& texts,
                                         std::size_t posting_memory,
                                         const std::function<void()>& on_file) {
  const Deadline start = Clock::now();
  ShardMetadata built{shard.id, shard.fingerprint, shard.segment_id()};
  SegmentWriter writer(directory / built.segment_id, posting_memory);
  DocumentTerms document_terms(config.tokenizer_options());
  std::uint64_t posting_terms = 0;
  Duration preparing{}, appending{};
  for (const CommitFile& file : shard.files) {
    // Asked before each file, so a cancelled build needn't finish a large shard.
    throw_if_cancelled();
    Stopwatch watch;
    // A file without a text to index is left out of the segment and of the sums, yet on_file()
    // below counts it: the total counts all files, too.
    if (const auto text = texts.read(file.path)) {
      const std::vector<Term>& terms = document_terms.of(*text);
      preparing += watch.lap();
      writer.add_document({repo_id, file.path}, {.size = text->size(), .crc32 = crc32(*text)},
                          DocSourceKind::git_blob, *text, terms);
      appending += watch.lap();
      // Adds up the texts as read, not what the segment takes on disk.
      built.size_bytes += text->size();
      posting_terms += terms.size();
    }
    on_file();
  }
  Stopwatch watch;
  const auto segment =
      writer.finish({.segment_id = built.segment_id, .min_seq_no = 1, .max_seq_no = 1});
  built.doc_count = segment ? segment->doc_count : 0;
  // Logged before the return, so a shard that got no segment leaves its line as well, with
  // documents=0.
  std::clog << fill_in(
      "[quarrix][base-metrics] stage=build_segment elapsed_ms={} prepare_ms={} append_ms={} "
      "finish_ms={} input_files={} documents={} source_bytes={} posting_terms={}\n",
      milliseconds(Clock::now() - start), milliseconds(preparing), milliseconds(appending),
      milliseconds(watch.lap()), shard.files.size(), built.doc_count, built.size_bytes,
      posting_terms);
  if (!segment) return std::nullopt;
  return built;
}

}  // namespace

std::string BaseShard::segment_id() const {
  return "seg-base-" + padded(id, 4) + "-" + fingerprint;
}

std::vector<BaseShard> split_into_shards(const std::vector<CommitFile>& files) {
  std::vector<BaseShard> shards(kMostShards);
  for (const CommitFile& file : files) {
    // Only the path counts, not the contents: an edited file stays in its shard, and no other
    // shard changes with it.
    shards[crc32(file.path) % kMostShards].files.push_back(file);
  }
  for (std::uint32_t id = 0; id < kMostShards; ++id) {
    BaseShard& shard = shards[id];
    shard.id = id;
    // Must come before the fingerprints, which depend on the order of the files; sorted, the same
    // files give the same one however they were listed.
    std::ranges::sort(shard.files, {}, &CommitFile::path);
    // Two checksums of 8 digits make 16, as in "16cd23e16bc7ba97".
    shard.fingerprint = fingerprint_half(shard.files, "base-shard-fingerprint-v1:left", 'L') +
                        fingerprint_half(shard.files, "base-shard-fingerprint-v1:right", 'R');
  }
  // Only after the ids are set, as these are places in the full list of 16.
  std::erase_if(shards, [](const BaseShard& shard) { return shard.files.empty(); });
  return shards;
}

std::vector<ShardMetadata> build_shards(const std::filesystem::path& directory,
                                        const BuildConfig& config, const std::string& repo_id,
                                        const std::vector<BaseShard>& shards, CommitTexts& texts,
                                        const ProgressCallback& on_progress) {
  const BuildTuning tuning = BuildTuning::from_environment();
  // A worker beyond the number of shards would find nothing to do.
  const std::size_t worker_count = std::min(tuning.shard_workers, shards.size());
  std::uint64_t total = 0;
  for (const BaseShard& shard : shards) total += shard.files.size();
  // Also the way when every shard could be reused. Reports 1 of 1, as there are no files to count.
  if (shards.empty()) {
    on_progress({TaskPhase::tokenizing, "No base snapshot shards to build", 1, 1});
    return {};
  }
  on_progress({TaskPhase::tokenizing,
               fill_in("Tokenizing {} base snapshot file(s) across {} shard(s) with {} "
                       "worker(s)",
                       total, shards.size(), worker_count),
               0, total});

  // Has its full size from the start: each worker writes to the place of its own shard, so nothing
  // moves and no lock is needed.
  std::vector<std::optional<ShardMetadata>> built(shards.size());
  std::atomic<std::size_t> next = 0, finished = 0;
  std::atomic<std::uint64_t> files = 0;
  Channel<std::monostate> news;
  // Declared after all that the workers refer to, and therefore destroyed before it.
  TaskGroup<> workers;
  for (std::size_t worker = 0; worker < worker_count; ++worker) {
    workers.spawn([&] {
      // `next++` hands out every place once, so no two workers build the same shard; a worker ends
      // when it gets a place past the last.
      for (std::size_t at; (at = next++) < shards.size();) {
        built[at] =
            build_shard(directory, config, repo_id, shards[at], texts, tuning.posting_memory, [&] {
              // The count is atomic, so just one worker sees each multiple of 64 and sends for it.
              if (++files % 64 == 0) news.send({});
            });
        ++finished;
        news.send({});
      }
    });
  }
  while (!workers.empty()) {
    // Either a signal, which leads to a report, or a worker that has ended, which is joined. The
    // numbers are read at the time of the report, so they may be ahead of the signal.
    auto heard = wait_any(news, workers.next());
    if (heard.index() == 1) {
      std::get<1>(heard).join();
      continue;
    }
    on_progress({TaskPhase::tokenizing,
                 fill_in("Tokenized {} of {} base snapshot file(s) ({} of {} shards complete)",
                         files.load(), total, finished.load(), shards.size()),
                 files, total});
  }
  std::vector<ShardMetadata> result;
  // Goes by place, so the result has the order of `shards`, whichever was done first.
  for (auto& shard : built) {
    if (shard) result.push_back(*std::move(shard));
  }
  return result;
}

}  // namespace brask::search
