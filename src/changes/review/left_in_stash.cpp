#include "changes/review/left_in_stash.h"

#include <string_view>

#include "base/text/fill_in.h"
#include "base/text/lines.h"

namespace brask {

namespace fs = std::filesystem;

Parked taken_from_stash(const std::vector<TurnStep>& steps,
                        const std::function<bool(const TurnStep&)>& is_meant) {
  Parked own, taken;
  for (const TurnStep& it : steps) {
    if (it.is_gone || (it.parked.empty() && it.unparked.empty()) || !is_meant(it)) continue;
    const Parked others = without_parked(it.unparked, own);
    taken.insert(taken.end(), others.begin(), others.end());
    own.insert(own.end(), it.parked.begin(), it.parked.end());
  }
  return taken;
}

std::map<std::string, std::string> still_taken(const fs::path& workspace, const Parked& taken) {
  if (taken.empty()) return {};
  std::map<std::string, std::string> reasons;
  for (const std::string& it : without_parked(taken, parked_in(workspace))) {
    std::string_view message = it;
    const std::string_view facts = take_until('\t', message);
    const std::string commit(facts.substr(facts.find(' ') + 1, facts.find(' ')));
    reasons.emplace(
        "git stash: " + std::string(message),
        fill_in("A command has taken it from there. \"git stash store {}\" parks it again",
                commit));
  }
  return reasons;
}

std::map<std::string, std::string> still_parked(const fs::path& workspace, const Parked& parked) {
  std::map<std::string, std::string> reasons;
  const Parked all = parked_in(workspace);
  for (std::size_t at = 0; at < all.size(); ++at) {
    if (!without_parked({all[at]}, parked).empty()) continue;
    // It may be the user's, or have what is nowhere else, such as ignored files.
    const std::string entry = fill_in("stash@{{}}", all.size() - 1 - at);
    reasons.emplace(fill_in("git {}: {}", entry, all[at].substr(all[at].find('\t') + 1)),
                    fill_in("It was parked meanwhile, and is still there. \"git stash apply {}\" "
                            "brings what it has",
                            entry));
  }
  return reasons;
}

}  // namespace brask
