/*
 * Keeps what files held before something replaces them, and puts it back when somebody asks. An
 * Undo gathers one KeptFile for each place, puts contents as separate files into its own
 * directory, and writes `undo.json` after them in save(). Undos::replace keeps and changes in one
 * go: here through a RollbackPlan, on another machine through an Undo and one put() after the
 * other. Undos::bring_back reads a record, compares each place with what is kept and what was left
 * there, and hands the outcome to replace, whose new record lets the return be taken back too. So
 * keeping comes before changing, and nothing can be brought back before its record is saved.
 */
#include "changes/undo/undo.h"

#include <unistd.h>

#include <algorithm>
#include <system_error>

#include "base/crypto/random.h"
#include "base/files/copy_file.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/wait_for_disks.h"
#include "base/git/tree_lock.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/process/process_group.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/checkpoints/git_then.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/portable_path.h"
#include "changes/undo/file_state.h"
#include "changes/undo/noted_path.h"
#include "changes/undo/rollback_journal.h"
#include "changes/undo/staged.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

// What stood at a place. Its content lies in the file `kept` beside the record.
struct KeptFile {
  NotedPath path;
  // False for a place where nothing stood: bringing that back means removing what is there now.
  bool existed = false;
  // A name within the directory of the record. Empty for a link and for a place where nothing
  // stood, since neither has content to store.
  std::string kept = {};
  std::string digest = {};  // of that
  std::optional<NotedPath> link = {};
  std::optional<std::uint32_t> mode = {};
  // Compared on the way back with the digest of what is there then: if they are equal, nobody has
  // changed the place and the kept state can return whole.
  std::string left = {};              // the digest of what took its place
  std::vector<NotedPath> names = {};  // that it had before

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("existed", it.existed, required);
    f("kept", it.kept, omit_if(it.kept.empty()));
    f("digest", it.digest, omit_if(it.digest.empty()));
    f("link", it.link);
    f("mode", it.mode);
    f("left", it.left);
    f("names", it.names, omit_if(it.names.empty()));
  }
};

// What git was at in a working tree of these files.
struct GitThen {
  NotedPath top;
  std::string head;         // the commit; empty before the first one
  std::string branch = {};  // "HEAD" where there is none; earlier versions noted none
  std::vector<std::string> under_way = {};  // as a CheckpointSnapshot has it

  static void fields(auto& f, auto& it) {
    f("treePath", it.top, required);
    f("head", it.head, required);
    f("branch", it.branch);
    f("underWay", it.under_way);
  }
};

// What `undo.json` holds. Root and connection come from the scope, files grow with keep(), and the
// trees are noted by save().
struct UndoRecord {
  NotedPath root;
  std::optional<std::string> connection_id;
  std::vector<KeptFile> files;
  std::vector<GitThen> trees = {};

  static void fields(auto& f, auto& it) {
    f("root", it.root, required);
    f("connectionId", it.connection_id);
    f("files", it.files);
    // The key on disk differs from the name of the member; changing it would cut off the trees in
    // records that exist already.
    f("indexes", it.trees);
  }
};

// The header has no more than a forward declaration of UndoRecord, so this is instantiated here,
// where its fields are known.
template struct RecordCode<UndoRecord>;

