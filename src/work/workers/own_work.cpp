#include "work/workers/own_work.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>

#include "base/async/cancel.h"
#include "base/files/change_time.h"
#include "base/files/is_within.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/file_lists.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/rewind/checkpoint_files.h"
#include "changes/rewind/restore_plan.h"
#include "changes/rewind/retired_work.h"
#include "changes/rewind/timeline.h"
#include "changes/undo/file_state.h"
#include "work/workers/deleted_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Stands for somebody of whom nothing is on record.
constexpr const char* kNobody = "-";

// What files were changed to, and when: the times and the digests of the whole files.
using Changes = std::map<fs::path, std::set<std::pair<std::uint64_t, std::string>>>;

void add_present(const fs::path& file, Changes& changes) {
  const std::uint64_t time = change_time(file);
  if (!fs::is_regular_file(fs::symlink_status(file))) return;
  const std::string digest = digest_at(file);
  if (!digest.empty() && digest != "?") changes[file].emplace(time, digest);
}

// Adds what a session has seen beside its turns and tools.
void add_changes(const CheckpointStore& checkpoints, const std::string& session,
                 std::uint64_t since, Changes& changes) {
  const fs::path lists = checkpoints.index_path(session).parent_path();
  auto all = checkpoints.list_in_turns(session);
  std::ranges::move(checkpoints.list(session), std::back_inserter(all));
  for (TurnCheckpointRecord& it : all) {
    if (it.captured_at_ms < since || !has_files(lists, it)) continue;
    for (const CheckpointFileRecord& file : it.snapshot.files) {
      if (!file.sha256) continue;
      changes[fs::path(it.workspace_path) / file.path].emplace(file.changed_at_ms, *file.sha256);
    }
  }
}

// Gives the names of those that are as they were before. The others are as somebody has left them.
// Never fails: the user hears of the files that went back already.
std::set<std::string> put_back(const StorageRoots& roots, const std::string& session,
                               const fs::path& tree, const std::vector<const FileChange*>& all) {
  std::set<std::string> back;
  RollbackPlan plan{.session_id = session, .workspace = tree};
  for (const FileChange* it : all) {
    FileChange& change = plan.files.emplace_back(*it);
    change.replaces_others = false;
    change.may_stay = true;
  }
  if (all.empty()) return back;
  // What goes makes room for what comes back.
  std::ranges::stable_partition(plan.files, [](const auto& it) { return !it.content; });
  attempt("workers", fill_in("{} stays changed", tree.string()), [&] {
    const StayedFiles stayed = RollbackJournals(roots).apply(plan);
    for (const FileChange& it : plan.files) {
      if (!stayed.contains(it.path)) back.insert(it.path.lexically_relative(tree));
    }
  });
  Undos(roots).forget(session, plan.undo_id);
  return back;
}

}  // namespace

// What commands of some chats have done.
struct OwnWork::Doing {
  std::set<std::string> sessions;
  std::set<std::string> files;

  std::string tell(const OwnWork& own, std::string_view sentence) const {
    constexpr std::size_t kMost = 20;
    if (files.empty()) return "";
    std::set<std::string> chats;
    for (const std::string& it : sessions) chats.insert(own.name_of(it));
    std::vector<std::string> names;
    for (const std::string& file : files) {
      if (names.size() < kMost) names.push_back(to_utf8(file));
    }
    if (files.size() > kMost) names.push_back(fill_in("{} more", files.size() - kMost));
    return fill_in(sentence, joined(std::vector(chats.begin(), chats.end()), ", "),
                   joined(names, ", "));
  }
};

struct OwnWork::Others {
  struct Command {
    std::string session;
    std::optional<std::string> turn_id;
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    bool has_ended = true;
    // Whether the command has left the same text in a file of the project and in that of the tree,
    // as a formatter does that goes through both. One that ran for long wasn't in the tree all the
    // time: only such files tell when it was.
    bool goes_through = false;

    bool may_have_changed(std::uint64_t time) const {
      return time > 0 && begin <= time + kClockTick && time <= end + kClockTick;
    }
  };

