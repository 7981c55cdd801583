#include "workspaces/catalog/availability.h"

#include <filesystem>

namespace brask {

bool DirectoryProbe::operator()(const std::string& root) {
  const auto [entry, is_new] = known_.try_emplace(root);
  std::error_code ignored;
  if (is_new) entry->second = std::filesystem::is_directory(root, ignored);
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
