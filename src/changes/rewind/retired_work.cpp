/*
 * Builds a timeline of a workspace from checkpoints and reviews, then tells from it who may have
 * changed a path in a span of time and what the path held at a moment. The two add methods come
 * first: they fill the moments, the recorded edits and the spans of work which add_job_beside and
 * add_moments_of_others read. add_now closes the timeline and needs a first moment. held_at
 * remembers its answers by the index of a moment, so it must wait until the list of moments no
 * longer changes.
 */
#include "changes/rewind/retired_work.h"

#include <algorithm>
#include <iterator>
#include <system_error>

#include "base/files/is_within.h"
#include "base/files/temporary_directory.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/time/wall_clock.h"
#include "changes/checkpoints/file_lists.h"
#include "changes/rewind/brought_by_git.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A recorded path as one from the top of the workspace, whatever links are there by now. Nothing
// when it is elsewhere, or in git's own files: those are for the user to look after. What a folder
// inside has of git goes and comes with it.
std::optional<std::string> path_in(const fs::path& workspace, const fs::path& recorded) {
  fs::path inside;
  if (is_within(recorded, workspace)) {
    inside = recorded.lexically_relative(workspace);
  } else {
    // The way to the workspace may be named in another way.
    fs::path top;
    // Tries each leading part of the path until one leads to the workspace, which must itself be
    // canonical to match. If /link leads to /work, /link/src/a.cc stops at /link and gives
    // src/a.cc. A part that cannot be resolved is passed over.
    for (const fs::path& name : recorded) {
      top /= name;
      std::error_code error;
      if (fs::canonical(top, error) != workspace || error) continue;
      inside = recorded.lexically_relative(top);
      break;
    }
  }
  // Empty means that no leading part led to the workspace, and "." is the workspace itself.
  if (inside.empty() || inside == ".") return std::nullopt;
  const bool is_gits = equal_ignoring_case(inside.begin()->native(), ".git");
  return is_gits ? std::nullopt : std::optional(inside.native());
}

// Git reads these two in any folder, and they steer what it ignores and how it writes files out.
// So the same commit can give other files when they differ.
bool has_rules(const fs::path& path) {
  return path.filename() == ".gitignore" || path.filename() == ".gitattributes";
}

// Tells apart checkpoints that may have files in another way which are as their commit has them.
std::string committed_name(const CheckpointSnapshot& then) {
  // The name is a key for the digests in held_at: two moments with the same commit, rule files,
  // omissions and ignored paths share one set. The marks before each part keep an omitted path
  // from looking like an ignored one.
  std::string name = then.committed().value_or("");
  for (const CheckpointFileRecord& it : then.files) {
    if (has_rules(it.path)) name += "\n" + it.path + "\t" + it.sha256.value_or("");
  }
  for (const CheckpointOmission& it : then.omissions) name += "\n-" + it.path;
  for (const std::string& it : then.ignored) name += "\n!" + it;
  return name;
}

}  // namespace

void RetiredWork::add(std::vector<TurnCheckpointRecord> checkpoints,
                      const std::vector<TurnCheckpointRecord>& in_turns, bool tells_all) {
  // Who puts the clock back makes the machine seem to have started earlier.
  std::vector<std::int64_t> starts;
  for (const TurnCheckpointRecord& it : checkpoints) starts.push_back(it.snapshot.started_at_ms);
  starts.push_back(started_at_ms());
  // A start may be earlier than the one before by up to kStartInexact. With 5000 first, 5000 -
  // kStartInexact still passes and one millisecond less does not. A later start, as after a
  // reboot, is fine.
  const bool is_in_order =
      std::ranges::adjacent_find(starts, [](std::int64_t one, std::int64_t next) {
        return next + kStartInexact < one;
      }) == starts.end();
  if (is_in_order) {
    checkpoints.insert(checkpoints.end(), in_turns.begin(), in_turns.end());
    std::ranges::stable_sort(checkpoints, {}, &TurnCheckpointRecord::captured_at_ms);
  } else {
    // Somebody has put the clock back, so nobody knows who came first.
    checkpoints.resize(1);
    // A first moment at 0 is the mark for lost times, which add_moments_of_others, add_now and
    // whose look for.
    checkpoints.front().snapshot.captured_at_ms = checkpoints.front().snapshot.looked_at_ms = 0;
    // With no folder and no end, this span lies beside whatever the turns ran, so whose cannot put
    // a change down to them alone.
    beside.push_back({0, UINT64_MAX});
  }
  const TurnCheckpointRecord* unnoted = nullptr;  // a turn of which nobody knows what ran
  // An unnoted turn lasts until the next checkpoint of whatever kind. One begun at 100 with the
  // next checkpoint at 180 gives 100 to 180, and the last one is closed with the present time
  // after the loop.
  const auto end_at = [&](std::uint64_t end) {
    if (unnoted) unseen.push_back({unnoted->captured_at_ms, end});
    unnoted = nullptr;
  };
  for (const TurnCheckpointRecord& it : checkpoints) {
    // Only the first moment of a turn has the permissions of all files.
    auto permissions = moments.empty() ? std::nullopt : moments.back().permissions;
    moments.push_back(it.snapshot);
    if (!moments.back().permissions) moments.back().permissions = std::move(permissions);
    // The span starts as a single point and grows with each later checkpoint until another turn
    // begins: before_turn at 100, then others at 150 and 180, make 100 to 180.
    if (!tells_all && it.boundary == TurnCheckpointBoundary::before_turn) {
      untold.push_back({it.captured_at_ms, it.captured_at_ms});
    } else if (!tells_all && !untold.empty()) {
      untold.back().end = it.captured_at_ms;
    }
    end_at(it.captured_at_ms);
    if (!it.notes_tools && it.boundary == TurnCheckpointBoundary::before_turn) unnoted = &it;
  }
  end_at(now_ms());
}