namespace {

// Also stands in for an empty reason when bring_back tells why a file stayed.
constexpr const char* kChanged = "Somebody has changed it since";
constexpr const char* kRecord = "undo.json";
constexpr const char* kCopy = "then-";         // before the names of copies for people
constexpr const char* kLeft = "-left";         // behind the name of what took a file's place
constexpr const char* kIsDeleted = "deleted";  // in the directory of a chat, since when it is

// Builds the state from the record and the kept file. The mode is taken from the record, as the
// kept file may have been written with kOwnerOnly. Content that is gone or has another digest
// throws, which costs bring_back this one file and not the others.
FileState state_of(const KeptFile& file, const fs::path& directory) {
  FileState state;
  if (!file.existed) return state;
  if (!file.kept.empty()) {
    state = look_in_place(directory / file.kept);
    if (!state.exists || (!file.digest.empty() && digest_of(state) != file.digest)) {
      throw Failure("What is kept of " + file.path.string() + " is damaged");
    }
  }
  state.exists = true;
  state.mode = file.mode;
  if (file.link) state.link = file.link->native();
  return state;
}

// The same with what somebody has written there since: the lines that he has changed himself stay
// his. Nothing where that can't be told apart.
std::optional<FileState> state_beside(const FileState& present, const KeptFile& file,
                                      const fs::path& directory, bool& has_collisions) {
  FileState then = state_of(file, directory);
  // Either the place holds already what was kept, or it still holds exactly what took its place.
  // In both cases there is nothing of his to join.
  if (is_same(present, then) || digest_of(present) == file.left) return then;
  FileState left = look_in_place(directory / (file.kept + kLeft));
  // Joining needs the very text that took the file's place. Where that wasn't stored, or doesn't
  // match its digest, his lines can't be told from the others.
  if (digest_of(left) != file.left) return std::nullopt;
  // The stored copy has the mode of a private file, which says nothing about the place.
  left.mode.reset();
  // Seen as an edit from the kept text to the one that was left, which is then taken out of the
  // present text. Kept lines agent, 2, agent, 4, left 1, 2, 3, 4 and present his, 2, 3, 4 give
  // his, 2, agent, 4, with a collision in the first line.
  const FileMutation done{{}, std::move(then), std::move(left)};
  return without(present, {&done, 1}, &has_collisions);
}

bool is_put_aside(const fs::path& file) { return file.filename().native().starts_with(kPutAside); }

// Whether a folder has any file that isn't on its way out.
bool has_files(const fs::path& folder) {
  // Inner folders count by their files, so a tree of empty folders has none.
  return std::ranges::any_of(entries_in(folder), [](const fs::path& it) {
    return !is_put_aside(it) && (!is_folder(it) || has_files(it));
  });
}

// Turns a replacement into a step of a RollbackPlan.
FileChange change_of(const Replacement& file) {
  const FileState &present = file.present, &wanted = file.wanted;
  FileChange change{.path = file.place,
                    .stored_at = wanted.stored_at,
                    .is_link = wanted.link.has_value(),
                    .mode = wanted.mode,
                    .is_expected =
                        [then = digest_of(present)](const fs::path& now) {
                          // Asked about the place as it is at that moment, not as it was when the
                          // replacement was put together. A folder will do if no file is left in
                          // it; anything else must still have the digest of `present`.
                          return is_folder(now) ? !has_files(now) : digest_at(now) == then;
                        },
                    .replaces_others = true,
                    .may_stay = true,
                    .names = file.names};
  // One that is there keeps its permissions otherwise.
  if (wanted.mode != present.mode && wanted.mode) change.executable = (*wanted.mode & 0111) != 0;
  // A place that is to be empty gets no `content`.
  if (!wanted.exists) return change;
  // Runs later, so `wanted` is captured as a copy, and a stored file is read then and not while
  // the plan is built. The content of a link is its target.
  change.content = [wanted] {
    if (wanted.link) return *wanted.link;
    return wanted.content ? *wanted.content : read_file(wanted.stored_at, kAnySize).value();
  };
  return change;
}

// What becomes of a file that is to be as it was.
struct Return {
  // Points into the files of the record, which must not be sorted or grown from then on.
  const KeptFile* file;
  // `is_back` also holds for a file that returns with his lines joined. `is_there` tells whether
  // the place ends up with a file, and so decides between restored and removed.
  bool is_back = false, is_there = false;
  std::string reason = {};  // why not all of it is back
};

}  // namespace

// The random part keeps two undos of the same millisecond apart.
std::string new_undo_id() {
  return "undo-" + std::to_string(unix_milliseconds()) + "-" + new_hex_id().substr(0, 12);
}

Undo::Undo(fs::path directory, UndoScope scope)
    : directory_(std::move(directory)),
      record_(std::make_unique<UndoRecord>(
          UndoRecord{scope.root, std::move(scope.connection_id), {}})) {
  // Comes before anything is kept, as keep() writes into it at once.
  make_private_directory(directory_);
  auto known = read_json_file<UndoRecord>(directory_ / kRecord);
  // With a record there already, the destructor leaves the directory alone even if save() isn't
  // called again.
  is_saved_ = known.has_value();
  // The rest of the old record is dropped: root and connection come from the scope, and save()
  // notes the trees anew.
  if (known) record_->files = std::move(known->files);
}
Undo::~Undo() {
  // Without a record nobody could find what was kept, so it goes too. This also clears up when an
  // exception ends the work before save().
  if (!is_saved_) forget();
}

