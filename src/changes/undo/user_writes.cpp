/*
 * Keeps a record of what the user writes, as steps with a begin and an end and, for files, digests
 * from before and after. begin() puts open steps into saved_ and returns a handle; when that is
 * dropped, ~Writing() closes them, or deletes those that came to nothing. take() adds steps that
 * are closed already, and forget_half() deletes open ones. add_command() notes a whole folder, in
 * typing_ while the end is still to come and in saved_ afterwards. since() joins both lists.
 */
#include "changes/undo/user_writes.h"

#include <algorithm>
#include <functional>
#include <set>

#include "base/async/cancel.h"
#include "base/files/change_time.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/log/attempt.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/working_tree.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kMostSteps = 1000;
constexpr std::size_t kMostOfFile = 100;

// A link may be written itself, or what it names.
std::vector<fs::path> real_places(const fs::path& path) {
  std::error_code error;
  // Only the parent is resolved here, so a link as the last part stays a link.
  const fs::path itself =
      fs::weakly_canonical(path.parent_path(), error) / path.lexically_normal().filename();
  const fs::path named = error ? fs::path() : fs::weakly_canonical(path, error);
  // The callers use front() and back(), so even a path that can't be resolved gives one place.
  if (error) return {path.lexically_normal()};
  if (named == itself) return {named};
  // The order matters: take() uses the front, the link itself, and add_command() the back, which
  // is what it names.
  return {itself, named};
}

// Climbs from the parent of the first place until all are within: /a/b/x and /a/c/y give /a. There
// must be at least one place.
fs::path folder_around(const std::vector<fs::path>& places) {
  fs::path folder = places.front().parent_path();
  for (const fs::path& it : places) {
    while (!is_within(it, folder)) folder = folder.parent_path();
  }
  return folder;
}

void add(TurnSteps& all, const std::vector<TurnStep>& steps) {
  all.note_lost();
  for (const TurnStep& step : steps) {
    // Some editors save every second.
    const auto is_same = [&](const TurnStep& it) {
      // Steps for folders have no file_path, so this limit doesn't touch them.
      return it.file_path && it.file_path == step.file_path;
    };
    if (std::ranges::count_if(all.steps, is_same) >= std::ptrdiff_t{kMostOfFile}) {
      // New steps go to the end, so the first match is the one added longest ago: the 101st step
      // of a file pushes out its first.
      all.steps.erase(std::ranges::find_if(all.steps, is_same));
    }
    all.steps.push_back(step);
  }
  if (all.steps.size() <= kMostSteps) return;
  all.steps.erase(all.steps.begin(), all.steps.end() - kMostSteps);
}

// Never throws: what he writes goes first.
void note(const char* what, const std::function<void()>& step) {
  const CancelShield shield;
  attempt("changes", std::string("Can't note what the user ") + what, step);
}

}  // namespace

// The steps of one command.
struct UserWrites::Writing {
  // The steps are on record before the user's write begins. If that fails, no Writing comes to be,
  // its destructor doesn't run, and begin() returns an empty handle.
  Writing(SavedDocument<TurnSteps>& saved, const std::vector<fs::path>& places) : saved(saved) {
    for (const fs::path& place : places) {
      for (const fs::path& real : real_places(place)) {
        TurnStep step{.begun_at_ms = change_time_from_now()};
        if (is_folder(real)) {
          step.directory = real;
        } else {
          const FileState found = look_in_place(real);
          step.file_path = real;
          step.found_at_ms = found.changed_at_ms;
          step.before = digest_of(found);
        }
        steps.push_back(std::move(step));
      }
    }
    saved.change([&](TurnSteps& all) { add(all, steps); });
  }
  ~Writing() {
    note("has written", [&] { saved.change(std::bind_front(&Writing::end_all, this)); });
  }

  void end_all(TurnSteps& all) {
    for (const TurnStep& begun : steps) {
      // The step is looked up again, since add() may have pushed it out or forget_half() deleted
      // it meanwhile. Asking for an end of 0 also lets two equal steps be closed one after the
      // other.
      const auto known = std::ranges::find_if(all.steps, [&](const TurnStep& it) {
        return it.ended_at_ms == 0 && it.begun_at_ms == begun.begun_at_ms &&
               it.file_path == begun.file_path && it.directory == begun.directory;
      });
      if (known == all.steps.end()) continue;
      if (!end(*known)) all.steps.erase(known);
    }
  }

  // Whether anything has come of the step.
  static bool end(TurnStep& step) {
    step.ended_at_ms = now_ms();
    if (!step.file_path) return true;
    // A folder may have been put there.
    if (is_folder(*step.file_path)) {
      step.directory = std::exchange(step.file_path, std::nullopt);
      return true;
    }
    const FileState left = look_in_place(*step.file_path);
    step.after = digest_of(left);
    step.identity = file_identity(*step.file_path);
    // The change time counts too: a file saved again with the same text still leaves a step.
    return step.after != step.before || left.changed_at_ms != step.found_at_ms;
  }

