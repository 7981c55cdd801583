#include "search/workspace/workspace_overlay.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <iostream>
#include <unordered_map>
#include <utility>

#include "base/files/read_file.h"
#include "base/text/fill_in.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"
#include "search/index/crc32.h"
#include "search/workspace/commit_files.h"
#include "search/workspace/file_clock.h"
#include "search/workspace/git_queries.h"

namespace brask::search {

namespace fs = std::filesystem;

namespace {

// Texts that wait in memory to be written.
constexpr std::uint64_t kMostPending = 64 << 20;

struct FileStamp {
  std::uint64_t size = 0;
  std::uint64_t changed_at = 0;  // 0 if it could change again without a new stamp
};

// Nothing for what is no file, or lies behind a symbolic link.
std::optional<FileStamp> stamp_of(const fs::path& root, const fs::path& path) {
  struct stat status {};
  fs::path at = root;
  for (const fs::path& name : path) {
    at /= name;
    if (::lstat(at.c_str(), &status) != 0 || S_ISLNK(status.st_mode)) return std::nullopt;
  }
  if (!S_ISREG(status.st_mode)) return std::nullopt;
  const std::uint64_t changed = changed_at(status);
  return FileStamp{static_cast<std::uint64_t>(status.st_size),
                   changed < file_clock_now() ? changed : 0};
}

// Nothing for what is gone, or not for us to read: other searches leave that out too.
std::optional<std::string> text_of(const fs::path& path) {
  try {
    return with_io_errors([&] { return read_file(path); });
  } catch (const AppError& error) {
    if (error.error != EACCES) throw;
    return std::nullopt;
  }
}

// Finds out for each path whether the base has it, as far as that isn't known.
void look_up_in_base(const IndexSnapshotReader& base, const std::vector<std::string_view>& paths,
                     std::map<std::string, bool, std::less<>>& known) {
  PathSet unknown;
  for (const std::string_view path : paths) {
    if (!known.contains(path)) unknown.insert(path);
  }
  if (unknown.empty()) return;
  for (const std::string_view path : unknown) known.emplace(path, false);
  base.each_document([&](DocKeyView key, const DocMetadata&) {
    if (unknown.contains(key.logical_path)) known.find(key.logical_path)->second = true;
  });
}

// Those of the commit. Only what the index lacks can be one.
std::set<std::string> utf16_files(const BuildConfig& config, const IndexSnapshotReader& base,
                                  const std::string& commit) {
  std::set<std::string> others;
  for (CommitFile& file : commit_files(config, commit)) others.insert(std::move(file.path));
  base.each_document(
      [&](DocKeyView key, const DocMetadata&) { others.erase(std::string(key.logical_path)); });
  std::erase_if(others,
                [&](const std::string& path) { return !is_utf16_file(config.repo_path / path); });
  return others;
}

bool is_in(const std::vector<std::string>& scope, std::string_view path) {
  return std::ranges::any_of(
      scope, [&](const std::string& part) { return path_within(part, path).has_value(); });
}

}  // namespace

// The stores of one life of the overlay. Readers keep them.
struct WorkspaceOverlayIndex::Engine {
  Engine(const fs::path& directory, TokenizerOptions tokenizer)
      : index({.index_dir = directory, .tokenizer = tokenizer}),
        readers(index.segments(), index.deletes(), index.snapshots(), tokenizer) {
    index.segments().refuse_old_terms(index.snapshots().committed()->manifest.active_segments);
    // From the start: this is what makes merges keep the deletions.
    if (!index.snapshots().committed()->manifest.source) {
      index.writer().set_manifest_source(WorkspaceOverlay());
    }
  }

