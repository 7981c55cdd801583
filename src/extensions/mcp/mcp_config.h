// McpConfig: the document in which the user's MCP servers stand.
#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "base/json/json.h"
#include "settings/config/config_store.h"

namespace brask {

// It is {"mcpServers": {id: entry}}, and whatever else somebody has put there. It lies in a file,
// and once more in the settings, where the application reads it. That copy counts as long as it has
// servers, unless somebody has changed the file since it was saved. For any task, and for several
// daemons.
class McpConfig {
 public:
  McpConfig(ConfigStore& settings, std::filesystem::path file)
      : settings_(settings), file_(std::move(file)) {}

  // Always has its servers, if only none. What can't be read counts as missing.
  Json document() const;

  // Saves what `change` makes of the document; nobody else changes it meanwhile. Throws Failure
  // for what is no such document, and what `change` throws. Nothing is changed then.
  void edit(const std::function<void(Json& document)>& change);

  // Tells whether the document is still the one that somebody has read.
  static std::string fingerprint(const Json& document);

 private:
  void save_file(const Json& document) const;

  ConfigStore& settings_;
  const std::filesystem::path file_;
};

// The servers of a document.
inline const JsonObject& mcp_servers_of(const Json& document) {
  static const JsonObject none;
  const JsonObject* servers = document["mcpServers"].object();
  return servers ? *servers : none;
}

}  // namespace brask
