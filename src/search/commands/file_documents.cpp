#include "search/commands/file_index.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <optional>
#include <span>
#include <system_error>
#include <vector>

#include "base/async/parallel.h"
#include "base/async/task.h"
#include "base/files/read_file.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/index/crc32.h"
#include "search/index/index_engine.h"

namespace brask::search {

namespace {

struct FileTerms {
  std::string text;
  std::vector<Term> terms;
};

std::optional<std::string> read_text(const std::string& path) {
  try {
    if (is_corpus_text_file(path)) return read_file(path);
  } catch (const std::system_error&) {
    // Gone, or not for us.
  }
  return std::nullopt;
}

// Nothing for files that are no text, or can't be read.
std::vector<std::optional<FileTerms>> read_files(std::span<const RepositoryFile> files) {
  std::vector<std::optional<FileTerms>> read(files.size());
  std::atomic<std::size_t> next = 0;
  in_parallel(processor_count(), [&] {
    DocumentTerms terms((TokenizerOptions()));
    for (std::size_t file; (file = next++) < files.size();) {
      auto text = read_text(files[file].path);
      if (!text) continue;
      read[file] = {*std::move(text), {}};
      const auto& found = terms.of(read[file]->text);
      read[file]->terms.assign(found.begin(), found.end());
    }
  });
  return read;
}

}  // namespace

std::filesystem::path canonical_or_same(const std::filesystem::path& path) {
  std::error_code error;
  const std::filesystem::path canonical = std::filesystem::canonical(path, error);
  return error ? path : canonical;
}

std::filesystem::path default_index(const std::filesystem::path& repo) {
  return canonical_or_same(repo) / ".quarrix-index-engine";
}

DocKey key_of(const std::filesystem::path& repo, const std::filesystem::path& file) {
  const std::filesystem::path root = canonical_or_same(repo), path = canonical_or_same(file);
  const auto [root_end, rest] = std::ranges::mismatch(root, path);
  if (root_end != root.end()) {
    throw AppError(AppError::Kind::protocol,
                   "path " + path.string() + " is not under repo root " + root.string());
  }
  std::filesystem::path logical;
  std::for_each(rest, path.end(), [&](const auto& part) { logical /= part; });
  return {to_utf8(root.native()), to_utf8(logical.native())};
}

IndexDocument read_document(const std::filesystem::path& repo, const std::filesystem::path& file) {
  DocKey key = key_of(repo, file);
  auto text = with_io_errors([&] { return read_file(file); });
  struct stat status;
  if (!text || ::stat(file.c_str(), &status) != 0) throw io_error(file, text ? errno : ENOENT);
  const auto seconds = static_cast<std::uint64_t>(std::max<std::int64_t>(status.st_mtim.tv_sec, 0));
  const DocMetadata metadata{
      .size = text->size(), .modified_ns = seconds * 1'000'000'000, .crc32 = crc32(*text)};
  return {std::move(key), std::make_shared<const std::string>(*std::move(text)), metadata};
}

std::uint32_t build_file_index(const std::filesystem::path& repo,
                               const std::filesystem::path& index, const ScanOptions& options) {
  const std::filesystem::path root = canonical_or_same(repo);
  const std::vector<RepositoryFile> files =
      with_io_errors([&] { return scan_paths(std::span(&root, 1), options); });

  ManifestStore manifests(index);
  SegmentStore segments(index, {});
  const auto all = manifests.list_manifests();
  Manifest next = manifests.load_current();
  next.generation = all.empty() ? 1 : all.back().generation + 1;
  next.manifest_id = manifest_id_of(next.generation);
  next.created_at_unix_ms = static_cast<std::uint64_t>(unix_milliseconds());
  next.schema_fingerprint = "segment-publish-v2";
  next.active_segments.clear();
  next.active_delete_segments.clear();

  // While some files are being added, the next ones are read.
  constexpr std::size_t kTogether = 1024;
  const auto read_from = [&](std::size_t first) {
    const std::size_t count = std::min(kTogether, files.size() - first);
    return spawn([&, first, count] { return read_files(std::span(files).subspan(first, count)); });
  };
  const SegmentId id = "seg-" + next.manifest_id.substr(next.manifest_id.find('-') + 1) + "-files";
  SegmentWriter writer = segments.create_segment(id);
  const std::string repo_id = to_utf8(root.native());
  std::uint64_t bytes = 0;
  auto reading = read_from(0);
  for (std::size_t first = 0; first < files.size(); first += kTogether) {
    const auto read = reading.join();
    if (first + kTogether < files.size()) reading = read_from(first + kTogether);
    for (std::size_t i = 0; i < read.size(); ++i) {
      if (!read[i]) continue;
      const auto& [text, terms] = *read[i];
      const RepositoryFile& file = files[first + i];
      const std::string path = to_utf8(file.path.substr(root.native().size() + 1));
      writer.add_document(
          {repo_id, path},
          {.size = text.size(), .modified_ns = file.modified_ns, .crc32 = crc32(text)},
          DocSourceKind::inline_source, text, terms);
      bytes += text.size();
    }
  }

  const std::uint64_t first_number = next.committed_seq_no + 1;
  next.committed_seq_no += writer.doc_count();
  next.refreshed_seq_no = next.committed_seq_no;
  const auto written = writer.finish(
      {.segment_id = id, .min_seq_no = first_number, .max_seq_no = next.committed_seq_no});
  if (written) {
    next.active_segments.push_back(
        {id, written->min_seq_no, written->max_seq_no, written->doc_count, bytes});
  }
  manifests.publish(next);
  IndexEngine({.index_dir = index}, RestoreMode::manifest_only).vacuum();
  return written ? written->doc_count : 0;
}

}  // namespace brask::search