// Stores the content at once but notes the place in memory, where it stays until save(). Text at
// hand is written out, a file that lies in this directory already is taken over by its name, and
// another one is copied.
FileState Undo::keep(const fs::path& place, FileState present, const FileState& left,
                     const std::set<fs::path>& names) {
  KeptFile file{.path = place, .existed = present.exists, .mode = present.mode};
  file.names.assign(names.begin(), names.end());
  file.left = digest_of(left);
  if (present.link) {
    file.link = fs::path(*present.link);
  } else if (present.exists) {
    // True for what keep_moved() has put here just before; it isn't copied a second time.
    const bool is_here = present.stored_at.parent_path() == directory_;
    file.kept = is_here ? present.stored_at.filename().native() : new_hex_id();
    const fs::path kept = directory_ / file.kept;
    if (present.content) {
      write_file_at(kept, *present.content, kOwnerOnly);
      // save() waits for these before it writes the record.
      written_.push_back(kept);
    } else if (!is_here) {
      copy_file_to(present.stored_at.empty() ? place : present.stored_at, kept);
      // The caller may change or remove the place next, so the state it gets back has to point to
      // the copy.
      present.stored_at = kept;
    }
    file.digest = digest_of(present);
    // Without it nothing is joined with what somebody writes there.
    if (left.content) {
      write_file_at(kept.native() + kLeft, *left.content, kOwnerOnly);
    }
  }
  record_->files.push_back(std::move(file));
  return present;
}

// Notes the files of a folder one by one under the places they had, then the moved thing itself.
void Undo::keep_moved(const fs::path& place, const fs::path& now, const FileState& left,
                      const std::set<fs::path>& names) {
  FileState there;  // of a folder there is nothing but its files
  if (is_folder(now)) {
    for (const auto& entry : fs::directory_iterator(now)) {
      if (is_put_aside(entry.path())) continue;
      // With `src` moved to `now`, the file `now/a/b` is noted as `src/a/b`. Nothing counts as
      // left there; what takes the folder's own place is noted with the folder.
      keep_moved(place / entry.path().filename(), entry.path(), {});
    }
  } else if (there = glance(now); there.exists && !there.link) {
    there.stored_at = directory_ / new_hex_id();
    // Who writes into a file that has other names of his would change what is kept.
    constexpr std::uintmax_t kOurs = 2;
    // With three names or more the content is copied. With up to two, the file just gets another
    // name in here, which moves no data.
    const bool is_shared = fs::hard_link_count(now) > kOurs;
    // A hard link can fail, for instance across file systems; then a copy does the same.
    if (is_shared || ::link(now.c_str(), there.stored_at.c_str()) != 0) {
      copy_file_like(now, there.stored_at);
      // A copy has new data that may not be on the disk yet, unlike a further name for the same
      // file.
      written_.push_back(there.stored_at);
    }
  }
  // A folder gets here as well, with a state that doesn't exist. So a file that took its place is
  // removed on the way back, before those of the folder come in.
  keep(place, std::move(there), left, names);
}

void Undo::drop(const fs::path& place) {
  std::vector<KeptFile>& files = record_->files;
  const auto known = std::ranges::find(files, place, &KeptFile::path);
  // A place that was not kept is no error.
  if (known == files.end()) return;
  if (!known->kept.empty()) {
    const fs::path kept = directory_ / known->kept;
    // Else save() would wait for a file that is gone.
    std::erase(written_, kept);
    fs::remove(kept);
    // Not every kept file has one; removing what isn't there is no error.
    fs::remove(kept.native() + kLeft);
  }
  files.erase(known);
}

void Undo::save() {
  // Contents go to the disk before the record that names them. Otherwise a crash could leave a
  // record whose files are incomplete.
  wait_for_each(written_);
  std::set<fs::path> folders, trees;
  for (const KeptFile& it : record_->files) {
    // Paths on another machine mean nothing to Git here, so such a record gets no trees.
    if (!record_->connection_id) folders.insert(it.path.parent_path());
  }
  // Asks once for each folder rather than for each file; the name `file` stands for any in there.
  for (const fs::path& folder : folders) trees.insert(top_of(folder / "file"));
  trees.erase(fs::path());
  for (const fs::path& top : trees) {
    CheckpointSnapshot now{.workspace_path = top};
    attempt("changes", "Nobody knows what Git is at", [&] { note_git(now); });
    // Where no head could be noted it is empty, and bring_back then doesn't check this tree.
    record_->trees.push_back(
        {top, now.git_head.value_or(""), now.git_branch.value_or("HEAD"), now.under_way});
  }
  write_json_file(directory_ / kRecord, *record_, {kOwnerOnly});
  // Set after the write: if that throws, the destructor still removes the directory.
  is_saved_ = true;
}

