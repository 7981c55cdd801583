/*
 * Turns the status of a repository's index, and of a task on it, into the JSON that the
 * application reads. Both views start from the protocol's own JSON, give its members camel-case
 * names and then set words for the enumerators. The view of a repository also drops some members
 * and fills in others, and it finds them by their new names, so this has to follow the renaming.
 */
#include "workspaces/search/index_views.h"

#include <array>
#include <string>
#include <string_view>
#include <utility>

#include "base/json/record_code.h"
#include "base/text/camel_case.h"

namespace brask {

template struct RecordCode<search::protocol::RepoStatus>;
template struct RecordCode<search::protocol::TaskStatus>;

namespace {

using namespace search::protocol;

// The same members under the application's names.
Json renamed(const Json& value) {
  // An array is no object, so it comes back as it is, and objects within it keep their names.
  if (!value.object()) return value;
  JsonObject members;
  for (const auto& [name, member] : *value.object()) members.set(camel_case(name), renamed(member));
  return members;
}

template <std::size_t count, class Word>
const char* word_for(const std::array<const char*, count>& words, Word word) {
  // The enumerator's number is the index and isn't checked, so a table has to list its words in
  // the order of the enumerators.
  return words[static_cast<std::size_t>(word)];
}

}  // namespace

Json view_of(const RepoStatus& status) {
  static constexpr std::array kPhases = {"preparing",        "needs_index", "building", "ready",
                                         "tracking_changes", "refreshing",  "limited"};
  Json view = renamed(to_json(status));
  for (const char* name : {"overlayHeadCommit", "overlayBaseManifestId", "baseManifestId",
                           "baseDeltaBytes", "cachedHeadCount"}) {
    view.object()->erase(name);
  }
  view.set("phase", word_for(kPhases, status.phase));
  view.set("baseAdvanceInProgress", status.base_advance_target_head.has_value());
  // Each name is there, with null for what isn't known. These the server leaves out.
  for (const char* name : {"baseHeadCommit", "workspaceHeadCommit", "baseAdvanceTargetHead",
                           "lastMaintenanceError", "overlay"}) {
    view.member(name);
  }
  // Without an overlay the member stays null, as set above, and gets no members of its own.
  if (status.overlay) {
    for (const char* name : {"baseManifestId", "lastMergeError"}) {
      view.member("overlay").member(name);
    }
  }
  return view;
}

Json view_of(const TaskStatus& task) {
  static constexpr std::array kKinds = {"build", "rebuild", "advance", "compact", "refresh"};
  static constexpr std::array kPhases = {"discovering", "processing", "persisting", "finalizing",
                                         "refreshing"};
  Json view = renamed(to_json(task));
  view.set("kind", word_for(kKinds, task.kind));
  if (task.phase) view.set("phase", word_for(kPhases, *task.phase));
  return view;
}

}  // namespace brask
