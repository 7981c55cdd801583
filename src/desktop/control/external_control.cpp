/*
 * Answers HTTP calls from programs that hold a token, and runs the command with which the user
 * gives out tokens, revokes them and switches the listener. Both sides meet in the saved settings:
 * run() changes them, and answer() takes a fresh snapshot for a call, so a revoked token stops
 * working without a restart of the server. The listener has a lock of its own, which run() holds
 * throughout and answer() doesn't need. Listening also depends on the role, which start() has to
 * ask for first.
 */
#include "desktop/control/external_control.h"

#include <algorithm>
#include <system_error>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/json/as_list.h"
#include "base/json/record_code.h"
#include "base/json/required_text.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"

template struct brask::RecordCode<brask::ExternalControlSettings>;

namespace brask {

namespace {

// The same token gives the same digest, so a grant can be found by comparison without the token
// being stored.
std::string digest_of(std::string_view token) { return to_hex(sha256(token)); }

Json name_of(const WorkspaceInfoDto& workspace) {
  return {{"id", workspace.id}, {"name", workspace.name}};
}

// The grant whose token the request has. A page of a site needs one that names the site; other
// programs may use any.
const ExternalControlGrant* find_grant(const ExternalControlSettings& settings,
                                       const HttpCall& call) {
  // The match is exact, in case and in blanks: "bearer x" finds nothing, and "Bearer  x" with two
  // blanks hashes " x", which is another token.
  constexpr std::string_view kBearer = "Bearer ";
  const auto authorization = call.header("authorization");
  if (!authorization || !authorization->starts_with(kBearer)) return nullptr;
  const std::string digest = digest_of(authorization->substr(kBearer.size()));
  const auto origin = call.header("origin");
  const auto found = std::ranges::find_if(settings.grants, [&](const auto& grant) {
    // An absent optional equals no text. So a grant without a digest matches no token, and one
    // without an origin matches no call that has an Origin header.
    return grant.token_hash == digest && (!origin || grant.origin == origin);
  });
  // Points into `settings`, so the caller has to keep that snapshot as long as it uses the grant.
  return found == settings.grants.end() ? nullptr : &*found;
}

}  // namespace

// The members are initialised in the order of the header, settings_ before role_. That matters
// because replace_extension() changes `file` itself: control.json is for the settings, and
// control.role for the role.
ExternalControl::ExternalControl(std::filesystem::path file, const WorkspaceStore& workspaces)
    : workspaces_(workspaces),
      settings_(file, {.mode = kOwnerOnly}),
      role_(file.replace_extension("role")) {}

void ExternalControl::start() {
  role_.start(
      [this] {
        const auto listener = listener_.lock();
        listen(*listener, *settings_.get(), false);
      },
      [this] { listener_.lock()->server.reset(); });
}

void ExternalControl::listen(Listener& listener, const ExternalControlSettings& settings,
                             bool again) {
  // A server on the right port is left alone. A port that was refused is left alone too, unless
  // `again` is set, so that asking for the status doesn't try it each time.
  if (settings.enabled && listener.port == settings.port && (listener.server || !again)) return;
  // Closes the old server before another is opened, and clears the old fault, so that neither
  // outlasts a switch to off.
  listener = {};
  if (!settings.enabled || !role_.is_mine()) return;
  // Set before the attempt, so that a refused port is remembered as tried.
  listener.port = settings.port;
  try {
    // The port is captured by value: the host check has to use the one this server listens on,
    // even when the settings already name another.
    listener.server = std::make_unique<HttpServer>(
        [this, port = settings.port](const HttpCall& call) { return answer(call, port); },
        HttpServerSettings{.port = settings.port});
  } catch (const std::system_error& refused) {
    listener.fault =
        fill_in("Cannot listen on 127.0.0.1:{}: {}", settings.port, os_error(refused.code()));
  }
}

HttpAnswer ExternalControl::answer(const HttpCall& call, std::uint16_t port) const {
  const bool is_list = call.path() == "/v1/workspaces";
  if (!is_list && call.path() != "/v1/capabilities") return {.status = 404};
  if (call.method != "GET" && call.method != "OPTIONS") return {.status = 405};
  const auto settings = settings_.get();
  if (!settings->enabled) return {.status = 503};
  // A page whose own name leads here would name that.
  if (call.header("host") != "127.0.0.1:" + std::to_string(port)) return {.status = 403};
  const auto origin = call.header("origin");
  HttpHeaders headers;
  // A browser lets a page read an answer only if these headers name its origin. The refusals go
  // out without them, except that a preflight needs only its status.
  if (origin) {
    headers = {{"Access-Control-Allow-Origin", std::string(*origin)},
               {"Vary", "Origin"},
               {"Access-Control-Allow-Headers", "Authorization"},
               {"Access-Control-Allow-Methods", "GET, OPTIONS"}};
  }
  // A preflight carries no token, so all that can be checked is whether some grant names the site.
  // The token is checked when the GET itself follows.
  if (call.method == "OPTIONS") {
    const bool is_known = origin && std::ranges::any_of(settings->grants, [&](const auto& grant) {
                            return grant.origin == origin;
                          });
    return is_known ? HttpAnswer{.status = 204, .headers = headers} : HttpAnswer{.status = 403};
  }
  const ExternalControlGrant* const grant = find_grant(*settings, call);
  if (!grant) return {.status = 401};
  headers.emplace_back("Content-Type", "application/json");
  if (!is_list) {
    const Json capabilities = {{"version", 1},
                               {"executionHost", "desktop"},
                               {"workspaceKinds", JsonArray{"localProject"}},
                               {"operations", JsonArray{"workspaces"}}};
    return {.headers = headers, .body = write_json(capabilities)};
  }
  JsonArray granted;
  try {
    const auto catalog = workspaces_.catalog_snapshot();
    for (const WorkspaceInfoDto* workspace : catalog->opened()) {
      // The loop goes over the opened workspaces, so an id that is granted twice shows once, and
      // one that isn't opened doesn't show.
      const bool is_granted = std::ranges::count(grant->workspace_ids, workspace->id) > 0;
      if (is_granted && !workspace->has_remote_identity()) granted.push_back(name_of(*workspace));
    }
  } catch (const Failure&) {
    // Without a catalogue nothing is opened.
  }
  return {.headers = headers, .body = write_json({{"workspaces", granted}})};
}

Json ExternalControl::run(const Call& call) {
  const Json& params = call.params();
  const std::string operation = first_text(params, {"operation"}).value_or("status");
  // Held to the end, so that commands run one after another and the answer describes the listener
  // that belongs to these settings.
  const auto listener = listener_.lock();
  std::optional<std::string> token;
  if (operation == "issue") {
    ExternalControlGrant grant{.id = "grant-" + new_hex_id(),
                               .name = required_text(params, {"name"}),
                               .origin = first_text(params, {"origin"})};
    grant.workspace_ids =
        texts_in(params[params["workspaceIds"].array() ? "workspaceIds" : "workspace_ids"]);
    // Leaves this method only in the answer below. The settings get the digest, from which the
    // token can't be shown again.
    token = "brask_ext_" + new_hex_id() + new_hex_id();
    grant.token_hash = digest_of(*token);
    settings_.change([&](auto& now) { now.grants.push_back(grant); });
  } else if (operation == "revoke") {
    const std::string id = required_text(params, {"id"});
    // An id that no grant has removes nothing and is no failure.
    settings_.change(
        [&](auto& now) { std::erase_if(now.grants, [&](auto& grant) { return grant.id == id; }); });
  } else if (operation == "setEnabled") {
    const auto enabled = params["enabled"].boolean();
    const auto port = params["port"].natural();
    // Checked before anything is saved, and before the cast, which would turn 65536 into 0. Both
    // 1024 and 65535 are allowed.
    if (port && (*port < 1024 || *port > 65535)) throw Failure("Invalid listener port");
    settings_.change([&](auto& now) {
      if (enabled) now.enabled = *enabled;
      if (port) now.port = static_cast<std::uint16_t>(*port);
    });
  } else if (operation != "status") {
    throw Failure("Unsupported desktop_external_control operation: '" + operation + "'");
  }
  const auto now = settings_.get();
  // Only setEnabled tries a refused port again, even when it changes neither setting.
  listen(*listener, *now, operation == "setEnabled");

  JsonArray grants, opened;
  for (const ExternalControlGrant& grant : now->grants) {
    grants.push_back({{"id", grant.id},
                      {"name", grant.name},
                      {"workspaceIds", as_list(grant.workspace_ids)},
                      {"origin", grant.origin}});
  }
  try {
    const auto catalog = workspaces_.catalog_snapshot();
    for (const WorkspaceInfoDto* workspace : catalog->opened())
      opened.push_back(name_of(*workspace));
  } catch (const Failure&) {
    // The status of the rest is true all the same.
  }
  return {{"enabled", now->enabled},
          {"listening", listener->server != nullptr},
          {"error", listener->fault},
          {"port", now->port},
          {"endpoint", fill_in("http://127.0.0.1:{}/v1", now->port)},
          {"token", token},
          {"grants", grants},
          {"workspaces", opened}};
}

}  // namespace brask
