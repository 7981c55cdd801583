// ExtensionsTest: for tests of commands about what a user has added at home and in a project.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include "base/files/temporary_directory.h"
#include "base/rpc/router.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"

namespace brask {

class ExtensionsTest : public testing::Test {
 protected:
  ExtensionsTest() {
    for (const auto& directory : {home_, project_, roots_.user_root / "config"}) {
      std::filesystem::create_directories(directory);
    }
    places_.home = home_;
    ::setenv("BRASK_DATA_DIR", roots_.user_root.c_str(), 1);  // as in the daemon
  }
  ~ExtensionsTest() override { ::unsetenv("BRASK_DATA_DIR"); }

  // Asks in the project. Gives the text of an error, if there is one.
  Json call(const std::string& command, Json params = JsonObject()) const {
    params.set("workspacePath", project_.native());
    const Reply reply = router_.dispatch(command, std::move(params), events_);
    const auto* error = std::get_if<RpcError>(&reply);
    return error ? Json(error->message) : std::get<Json>(reply);
  }

  const TemporaryDirectory files_;
  const std::filesystem::path home_ = files_ / "home", project_ = files_ / "project";
  const StorageRoots roots_ = StorageRoots::from_user_root(files_ / "user");
  ConfigStore settings_{files_ / "app.json"};
  UserPlaces places_{roots_};
  WorkspaceStore workspaces_{roots_};
  WorkspaceExtState remote_{workspace_ext_state_path(roots_)};
  const FileRouting routing_{workspaces_, remote_};
  const ProjectRoots projects_{workspaces_, remote_, routing_};
  Router router_;
  const EventBus events_{64};
};

}  // namespace brask