void RetiredWork::add(const OpenReview& review, const std::string& session_id, const TurnCut& cut,
                      std::uint64_t since) {
  const auto path_of = [&](const std::string& recorded) {
    return path_in(workspace, review.resolve(recorded));
  };
  const auto goes = [&](const TurnStep& it) { return cut.takes(it.turn_id, it.turn_index); };
  auto noted = review.steps_since(since);
  // Each review knows what the user has written.
  if (std::exchange(has_users_steps, true)) {
    std::erase_if(noted, [](const TurnSteps& it) { return it.session_id.empty(); });
  }
  for (auto& [session, steps] : noted) {
    if (session == session_id) {
      // Left in, these would become spans of work further down, though they have been taken back
      // already.
      std::erase_if(steps, [](const TurnStep& it) { return it.is_gone && !it.file_path; });
    }
    for (const std::string& it : contents_of(steps)) {
      const fs::path text = review.blob_path(it);
      // The key is the digest without what content_of puts before it, since find_kept looks up the
      // bare digest.
      if (fs::exists(text)) texts.emplace(it.substr(content_of("").size()), text);
    }
    // Who rejects edits of a moved file leaves it where it is.
    std::set<std::string> left;
    for (const TurnStep& it : steps) {
      if (session == session_id && it.is_gone && it.turn_id) left.insert(it.moved_from);
    }
    for (const TurnStep& it : steps) {
      // If the move from a.cc to b.cc was rejected, a.cc stays away, so the step that emptied a.cc
      // must not be filed as taken back.
      if (it.is_gone && it.after.empty() && left.contains(it.file_path.value_or(""))) continue;
      if (!it.moved_from.empty()) {
        const auto old = path_of(it.moved_from), now = path_of(*it.file_path);
        const bool is_theirs = session == session_id && it.turn_id;
        // A move counts if both of its ends are in the workspace. One of this chat must also be
        // within the cut, while one without a turn is filed with the others.
        if (!old || !now || (is_theirs && !goes(it))) continue;
        // This is the list kept for the new path, not the one the loop walks, so adding to it
        // leaves the loop's iterators valid.
        auto& steps = (is_theirs ? edits : others)[*now];
        steps.push_back(it);
        steps.back().moved_from = *old;
        continue;
      }
      if (it.file_path) {
        const auto path = path_of(*it.file_path);
        // Steps of others count if they end at or after since, those of this chat if they begin by
        // then or later. With since at 100, a step from 90 to 110 counts for another chat but not
        // for this one.
        if (session != session_id || it.is_gone) {
          if (path && it.end() >= since) others[*path].push_back(it);
        } else if (it.begun_at_ms >= since && goes(it)) {
          path ? edits[*path].push_back(it)
               : void(elsewhere.emplace(review.resolve(*it.file_path), it));
        }
      } else if (session == session_id && it.begun_at_ms >= since && goes(it)) {
        // One that has died with its daemon did so nobody knows when, and others may have written
        // since.
        (it.ended_at_ms > 0 || it.is_running ? unseen : untold).push_back(it.span());
      } else if (session != session_id && it.end() >= since) {
        if (!session.empty()) sessions_beside.insert(session);
        add_beside(it.directory.value_or(workspace), it.begun_at_ms, it.end());
      }
    }
  }
}

