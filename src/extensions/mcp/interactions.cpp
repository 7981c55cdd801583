#include "extensions/mcp/interactions.h"

#include <algorithm>
#include <set>

#include "base/crypto/random.h"
#include "base/text/fill_in.h"
#include "base/text/percent_encoded.h"
#include "base/text/trim.h"

namespace brask {

namespace {

constexpr auto kPatience = std::chrono::minutes(5);

// The chat that all of the calls are for; empty when there is no such.
std::string session_of(const std::map<std::uint64_t, std::string>& calls) {
  std::set<std::string> sessions;
  for (const auto& [id, session] : calls) sessions.insert(session);
  return sessions.size() == 1 ? *sessions.begin() : "";
}

}  // namespace

Json McpInteractions::answer(const Server& server, const std::string& method,
                             const std::optional<Json>& params, const EventBus& events) {
  if (method == "ping") return JsonObject();
  if (method == "roots/list") return roots();
  if (method == "elicitation/create" || method == "sampling/createMessage") {
    return ask_user(server, method, params, events);
  }
  throw JsonRpcError(JsonRpcError::kNoSuchMethod, "Method not found: " + method);
}

std::optional<std::vector<std::filesystem::path>> McpInteractions::opened() const {
  std::vector<std::filesystem::path> directories;
  WorkspaceStore::Catalog catalog;
  try {
    catalog = workspaces_.catalog_snapshot();
  } catch (const Failure&) {
    return std::nullopt;
  }
  for (const WorkspaceInfoDto* workspace : catalog->opened()) {
    const std::filesystem::path path = trim(workspace->root_path);
    if (!workspace->has_remote_identity() && path.is_absolute()) directories.push_back(path);
  }
  return directories;
}

Json McpInteractions::roots() const {
  JsonArray roots;
  std::set<std::string> urls;
  const auto directories = opened();
  if (!directories) throw Failure("The workspaces can't be read");
  for (const std::filesystem::path& path : *directories) {
    std::error_code unreadable;
    if (!std::filesystem::is_directory(path, unreadable)) continue;
    const std::string url = file_url(path.lexically_normal() / "");
    if (!urls.insert(url).second) continue;
    const std::string name = (path / "").parent_path().filename();
    roots.push_back({{"uri", url}, {"name", name.empty() ? "Brask Workspace" : name}});
  }
  return {{"roots", std::move(roots)}};
}

Json McpInteractions::ask_user(const Server& server, const std::string& method,
                               const std::optional<Json>& params, const EventBus& events) {
  const auto calls = server.calls->get();
  const std::string id = "mcp_interaction_" + new_uuid();
  const auto question = std::make_shared<Question>();
  question->told = {"backend-event-mcpinteractionrequest",
                    {{"interactionId", id},
                     {"serverId", server.id},
                     {"serverName", server.name},
                     {"method", method},
                     {"params", params}}};
  if (const std::string session = session_of(calls); !session.empty()) {
    question->told.payload.set("sessionId", session);
  }
  waiting_.lock()->emplace(id, question);
  struct Open {
    McpInteractions& all;
    const std::string& id;
    const EventBus& events;
    ~Open() {
      all.waiting_.lock()->erase(id);
      events.emit("backend-event-mcpinteractionended", {{"interactionId", id}});
    }
  } const open{*this, id, events};

  events.emit(question->told.name, question->told.payload);
  const auto is_there = question->decision.until([](const auto& said) { return said.has_value(); });
  const auto have_ended = server.calls->until([&](const auto& now) {
    return !calls.empty() &&
           std::ranges::none_of(calls, [&](const auto& call) { return now.contains(call.first); });
  });
  const auto won = wait_any(is_there, at(after(kPatience)), have_ended);
  if (won.index() == 1) {
    throw JsonRpcError(JsonRpcError::kFailed,
                       fill_in("MCP interaction '{}' timed out after {}ms", method,
                               kPatience / std::chrono::milliseconds(1)));
  }
  if (won.index() == 2) {
    throw JsonRpcError(JsonRpcError::kFailed,
                       fill_in("MCP interaction '{}' ended with the call that it was for", method));
  }
  const JsonRpcOutcome& said = *std::get<0>(won);
  if (const auto* refusal = std::get_if<JsonRpcError>(&said)) {
    // A copy would share its text with the thread that gave it, which looks like a race.
    throw JsonRpcError(refusal->code, refusal->what(), refusal->data);
  }
  return std::get<Json>(said);
}

void McpInteractions::submit(const std::string& interaction_id, JsonRpcOutcome decision) {
  const auto waiting = [&] {
    const auto all = waiting_.lock();
    const auto found = all->extract(interaction_id);
    return found ? found.mapped() : nullptr;
  }();
  if (!waiting) throw Failure("MCP interaction not found: " + interaction_id);
  waiting->decision.set(std::move(decision));
}

std::vector<HostEvent> McpInteractions::told() const {
  std::vector<HostEvent> told;
  const auto waiting = waiting_.lock();
  for (const auto& [id, question] : *waiting) told.push_back(question->told);
  return told;
}

}  // namespace brask
