/*
 * Runs a task for each linked room that connects to the relay, holds a session and tries again
 * after a growing rest. links_ has the current link of a room and is locked only briefly, while
 * changing_ is held by those who exchange links, so that they take turns. Callers reach the task
 * through its RoomWishes, and it reports back through the snapshots.
 */
#include "rooms/relay/room_links.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/net/web_url.h"
#include "base/text/percent_encoded.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "rooms/members/relay_route.h"
#include "rooms/members/room_life.h"
#include "rooms/protocol/room_ids.h"
#include "rooms/store/room_sync.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view kLinksLog = "brask_collab_room::runtime";
constexpr WebSocketSettings kSettings{.ping_every = 30s, .patience = 45s};

// The address of a relay without anything that could be a secret.
std::string public_part(const std::string& relay_url) {
  // Put together anew from scheme, host and port, so that path, query and user data stay out. An
  // address that can't be parsed isn't quoted either.
  const auto url = parse_web_url(trim(relay_url));
  if (!url) return "<invalid-relay-url>";
  std::string text = url->scheme + "://" + url->host.value_or("<unknown>");
  if (url->port) text += ":" + std::to_string(*url->port);
  return text;
}

void show_gone(const RoomPeers& peers, const std::string& room_id) {
  // relay_url and last_error stay, so the application can still show them.
  peers.snapshots.update(room_id, [](RoomConnectionSnapshot& now) {
    now.connected = false;
    now.online_peers.clear();
  });
}

}  // namespace

// A path "/base/" becomes "/base/v2/room" and a query "k=1" becomes "k=1&id=" with the device's
// id. An address that can't be parsed comes back as it was.
std::string room_socket_url(const std::string& relay_url, std::string_view device_id) {
  constexpr std::string_view kPath = "/v2/room";
  auto url = parse_web_url(trim(relay_url));
  if (!url) return relay_url;
  // Before the test of the ending, or "/v2/room/" would get the path a second time.
  url->path.resize(without_slashes_at_end(url->path).size());
  if (!url->path.ends_with(kPath)) url->path += kPath;
  url->query = (url->query && !url->query->empty() ? *url->query + "&" : "") +
               "id=" + percent_encoded(device_id);
  return url->text();
}

RoomConnectionSnapshot RoomLinks::connect(const std::string& room_id,
                                          const std::optional<std::string>& url) {
  validate_room_id(room_id);
  const RoomMetaRecord meta =
      peers_.rooms.read(room_id, [](RoomJournal& room) { return room.meta(); });
  if (meta.status == RoomLifecycleStatus::left) {
    throw Failure("cannot connect to a room the host has left");
  }
  std::string chosen;
  // A given address goes first and is stored for the room, and what persist_relay_url returns is
  // used from here on. A blank one counts as none.
  if (url && !is_blank(*url)) {
    chosen = persist_relay_url(peers_.rooms, room_id, *url);
  } else if (!meta.relay_urls.empty()) {
    chosen = meta.relay_urls.front();
  } else {
    throw Failure("No relay URL configured for this room");
  }
  // If not in charge, no link is begun, but the address is chosen and shown all the same.
  if (peers_.is_in_charge()) {
    const auto turn = changing_.lock();
    begin(room_id, chosen);
  }
  return peers_.snapshots.update(room_id, [&](RoomConnectionSnapshot& now) {
    now.relay_url = chosen;
    now.last_error.reset();
  });
}

// The caller holds changing_. The old link is taken out before the new one starts, so the map has
// at most one per room.
std::shared_ptr<RoomLinks::Link> RoomLinks::begin(const std::string& room_id,
                                                  const std::string& url) {
  take(room_id).reset();
  auto link = std::make_shared<Link>();
  {
    const CancelShield shield;  // it goes on when whoever wanted it has his answer
    // The task has a reference to the wishes, which therefore stand beside it in the Link and keep
    // their address in the shared_ptr. room_id and url are copied, as the caller's may be gone
    // long before the task ends.
    link->task = spawn([this, &wishes = link->wishes, room_id, url] { run(wishes, room_id, url); });
  }
  (*links_.lock())[room_id] = link;
  wake(room_id);  // for those who have looked for the link too early
  return link;
}

bool RoomLinks::has(const std::string& room_id) const {
  const auto links = links_.lock();
  const auto found = links->find(room_id);
  // A link whose task has ended doesn't count, though it is still in the map, so keep can replace
  // it.
  return found != links->end() && !found->second->task.finished();
}

void RoomLinks::keep(const std::string& room_id) {
  if (!peers_.is_in_charge() || has(room_id)) return;
  bool was_left = false;
  const std::vector<std::string> urls = peers_.rooms.read(room_id, [&](RoomJournal& room) {
    const RoomMetaRecord meta = room.meta();
    was_left = meta.status == RoomLifecycleStatus::left;
    // A room that was left still gets a link while broadcasts are pending. When none are, the
    // empty list ends keep below.
    const bool has_told_all = was_left && pending_broadcasts(room).empty();
    return has_told_all ? std::vector<std::string>() : meta.relay_urls;
  });
  if (urls.empty()) return;
  const auto turn = changing_.lock();
  // Asked again under changing_: since the first test somebody else may have begun a link, which
  // begin would replace.
  if (has(room_id)) return;
  const auto link = begin(room_id, urls.front());
  // With this set, run ends for good when the relay refuses the device, instead of trying again.
  if (was_left) link->wishes.leaving.set(true);
  peers_.snapshots.update(room_id,
                          [&](RoomConnectionSnapshot& now) { now.relay_url = urls.front(); });
}

