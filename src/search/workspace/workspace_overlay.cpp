/*
 * Keeps a small index of the files whose text in the working tree isn't what the base index has,
 * to be searched together with the base. A refresh gathers candidates from git, from what the base
 * lacks and from what the overlay had before, compares their stamps with those in the index,
 * writes additions and deletions, and publishes a new snapshot. The lock of known_ is held through
 * a refresh, so there is one at a time; merges run beside it and are kept from start_anew() by
 * merge_turn_. Where both locks are needed, known_ comes first.
 */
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
#include "search/workspace/file_clock.h"

namespace brask::search {

namespace fs = std::filesystem;

namespace {

// Texts that wait in memory to be written.
constexpr std::uint64_t kMostPending = 64 << 20;

// Nothing for what is gone, or not for us to read: other searches leave that out too.
std::optional<std::string> read_if_allowed(const fs::path& path) {
  try {
    return with_io_errors([&] { return read_file(path); });
  } catch (const AppError& error) {
    // Other errors go on to the caller. Taken for "no text", they would have the file noted as
    // textless and deleted from the index.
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
  // Each path starts as false and is set to true if the base turns out to have it. So a "no" is
  // remembered as well, and a later call goes through the base again only for new paths.
  for (const std::string_view path : unknown) known.emplace(path, false);
  base.each_document([&](DocKeyView key, const DocMetadata&) {
    if (unknown.contains(key.logical_path)) known.find(key.logical_path)->second = true;
  });
}

std::set<std::string, std::less<>> files_without_text(const BuildConfig& config,
                                                      const IndexSnapshotReader& base,
                                                      const std::string& commit) {
  // With a.c and b.bin in the commit and only a.c in the base, the result is b.bin.
  PathSet present;
  base.each_document([&](DocKeyView key, const DocMetadata&) { present.insert(key.logical_path); });
  std::set<std::string, std::less<>> others;
  for (CommitFile& file : commit_files(config, commit)) {
    if (!present.contains(file.path)) others.insert(std::move(file.path));
  }
  return others;
}

}  // namespace

// `stores` keeps the engine behind the reader alive, so a search can finish with this snapshot
// after start_anew() has put another engine in place.
OverlaySnapshot::OverlaySnapshot(IndexSnapshotReader reader, std::shared_ptr<const void> stores)
    : stores_(std::move(stores)), reader_(std::move(reader)), keys_(reader_.visible_keys()) {
  for (const DocKey& key : keys_.live) paths_.insert(key.logical_path);
  // Deleted ones count too: if such a file comes back just as it is in the commit, git is silent,
  // and only add_former() finds it, through these paths.
  for (const DocKey& key : keys_.deleted) paths_.insert(key.logical_path);
}

WorkspaceOverlayIndex::WorkspaceOverlayIndex(const BuildConfig& config, std::string repo_id,
                                             OverlayOptions options)
    : config_(config.normalized()), repo_id_(std::move(repo_id)), options_(std::move(options)) {
  const auto known = known_.lock();
  // Goes before the engine, since only the holder of the lock may open the folder or, as below,
  // empty it. If the second attempt to open fails too, the error goes to the caller.
  claim(known->place);
  try {
    *engine_.lock() = open_engine(known->place);
  } catch (const AppError& error) {
    // Nothing is lost: it is all in the working tree.
    with_io_errors([&] { fs::remove_all(known->place.directory); });
    *engine_.lock() = open_engine(known->place);
  }
}

bool WorkspaceOverlayIndex::Place::is_held() const {
  std::error_code error;
  return is_locked() && fs::exists(directory, error);
}

// Takes the first one that nobody else writes.
void WorkspaceOverlayIndex::claim(Place& place) const {
  // With an old lock still there the loop below would end at once and keep the old folder.
  place.lock.reset();
  with_io_errors([&] {
    fs::create_directories(config_.storage_root);
    for (int number = 1; !place.lock; ++number) {
      place.directory = config_.storage_root / "workspace-overlay";
      if (number > 1) place.directory += "-" + std::to_string(number);
      place.lock = FileLock::try_acquire(place.lock_path());
      // Stepping back makes the loop try the same name again: at 2 it goes to 1, and ++number
      // makes it 2.
      if (place.lock && !place.is_locked()) place.lock.reset(), --number;  // deleted just now
    }
  });
}

std::shared_ptr<IndexEngine> WorkspaceOverlayIndex::open_engine(const Place& place) const {
  auto engine = std::make_shared<IndexEngine>(
      EngineConfig{.index_dir = place.directory, .tokenizer = config_.tokenizer_options()});
  const auto committed = engine->snapshots().committed();
  engine->segments().refuse_old_terms(committed->manifest.active_segments);
  // From the start: this is what makes merges keep the deletions.
  if (!committed->manifest.source) engine->writer().set_manifest_source(WorkspaceOverlay());
  return engine;
}

std::shared_ptr<const OverlaySnapshot> WorkspaceOverlayIndex::open_snapshot() const {
  // One hold for both uses, so that the reader and the engine kept for it are the same even if
  // engine_ is exchanged meanwhile.
  const auto engine = this->engine();
  return std::make_shared<const OverlaySnapshot>(
      IndexSnapshotReader(engine->snapshots().refreshed(), engine->segments(), engine->deletes(),
                          config_.tokenizer_options()),
      engine);
}

// The way to a new folder when the old one or its lock is lost, which refresh() only reports as
// ENOENT. The new overlay is empty until the next refresh, which then looks at the whole tree.
void WorkspaceOverlayIndex::take_place() {
  const auto known = known_.lock();
  if (!known->place.is_held()) start_anew(*known);
}

OverlayState WorkspaceOverlayIndex::refresh(const IndexSnapshotReader& base, const Scope& scope) {
  const auto& source = base.manifest().source;
  const GitBase* const commit = source ? source->as<GitBase>() : nullptr;
  if (!commit) throw bad_index("active manifest is not a Git base manifest");
  const auto known = known_.lock();
  // A tree that is gone is an error. It must not pass for one whose files have all been deleted.
  if (with_io_errors([&] { return !fs::exists(config_.repo_path); })) {
    throw io_error(config_.repo_path, ENOENT);
  }
  if (!known->place.is_held()) throw io_error(known->place.directory, ENOENT);
  try {
    refresh(*known, base, commit->head_commit, scope);
  } catch (const AppError& error) {
    const bool is_damaged = error.kind == AppError::Kind::unsupported_index_format ||
                            error.error == ENOENT;  // one of its files is gone
    // Without our folder or lock there is nothing that may be emptied. Otherwise the index is made
    // anew, once: an error of the second refresh goes to the caller.
    if (!is_damaged || !known->place.is_held()) throw;
    std::clog << fill_in("quarrix[overlay][warn] workspace overlay starts anew: {}\n",
                         error.what());
    start_anew(*known);
    // The overlay is empty now, so the whole tree is looked at, whatever the scope was.
    refresh(*known, base, commit->head_commit, std::nullopt);
  }
  return state_of(*known);
}

void WorkspaceOverlayIndex::refresh(Known& known, const IndexSnapshotReader& base,
                                    const std::string& commit, Scope scope) {
  const std::string& manifest = base.manifest().manifest_id;
  // base_paths and lacking hold for one base only. With another base, or with nothing shown yet,
  // files outside the scope may need work too, so the scope is dropped.
  const bool is_same_base = known.source.base_manifest_id == manifest;
  if (!is_same_base) {
    known.base_paths.clear();
    known.lacking = files_without_text(config_, base, commit);
  }
  if (!is_same_base || !known.shown) scope = std::nullopt;
  // take_up() compares with `written`, so that has to show everything the writer has. Otherwise
  // files taken up before a cut would be written again, and deletions judged by an old state.
  auto written = known.shown;
  if (!written || has_more_than(*written)) {
    // The last refresh was cut short.
    engine()->writer().refresh();
    written = open_snapshot();
  }

  Files files = ask_git(known, commit, scope);
  add_lacking(files, known, scope);
  // Mostly files that no longer differ: with 30 files and max_files_in_vain at 100, the limit is
  // 160 and the 161st path starts it anew. Only a look at the whole tree gives all files to
  // compare with. It has to come before add_former(), which would bring the old paths back into
  // `files`.
  if (!scope && written->paths().size() > 2 * files.size() + options_.max_files_in_vain) {
    start_anew(known);
    written = open_snapshot();
  }
  add_former(files, known, *written, base, scope);
  if (!scope) {
    // Without a scope `files` is complete, so whatever isn't in it needs no note any more. With a
    // scope this would drop notes about files that nobody looked at.
    std::erase_if(known.textless, [&](const auto& file) { return !files.contains(file.first); });
  }
  // Handed to the writer before the first change, so that what is published names the base that it
  // was compared with.
  known.source = {manifest, commit, known.source.probe_epoch + 1};
  engine()->writer().set_manifest_source(known.source);
  take_up(files, known, *written);
  // Searches may not have seen what was known from the start here.
  if (written != known.shown || has_more_than(*written)) publish(known);
}

// The parts of a scope are full paths, while `path` starts at the root of the tree. No scope means
// the whole tree, but an empty list means nothing at all.
bool WorkspaceOverlayIndex::is_in(const Scope& scope, std::string_view path) const {
  if (!scope) return true;
  const std::string file = config_.repo_path / path;
  return std::ranges::any_of(
      *scope, [&](const std::string& part) { return path_within(part, file).has_value(); });
}

// Notes what differs from a commit, and gives these files.
WorkspaceOverlayIndex::Files WorkspaceOverlayIndex::ask_git(Known& known, const std::string& commit,
                                                            const Scope& scope) const {
  using enum Known::Difference;
  const auto [changes, mode, apart] =
      probe_worktree(config_.repo_path, commit,
                     config_.corpus_mode == protocol::CorpusModeConfig::no_ignore, scope);
  if (!scope) known.untold = untold_paths(config_.repo_path);
  // Notes within the scope are dropped and then made from git's new answer, so a file that no
  // longer differs loses its note. Notes outside it stay.
  std::erase_if(known.differing, [&](const auto& file) { return is_in(scope, file.first); });
  std::erase_if(known.untracked_apart, [&](const auto& path) { return is_in(scope, path); });
  std::ranges::copy_if(apart, std::inserter(known.untracked_apart, known.untracked_apart.end()),
                       [&](const std::string& path) { return is_indexed_path(config_, path); });

  Files files;
  for (const auto& [paths, difference] : {std::pair(&changes.added, added),
                                          {&changes.modified, modified},
                                          {&changes.deleted, deleted}}) {
    for (const std::string& path : *paths) {
      if (!is_indexed_path(config_, path)) continue;
      known.differing.emplace(path, difference);
      // The value says whether the file may exist. With false, take_up() doesn't look at the disk.
      files[path] = difference != deleted;
    }
  }
  // These may or may not differ; their stamps will tell in take_up(). What git has said of a path
  // above is kept.
  for (const std::string& path : known.untold.marked) {
    if (is_in(scope, path) && is_indexed_path(config_, path)) files.try_emplace(path, true);
  }
  return files;
}

// Git tells nothing of a file that is as in the commit, whatever the base has of it.
void WorkspaceOverlayIndex::add_lacking(Files& files, const Known& known,
                                        const Scope& scope) const {
  const auto add = [&](const std::string& path) {
    std::error_code gone;
    // A symbolic link isn't followed and counts as no file, as in stamp_of().
    if (fs::is_regular_file(fs::symlink_status(config_.repo_path / path, gone))) {
      files.try_emplace(path, true);
    }
  };
  if (!scope) std::ranges::for_each(known.lacking, add);
  for (const std::string& part : scope.value_or(std::vector<std::string>())) {
    const auto below = path_within(config_.repo_path.native(), part);
    if (!below) continue;
    if (known.lacking.contains(*below)) add(std::string(*below));
    // The slash keeps neighbours out: for "src" the walk starts at "src/", after "src.txt", and
    // ends before "src0". For the root the prefix is empty and fits every path. A part that is
    // itself a file was found just above.
    const std::string folder = below->empty() ? "" : std::string(*below) + "/";
    for (auto at = known.lacking.lower_bound(folder);
         at != known.lacking.end() && at->starts_with(folder); ++at) {
      add(*at);
    }
  }
}

// What differed before may have changed too, if only back to what the commit has. Where that has
// nothing, git would have told of a file, unless it ignores it by now.
void WorkspaceOverlayIndex::add_former(Files& files, Known& known, const OverlaySnapshot& written,
                                       const IndexSnapshotReader& base, const Scope& scope) const {
  std::vector<std::string_view> former;
  for (const std::string_view path : written.paths()) {
    if (is_in(scope, path) && !files.contains(std::string(path))) former.push_back(path);
  }
  look_up_in_base(base, former, known.base_paths);
  for (const std::string_view path : former) {
    // A changed file that was put back is in the base, so it's true and its stamp decides. A new
    // file that was removed again isn't, so it's false and its document gets deleted.
    files.emplace(path, known.base_paths.find(path)->second);
  }
}

OverlayState WorkspaceOverlayIndex::state_of(const Known& known) const {
  OverlayState state{.snapshot = known.shown};
  for (const auto& [path, difference] : known.differing) {
    ++(difference == Known::Difference::added      ? state.dirty_files.new_files
       : difference == Known::Difference::modified ? state.dirty_files.modified
                                                   : state.dirty_files.deleted);
  }
  // A set, because the sources may name the same path.
  std::set<std::string> apart = known.untracked_apart;
  apart.insert(known.untold.apart.begin(), known.untold.apart.end());
  for (const auto& [path, file] : known.textless) {
    if (file.form == FileForm::utf16) apart.insert(path);
    // Text is noted here only when it exceeds max_file_size: smaller text is returned by text_of()
    // and its note erased.
    if (file.form == FileForm::text) state.too_large.push_back(path);
  }
  std::ranges::copy_if(apart, std::back_inserter(state.apart),
                       [&](const std::string& path) { return is_indexed_path(config_, path); });
  return state;
}

bool WorkspaceOverlayIndex::has_more_than(const OverlaySnapshot& snapshot) const {
  return engine()->writer().last_seq_no() != snapshot.reader().manifest().refreshed_seq_no;
}

// Searches go on with the snapshot that they have.
void WorkspaceOverlayIndex::start_anew(Known& known) {
  // Waits for a running merge, which works in the folder that is removed below. The caller holds
  // known_; a merge never asks for that, so the two can't block each other.
  const auto turn = merge_turn_.lock();
  // Makes the next refresh look at the whole tree.
  known.shown = nullptr;
  if (!known.place.is_locked()) claim(known.place);
  with_io_errors([&] { fs::remove_all(known.place.directory); });
  *engine_.lock() = open_engine(known.place);
}

// Nothing for what is no file, or lies behind a symbolic link.
std::optional<WorkspaceOverlayIndex::FileStamp> WorkspaceOverlayIndex::stamp_of(
    const fs::path& root, const fs::path& path) {
  struct stat status {};
  fs::path at = root;
  // Every step is checked, because lstat() on the full path would follow links among the folders
  // and spare only the last name. An empty path leaves the status zeroed, which is no regular
  // file.
  for (const fs::path& name : path) {
    at /= name;
    if (::lstat(at.c_str(), &status) != 0 || S_ISLNK(status.st_mode)) return std::nullopt;
  }
  if (!S_ISREG(status.st_mode)) return std::nullopt;
  // A time that the clock hasn't passed yet proves nothing, as another write could get the same
  // one. Changed at 500 with the clock at 500 gives 0; with the clock at 501 it gives 500.
  const std::uint64_t changed = changed_at(status);
  return FileStamp{static_cast<std::uint64_t>(status.st_size),
                   changed < file_clock_now() ? changed : 0};
}

// Nothing for a file without a text for an index, which is noted.
std::optional<std::string> WorkspaceOverlayIndex::text_of(
    const std::string& path, const FileStamp& stamp,
    std::map<std::string, Textless>& textless) const {
  const auto before = textless.find(path);
  // Known to have no text and not changed since, so it isn't read again.
  if (before != textless.end() && before->second.stamp.is_same(stamp)) return std::nullopt;
  const fs::path file = config_.repo_path / path;
  FileForm form = form_of_file(file);
  if (form == FileForm::text && stamp.size <= config_.max_file_size) {
    auto text = read_if_allowed(file);
    // The whole text is judged once more, and a file that may not be read is noted like a binary
    // one.
    form = text ? form_of(*text) : FileForm::binary;
    if (form == FileForm::text) {
      if (before != textless.end()) textless.erase(before);
      return text;
    }
  }
  textless.insert_or_assign(path, Textless{stamp, form});
  return std::nullopt;
}

void WorkspaceOverlayIndex::take_up(const Files& files, Known& known,
                                    const OverlaySnapshot& written) {
  std::unordered_map<std::string_view, FileStamp> stamps;
  written.reader().each_document([&](DocKeyView key, const DocMetadata& metadata) {
    stamps.emplace(key.logical_path, FileStamp{metadata.size, metadata.modified_ns});
  });
  IndexWriter& writer = engine()->writer();
  std::uint64_t pending = 0;
  for (const auto& [path, may_exist] : files) {
    // What has been written so far stays with the writer; the next refresh notices by
    // has_more_than() and goes on from there.
    throw_if_cancelled();
    DocKey key{repo_id_, path};
    const auto before = stamps.find(path);
    const auto now = may_exist ? stamp_of(config_.repo_path, path) : std::nullopt;
    if (!now) {
      known.textless.erase(path);
    } else if (before != stamps.end() && before->second.is_same(*now)) {
      continue;
    } else if (auto text = text_of(path, *now, known.textless)) {
      // The size is that of the text read, the time that of the look before it. A file written in
      // between shows a later time at the next refresh and is read again.
      const DocMetadata metadata{
          .size = text->size(), .modified_ns = now->changed_at, .crc32 = crc32(*text)};
      pending += text->size();
      writer.add_document(
          {std::move(key), std::make_shared<const std::string>(*std::move(text)), metadata});
      // Checked after adding, so the limit may be exceeded by one file.
      if (pending >= kMostPending) writer.flush(), pending = 0;
      continue;
    }
    const bool is_in_base = !known.lacking.contains(path);
    // Reached by files that are gone or have no text. A deletion is needed to hide what the base
    // has or to take back a document of the overlay, and it isn't repeated once it's there.
    if ((is_in_base || before != stamps.end()) && !written.keys().deleted.contains(key)) {
      writer.delete_document(std::move(key));
    }
  }
}

void WorkspaceOverlayIndex::publish(Known& known) {
  IndexWriter& writer = engine()->writer();
  // With max_uncommitted_ops at 1000, a last number of 5000 and 4000 committed, this commits; at
  // 4999 it only makes the changes visible to searches.
  const bool commits =
      writer.last_seq_no() - writer.committed_seq_no() >= options_.max_uncommitted_ops;
  if (commits) {
    writer.commit();
  } else {
    writer.refresh();
  }
  known.shown = open_snapshot();
  if (commits) request_merge();
}

void WorkspaceOverlayIndex::clear() {
  const auto known = known_.lock();
  // Nothing was ever written, so there is nothing to remove. Otherwise all that is known is
  // forgotten except the place, whose lock has to be kept while the folder is emptied.
  if (engine()->writer().last_seq_no() == 0) return;
  *known = {.place = std::move(known->place)};
  start_anew(*known);
}

void WorkspaceOverlayIndex::checkpoint() {
  // Keeps the commit from falling into the middle of a refresh.
  const auto known = known_.lock();
  engine()->writer().commit();
  request_merge();
}

void WorkspaceOverlayIndex::request_merge() {
  // Calls on_merge_wanted() once until the request is taken up, and after the lock has been let
  // go, so the callback may use this object.
  if (!std::exchange(merging_.lock()->merge_requested, true)) options_.on_merge_wanted();
}

bool WorkspaceOverlayIndex::run_requested_merge() {
  const auto turn = merge_turn_.lock();
  {
    const auto merging = merging_.lock();
    // Taken back before the work starts, so a request that comes during a merge leads to another
    // round.
    if (!std::exchange(merging->merge_requested, false)) return false;
    merging->merge_running = true;
    ++merging->merge_attempts;
  }
  const struct End {
    Guarded<protocol::WorkspaceOverlayStatus>& merging;
    // Also runs when the merge throws. The locks on merging_ inside the blocks below are gone by
    // then, so it can be taken again.
    ~End() { merging.lock()->merge_running = false; }
  } end{merging_};
  try {
    // A plain reference is enough: start_anew(), which exchanges the engine, waits for
    // merge_turn_.
    IndexEngine& index = *engine();
    std::uint64_t merges = 0;
    while (index.maybe_merge()) ++merges;
    const std::size_t removed = index.vacuum();
    // Locked only to note the result, so that runtime_stats() needn't wait for a whole merge.
    const auto merging = merging_.lock();
    merging->merge_completed += merges;
    merging->last_merge_error = std::nullopt;
    return merges > 0 || removed > 0;
  } catch (const std::exception& error) {
    std::clog << fill_in("quarrix[overlay][warn] workspace overlay background merge failed: {}\n",
                         error.what());
    const auto merging = merging_.lock();
    ++merging->merge_failed;
    merging->last_merge_error = error.what();
    throw;
  }
}

// Doesn't take known_, so it answers during a refresh too; the numbers may then be from slightly
// different moments.
protocol::WorkspaceOverlayStatus WorkspaceOverlayIndex::runtime_stats() const {
  const auto engine = this->engine();
  const auto state = engine->snapshots().refreshed();
  const Manifest& manifest = state->manifest;
  const auto* source = manifest.source ? manifest.source->as<WorkspaceOverlay>() : nullptr;
  const IndexWriter& writer = engine->writer();
  protocol::WorkspaceOverlayStatus status = *merging_.lock();
  if (source) status.base_manifest_id = source->base_manifest_id;
  status.committed_seq_no = writer.committed_seq_no();
  status.last_seq_no = writer.last_seq_no();
  status.uncommitted_ops = writer.last_seq_no() - writer.committed_seq_no();
  status.pending_docs = state->pending_documents.size();
  status.active_segments = manifest.active_segments.size();
  status.active_delete_segments = manifest.active_delete_segments.size();
  return status;
}

}  // namespace brask::search
