#include "remote/host/host_news.h"

#include <algorithm>

#include "base/log/log.h"
#include "remote/host/waiting_sessions.h"

namespace brask {

namespace {

constexpr auto kGathering = std::chrono::milliseconds(75);  // for changes that come together

// What the stream has heard of already.
struct Published {
  std::optional<std::pair<std::uint64_t, std::uint64_t>> catalog;
  WaitingSessions waiting;
};

// Whether an agent may ask the user something since, or no more: in any window.
bool is_about_questions(const Broadcast<HostEvent>::Received& received) {
  const auto* const event = std::get_if<Broadcast<HostEvent>::Value>(&received);
  if (!event) return true;  // it may have been among those that are lost
  const std::string_view name = (*event)->name;
  return name == "permission://event" || name == "agentic://user-question-required" ||
         name == "agentic://session-state-changed" ||
         name == "backend-event-acppermissionrequest" ||
         name == "agentic://acp-permission-resolved" ||
         (name == "agentic://tool-event" &&
          (*event)->payload["toolEvent"]["tool_name"] == "AskUserQuestion");
}

// Also of those sessions that have nothing to ask any more.
void publish_waiting(const PeerHost& host, HostCatalogStream& stream, WaitingSessions& published) {
  const WaitingSessions now = waiting_sessions(host);
  for (const auto& [waiting, revision] : now) {
    const auto before = published.find(waiting);
    if (before != published.end() && before->second == revision) continue;
    stream.append(WaitingSession::kEvent, waiting.news(revision));
  }
  for (const auto& [waiting, revision] : published) {
    if (!now.contains(waiting)) stream.append(WaitingSession::kEvent, waiting.news(revision + 1));
  }
  published = now;
}

void publish(const PeerHost& host, HostCatalogStream& stream, Published& published) {
  const std::pair catalog(host.sessions.revision().get(), host.workspaces.revision().get());
  if (published.catalog != catalog) {
    published.catalog = catalog;
    stream.append("host-catalog-changed",
                  {{"sessionsRevision", catalog.first}, {"workspacesRevision", catalog.second}});
  }
}

}  // namespace

void publish_host_news(
    const PeerHost& host, HostCatalogStream& stream,
    const std::function<void(const std::string& device_id, const Json& notice)>& notify) {
  auto sessions = host.sessions.revision().changes();
  auto workspaces = host.workspaces.revision().changes();
  auto told = host.events.subscribe();
  auto news = stream.revision().changes();
  Published published;
  bool has_questions = true;
  for (Deadline publish_at = after(kGathering);;) {
    const auto won = wait_any(at(publish_at), sessions, workspaces, news, told);
    if (won.index() == 4) {
      const auto& received = std::get<4>(won);
      if (std::holds_alternative<Broadcast<HostEvent>::Closed>(received)) return;
      if (!is_about_questions(received)) continue;
      has_questions = true;
      publish_at = Clock::now();  // an agent that waits for the user has waited long enough
      continue;
    }
    if (won.index() > 0) {
      publish_at = std::min(publish_at, after(kGathering));
      continue;
    }
    publish_at = kNever;
    publish(host, stream, published);
    if (std::exchange(has_questions, false)) publish_waiting(host, stream, published.waiting);
    const auto [readers, notice] = stream.take_news();
    for (const std::string& id : readers) {
      try {
        notify(id, notice);
      } catch (const std::exception& error) {
        log_debug("relay", [&] { return "No news for " + id + ": " + error.what(); });
      }
    }
  }
}

}  // namespace brask