  // Whether an edit on record has left this text. Their times don't tell: a file is written some
  // time before its edit is on record.
  bool is_on_record(const std::string& path, const std::string& digest) const {
    const auto edits = work.others.find(path);
    return edits != work.others.end() &&
           std::ranges::count(edits->second, digest, &TurnStep::after) > 0;
  }
  // Whether somebody in the tree may have changed a file at that time.
  bool may_be_own(const std::string& path, std::uint64_t time) const {
    return may_be_own(path, time, time);
  }
  // The same for any time between these two.
  bool may_be_own(const std::string& path, std::uint64_t since, std::uint64_t until) const {
    return edited.contains(path) || work.is_on_others_record(path, since, until) ||
           std::ranges::any_of(own, [&](const AtWork& it) {
             return it.begin <= until + kClockTick && since <= it.end + kClockTick;
           });
  }

  std::map<std::string, std::uint64_t> files = {};  // that have changed, and when
  std::vector<Command> commands = {};               // of chats that work around the tree
  std::vector<AtWork> own = {};                     // when others ran in the tree itself
  // What is known of the tree since the first command that goes through the project: what these did
  // is to be taken back.
  RetiredWork work = {};
  std::set<std::string> edited = {};  // that are as an edit on record has left them
  std::set<std::string> same = {};    // files that became as those of the project by these
  std::set<std::string> mixed = {};   // that somebody else may have changed as well
  std::set<std::string> back = {};    // those of them that are as they were before
};

OwnWork::Others OwnWork::others_in(const std::string& session, const fs::path& tree,
                                   const std::string& from) const {
  Others others{.work = {.workspace = tree}};
  const std::string changed = git_bytes(tree, {"diff", kListChanged, "--no-renames", "-z", from}),
                    fresh = git_bytes(tree, {"ls-files", "--others", "--exclude-standard", "-z"});
  auto listed = split_changed(changed);
  std::ranges::move(split_records(fresh), std::back_inserter(listed));
  std::uint64_t since = change_time(tree / ".git");
  for (const std::string_view file : listed) {
    const std::uint64_t time = change_time(tree / file);
    others.files.emplace(file, time);
    if (time > 0) since = std::min(since, time);
  }

  const fs::path project = tree.parent_path().parent_path();
  const auto worker = sessions_.find_metadata(session);
  std::map<std::string, ReviewScope> scopes;
  for (const auto& some :
       {reviews_.scopes_of({}, project),
        reviews_.scopes_of(worker ? worker->workspace_id : std::nullopt, tree)}) {
    for (const ReviewScope& it : some) scopes.emplace(it.key(), it);
  }
  for (const auto& [key, scope] : scopes) {
    const OpenReview review = reviews_.open(scope);
    others.work.add(review, kNobody, {}, since);
    for (const TurnSteps& all : review.steps_since(since)) {
      for (const TurnStep& it : all.steps) {
        const fs::path place = it.directory.value_or(project);
        const bool is_inside = is_within(place, tree);
        if (it.file_path || it.end() < since || !(is_inside || is_within(tree, place))) continue;
        if (is_inside) {
          others.own.push_back({it.begun_at_ms, it.end()});
        } else if (!all.session_id.empty()) {
          others.commands.push_back(
              {all.session_id, it.turn_id, it.begun_at_ms, it.end(), it.ended_at_ms > 0});
        }
      }
    }
  }

  // What such a command has written by its own words is on record as edits.
  const auto is_of_command = [&](const TurnStep& edit) {
    return std::ranges::any_of(others.commands, [&](const Others::Command& it) {
      return it.turn_id == edit.turn_id && it.may_have_changed(edit.begun_at_ms);
    });
  };
  for (auto& [path, edits] : others.work.others) std::erase_if(edits, is_of_command);
  std::erase_if(others.work.others, [](const auto& it) { return it.second.empty(); });
  others.work.beside.clear();  // the times of these files tell more
  if (others.commands.empty()) return others;
  for (const Span& it : jobs_of_(session)) others.own.push_back({it.begin_ms, it.end_ms});
  if (!tells_all(session)) {
    RetiredWork turns;
    turns.add(checkpoints_.list(session), {}, false);
    for (const ToolSpan& it : turns.untold) others.own.push_back({it.begin, it.end});
  }
  Changes changes;
  for (const auto& [path, time] : others.files) {
    add_present(tree / path, changes);
    add_present(project / path, changes);
    for (const auto& [when, digest] : changes[tree / path]) {
      if (others.is_on_record(path, digest)) others.edited.insert(path);
    }
  }
  // The last come first: what was kept before them tells of those that came before.
  std::ranges::sort(others.commands, std::greater(), &Others::Command::begin);
  std::set<std::string> sessions;
  for (Others::Command& command : others.commands) {
    const auto is_its = [&](const auto& change) { return command.may_have_changed(change.first); };
    const auto is_here = [&](const auto& file) {
      return std::ranges::any_of(changes[tree / file.first], is_its);
    };
    if (std::ranges::none_of(others.files, is_here)) continue;
    if (sessions.insert(command.session).second) {
      add_changes(checkpoints_, command.session, since, changes);
    }
    // Whoever runs a server meanwhile hasn't written what a brief command of the worker has left,
    // also where somebody has copied that into the project to try it.
    const auto is_own = [&](const std::string& path, const auto& change) {
      return others.is_on_record(path, change.second) ||
             std::ranges::any_of(others.own, [&](const AtWork& it) {
               return it.begin <= change.first + kClockTick &&
                      change.first <= it.end + kClockTick &&
                      (!command.has_ended || it.end - it.begin < command.end - command.begin);
             });
    };
    constexpr std::uint64_t kPause = 1000;  // between one file and the next, in milliseconds
    ToolSpan through{.begin = command.end, .end = command.begin};
    for (const auto& [path, last] : others.files) {
      const auto& same = changes[project / path];
      for (const auto& change : changes[tree / path]) {
        const auto is_same = [&](const auto& it) {
          return is_its(it) && it.second == change.second;
        };
        if (!is_its(change) || std::ranges::none_of(same, is_same) || is_own(path, change))
          continue;
        command.goes_through = true;
        if (change.first == last) others.same.insert(path);
        through.begin = std::min(through.begin, change.first - kPause);
        through.end = std::max(through.end, change.first + kPause);
      }
    }
    if (command.goes_through) {
      command.begin = std::max(command.begin, through.begin);
      command.end = std::min(command.end, through.end);
      others.work.unseen.push_back({command.begin, command.end});
    }
  }
  return others;
}

