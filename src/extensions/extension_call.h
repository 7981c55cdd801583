// ExtensionCall: what commands about the files of users work with.
#pragma once

#include <filesystem>
#include <optional>

#include "base/rpc/call.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"

namespace brask {

struct ExtensionCall {
  ConfigStore& settings;
  const UserPlaces& places;
  const ProjectRoots& projects;
  const Call& call;

  // Asked for when it is needed: what else is wrong with a call is told first.
  std::optional<std::filesystem::path> project() const { return projects.of(call); }
};

}  // namespace brask
