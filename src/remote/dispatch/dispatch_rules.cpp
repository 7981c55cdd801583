#include "remote/dispatch/dispatch_rules.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/failure.h"
#include "base/net/web_url.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/trim.h"

namespace brask {

namespace {

constexpr std::string_view kProduct = "brask";
constexpr std::uint64_t kProtocolVersion = 6;

// With the approval policy that needs it; the others are always needed.
struct Capability {
  std::string_view name;
  std::string_view policy = {};
};
constexpr Capability kCapabilities[] = {{"product_identity"},
                                        {"persistent_jobs"},
                                        {"cursor_events"},
                                        {"workspace_serialization"},
                                        {"frontend_event_projection"},
                                        {"append_message"},
                                        {"event_log_completeness"},
                                        {"workspace_git_worktree"},
                                        {"workspace_git_bundle_upload"},
                                        {"workspace_git_sync"},
                                        {"dispatch_worker_cli_profile"},
                                        {"per_turn_options"},
                                        {"session_query"},
                                        {"inline_attachments"},
                                        {"reasoning_presets"},
                                        {"detached_worker"},
                                        {"approval_auto", "auto"},
                                        {"approval_reject_and_report", "reject-and-report"},
                                        {"approval_remote", "remote"}};

void require_same(const Json& answer, const char* member, const char* what) {
  const auto received = answer[member].text();
  if (!received) throw Failure(std::string("dispatch target returned no ") + member);
  if (*received != kProduct) {
    throw Failure(fill_in("dispatch {} is incompatible; expected {}, received {}", what, kProduct,
                          *received));
  }
}

}  // namespace

void check_dispatch_id(std::string_view id, std::string_view label) {
  constexpr std::size_t kLongest = 128;
  if (id.empty() || id.size() > kLongest || id == "." || id == ".." || !is_plain_word(id, "-._")) {
    throw Failure(fill_in("Invalid dispatch {}: expected 1-128 identifier bytes", label));
  }
}

bool is_same_machine(const DispatchTarget& a, const DispatchTarget& b) {
  if (a.index() != b.index()) return false;
  if (const auto* ssh = a.as<SshDispatch>()) {
    return ssh->connection_id == b.as<SshDispatch>()->connection_id;
  }
  const auto* device = a.as<DeviceDispatch>();
  return !device || device->device_id == b.as<DeviceDispatch>()->device_id;
}

std::string submit_fingerprint(const DispatchSubmitRequest& request) {
  Json written = to_json(request);
  for (const char* place : {"workspacePath", "displayName"}) {
    written.object("target")->erase(place);
  }
  return to_hex(sha256(write_json(written)));
}

void validate_dispatch_images(const std::vector<Json>& attachments, bool for_device) {
  constexpr std::size_t kMost = 8, kLargest = 8 << 20, kLongestId = 128;
  constexpr std::string_view kBeginning = "data:image/";
  std::size_t size = 0;
  for (const Json& image : attachments) {
    const std::string_view url = image["dataUrl"].text().value_or("");
    const std::string_view id = image["id"].text().value_or("");
    if (!url.starts_with(kBeginning) || url.size() > kLargest || !image["mimeType"].text() ||
        is_blank(id) || id.size() > kLongestId) {
      throw Failure("Invalid dispatch image attachment");
    }
    size += url.size();
  }
  if (attachments.size() > kMost || size > (for_device ? 192u << 10 : 16u << 20)) {
    throw Failure(
        "Dispatch attachments exceed the target transport budget; reduce the images or use SSH");
  }
}

bool is_shareable_remote(std::string_view text) {
  if (const auto url = parse_web_url(text)) {
    return url->host && !url->host->empty() && url->password.empty() && !url->query &&
           !url->fragment &&
           (url->scheme == "ssh" || (url->scheme == "https" && url->username.empty()));
  }
  // "user@host:path"
  const std::size_t at = text.find('@');
  if (at == text.npos || !is_plain_word(text.substr(0, at), "-_")) return false;
  const std::string_view place = text.substr(at + 1);
  const std::size_t colon = place.find(':');
  return colon != place.npos && colon > 0 && colon + 1 < place.size() &&
         place.substr(0, colon).find('/') == place.npos;
}

void validate_dispatch_protocol(const Json& answer, std::optional<std::string_view> policy) {
  require_same(answer, "productId", "product");
  require_same(answer, "dataNamespace", "data namespace");
  if (answer["protocolVersion"] != kProtocolVersion) {
    throw Failure(
        fill_in("dispatch protocol version is incompatible; expected {}", kProtocolVersion));
  }
  const JsonArray* offered = answer["capabilities"].array();
  if (!offered) throw Failure("dispatch target returned no capability list");
  if (policy &&
      (policy->empty() || !std::ranges::count(kCapabilities, *policy, &Capability::policy))) {
    throw Failure("unsupported dispatch approval policy");
  }
  std::string missing;
  for (const auto& [name, needed_by] : kCapabilities) {
    const bool is_needed = needed_by.empty() || !policy || needed_by == *policy;
    if (!is_needed || std::ranges::count(*offered, Json(name))) continue;
    missing += (missing.empty() ? "" : ", ") + std::string(name);
  }
  if (!missing.empty()) {
    throw Failure("dispatch target is missing required capabilities: " + missing);
  }
}

}  // namespace brask