// Agents of other programs may run tools of which nobody hears.
bool OwnWork::tells_all(const std::string& session) const {
  return is_there(sessions_.engine_sessions().of(session).history());
}

void OwnWork::take_back(const std::string& session, Others& others) const {
  RetiredWork& work = others.work;
  const std::uint64_t begin = std::ranges::min(work.unseen, {}, &ToolSpan::begin).begin;
  std::set<std::string> sessions;
  for (const Others::Command& it : others.commands) {
    if (it.goes_through) sessions.insert(it.session);
  }
  std::optional<TurnCheckpointRecord> first;  // what was kept right before
  for (const std::string& session : sessions) {
    for (TurnCheckpointRecord& it : checkpoints_.list_in_turns(session)) {
      if (it.workspace_path == work.workspace && it.captured_at_ms <= begin + kClockTick &&
          (!first || first->captured_at_ms < it.captured_at_ms)) {
        first = std::move(it);
      }
    }
  }
  if (!first) return;
  work.add({*first});
  work.add_moments_of_others(checkpoints_);
  const CheckpointSnapshot now =
      checkpoints_.create_safety_snapshot(*first, work.workspace).snapshot;
  if (!now.checkpoint_commit || now.git_branch != first->snapshot.git_branch) return;
  work.add_now(now);
  // The worker may have taken over what the project has committed. That is no change of his:
  // merging his branch does nothing to it.
  const fs::path project = work.workspace.parent_path().parent_path();
  const std::string head(trim(git_bytes(project, {"rev-parse", "HEAD"})));
  const std::string listed =
      git_bytes(work.workspace, {"diff", kListChanged, "--no-renames", "-z", head});
  const auto names = split_changed(listed);
  const std::set<std::string_view> unlike(names.begin(), names.end());
  const RestorePlan plan = plan_restore(work);
  for (const auto& [path, reason] : plan.left) others.mixed.insert(path);
  std::vector<const FileChange*> sure;
  for (const FileChange& it : plan.changes) {
    const std::string path = it.path.lexically_relative(work.workspace);
    const auto file = others.files.find(path);
    if (file == others.files.end()) continue;
    // Nothing is kept there after a command, so only the time of a file tells who came last.
    const bool was_last = std::ranges::any_of(others.commands, [&](const Others::Command& command) {
      return command.goes_through && command.may_have_changed(file->second);
    });
    const bool is_sure = was_last && (!others.may_be_own(path, file->second) ||
                                      (others.same.contains(path) && unlike.contains(path)));
    if (is_sure) sure.push_back(&it);
    others.mixed.insert(path);
  }
  others.back = put_back(sessions_.workspaces().roots(), session, work.workspace, sure);
}

