// ExternalControl: what other programs on this machine may ask of the application, once the user
// has given them a token.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/files/role.h"
#include "base/files/saved_document.h"
#include "base/json/record.h"
#include "base/net/http_server.h"
#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// A token that was given out. We keep only its digest.
struct ExternalControlGrant {
  std::string id;
  std::string name;
  std::vector<std::string> workspace_ids;  // what its owner gets to see
  std::optional<std::string> token_hash;
  std::optional<std::string> origin;  // the only site whose pages may use it

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("workspaceIds", it.workspace_ids, required);
    f("tokenHash", it.token_hash);
    f("origin", it.origin, null_when_absent);
  }
};

struct ExternalControlSettings {
  bool enabled = false;
  std::uint16_t port = 39481;
  std::vector<ExternalControlGrant> grants;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled, required);
    f("port", it.port, required);
    f("grants", it.grants, required);
  }
};

// Listens on this machine only, and answers only what names a token: which of the granted
// workspaces are opened. Of several daemons one listens, and commands are for that one. For any
// number of tasks.
class ExternalControl {
 public:
  ExternalControl(std::filesystem::path file, const WorkspaceStore& workspaces);

  // Listens if the user has switched that on. A port that is taken shows in the status.
  void start();
  void close() { role_.stop(); }
  bool is_in_charge() const { return role_.is_mine(); }

  // Changes what the parameters say, and answers with the settings and the listener as they are
  // then. A new token is in that one answer only. Throws Failure.
  Json run(const Call& call);

 private:
  struct Listener {
    std::unique_ptr<HttpServer> server;
    std::optional<std::uint16_t> port;  // where we listen, or have tried to
    std::optional<std::string> fault;
  };

  // With `again` a port is tried once more that couldn't be had.
  void listen(Listener& listener, const ExternalControlSettings& settings, bool again);
  HttpAnswer answer(const HttpCall& call, std::uint16_t port) const;

  const WorkspaceStore& workspaces_;
  SavedDocument<ExternalControlSettings> settings_;
  FairGuarded<Listener> listener_;
  Role role_;
};

}  // namespace brask