// Also runs in the destructor, so errors of the file system are swallowed rather than thrown.
void Undo::forget() {
  std::error_code ignored;
  fs::remove_all(directory_, ignored);
}

// Numbers the copies through all files, so equal names don't meet: two texts of `a` and one of `b`
// become `then-1-a`, `then-2-a` and `then-3-b`.
std::map<std::string, std::vector<std::string>> keep_copies(const HeldTexts& held,
                                                            const fs::path& undo) {
  std::map<std::string, std::vector<std::string>> places;
  std::vector<fs::path> copies;
  for (const auto& [path, texts] : held) {
    std::string name = to_utf8(fs::path(path).filename().native());
    constexpr std::size_t kLongest = 200;
    // Cuts from the front, so the extension stays: a name of 230 bytes loses its first 30. What is
    // left has room for the prefix within the usual limit of 255.
    if (name.size() > kLongest) name.erase(0, name.size() - kLongest);
    for (const FileState& it : texts) {
      const fs::path copy = undo / (kCopy + std::to_string(copies.size() + 1) + "-" + name);
      // A link is kept as a plain file that holds its target.
      if (it.link || it.content) {
        write_file_at(copy, it.link ? *it.link : *it.content, kOwnerOnly);
      } else {
        copy_file_to(it.stored_at, copy);
      }
      places[path].push_back(copies.emplace_back(copy));
    }
  }
  wait_for_each(copies);
  return places;
}

// One folder for each chat with its undos inside, which is what lets forget_chat and
// forget_old_chats work on a whole chat.
fs::path Undos::directory_of(const std::string& session_id, const std::string& id) const {
  return directory_ / readable_key(session_id) / id;
}

std::unique_ptr<Undo> Undos::begin(UndoScope scope) const {
  // Worked out before the scope is moved away in the next step.
  const fs::path directory = directory_of(scope.session_id, scope.id);
  return std::make_unique<Undo>(directory, std::move(scope));
}

// Finds undos that were saved. An error of the file system counts as no.
bool Undos::has(const std::string& session_id, const std::string& id) const {
  std::error_code error;
  return is_portable_name(id) && fs::exists(directory_of(session_id, id) / kRecord, error);
}

Undos::Stayed Undos::replace(const UndoScope& scope, std::vector<Replacement> files,
                             const RemoteHost* machine,
                             const std::function<void(const Stayed&)>& finish) const {
  Stayed stayed;
  std::erase_if(files, [&](const Replacement& it) {
    const FileState& wanted = it.wanted;
    // What is wanted must be at hand before anything is touched: as text, or on this machine also
    // as a link or a stored file. Otherwise the place stays, with an empty reason.
    const bool is_kept = wanted.content || (!machine && (wanted.link || !wanted.stored_at.empty()));
    if (wanted.exists && !is_kept) stayed.emplace(it.place, "");
    return wanted.exists && !is_kept;
  });
  // Those that go make room first, the inner files before the outer.
  std::ranges::sort(files, {}, &Replacement::place);
  const auto come =
      std::ranges::stable_partition(files, [](const auto& it) { return !it.wanted.exists; });
  // A folder sorts before what is in it, so reversed `d/x` goes before `d`. Those that come keep
  // the sorted order behind them.
  std::reverse(files.begin(), come.begin());
  if (!machine) {
    RollbackPlan plan{.session_id = scope.session_id,
                      .workspace = scope.root,
                      .undo_id = scope.id,
                      .record = scope.record};
    for (const Replacement& it : files) {
      plan.files.push_back(change_of(it));
      if (it.is_his) plan.his.push_back(it.place);
    }
    plan.finish = [&](const StayedFiles& more) {
      // Adds to the places ruled out above, so `finish` and the caller get both.
      stayed.insert(more.begin(), more.end());
      finish(stayed);
    };
    RollbackJournals(roots_).apply(plan);
  } else {
    const auto undo = begin(scope);
    for (const Replacement& it : files) undo->keep(it.place, it.present, it.wanted, it.names);
    // The whole record is saved before the first file changes, so what is overwritten can still be
    // brought back if the loop is cut short.
    undo->save();
    for (const Replacement& it : files) {
      if (is_same(it.wanted, it.present) && it.wanted.mode == it.present.mode) continue;
      try {
        // A false answer gets an empty reason, which bring_back reports as a change by somebody.
        if (!put(*machine, it.place, it.wanted, it.present)) stayed.emplace(it.place, "");
      } catch (const Failure& refused) {
        // One refusal doesn't keep the others from being changed.
        stayed.emplace(it.place, refused.what());
      }
    }
    finish(stayed);
  }
  return stayed;
}