// Commands that go through all files may also remove some.
void OwnWork::bring_back(const std::string& session, const Others& others, Doing& back,
                         Doing& left) const {
  const fs::path& tree = others.work.workspace;
  const fs::path project = tree.parent_path().parent_path();
  struct Kept {
    std::vector<TurnCheckpointRecord> in_tree;
    std::vector<CheckpointSnapshot> around;
  };
  std::map<std::string, Kept> by_session;
  std::vector<CheckpointSnapshot> all;  // of the tree
  const auto load = [&](const std::string& chat) -> const Kept& {
    const auto [at, is_new] = by_session.try_emplace(chat);
    Kept& kept = at->second;
    if (!is_new) return kept;
    const fs::path lists = checkpoints_.index_path(chat).parent_path();
    auto records = checkpoints_.list_in_turns(chat);
    std::ranges::move(checkpoints_.list(chat), std::back_inserter(records));
    std::ranges::stable_sort(records, {}, &TurnCheckpointRecord::captured_at_ms);
    for (TurnCheckpointRecord& it : records) {
      const fs::path place = it.workspace_path;
      if ((place != tree && place != project) || !has_files(lists, it)) continue;
      if (place == project) {
        kept.around.push_back(std::move(it.snapshot));
      } else {
        all.push_back(it.snapshot);
        kept.in_tree.push_back(std::move(it));
      }
    }
    return kept;
  };
  load(session);
  for (const Others::Command& it : others.commands) load(it.session);
  std::ranges::stable_sort(all, {}, &CheckpointSnapshot::captured_at_ms);

  std::vector<std::string> missing;
  for (const auto& [path, time] : others.files) {
    if (time == 0) missing.push_back(path);
  }
  // Git looks at the whole tree for these, so that happens once for all commands, if at all.
  std::optional<CheckpointSnapshot> now;
  std::string lacking;  // what the project has committed and the tree doesn't have
  for (const Others::Command& command : others.commands) {  // the last come first
    const Kept& kept = load(command.session);
    const auto since = std::ranges::upper_bound(kept.in_tree, command.begin + kClockTick, {},
                                                &TurnCheckpointRecord::captured_at_ms);
    if (since == kept.in_tree.begin()) continue;
    const TurnCheckpointRecord& before = *std::prev(since);
    auto deleted =
        deleted_while(command.begin, command.end, missing, before.snapshot, all, kept.around);
    const auto may_be_own = [&](const auto& it) {
      return others.may_be_own(it.first, it.second.begin, it.second.end);
    };
    std::erase_if(deleted,
                  [&](const auto& it) { return !it.second.is_gone_around && may_be_own(it); });
    if (deleted.empty()) continue;
    if (!now) {
      const std::string head(trim(git_bytes(project, {"rev-parse", "HEAD"})));
      lacking =
          git_bytes(tree, {"diff", kListChanged, "--no-renames", "--diff-filter=D", "-z", head});
      now = checkpoints_.create_safety_snapshot(before, tree).snapshot;
    }
    FilePaths names;
    for (const auto& [path, file] : deleted) names.insert(path);
    const auto files = files_of_checkpoint(tree, before.snapshot, *now, names);
    const auto lacks = split_changed(lacking);
    const bool goes_through =
        command.goes_through ||
        std::ranges::any_of(deleted, [](const auto& it) { return it.second.is_gone_around; });
    std::set<std::string> its;
    std::vector<const FileChange*> sure;
    for (const auto& it : deleted) {
      const auto& [path, file] = it;
      const auto change = files.changes.find(path);
      if (change == files.changes.end()) continue;
      // To merge what the project has committed changes nothing.
      if (file.is_known && std::ranges::count(lacks, path) == 0) continue;
      const bool is_sure = !may_be_own(it) && (file.is_known ? file.is_gone_around : goes_through);
      if (is_sure) sure.push_back(&change->second);
      its.insert(path);
    }
    const auto are_back = put_back(sessions_.workspaces().roots(), session, tree, sure);
    for (const std::string& path : its) {
      Doing& doing = are_back.contains(path) ? back : left;
      doing.sessions.insert(command.session);
      doing.files.insert(path);
    }
  }
}