  // Only a reference, so the UserWrites must outlive each handle that begin() has given out.
  SavedDocument<TurnSteps>& saved;
  std::vector<TurnStep> steps;
};

std::shared_ptr<void> UserWrites::begin(const std::vector<fs::path>& places) {
  std::shared_ptr<void> writing;
  if (places.empty()) return writing;
  // Else they would take the place of all that he has saved before.
  const bool are_many = places.size() > kMostSteps / 10;
  note("writes", [&] {
    // From 101 places on, one step for the folder around them stands for all.
    writing =
        std::make_shared<Writing>(saved_, are_many ? std::vector{folder_around(places)} : places);
  });
  return writing;
}

void UserWrites::forget_half(const std::vector<fs::path>& places, std::uint64_t since) {
  std::set<fs::path> real;
  for (const fs::path& it : places) {
    for (fs::path& place : real_places(it)) real.insert(std::move(place));
  }
  note("hasn't written", [&] {
    saved_.change([&](TurnSteps& all) {
      std::erase_if(all.steps, [&](const TurnStep& it) {
        const auto is_about = [&](const fs::path& file) {
          return it.file_path ? file == *it.file_path : is_within(file, it.directory.value_or("/"));
        };
        // Closed steps stay whatever their time. The tick makes up for clocks that are coarse, so
        // a step that seems to begin just before `since` goes too.
        return it.ended_at_ms == 0 && it.begun_at_ms + kClockTick >= since &&
               std::ranges::any_of(real, is_about);
      });
    });
  });
}

void UserWrites::take(const std::vector<fs::path>& files) {
  note("has staged", [&] {
    std::vector<TurnStep> steps;
    for (const fs::path& file : files) {
      const fs::path place = real_places(file).front();
      steps.push_back({.file_path = place, .found_at_ms = change_time(place)});
    }
    // Only what has changed a moment ago may be somebody else's.
    std::ranges::sort(steps, std::greater(), &TurnStep::found_at_ms);
    // Sorted by change time, the newest 100 stay. Digests are taken only after this cut, so a
    // large list doesn't cost a digest for each file.
    steps.resize(std::min(steps.size(), kMostSteps / 10));
    for (TurnStep& it : steps) {
      it.before = it.after = digest_at(*it.file_path);
      it.begun_at_ms = it.ended_at_ms = now_ms();
    }
    if (!steps.empty()) saved_.change([&](TurnSteps& all) { add(all, steps); });
  });
}

void UserWrites::add_command(const fs::path& folder, std::uint64_t begin_ms, std::uint64_t end_ms) {
  note("types", [&] {
    const auto git = git_directories(folder);
    const fs::path top = real_places(git ? git->top : folder).back();
    // Who types for hours has one step, or his files wouldn't find room.
    const auto extend = [&](TurnSteps& all) {
      const auto same = std::ranges::find_if(all.steps, [&](const TurnStep& it) {
        return it.directory == top && it.begun_at_ms <= end_ms && begin_ms <= it.ended_at_ms;
      });
      if (same == all.steps.end()) {
        return add(all, {{.begun_at_ms = begin_ms, .ended_at_ms = end_ms, .directory = top}});
      }
      // Steps that overlap become one: 100 to 200 and 150 to 300 give 100 to 300.
      same->begun_at_ms = std::min(same->begun_at_ms, begin_ms);
      same->ended_at_ms = std::max(same->ended_at_ms, end_ms);
    };
    if (end_ms > now_ms()) return typing_.change(extend);
    // Who only looks, as by "ls", has written nothing, whatever an agent does later.
    constexpr auto kNotLong = std::chrono::milliseconds(200);
    const auto is_unchanged = [&] { return is_unchanged_since(begin_ms - kClockTick, top, {}); };
    // Running out of time counts as a change, and so do inexact file times: rather a step too many
    // than a file of his taken for an agent's.
    if (!has_exact_times(top) || !within(kNotLong, is_unchanged).value_or(false)) {
      saved_.change(extend);
    }
    // This comes after saved_ has the step, so a crash in between loses nothing. Only steps that
    // lie wholly within the command's span go.
    typing_.change([&](TurnSteps& all) {
      std::erase_if(all.steps, [&](const TurnStep& it) {
        return it.directory == top && begin_ms <= it.begun_at_ms && it.ended_at_ms <= end_ms;
      });
    });
  });
}

TurnSteps UserWrites::since(std::uint64_t moment) const {
  // typing_ is read before saved_, the reverse of how add_command() writes them. A command that
  // ends in between may show up twice, but isn't missed.
  TurnSteps steps = *typing_.get();
  std::ranges::copy(saved_.get()->steps, std::back_inserter(steps.steps));
  std::erase_if(steps.steps, [&](const TurnStep& it) { return it.end() + kClockTick < moment; });
  return steps;
}

}  // namespace brask