// The link is handed out, so that callers wait for it or let go of it after links_ is unlocked.
std::shared_ptr<RoomLinks::Link> RoomLinks::take(const std::string& room_id) {
  const auto links = links_.lock();
  const auto found = links->extract(room_id);
  return found ? std::move(found.mapped()) : nullptr;
}

void RoomLinks::let_finish(Link& link, const std::string& room_id) const {
  link.wishes.leaving.set(true);
  // Waits just when connected, and 2 seconds at most. A task that has no connection may be in a
  // long rest, and waiting for it would gain nothing.
  if (peers_.snapshots.get(room_id).connected) wait_any(link.task.end(), at(after(2s)));
}

void RoomLinks::disconnect(const std::string& room_id) {
  const auto turn = changing_.lock();
  if (const auto link = take(room_id)) let_finish(*link, room_id);
  show_gone(peers_, room_id);
}

void RoomLinks::leave(const std::string& room_id) {
  // Goes before changing_ is taken, as disconnect and keep lock it themselves.
  if (peers_.rooms.read(room_id, pending_broadcasts).empty()) return disconnect(room_id);
  keep(room_id);
  const auto turn = changing_.lock();
  if (const auto link = take(room_id)) {
    let_finish(*link, room_id);
    // Not done within the 2 seconds: the link goes back into the map, which keeps it alive to send
    // the rest. leaving stays set, so it ends by itself afterwards.
    if (!link->task.finished()) (*links_.lock())[room_id] = link;
  }
  show_gone(peers_, room_id);
}

void RoomLinks::wake(const std::string& room_id, bool presence_changed) {
  const auto links = links_.lock();
  const auto found = links->find(room_id);
  if (found == links->end()) return;
  // Set before to_send, so that the task finds it when it wakes up.
  if (presence_changed) found->second->wishes.presence_changed = true;
  found->second->wishes.to_send.set(true);
}

void RoomLinks::close() {
  // Swapped out in one step, so that links_ isn't locked while the tasks are cancelled.
  const auto links = std::exchange(*links_.lock(), {});
  for (const auto& [room_id, link] : links) link->task.cancel();
}

// Returns by itself when the session ends as left, when the relay refuses a device that is
// leaving, and when the room isn't found. Other ends and the errors caught here lead to a rest and
// another attempt.
void RoomLinks::run(RoomWishes& wishes, const std::string& room_id, const std::string& url) const {
  constexpr Duration kFirst = 250ms, kLongest = 10s;
  const std::string place = room_id + " (" + public_part(url) + ")";
  const auto lost = [&](const std::optional<std::string>& why) {
    peers_.snapshots.update(room_id, [&](RoomConnectionSnapshot& now) {
      now.connected = false;
      if (why) now.last_error = why;
    });
  };
  Duration rest = kFirst;
  int refusals = 0;  // one after the other
  for (;;) {
    std::optional<WebSocket> socket;
    try {
      within(15s, [&] {
        socket.emplace(
            open_web_socket({.url = room_socket_url(url, peers_.rooms.identity.device_id()),
                             .settings = kSettings}));
      });
      // No socket and no exception means that the 15 seconds ran out. Thrown here, it is logged
      // and shown like other failures to connect.
      if (!socket) throw Failure("it takes too long");
    } catch (const std::exception& error) {
      log_debug(kLinksLog, [&] {
        return "collab_runtime: relay connect failed for " + place + ": " + error.what();
      });
      lost("Relay connection failed; retrying");
    }
    if (socket) {
      std::optional<std::string> why;
      bool at_once = false;
      try {
        RoomSession session(peers_, room_id, *std::move(socket));
        const auto end = session.run(wishes);
        const bool is_refused = end == RoomSession::End::refused;
        if (end == RoomSession::End::left || (is_refused && wishes.leaving.get())) {
          return show_gone(peers_, room_id);
        }
        at_once = end == RoomSession::End::again_now;
        // The first time the relay may not have heard yet of the way that this device was given.
        refusals = is_refused ? refusals + 1 : 0;
        // A session that ends otherwise sets the count back, but one that ends by an exception
        // leaves it. A refusal, a lost connection and another refusal thus make 2, and the refusal
        // is noted.
        if (refusals > 1) {
          peers_.rooms.in(room_id, [](RoomJournal& room) { note_refusal(room, true); });
        }
      } catch (const WebSocketError&) {
        // It may come back.
      } catch (const RoomError& error) {
        if (error.kind == RoomError::Kind::not_found) return;  // somebody has deleted the room
        why = error.what();
      } catch (const std::exception& error) {
        log_warning(kLinksLog,
                    "collab_runtime: relay auth failed for " + place + ": " + error.what());
        why = error.what();
      }
      // Who isn't let in, as after his removal, asks less and less often.
      if (peers_.snapshots.get(room_id).connected) rest = kFirst;
      // Overrides the rest for this turn; doubled below, the next one is 100 ms unless it is set
      // anew.
      if (at_once) rest = 50ms;
      // After the look at connected above, since this clears it. Without a reason, the last error
      // stays as it was.
      lost(why);
    }
    sleep_for(rest);
    // The rests go 250 ms, 500 ms, 1 s, 2 s, 4 s, 8 s and then stay at 10 s, until a session that
    // was connected sets them back.
    rest = std::min(2 * rest, kLongest);
  }
}

}  // namespace brask