// Up to the loop over the files, a problem throws and nothing has changed. Inside the loop it
// costs the one file its return. What remains goes to replace in one piece, and `tell` puts the
// result together as its last step.
Undos::BroughtBack Undos::bring_back(const std::string& session_id, const std::string& id,
                                     const std::function<void(BroughtBack&)>& finish,
                                     const fs::path& on_record) const {
  const fs::path directory = directory_of(session_id, id);
  auto record = read_json_file<UndoRecord>(directory / kRecord).value();
  std::unique_ptr<const RemoteHost> machine;
  if (record.connection_id) {
    if (!others_) throw Failure("These files are on another machine that isn't known");
    machine = others_->find(*record.connection_id);
  }
  // Must come before pointers to the files are taken below.
  std::ranges::sort(record.files, {}, &KeptFile::path);

  std::vector<fs::path> folders;
  for (const KeptFile& it : record.files) folders.push_back(it.path.parent_path());
  // Held until the method returns, so it spans the check of Git as well as the replacement.
  const auto trees = lock_to_save(machine ? std::vector<fs::path>() : folders);
  for (const GitThen& it : record.trees) {
    if (it.head.empty()) continue;
    const std::string why = hindrance_in_git({.workspace_path = it.top,
                                              .git_head = it.head,
                                              .git_branch = it.branch,
                                              .under_way = it.under_way});
    // One tree where Git has moved on stops the whole return, also for files elsewhere.
    if (!why.empty()) throw Failure(why);
  }
  // What a link leads to isn't there any more once the link has made room.
  std::set<fs::path> own;
  for (const KeptFile& it : record.files) own.insert(it.path);
  const auto is_behind_own = [&](fs::path path) {
    // Climbs up to `/`. With `a` and `a/b` both on record and `a` a link by now, `a/b` counts as
    // absent, whatever the link leads to.
    while (!machine && path.has_relative_path()) {
      path = path.parent_path();
      if (own.contains(path) && is_there(path) && !is_folder(path)) return true;
    }
    return false;
  };
  // What these add would go into a file that is no more.
  std::map<fs::path, std::string> being_written;
  // Asked once for the whole root. For another machine this stays empty, and the test below lets
  // everything pass.
  if (!machine) being_written = files_being_written(without_links(record.root));
  std::vector<Return> all;
  std::vector<Replacement> changes;
  for (const KeptFile& file : record.files) {
    Return& it = all.emplace_back(&file);
    try {
      FileState present = is_behind_own(file.path) ? FileState() : look(machine.get(), file.path);
      bool has_collisions = false;
      auto wanted = state_beside(present, file, directory, has_collisions);
      if (!wanted) {
        it.reason = kChanged;
        continue;
      }
      it.is_there = wanted->exists;
      if (has_collisions) it.reason = "Lines stay that somebody has changed since";
      const bool is_same_now = is_same(present, *wanted);
      // False where all the lines that would return are his by now: the result equals what is
      // there, yet it isn't what was kept.
      it.is_back = !is_same_now || !has_collisions;
      // Needs no change, so the file is named neither as restored nor as removed, though it may
      // count as back.
      if (is_same_now) continue;
      if (!being_written.empty() && being_written.contains(without_links(file.path))) {
        // Caught a few lines below, so this file alone stays, with these words as its reason.
        throw Failure("Another program is writing it");
      }
      changes.push_back({.place = file.path,
                         .present = std::move(present),
                         .wanted = *std::move(wanted),
                         .names = {file.names.begin(), file.names.end()},
                         .is_his = true});
    } catch (const std::exception& failure) {
      // May have been set already when the test for other writers throws.
      it.is_back = false;
      it.reason = failure.what();
    }
  }
  // Noted now, because the changes are moved away before `tell` runs.
  std::set<fs::path> changed;
  for (const Replacement& it : changes) changed.insert(it.place);
  // Gets a new id by default, under which the return itself can be taken back.
  const UndoScope scope{.session_id = session_id,
                        .root = record.root,
                        .connection_id = record.connection_id,
                        .record = on_record};
  BroughtBack done{.undo_id = scope.id};
  const auto tell = [&](const Stayed& stayed) {
    for (Return& it : all) {
      const fs::path& path = it.file->path;
      // With the root `/w`, `/w/a/b` is told as `a/b`; a place outside keeps its full path.
      const std::string name = to_utf8(
          (is_within(path, record.root) ? path.lexically_relative(record.root) : path).native());
      // What replace met on the spot overrules what was found when the files were compared.
      if (const auto why = stayed.find(path); why != stayed.end()) {
        it.is_back = false;
        it.reason = why->second.empty() ? kChanged : why->second;
      } else if (changed.contains(path)) {
        (it.is_there ? done.restored : done.removed).push_back(name);
      }
      // A file can be restored and still have a reason, when some of its lines stay as he wrote
      // them.
      if (!it.reason.empty()) done.reasons.emplace(name, it.reason);
      if (!it.is_back) continue;
      done.back.insert(path);
      done.names.insert(path);
      done.names.insert(it.file->names.begin(), it.file->names.end());
    }
    // May still change the result, which is returned afterwards.
    finish(done);
  };
  replace(scope, std::move(changes), machine.get(), tell);
  return done;
}