  IndexEngine index;
  IndexReaderFactory readers;
};

OverlaySnapshot::OverlaySnapshot(IndexSnapshotReader reader, std::shared_ptr<const void> stores)
    : stores_(std::move(stores)), reader_(std::move(reader)), keys_(reader_.visible_keys()) {
  for (const DocKey& key : keys_.live) paths_.insert(key.logical_path);
  for (const DocKey& key : keys_.deleted) paths_.insert(key.logical_path);
}

WorkspaceOverlayIndex::WorkspaceOverlayIndex(const BuildConfig& config, std::string repo_id,
                                             OverlayOptions options)
    : config_(config.normalized()), repo_id_(std::move(repo_id)), options_(std::move(options)) {
  claim_directory();
  try {
    *engine_.lock() = open_engine();
  } catch (const AppError& error) {
    // Nothing is lost: it is all in the working tree.
    with_io_errors([&] { fs::remove_all(directory_); });
    *engine_.lock() = open_engine();
  }
}

// Takes the first one that nobody else writes.
void WorkspaceOverlayIndex::claim_directory() {
  lock_.reset();
  with_io_errors([&] {
    fs::create_directories(config_.storage_root);
    for (int number = 1; !lock_; ++number) {
      directory_ = config_.storage_root / "workspace-overlay";
      if (number > 1) directory_ += "-" + std::to_string(number);
      lock_ = FileLock::try_acquire(lock_path());
      if (lock_ && !lock_->is_at(lock_path())) lock_.reset(), --number;  // deleted just now
    }
  });
}

bool WorkspaceOverlayIndex::holds_place() const {
  std::error_code error;
  return lock_ && lock_->is_at(lock_path()) && fs::exists(directory_, error);
}

std::shared_ptr<WorkspaceOverlayIndex::Engine> WorkspaceOverlayIndex::open_engine() const {
  return std::make_shared<Engine>(directory_, config_.tokenizer_options());
}

std::shared_ptr<const OverlaySnapshot> WorkspaceOverlayIndex::open_snapshot() const {
  const auto engine = this->engine();
  return std::make_shared<const OverlaySnapshot>(engine->readers.open_snapshot(), engine);
}

void WorkspaceOverlayIndex::refresh(const IndexSnapshotReader& base_reader,
                                    std::optional<std::vector<std::string>> scope) {
  const Manifest& base = base_reader.manifest();
  const GitBase* const commit = base.source ? base.source->as<GitBase>() : nullptr;
  if (!commit) throw bad_index("active manifest is not a Git base manifest");
  const auto last = last_refresh_.lock();
  if (with_io_errors([&] { return !fs::exists(config_.repo_path); })) {
    throw io_error(config_.repo_path, ENOENT);
  }
  if (!holds_place()) start_anew();
  try {
    refresh_from(*last, base_reader, *commit, scope);
  } catch (const AppError& error) {
    const bool is_damaged = error.kind == AppError::Kind::unsupported_index_format ||
                            error.error == ENOENT;  // one of its files is gone
    if (!is_damaged || !fs::exists(config_.repo_path)) throw;
    std::clog << fill_in("quarrix[overlay][warn] workspace overlay starts anew: {}\n",
                         error.what());
    start_anew();
    refresh_from(*last, base_reader, *commit, std::nullopt);
  }
}

void WorkspaceOverlayIndex::refresh_from(LastRefresh& last, const IndexSnapshotReader& base_reader,
                                         const GitBase& commit,
                                         std::optional<std::vector<std::string>> scope) {
  const Manifest& base = base_reader.manifest();
  auto known = snapshot();
  if (last.source.base_manifest_id != base.manifest_id || !known) scope = std::nullopt;
  if (last.source.base_manifest_id != base.manifest_id) {
    last.base_paths.clear();
    last.utf16 = utf16_files(config_, base_reader, commit.head_commit);
  }
  if (!known || has_more_than(*known)) {
    // The last refresh was cut short.
    engine()->index.writer().refresh();
    known = open_snapshot();
  }

  const auto [differing, mode, apart] =
      probe_worktree(config_.repo_path, commit.head_commit,
                     config_.corpus_mode == protocol::CorpusModeConfig::no_ignore, scope);
  std::map<std::string, bool> paths;  // and whether there still may be a file
  for (const std::string& path : differing.added) paths[path] = true;
  for (const std::string& path : differing.modified) paths[path] = true;
  for (const std::string& path : differing.deleted) paths[path] = false;
  if (!scope) last.untold = untold_paths(config_.repo_path);
  for (const std::string& path : last.untold.marked) {
    if (!scope || is_in(*scope, (config_.repo_path / path).native())) paths.try_emplace(path, true);
  }
  std::erase_if(paths, [&](const auto& path) { return !is_indexed_path(config_, path.first); });

  if (!scope && known->paths().size() > 2 * paths.size() + options_.max_files_in_vain) {
    start_anew();
    known = open_snapshot();
  }
  // What differed before may have changed too, if only back to what the commit has. Where that has
  // nothing, git would have told of a file, unless it ignores it by now.
  std::vector<std::string_view> others;
  for (const std::string_view path : known->paths()) {
    if (scope && !is_in(*scope, (config_.repo_path / path).native())) continue;
    if (!paths.contains(std::string(path))) others.push_back(path);
  }
  look_up_in_base(base_reader, others, last.base_paths);
  for (const std::string_view path : others) {
    paths.emplace(path, last.base_paths.find(path)->second);
  }
  for (const auto& [path, may_exist] : paths) {
    if (is_utf16_file(config_.repo_path / path)) {
      last.utf16.insert(path);
    } else {
      last.utf16.erase(path);
    }
  }
  last.source = {base.manifest_id, commit.head_commit, last.source.probe_epoch + 1};
  engine()->index.writer().set_manifest_source(last.source);
  take_up(paths, *known);
  // Searches may not have seen what was known from the start here.
  if (known != snapshot() || has_more_than(*known)) publish();
  note_differing(differing, scope);
  note_apart(apart, last, scope);
}

void WorkspaceOverlayIndex::note_apart(const std::vector<std::string>& untracked,
                                       const LastRefresh& last,
                                       const std::optional<std::vector<std::string>>& scope) {
  const auto all = apart_.lock();
  std::erase_if(*all, [&](const std::string& path) {
    return !scope || is_in(*scope, (config_.repo_path / path).native());
  });
  const auto add = [&](const std::string& path) {
    if (is_indexed_path(config_, path)) all->insert(path);
  };
  std::ranges::for_each(untracked, add);
  std::ranges::for_each(last.untold.apart, add);
  std::ranges::for_each(last.utf16, add);
}

std::vector<std::string> WorkspaceOverlayIndex::places_apart() const {
  const auto all = apart_.lock();
  return {all->begin(), all->end()};
}

void WorkspaceOverlayIndex::note_differing(const GitCommitDiff& differing,
                                           const std::optional<std::vector<std::string>>& scope) {
  const auto all = differing_.lock();
  std::erase_if(*all, [&](const auto& known) {
    return !scope || is_in(*scope, (config_.repo_path / known.first).native());
  });
  for (const auto& [paths, difference] : {std::pair(&differing.added, Difference::added),
                                          {&differing.modified, Difference::modified},
                                          {&differing.deleted, Difference::deleted}}) {
    for (const std::string& path : *paths) {
      if (is_indexed_path(config_, path)) all->emplace(path, difference);
    }
  }
}

protocol::DirtyFileStats WorkspaceOverlayIndex::dirty_files() const {
  protocol::DirtyFileStats files;
  for (const auto now = differing_.lock(); const auto& [path, difference] : *now) {
    ++(difference == Difference::added      ? files.new_files
       : difference == Difference::modified ? files.modified
                                            : files.deleted);
  }
  return files;
}

bool WorkspaceOverlayIndex::has_more_than(const OverlaySnapshot& known) const {
  return engine()->index.writer().last_seq_no() != known.reader().manifest().refreshed_seq_no;
}

// Searches go on with the snapshot that they have.
void WorkspaceOverlayIndex::start_anew() {
  const auto turn = merge_turn_.lock();
  *snapshot_.lock() = nullptr;
  if (!lock_ || !lock_->is_at(lock_path())) claim_directory();
  with_io_errors([&] { fs::remove_all(directory_); });
  *engine_.lock() = open_engine();
}

void WorkspaceOverlayIndex::take_up(const std::map<std::string, bool>& paths,
                                    const OverlaySnapshot& known) {
  std::unordered_map<std::string_view, DocMetadata> stamps;
  known.reader().each_document([&](DocKeyView key, const DocMetadata& metadata) {
    stamps.emplace(key.logical_path, metadata);
  });
  IndexWriter& writer = engine()->index.writer();
  std::uint64_t pending = 0;
  for (const auto& [path, may_exist] : paths) {
    throw_if_cancelled();
    DocKey key{repo_id_, path};
    std::optional<FileStamp> now;
    if (may_exist) now = stamp_of(config_.repo_path, path);
    if (now && now->size <= config_.max_file_size) {
      const auto before = stamps.find(path);
      if (before != stamps.end() && before->second.size == now->size && now->changed_at != 0 &&
          before->second.modified_ns == now->changed_at) {
        continue;
      }
      auto text = text_of(config_.repo_path / path);
      if (text && !is_binary(*text)) {
        const DocMetadata metadata{
            .size = text->size(), .modified_ns = now->changed_at, .crc32 = crc32(*text)};
        pending += text->size();
        writer.add_document(
            {std::move(key), std::make_shared<const std::string>(*std::move(text)), metadata});
        if (pending >= kMostPending) writer.flush(), pending = 0;
        continue;
      }
    }
    if (!known.keys().deleted.contains(key)) writer.delete_document(std::move(key));
  }
}

void WorkspaceOverlayIndex::publish() {
  IndexWriter& writer = engine()->index.writer();
  const bool commits =
      writer.last_seq_no() - writer.committed_seq_no() >= options_.max_uncommitted_ops;
  if (commits) {
    writer.commit();
  } else {
    writer.refresh();
  }
  *snapshot_.lock() = open_snapshot();
  if (commits) request_merge();
}

void WorkspaceOverlayIndex::clear() {
  const auto last = last_refresh_.lock();
  if (engine()->index.writer().last_seq_no() == 0) return;
  *last = {};
  start_anew();
}

void WorkspaceOverlayIndex::checkpoint() {
  const auto last = last_refresh_.lock();
  engine()->index.writer().commit();
  request_merge();
}

void WorkspaceOverlayIndex::request_merge() {
  if (!std::exchange(merging_.lock()->requested, true)) options_.on_merge_wanted();
}

bool WorkspaceOverlayIndex::run_requested_merge() {
  const auto turn = merge_turn_.lock();
  {
    const auto merging = merging_.lock();
    if (!std::exchange(merging->requested, false)) return false;
    merging->running = true;
    ++merging->attempts;
  }
  const struct End {
    Guarded<Merging>& merging;
    ~End() { merging.lock()->running = false; }
  } end{merging_};
  try {
    IndexEngine& index = engine()->index;
    std::uint64_t merges = 0;
    while (index.maybe_merge()) ++merges;
    const std::size_t removed = index.vacuum();
    const auto merging = merging_.lock();
    merging->completed += merges;
    merging->last_error = std::nullopt;
    return merges > 0 || removed > 0;
  } catch (const std::exception& error) {
    std::clog << fill_in("quarrix[overlay][warn] workspace overlay background merge failed: {}\n",
                         error.what());
    const auto merging = merging_.lock();
    ++merging->failed;
    merging->last_error = error.what();
    throw;
  }
}

protocol::WorkspaceOverlayStatus WorkspaceOverlayIndex::runtime_stats() const {
  const auto engine = this->engine();
  const auto state = engine->index.snapshots().refreshed();
  const Manifest& manifest = state->manifest;
  const auto* source = manifest.source ? manifest.source->as<WorkspaceOverlay>() : nullptr;
  const IndexWriter& writer = engine->index.writer();
  const auto merging = merging_.lock();
  return {.base_manifest_id = source ? std::optional(source->base_manifest_id) : std::nullopt,
          .committed_seq_no = writer.committed_seq_no(),
          .last_seq_no = writer.last_seq_no(),
          .uncommitted_ops = writer.last_seq_no() - writer.committed_seq_no(),
          .pending_docs = state->pending_documents.size(),
          .active_segments = manifest.active_segments.size(),
          .active_delete_segments = manifest.active_delete_segments.size(),
          .merge_requested = merging->requested,
          .merge_running = merging->running,
          .merge_attempts = merging->attempts,
          .merge_completed = merging->completed,
          .merge_failed = merging->failed,
          .last_merge_error = merging->last_error};
}

}  // namespace brask::search
