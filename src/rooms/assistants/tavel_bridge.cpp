/*
 * Runs the local HTTP server that assistants call, and wakes an assistant through its webhook when
 * its agent is mentioned. Starting and stopping come down to listen and finish, which change the
 * server under the lock of server_, while a small file keeps the port for the next daemon.
 * dispatch_mention goes the other way: it finds the listener, counts the hops of the thread,
 * creates a task and sends it. The store keeps tasks, hops and subscriptions between calls, and a
 * mention that can't be delivered ends in a Failure.
 */
#include "rooms/assistants/tavel_bridge.h"

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "rooms/assistants/mcp_server.h"
#include "rooms/assistants/webhook.h"

namespace brask {

namespace {

// The name is there to be read by people, so a room that can't be read goes by its id instead of
// stopping the delivery.
std::string room_name(Rooms& rooms, const std::string& room_id) {
  try {
    return rooms.read(room_id, [](RoomJournal& room) { return room.meta().name; });
  } catch (const RoomError&) {
    return room_id;
  }
}

// What runs is answered, if that takes no longer than a moment.
void finish(std::optional<HttpServer>& server) {
  // Whoever calls this holds the lock of server_, so nobody else sees a server that is half gone.
  if (!server) return;
  within(std::chrono::seconds(2), [&] { server->finish(); });
  // An empty optional is what bound_port and listen take for "not running".
  server.reset();
}

}  // namespace

// Takes the lock of server_, so neither this nor port nor status may be called by who already
// holds it.
std::optional<std::uint16_t> TavelBridge::bound_port() {
  const auto server = server_.lock();
  return *server ? std::optional((*server)->port()) : std::nullopt;
}

// The port in use can differ from the configured one: after start(0), or when auto_start has taken
// over an old port.
std::uint16_t TavelBridge::port() {
  const auto bound = bound_port();
  return bound ? *bound : store.config().bind_port;
}

Json TavelBridge::status() {
  const TavelBridgeConfig config = store.config();
  std::size_t active = 0, soon = 0, expired = 0;
  const std::int64_t now = unix_seconds();
  const auto subscriptions = store.subscriptions();
  for (const TavelSubscriptionRecord& it : subscriptions) {
    const auto liveness = it.liveness_at(now);
    // One that expires soon still works, so it counts in both sums: two active ones and one
    // expiring soon make active 3 and soon 1.
    soon += liveness == SubscriptionLiveness::expiring_soon;
    active +=
        liveness == SubscriptionLiveness::expiring_soon || liveness == SubscriptionLiveness::active;
    expired += liveness == SubscriptionLiveness::expired;
  }
  // Asked for once, so that "running", "bindPort" and "localBaseUrl" agree even when the server
  // stops meanwhile.
  const auto bound = bound_port();
  const std::uint16_t port = bound.value_or(config.bind_port);
  return {{"running", bound.has_value()},
          {"bindHost", "127.0.0.1"},
          {"bindPort", port},
          {"configuredPort", config.bind_port},
          {"autoStart", config.auto_start},
          {"publicBaseUrl", config.public_base_url},
          {"localBaseUrl", "http://127.0.0.1:" + std::to_string(port)},
          {"endpointsCount", store.endpoints().size()},
          {"activeSubscriptionsCount", active},
          {"expiringSoonCount", soon},
          {"expiredSubscriptionsCount", expired},
          {"lastError", *last_error_.lock()}};
}

Json TavelBridge::start(std::optional<std::uint16_t> port) {
  TavelBridgeConfig config = store.config();
  const std::uint16_t wanted = port.value_or(config.bind_port);
  // A port that the caller names becomes the configured one before it is known whether it can be
  // bound. 0 lets the system choose a free port and isn't saved, so a later start without a port
  // uses the configured one again.
  if (port.value_or(0) != 0) {
    config.bind_port = *port;
    store.save(config);
  }
  return listen(wanted);
}

// Leaves the configuration alone, so auto_start can take over an old port without changing what
// the user has set. The lock is held from the check to the new server, or two callers could both
// open one.
Json TavelBridge::listen(std::uint16_t wanted) {
  bool is_new = false;
  {
    const auto server = server_.lock();
    // A server that runs is kept when its port is the one wanted or when any will do (0).
    // Otherwise it goes first, so if the new port can't be bound, none runs afterwards.
    if (!*server || (wanted != 0 && wanted != (*server)->port())) {
      finish(*server);
      try {
        const CancelShield shield;  // it outlives whoever has started it
        // Both lambdas hold on to this bridge, so the server has to be gone before the bridge is;
        // close sees to that.
        server->emplace([this](const HttpCall& call) { return serve_assistant(*this, call); },
                        HttpServerSettings{.port = wanted, .knows = [this](const HttpCall& head) {
                                             return is_from_assistant(*this, head);
                                           }});
      } catch (const std::system_error& error) {
        const std::string why =
            "failed to bind Tavel bridge on 127.0.0.1:" + std::to_string(wanted) + ": " +
            error.code().message();
        *last_error_.lock() = why;
        throw Failure(why);
      }
      // Asks the server for its port, since wanted may be 0. auto_start reads this file in the
      // next daemon.
      note([&] { replace_file(running(), std::to_string((*server)->port())); });
      is_new = true;
      last_error_.lock()->reset();
      log(LogLevel::info, kLog, "collab_tavel_bridge: listening on " + (*server)->url());
    }
  }
  // status locks server_ itself, so it has to wait until the block above has let go.
  Json now = status();
  if (is_new) tell_change(now);
  return now;
}

// The file with the port goes even when nothing runs, so that a later auto_start finds no port to
// take over.
Json TavelBridge::stop() {
  {
    const auto server = server_.lock();
    const bool is_running = server->has_value();
    finish(*server);
    note([&] { std::filesystem::remove(running()); });
    if (is_running) log(LogLevel::info, kLog, "collab_tavel_bridge: HTTP server stopped");
  }
  Json now = status();
  tell_change(now);
  return now;
}

void TavelBridge::auto_start() {
  if (!store.exists()) return;
  tasks_.start([this] {
    attempt<Failure>(kLog, "collab_tavel_bridge: auto-start failed", [&] {
      // The port in the file goes before the configuration, even when that has auto_start off: who
      // was using the bridge finds it where it was. If listening there fails, the failure is
      // logged and the configured port isn't tried.
      const auto port = parse_number<std::uint16_t>(read_file(running()).value_or(""));
      if (port && *takes_over_.lock()) {
        listen(*port);
        return;
      }
      // While a server runs, the file is its own and has to stay.
      if (const auto server = server_.lock(); !*server) {
        note([&] { std::filesystem::remove(running()); });  // of a daemon that has died
      }
      if (store.config().auto_start) start({});
    });
  });
}

// The tasks go first, as auto_start runs there and could open a server after finish. Unlike stop,
// this leaves the file with the port, so that the next daemon can take over.
void TavelBridge::close() {
  tasks_.close();
  finish(*server_.lock());
}

namespace {

// Who is woken when his agent is mentioned.
struct Listener {
  TavelEndpointRecord endpoint;
  TavelSubscriptionRecord subscription;
};

// Throws Failure when nobody listens.
Listener listener_of(TavelBridge& bridge, const MountedAgentInfo& agent) {
  // An agent without a slug of its own goes by its assistant_id. " Tavel1 " becomes "tavel1"
  // before it is checked and looked up.
  const std::string slug = to_lower(trim(agent.endpoint_slug.value_or(agent.assistant_id)));
  if (!MountedAgentInfo::validate_endpoint_slug(slug)) {
    throw Failure("invalid tavel endpoint slug on mounted agent");
  }
  const std::string about = "tavel endpoint '" + slug + "' ";
  auto endpoint = bridge.store.endpoint(slug);
  if (!endpoint) throw Failure(about + "is not configured");
  if (!endpoint->enabled) throw Failure(about + "is disabled");
  auto subscription = bridge.store.subscription(slug);
  if (!subscription) {
    throw Failure(about + "has no active '" + std::string(kMentionedEvent) + "' subscription");
  }
  const SubscriptionLiveness liveness = subscription->liveness_at(unix_seconds());
  if (liveness == SubscriptionLiveness::expired) {
    // That the time has run out is noticed here, by the clock, so the stored status is brought up
    // to date and told before the throw.
    bridge.note([&] {
      bridge.store.set_subscription_status(slug, "expired",
                                           "subscription expired past refreshBefore");
    });
    bridge.tell_change({{"endpointSlug", slug}, {"subscriptionExpired", true}});
    throw Failure(about + "subscription expired past refreshBefore");
  }
  // One that expires soon is still woken.
  if (liveness != SubscriptionLiveness::active && liveness != SubscriptionLiveness::expiring_soon) {
    throw Failure(about + "subscription is not active (status=" + subscription->status + ")");
  }
  return {*std::move(endpoint), *std::move(subscription)};
}

// Who hands over to the next one is counted, or two of them never end. Throws Failure when it is a
// human's turn.
TavelThreadHopsRecord count_hops(TavelBridgeStore& store, const TriggeredMention& mention,
                                 const TavelEndpointRecord& endpoint, const auto& create_task) {
  const std::string thread = mention.thread_key();
  const bool from_agent = mention.sender_role == SenderRole::agent;
  // A mention by an agent raises the count; one by anybody else just reads it.
  const TavelThreadHopsRecord hops =
      from_agent ? store.count_hop(mention.room_id, thread, endpoint.max_hops, mention.event_id)
                 : store.hops(mention.room_id, thread);
  if (!hops.tripped) return hops;
  if (from_agent) {
    // The mention that trips the limit still gets a task, which leaves a trace of it. As its
    // status isn't "pending", a repeat of the event doesn't send it later.
    create_task("tripped");
    throw Failure(fill_in(kTooManyHops.in(), hops.hop_count, endpoint.max_hops));
  }
  constexpr Wording kStopped = {
      "The assistants have handed over {} of {} times. This thread is stopped until a human "
      "steps in or resets the count.",
      "已触达连续交接上限（{}/{}），当前话题已熔断，请人类介入或重置跳数后恢复。",
      "已觸達連續交接上限（{}/{}），目前話題已熔斷，請人類介入或重設跳數後恢復。"};
  throw Failure(fill_in(kStopped.in(), hops.hop_count, endpoint.max_hops));
}

// What the assistant is told of his task.
Json described(const TavelTaskRecord& task, const MentionInvocation& invocation,
               const TavelEndpointRecord& endpoint, const TavelThreadHopsRecord& hops,
               const std::string& room_name) {
  constexpr std::size_t kPreview = 240;
  const TriggeredMention& mention = invocation.mention;
  std::string preview = mention.body_markdown;
  // Taken out before the cut, so that they don't use up any of the 240 characters.
  std::erase(preview, '\0');
  // Has a preview and not the whole message: the assistant gets the rest with the task id, as
  // "nextAction" tells it.
  return {{"taskId", task.task_id},
          {"endpointSlug", endpoint.endpoint_slug},
          {"rolePreset", endpoint.role_preset},
          {"roomId", mention.room_id},
          {"roomName", room_name},
          {"threadKey", mention.thread_key()},
          {"eventId", mention.event_id},
          {"roomAgentId", invocation.agent.room_agent_id},
          {"senderDisplayName", mention.sender_display_name},
          {"senderRole", to_word(mention.sender_role)},
          {"workspaceHint", endpoint.workspace_hint},
          {"branchHint", endpoint.branch_hint},
          {"hopCount", hops.hop_count},
          {"maxHops", endpoint.max_hops},
          {"messagePreview", first_characters(preview, kPreview)},
          {"nextAction",
           "Call collab_read_thread(task_id) to inspect fenced room messages, then reply via "
           "collab_post_reply(task_id, body_markdown, mention_targets?)."}};
}

// Throws Failure when it doesn't arrive.
void wake(TavelBridge& bridge, const Listener& listener, const TavelTaskRecord& task, Json data) {
  const auto& [endpoint, subscription] = listener;
  const std::int64_t now = unix_seconds();
  // The message and delivery ids come from the task, so a task that is sent a second time has the
  // same ones and the receiver can tell. Just one side of the choice for the body is evaluated, so
  // data is moved once.
  const auto answer =
      send_webhook({.url = subscription.callback_url,
                    .key = subscription.signing_secret.value_or(endpoint.signing_secret),
                    .message_id = "msg_" + task.task_id,
                    .subscription_id = subscription.subscription_id,
                    .event = std::string(kMentionedEvent),
                    .delivery_id = task.task_id,
                    .timestamp = now,
                    .body = subscription.protocol == SubscriptionProtocol::mcp2
                                ? Json{{"cursor", nullptr},
                                       {"data", std::move(data)},
                                       {"eventId", task.task_id},
                                       {"name", kMentionedEvent},
                                       {"timestamp", now}}
                                : Json{{"data", std::move(data)},
                                       {"deliveryId", task.task_id},
                                       {"eventType", kMentionedEvent},
                                       {"subscriptionId", subscription.subscription_id},
                                       {"timestamp", now},
                                       {"type", "event"}}});
  // 200 and 204 count as arrived, 302 and 500 don't. No answer at all is a transport error.
  const bool has_arrived = answer && answer->status / 100 == 2;
  const std::string status = answer ? std::to_string(answer->status) : "";
  const std::string fault =
      answer ? "webhook callback returned HTTP " + status : "webhook callback transport error";
  // Written down before the throw below. A failed delivery makes the task "failed" but leaves the
  // subscription "active" with the fault beside it, so the next mention is tried again.
  bridge.note([&] {
    bridge.store.set_task(task.task_id, has_arrived ? "dispatched" : "failed",
                          has_arrived ? "webhook delivered" : fault);
    bridge.store.set_subscription_status(endpoint.endpoint_slug, "active",
                                         has_arrived ? std::nullopt : std::optional(fault));
  });
  if (has_arrived) return;
  throw Failure("tavel webhook delivery failed for '" + endpoint.endpoint_slug +
                "': " + (answer ? "HTTP " + status : "network error"));
}

}  // namespace

void TavelBridge::dispatch_mention(const MentionInvocation& invocation) {
  // Seconds for which a pending task is left to whoever has made it.
  constexpr std::int64_t kUnsent = 20;
  const TriggeredMention& mention = invocation.mention;
  // Throws before a hop is counted or a task is made, so a mention that nobody listens for leaves
  // neither.
  const Listener listener = listener_of(*this, invocation.agent);
  const auto& [endpoint, subscription] = listener;
  const std::string& slug = endpoint.endpoint_slug;
  // A mention in another room is no failure. It ends before the hops are counted, so it doesn't
  // use up the limit of its thread.
  if (subscription.room_filter &&
      !equal_ignoring_case(*subscription.room_filter, mention.room_id)) {
    return log_debug(kLog, [&] {
      return fill_in(
          "collab_tavel_bridge: skipping mention in room '{}' (subscription filtered to '{}')",
          mention.room_id, *subscription.room_filter);
    });
  }

  // Gives nothing when the event already has a task, which is how a repeat is noticed below.
  // count_hops uses it too, with "tripped".
  const auto create_task = [&](const std::string& status) {
    return store.create_task({.endpoint_slug = slug,
                              .room_id = mention.room_id,
                              .thread_key = mention.thread_key(),
                              .event_id = mention.event_id,
                              .room_agent_id = invocation.agent.room_agent_id,
                              .status = status,
                              .sender_device_id = mention.sender_device_id,
                              .sender_name = mention.sender_display_name,
                              .sender_role = mention.sender_role,
                              .body = mention.body_markdown});
  };
  // Has to come before the pending task is made: a stopped thread throws here, and a pending task
  // left behind could be sent by a repeat of the event.
  const TavelThreadHopsRecord hops = count_hops(store, mention, endpoint, create_task);
  auto task = create_task("pending");
  if (!task) {
    // Whoever has made it may have died before he sent it.
    task = store.task_of(slug, mention.event_id);
    // A pending task made at second 1000 is skipped up to 1019 and sent by this call from 1020 on.
    // One that is dispatched, failed or tripped isn't sent again.
    if (!task || task->status != "pending" || unix_seconds() - task->created_at < kUnsent) {
      return log_debug(kLog, [&] {
        return fill_in("collab_tavel_bridge: skipping duplicate event '{}' for endpoint '{}'",
                       mention.event_id, slug);
      });
    }
  }
  wake(*this, listener, *task,
       described(*task, invocation, endpoint, hops, room_name(host.rooms, mention.room_id)));
  // Reached only after a 2xx, as wake throws otherwise; so a failed delivery is never told as
  // progress.
  tell_progress({{"endpointSlug", slug},
                 {"roomId", mention.room_id},
                 {"status", "dispatched"},
                 {"summary", "Webhook delivered to cloud Tavel"},
                 {"taskId", task->task_id},
                 {"threadKey", mention.thread_key()}});
}

}  // namespace brask