std::vector<fs::path> Undos::places(const std::string& session_id, const std::string& id) const {
  const auto record = read_json_file<UndoRecord>(directory_of(session_id, id) / kRecord);
  std::vector<fs::path> places;
  // Paths on another machine would be mistaken for files of this one.
  if (!record || record->connection_id) return places;
  for (const KeptFile& it : record->files) places.push_back(it.path);
  return places;
}

void Undos::follow(const ProjectMove& move) const {
  std::error_code error;
  // An error, such as a missing directory, ends the walk without an exception.
  for (fs::recursive_directory_iterator it(directory_, error), end; !error && it != end;
       it.increment(error)) {
    const fs::path& file = it->path();
    const bool is_ours = !file.filename().native().starts_with(kCopy);
    // Takes in any record of this type, not just `undo.json`, as others keep theirs beside it.
    // Copies for people stay word for word, even if their names end in `.json`.
    if (is_ours && file.extension() == ".json") move.follow_in(file);
  }
}

void Undos::forget(const std::string& session_id, const std::string& id) const {
  std::error_code ignored;
  // The id becomes part of a path that is removed with all it has: `..` would lead to the folder
  // of all chats.
  if (is_portable_name(id)) fs::remove_all(directory_of(session_id, id), ignored);
}

void Undos::forget_chat(const std::string& session_id) const {
  constexpr std::uintmax_t kLarge = 10 << 20;  // who deletes a chat may need the room
  const fs::path chat = directory_ / readable_key(session_id);
  if (!fs::exists(chat)) return;
  attempt("changes", "What was taken back in a deleted chat stays", [&] {
    // Written first, so the 30 days run even if something below fails.
    replace_file(chat / kIsDeleted, "", {.mode = kOwnerOnly});
    for (const fs::path& undo : entries_in(chat)) {
      if (!is_folder(undo)) continue;
      const auto record = read_json_file<UndoRecord>(undo / kRecord);
      if (!record) continue;
      std::set<std::string> stays{kRecord};
      // A file without content adds an empty name and a bare `-left`, which do no harm.
      for (const KeptFile& it : record->files) stays.insert({it.kept, it.kept + kLeft});
      for (const fs::path& it : entries_in(undo)) {
        const std::string name = it.filename();
        const bool is_kept = stays.contains(name) || name.starts_with(kCopy);
        // Files that aren't kept go whatever their size. A kept one above 10 MB goes too, and
        // bring_back then gives a reason for that file and still returns the others.
        if (!is_kept || fs::file_size(it) > kLarge) fs::remove_all(it);
      }
    }
  });
}

void Undos::forget_old_chats() const {
  const auto old = fs::file_time_type::clock::now() - std::chrono::days(30);
  for (const fs::path& chat : entries_in(directory_)) {
    std::error_code error;
    // A chat that wasn't deleted has no such file; the error makes the next line pass it over.
    const auto deleted = fs::last_write_time(chat / kIsDeleted, error);
    if (!error && deleted < old) fs::remove_all(chat, error);
  }
}

}  // namespace brask