std::string OwnWork::name_of(const std::string& session) const try {
  const auto known = sessions_.find_metadata(session);
  return known ? fill_in("\"{}\"", known->session_name) : session;
} catch (const std::exception&) {
  return session;  // which names it as well
}

std::string OwnWork::take_out_others(const std::string& session, const fs::path& tree,
                                     const std::string& from) const {
  const CancelShield shield;
  Doing back, left;
  attempt("workers", fill_in("Nobody knows who else has changed {}", tree.string()), [&] {
    Others others = others_in(session, tree, from);
    if (!others.work.unseen.empty()) take_back(session, others);
    for (const auto& [path, time] : others.files) {
      const bool is_mixed = others.mixed.contains(path);
      for (const Others::Command& it : others.commands) {
        if (is_mixed ? !it.goes_through
                     : !it.may_have_changed(time) || others.may_be_own(path, time)) {
          continue;
        }
        Doing& doing = others.back.contains(path) ? back : left;
        doing.sessions.insert(it.session);
        doing.files.insert(path);
      }
    }
    bring_back(session, others, back, left);
  });
  return back.tell(*this,
                   "\n[A command of {} has gone through the working tree as well. That isn't part "
                   "of this work, and was taken back there: {}]") +
         left.tell(*this, "\n[A command of {} may have changed these as well: {}]");
}

WorktreeDifferences OwnWork::changes_of(const std::string& session,
                                        const std::string& directory) const {
  const ReviewScope scope = reviews_.scope_of({.workspace_path = directory}, session);
  std::set<std::string> files;
  std::uint64_t last = 0;  // when its commands had ended
  {
    const OpenReview review = reviews_.open(scope);
    for (const TurnStep& it : TurnSteps::read(review.directory(), session).steps) {
      if (!it.file_path) {
        last = std::max(last, it.end());
        continue;
      }
      if (it.is_gone) continue;
      const fs::path file = *it.file_path;
      files.insert(is_within(file, directory) ? file.lexically_relative(directory) : file);
    }
  }
  const auto tell = [&](bool is_whole) -> WorktreeDifferences {
    return {{files.begin(), files.end()},
            is_whole ? ""
                     : "Commands of this worker may have changed more files. Others work in the "
                       "same directory, so nobody can tell which."};
  };
  if (last == 0 || scope.is_remote) return tell(last == 0);

  RetiredWork work;
  const fs::path lists = checkpoints_.index_path(session).parent_path();
  const auto kept = [&](std::vector<TurnCheckpointRecord> all) {
    std::erase_if(all, [&](TurnCheckpointRecord& it) {
      return !same_workspace_path(it.workspace_path, directory) || !it.snapshot.checkpoint_commit ||
             !has_files(lists, it);
    });
    return all;
  };
  work.add(kept(checkpoints_.list(session)), kept(checkpoints_.list_in_turns(session)),
           tells_all(session));
  if (work.moments.size() < 2) return tell(false);
  work.workspace = work.moments.back().workspace_path;
  work.add(reviews_.open(scope), session, {}, 0);
  work.add_moments_of_others(checkpoints_);
  bool is_whole = last <= work.moments.back().captured_at_ms;
  for (const FilePast& file : pasts_of(work)) {
    if (work.edits.contains(file.path())) continue;
    const bool is_clear = !file.has(Whose::unclear);
    if (is_clear) files.insert(to_utf8(file.path()));
    is_whole &= is_clear;
  }
  return tell(is_whole);
}

}  // namespace brask
