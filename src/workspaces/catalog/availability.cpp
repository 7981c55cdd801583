#include "workspaces/catalog/availability.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "base/async/guarded.h"
#include "base/async/task.h"

namespace brask {

namespace {

// Where an answer was given up. As long as none comes nobody else waits there.
Guarded<std::set<std::string>>& hanging() {
  static auto& roots = *new Guarded<std::set<std::string>>;
  return roots;
}

bool is_directory_by(Deadline deadline, const std::string& root) {
  if (hanging().lock()->contains(root)) return false;
  const auto is_answered = std::make_shared<bool>(false);  // while `hanging` is locked
  const CancelShield shield;                               // the look goes on without us
  auto look = spawn([root, is_answered] {
    std::error_code ignored;
    const bool is_there = std::filesystem::is_directory(root, ignored);
    const auto roots = hanging().lock();
    *is_answered = true;
    roots->erase(root);
    return is_there;
  });
  if (wait_any(look.end(), at(deadline)).index() == 0) return look.join();
  look.abandon();
  const auto roots = hanging().lock();
  if (!*is_answered) roots->insert(root);
  return false;
}

}  // namespace

bool DirectoryProbe::operator()(const std::string& root) {
  const auto [entry, is_new] = known_.try_emplace(root);
  // A disk that is slow today has a moment, though another one has taken all the time.
  constexpr auto kLeast = std::chrono::milliseconds(50);
  if (is_new) entry->second = is_directory_by(std::max(enough_, after(kLeast)), root);
  return entry->second;
}

WorkspaceInfoDto with_availability(WorkspaceInfoDto record, DirectoryProbe& is_directory) {
  record.is_available = record.has_remote_identity() || is_directory(record.root_path);
  return record;
}

std::vector<WorkspaceInfoDto> with_availability(const std::vector<const WorkspaceInfoDto*>& records,
                                                DirectoryProbe& is_directory) {
  std::vector<WorkspaceInfoDto> answers;
  for (const auto* record : records) answers.push_back(with_availability(*record, is_directory));
  return answers;
}

}  // namespace brask
