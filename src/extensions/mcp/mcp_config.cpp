#include "extensions/mcp/mcp_config.h"

#include "base/crypto/hash.h"
#include "base/files/atomic_write_json.h"
#include "base/files/json_file.h"
#include "base/files/link_target.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "settings/config/config_transfer.h"

namespace brask {

namespace {

constexpr const char* kCopy = "mcp_servers";
constexpr const char* kSaved = kSavedMcpServers;  // the fingerprint of the file as we left it

bool is_document(const Json& value) { return value["mcpServers"].object(); }

void check(const Json& document) {
  if (!document.object()) throw Failure("MCP config must be a JSON object");
  if (!is_document(document)) throw Failure("MCP config must contain an 'mcpServers' object");
  for (const auto& [id, entry] : mcp_servers_of(document)) {
    if (is_blank(id)) throw Failure("MCP server id cannot be empty");
    if (entry.object()) continue;
    throw Failure(fill_in("MCP server '{}' configuration must be an object", std::string_view(id)));
  }
}

// Nothing when there is no file. Throws Failure when it holds anything else.
std::optional<Json> read_document(const std::filesystem::path& file) {
  auto document = read_json_file(file);
  if (document && !is_document(*document)) throw Failure("It has no 'mcpServers' object");
  return document;
}

// Whether the copy holds, whatever stands in the file: an import has brought it, or an older
// version that didn't note how it left the file.
bool holds_copy(const Json& settings) {
  const auto saved = settings[kSaved].text();
  return saved ? saved == kImportedMcpServers : !mcp_servers_of(settings[kCopy]).empty();
}

}  // namespace

Json McpConfig::document() const {
  const auto settings = settings_.document();
  const Json& copy = (*settings)[kCopy];
  if (!holds_copy(*settings)) {
    const bool has_copy = !mcp_servers_of(copy).empty();
    try {
      auto document = read_document(file_);
      // People write servers into the file by hand.
      if (document && (!has_copy || fingerprint(*document) != (*settings)[kSaved].text())) {
        return *std::move(document);
      }
    } catch (const Failure& failure) {
      log_warning("mcp", "No servers from " + file_.string() + ": " + failure.what());
    }
  }
  return is_document(copy) ? copy : Json{{"mcpServers", JsonObject()}};
}

void McpConfig::edit(const std::function<void(Json& document)>& change) {
  const FileLock alone = lock_json_file(file_);
  Json changed = document();
  change(changed);
  check(changed);
  save_file(changed);
  settings_.edit([&](Json& settings) {
    settings.set(kCopy, changed);
    settings.set(kSaved, fingerprint(changed));
  });
}

void McpConfig::save_file(const Json& document) const {
  const std::filesystem::path file = link_target(file_);
  try {
    const auto settings = settings_.document();
    const auto stands = read_document(file);
    // Nobody knows by now whose the servers in the file are.
    if (stands && holds_copy(*settings) && *stands != (*settings)[kCopy]) {
      set_aside(file, "the settings have other servers");
    }
  } catch (const Failure& failure) {
    // Somebody has written it by hand, and wants to mend it.
    set_aside(file, failure.what());
  }
  atomic_write_json(file, document, {.mode = kOwnerOnly});
}

std::string McpConfig::fingerprint(const Json& document) { return fnv1a_hex(write_json(document)); }

}  // namespace brask
