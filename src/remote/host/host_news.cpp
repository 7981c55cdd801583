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
  std::optional<WaitingSessions> for_permission;
  std::optional<WaitingSessions> for_answers;
};

void publish(const PeerHost& host, HostCatalogStream& stream, Published& published) {
  const std::pair catalog(host.sessions.revision().get(), host.workspaces.revision().get());
  if (published.catalog != catalog) {
    published.catalog = catalog;
    stream.append("host-catalog-changed",
                  {{"sessionsRevision", catalog.first}, {"workspacesRevision", catalog.second}});
  }
  // Also of those sessions that have nothing to ask any more.
  const auto tell = [&](std::optional<WaitingSessions>& before, WaitingSessions now) {
    if (before && before->revision == now.revision) return;
    std::set<std::string> affected = now.ids;
    if (before) affected.merge(before->ids);
    for (const std::string& session : affected) {
      stream.append(WaitingSessions::kEvent, now.news_of(session));
    }
    before = std::move(now);
  };
  tell(published.for_permission, WaitingSessions::for_permission(host.chats));
  tell(published.for_answers, WaitingSessions::for_answers(host.chats));
}

}  // namespace

void publish_host_news(
    const PeerHost& host, HostCatalogStream& stream,
    const std::function<void(const std::string& device_id, const Json& notice)>& notify) {
  auto sessions = host.sessions.revision().changes();
  auto workspaces = host.workspaces.revision().changes();
  auto permissions = host.chats.permissions().revision().changes();
  auto questions = host.chats.questions().revision().changes();
  auto news = stream.revision().changes();
  Published published;
  for (Deadline publish_at = after(kGathering);;) {
    const auto won = wait_any(at(publish_at), sessions, workspaces, permissions, questions, news);
    if (won.index() > 0) {
      // An agent that waits for the user has waited long enough.
      const bool is_urgent = won.index() == 3 || won.index() == 4;
      publish_at = is_urgent ? Clock::now() : std::min(publish_at, after(kGathering));
      continue;
    }
    publish_at = kNever;
    publish(host, stream, published);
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
