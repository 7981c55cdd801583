// find_hooks: all hooks that the user has, as they stand in the files now. Nothing is ever run.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <vector>

#include "extensions/hooks/hook_records.h"
#include "extensions/user_places.h"

namespace brask {

struct DiscoveredHookScan {
  std::vector<ExternalHookSource> sources;
  // As the application gets them.
  JsonArray providers, entries;
  // By their source: the commands that can be taken over, and how many other hooks there are.
  std::map<ExternalHookSourceKey, JsonArray> handlers;
  std::map<ExternalHookSourceKey, std::size_t> skipped;

  Json catalog() const;
};

// Never fails: what is wrong with a file stands in the catalogue.
DiscoveredHookScan find_hooks(const UserPlaces& places,
                              const std::optional<std::filesystem::path>& project);

// Where our own hooks stand.
std::filesystem::path user_hooks_file(const UserPlaces& places);
std::filesystem::path project_hooks_file(const std::filesystem::path& project);

}  // namespace brask