void RetiredWork::add_beside(const fs::path& folder, std::uint64_t begin, std::uint64_t end) {
  // Work in a folder around the workspace may reach any file, so it is noted without a folder. In
  // /w, work in /w/src is held to src, and work in /other is dropped.
  if (is_within(workspace, folder)) {
    beside.push_back({begin, end});
  } else if (is_within(folder, workspace)) {
    beside.push_back({begin, end, folder.lexically_relative(workspace)});
  }
}

void RetiredWork::add_job_beside(const fs::path& folder, std::uint64_t begin, std::uint64_t end,
                                 bool has_ended) {
  if (!is_within(folder, workspace) && !is_within(workspace, folder)) return;
  // A change that no unseen tool of the turns can have made speaks for the job, and its whole
  // folder goes to places. One that either may have made goes to perhaps, as a single file, and
  // counts only when places stays empty.
  FilePaths places, perhaps;
  for (const CheckpointSnapshot& moment : moments) {
    for (const CheckpointFileRecord& it : moment.files) {
      const std::uint64_t time = it.changed_at_ms;
      const bool is_recorded = edits.contains(it.path) || others.contains(it.path);
      if (is_recorded || time < begin || time > end + kClockTick) continue;
      const bool ran_own = std::ranges::any_of(unseen, [&](const ToolSpan& tool) {
        return time <= tool.end && tool.begin <= time + kClockTick;
      });
      const std::string place = fs::path(it.path).parent_path();
      // A file at the top has an empty parent, which would stand for the whole workspace, so the
      // file itself is taken.
      if (!ran_own) places.insert(place.empty() ? it.path : place);
      if (ran_own && has_ended) perhaps.insert(it.path);
    }
  }
  if (places.empty()) places = std::move(perhaps);
  for (const std::string& it : places) beside.push_back({begin, end, it});
}

void RetiredWork::add_moments_of_others(const CheckpointStore& checkpoints) {
  if (moments.empty() || moments.front().captured_at_ms == 0) return;
  for (const std::string& session : sessions_beside) {
    std::vector<TurnCheckpointRecord> all = checkpoints.list_in_turns(session);
    attempt<Failure>("changes", "Nobody knows what another chat has kept", [&] {
      std::ranges::move(checkpoints.list(session), std::back_inserter(all));
    });
    const fs::path lists = checkpoints.index_path(session).parent_path();
    for (TurnCheckpointRecord& it : all) {
      // Taken anew in each round, since push_back may move the moments elsewhere. Only later
      // checkpoints get in, so the first moment remains the one to compare with.
      const CheckpointSnapshot& first = moments.front();
      if (it.captured_at_ms > first.captured_at_ms && it.workspace_path == first.workspace_path &&
          it.snapshot.checkpoint_commit && has_files(lists, it)) {
        it.snapshot.permissions = first.permissions;
        moments.push_back(std::move(it.snapshot));
      }
    }
  }
  // This shifts the indexes of moments, by which held_at keeps its answers.
  std::ranges::stable_sort(moments, {}, &CheckpointSnapshot::captured_at_ms);
}

void RetiredWork::add_now(CheckpointSnapshot now) {
  came = brought_between(moments.front(), now);
  moments.push_back(std::move(now));
  if (moments.front().captured_at_ms > 0) return;
  // Somebody has put the clock back, so no time tells anything.
  moments.back().captured_at_ms = UINT64_MAX;
  for (CheckpointFileRecord& it : moments.back().files) it.changed_at_ms = 0;
}

Doer RetiredWork::whose(const std::string& path, std::uint64_t begin, std::uint64_t end,
                        bool is_on_record) const {
  // Spans that merely touch do not overlap here: a tool from 100 to 200 has no part in 200 to 300.
  // ran_unseen counts that case, and allows a tick more at the end.
  const auto ran = [&](const auto& it) { return it.begin < end && begin < it.end; };
  // A watched tool does not count against a path that is on record.
  const bool ran_own = std::ranges::any_of(
      unseen, [&](const ToolSpan& it) { return ran(it) && !(is_on_record && it.is_watched); });
  if (!ran_own && std::ranges::none_of(untold, ran)) return {};
  const bool ran_beside = std::ranges::any_of(beside, [&](const AtWork& it) {
    return ran(it) && (it.folder.empty() || is_within(path, it.folder));
  });
  if (ran_own && !ran_beside) return {Whose::turns};
  // Asked first because add also notes work beside the turns for all time when the clock was put
  // back, and that reason would hide this one.
  const bool has_no_times = !moments.empty() && moments.front().captured_at_ms == 0;
  return {Whose::unclear,
          has_no_times ? "The clock was put back, so nobody knows who has changed it when"
          : ran_beside ? "Somebody else was at work there at the same time, and nobody can tell "
                         "these changes apart"
                       : "A job or an agent may have changed it without a word, and so may "
                         "somebody else"};
}

bool RetiredWork::ran_unseen(std::uint64_t begin, std::uint64_t end) const {
  const auto ran = [&](const ToolSpan& it) {
    return begin <= it.end && it.begin <= end + kClockTick;
  };
  return std::ranges::any_of(unseen, ran) || std::ranges::any_of(untold, ran);
}

bool RetiredWork::ran_beside(const std::string& path, std::uint64_t begin,
                             std::uint64_t end) const {
  return std::ranges::any_of(beside, [&](const AtWork& it) { return it.on(path, begin, end); });
}

bool RetiredWork::is_on_others_record(const std::string& path, std::uint64_t begin,
                                      std::uint64_t end) const {
  return std::ranges::any_of(of_file(others, path), [&](const TurnStep& it) {
    return begin <= it.end() && it.begun_at_ms <= end;
  });
}

std::optional<FileState> RetiredWork::find_kept(const std::string& path, const std::string& digest,
                                                bool is_in_checkpoint) const {
  const auto text = texts.find(digest);
  if (text == texts.end()) return std::nullopt;
  std::optional<std::uint32_t> mode;
  bool is_its_own = false;
  for (const auto* const all : {&others, &edits}) {
    for (const TurnStep& it : of_file(*all, path)) {
      is_its_own |= it.before == digest || it.after == digest;
      if (it.before == digest && it.mode_before) mode = it.mode_before;
      if (it.after == digest && it.mode_after) mode = it.mode_after;
    }
  }
  // Texts are found by digest alone, so this one may come from another file. Then no step tells
  // the mode for this path, and a checkpoint that has the file is left to answer.
  if (!is_its_own && is_in_checkpoint) return std::nullopt;
  FileState state = look_in_place(text->second);
  if (digest_of(state) != digest) return std::nullopt;  // it's lost or damaged
  // The mode comes from the steps, even when they tell none, as that of the stored copy says
  // nothing about the file.
  state.mode = mode;
  state.stored_at = text->second;
  return state;
}

std::optional<std::string> RetiredWork::held_at(std::size_t moment, const std::string& path,
                                                const CheckpointFileRecord* file) const {
  const CheckpointSnapshot& then = moments[moment];
  // An empty string means that the file was deleted, and nothing means that its content is not
  // known.
  if (file) {
    if (file->deleted) return "";
    if (file->mode != CheckpointFileRecord::kLink) return file->sha256;
    const auto link = file_in_snapshot(then, fs::path(then.workspace_path) / path);
    return link ? std::optional(digest_of(*link)) : std::nullopt;
  }
  // Moments that share a name share the digests, so what was asked for one of them is not asked of
  // git again for the next.
  const auto [name, is_new] = committed_at.try_emplace(moment);
  if (is_new) name->second = committed_name(then);
  const auto [known, is_first] = committed.try_emplace(name->second);
  Digests& held = known->second;
  const auto ask = [&](const FilePaths& paths) {
    // With its changed files taken out, the snapshot answers with what the commit has. The rule
    // files stay, as they shape the result.
    CheckpointSnapshot alone = then;
    std::erase_if(alone.files, [](const CheckpointFileRecord& it) { return !has_rules(it.path); });
    const TemporaryDirectory folder;
    const FilesOfThen files = files_of_then(alone, paths, folder.path());
    for (const auto& [it, state] : files.states) held[it] = digest_of(state);
    // A path without an answer gets an entry too, so it is not asked for again.
    for (const std::string& it : paths) held.try_emplace(it);
  };
  if (is_first) {
    // Git takes as long for one file as for all on record, and the places from where they came.
    FilePaths on_record = {path};
    for (const auto* const all : {&edits, &others}) {
      for (const auto& [it, steps] : *all) {
        on_record.insert(it);
        for (const TurnStep& step : steps) on_record.insert(step.moved_from);
      }
    }
    on_record.erase("");
    attempt<Failure>("changes", "A checkpoint lacks some files", [&] { ask(on_record); });
  }
  if (!held.contains(path)) {
    // Noted before asking, so that the lookup below finds an entry even if asking fails.
    held.try_emplace(path);
    attempt<Failure>("changes", "A checkpoint lacks " + path, [&] { ask({path}); });
  }
  return held.at(path);
}

}  // namespace brask
