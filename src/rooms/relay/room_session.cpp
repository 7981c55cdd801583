/*
 * Carries one room's traffic over one relay socket. Construction answers the relay's challenge,
 * sends the unconfirmed rotations and subscribes; run() then waits for frames, for the wishes of
 * other tasks and for its own deadlines. What goes out is read from the journal by flush() and
 * marked in sent_, and an event leaves the journal when the relay has received it. What comes in
 * goes through handle() to the on() methods, which change the journal and tell the application.
 * The members have no lock, so one task has to do all of this.
 */
#include "rooms/relay/room_session.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/log/attempt.h"
#include "base/text/utf8.h"
#include "rooms/members/invites.h"
#include "rooms/members/relay_route.h"
#include "rooms/members/room_keys.h"
#include "rooms/protocol/room_ids.h"
#include "rooms/store/room_sync.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view kLog = "brask_collab_room::runtime";
// kPage is both what we ask others for at once and the most we send in one answer; kLeastPage is
// the least budget a request gets, however little it names.
constexpr std::uint64_t kPage = 512 * 1024, kLeastPage = 4096;

// Ready when the relay has all that was put, if anybody waits for that.
struct WhenReceived {
  // A reference to the session's own member, which must outlive the wait.
  const std::optional<WebSocket::Received>& source;
  std::optional<std::monostate> try_take() const {
    // Without a source this is never ready, so its place in wait_any() can't win while no receipt
    // is awaited.
    return source ? source->try_take() : std::nullopt;
  }
  Wake wake() const { return source ? source->wake() : Wake(); }
};

// The relay's next word in the greeting.
RoomRelayFrame next_frame(const WebSocket& socket, const std::string& missing) {
  std::optional<WebSocket::Message> message;
  try {
    // The limit is for one frame. The greeting waits for two, so it may take about twice as long.
    within(10s, [&] { message = wait_for(socket.incoming()); });
  } catch (const WebSocketError&) {
  }
  // A socket that ended, one that failed and a message that isn't text all give the same Failure.
  // With "challenge" it reads "Did not receive /v2/room challenge".
  if (!message || message->kind != WebSocket::Kind::text) {
    throw Failure("Did not receive /v2/room " + missing);
  }
  try {
    return parse_record<RoomRelayFrame>(message->data);
  } catch (const JsonError&) {
    return room_frame::ResyncRequired();  // which isn't what anybody expects
  }
}

}  // namespace

// A removal is told before its own item, so that agents have stopped for that member before the
// rest hears of the event.
void tell_news(const RoomPeers& peers, const std::string& room_id,
               const std::vector<RoomNews>& news) {
  for (const RoomNews& it : news) {
    if (it.removed) peers.removed(room_id, *it.removed);
    peers.heard(it.item);
    peers.events.emit("collab://message", to_json(it.item));
  }
  // Once for the whole batch, however many of its events mention somebody.
  if (std::ranges::any_of(news, &RoomNews::has_mentions)) peers.mentioned(room_id);
}

PresencePayload local_presence(Rooms& rooms, const std::string& room_id) {
  // The count is read anew at each call. Whoever mounts or unmounts an agent has to ask for a new
  // presence frame, or the others keep the old number.
  return {.host_kind = "daemon",
          .capabilities = {"collab_v1_chat", "collab_v1_room_memory", "collab_v1_git_remote",
                           "collab_v1_paginated_sync", "collab_v1_key_ack"},
          .mounted_agent_count =
              rooms.read(room_id, [](RoomJournal& room) { return room.local_agents().size(); })};
}

// Waits for the greeting, so a session that exists was accepted by the relay. It isn't subscribed
// yet: subscribed_ stays false until the relay's Subscribed frame comes to run().
RoomSession::RoomSession(const RoomPeers& peers, const std::string& room_id, WebSocket socket)
    : peers_(peers), rooms_(peers.rooms), room_id_(room_id), socket_(std::move(socket)) {
  const RoomRelayFrame first = next_frame(socket_, "challenge");
  const auto* challenge = first.as<room_frame::Challenge>();
  if (!challenge) throw Failure("Expected /v2/room challenge frame");
  put(room_frame::Auth{rooms_.identity.device_id(),
                       sign_room_relay_auth(rooms_.identity, challenge->challenge)});
  const RoomRelayFrame second = next_frame(socket_, "ready frame");
  // Looked at before the ready frame, so that the caller gets the relay's own words and not just
  // that something else was expected.
  if (const auto* refusal = second.as<room_frame::Error>()) throw Failure(refusal->message);
  const auto* ready = second.as<room_frame::Ready>();
  if (!ready) throw Failure("Expected /v2/room ready frame");
  generation_ = ready->relay_generation;
  // The relay may still know the way as it was before somebody was removed.
  const auto rotations = rooms_.in(room_id_, [&](RoomJournal& room) {
    // Noted before subscribe() reads last_spool_seq, so that whatever the journal makes of a new
    // generation already counts for that frame.
    observe_relay_generation(room, generation_);
    return unconfirmed_rotations(room);
  });
  // They go ahead of the subscription, since that one carries the room's present tag, which the
  // relay may learn only from them. They aren't marked in sent_, so the first flush() repeats
  // those that are still unconfirmed.
  for (const PendingRotation& it : rotations) put_rotation(it.rotation);
  subscribe();
}

void RoomSession::put(const RoomRelayFrame& frame) { socket_.put(write_record(frame)); }

void RoomSession::put_signal(const DirectSignalKind& signal, const std::optional<std::string>& to) {
  put(room_frame::DirectSignal{.room_id = room_id_, .target_device_id = to, .payload = signal});
}

void RoomSession::put_rotation(const AuthRotation& rotation) {
  put(room_frame::RotateRoomAuthTag{
      .room_id = room_id_,
      .current_auth_tag = rotation.old_tag,
      .new_auth_tag = rotation.new_tag,
      .rotation_seq = rotation.seq,
      .admin_sig = sign_room_auth_rotation(rooms_.identity, room_id_, rotation),
      .revoked_device_ids = rotation.revoked});
}

void RoomSession::subscribe() {
  room_frame::Subscribe frame{.room_id = room_id_};
  // Tag and position are taken in one read, so that they belong to the same state of the journal.
  rooms_.read(room_id_, [&](RoomJournal& room) {
    frame.room_auth_tag = room_auth_tag(room);
    frame.since_spool_seq = room.meta().last_spool_seq;
  });
  frame.presence = local_presence(rooms_, room_id_);
  put(frame);
}

RoomSession::End RoomSession::run(RoomWishes& wishes) {
  // What is wished for while the relay doesn't know us yet isn't forgotten.
  const auto when_subscribed = [this](bool wanted) { return wanted && subscribed_; };
  // The waits are built anew in each round, so a deadline or receipt that a handler has changed
  // counts from the next one. The index of the winner is its place in this list: 0 is a message, 1
  // the receipt, 2 something to send, 3 the wish to leave, and 4 to 6 are the three deadlines.
  // Leaving is handled in the last branch.
  for (;;) {
    auto won =
        wait_any(socket_.incoming(), WhenReceived{received_}, wishes.to_send.until(when_subscribed),
                 wishes.leaving.until(when_subscribed), at(again_), at(keys_due_), at(join_due_));
    if (won.index() == 0) {
      const auto& message = std::get<0>(won);
      // The socket has ended. Events without a receipt are still in the journal, and the next
      // session sends them.
      if (!message) return End::again_later;
      RoomRelayFrame frame;
      try {
        frame = parse_record<RoomRelayFrame>(message->data);
      } catch (const JsonError&) {
        continue;  // a newer relay may say more
      }
      if (const auto end = handle(frame)) {
        socket_.close();
        return *end;
      }
    } else if (won.index() == 1) {
      confirm();
    } else if (won.index() == 2) {
      // Cleared before flush() reads the journal. What is written after that sets it again and
      // gets its own round; cleared afterwards, such a wish would be lost.
      wishes.to_send.set(false);
      // This flag wakes nobody by itself: whoever sets it has to set to_send as well, and after
      // it.
      if (wishes.presence_changed.exchange(false)) {
        put(room_frame::Presence{.room_id = room_id_,
                                 .device_id = rooms_.identity.device_id(),
                                 .online = true,
                                 .payload = to_json(local_presence(rooms_, room_id_))});
      }
      flush();
    } else if (won.index() == 4) {
      // Put away first, since a deadline that has passed would win every round, and
      // send_again_later() sets none while one stands.
      again_ = kNever;
      // After a not_subscribed error there is nothing to flush into, so the subscription is made
      // anew; its answer flushes then.
      subscribed_ ? flush() : subscribe();
    } else if (won.index() == 5) {
      // Cleared first, because ask_for_missed_keys() returns at once while a deadline stands.
      keys_due_ = kNever;
      ask_for_missed_keys();
    } else if (won.index() == 6) {
      wait_no_longer_to_join();
    } else {
      // What comes in meanwhile isn't for us any more.
      flush();
      // May take two rounds. If event A awaits its receipt and the flush above has sent B, the
      // first confirm() drops A and asks for a receipt for B, and the second drops B and leaves
      // received_ empty. There is no time limit here.
      while (received_) {
        const auto next = wait_any(socket_.incoming(), WhenReceived{received_});
        if (next.index() == 1) {
          confirm();
        } else if (!std::get<0>(next)) {
          return End::again_later;  // nobody knows what the relay has received
        }
      }
      socket_.close();
      return End::left;
    }
  }
}

// Sends what waits in the journal: first the keys that it takes to read the rest, then the new way
// to the room, then the events.
void RoomSession::flush() {
  // Nothing is lost by returning: on(Subscribed) flushes as soon as the relay knows us.
  if (!subscribed_) return;
  struct Waiting {
    std::vector<KeyEnvelope> keys;
    std::vector<PendingRotation> rotations;
    std::vector<SignedRoomEnvelope> events;
  };
  // All three lists are copied in one read, so they fit together, and the sending is done outside
  // it.
  const Waiting waiting = rooms_.read(room_id_, [](RoomJournal& room) {
    return Waiting{pending_key_deliveries(room), unconfirmed_rotations(room),
                   pending_broadcasts(room)};
  });
  for (const KeyEnvelope& it : waiting.keys) {
    // The order of the two conditions matters. Keys for a device that is away must not get into
    // sent_, or they would be skipped when it is there.
    if (online_.contains(it.recipient_device_id) && sent_.insert(it.sig).second) {
      put_signal(room_signal::Keys{it}, it.recipient_device_id);
    }
  }
  for (const PendingRotation& it : waiting.rotations) {
    if (sent_.insert(it.rotation.new_tag).second) put_rotation(it.rotation);
  }
  for (const SignedRoomEnvelope& event : waiting.events) {
    // An event stays in the journal until its receipt, so each flush() finds it again; sent_ keeps
    // it from going out twice. The mark is the signature and not the id, so one that was signed
    // anew counts as unsent.
    if (!sent_.insert(event.sig).second) continue;
    put(room_frame::RoomEvent{.room_id = room_id_, .envelope = event});
    unconfirmed_.push_back({event.event_id, event.sig});
  }
  // One receipt is awaited at a time. It is asked for after the events were put, so it covers
  // them; what is sent while it is awaited gathers in unconfirmed_.
  if (!received_ && !unconfirmed_.empty()) {
    confirming_ = std::exchange(unconfirmed_, {});
    received_.emplace(socket_.received());
  }
}

// The signature goes along with the id, so that the journal can tell the event that was received
// from one that was signed anew meanwhile.
void RoomSession::confirm() {
  rooms_.in(room_id_, [&](RoomJournal& room) {
    for (const auto& [id, sig] : confirming_) drop_pending_broadcast(room, id, sig);
  });
  // Only a receipt for events shows that the relay takes them again, so only that shortens the
  // next rest.
  if (!confirming_.empty()) rest_ = kFirstRest;
  // What was sent during the wait moves up and gets a receipt of its own, as the one that has just
  // come needn't cover it.
  confirming_ = std::exchange(unconfirmed_, {});
  received_.reset();
  if (!confirming_.empty()) received_.emplace(socket_.received());
}

// The relay has refused something, and doesn't say what: all that it may lack is sent once more.
void RoomSession::send_again_later() {
  constexpr Duration kLongest = 5min;
  // With this empty, the next flush() takes all that waits as unsent. The awaited receipt is given
  // up too, or confirm() would drop events that the relay may have refused.
  sent_.clear();
  confirming_.clear();
  unconfirmed_.clear();
  received_.reset();
  // Several refusals in a row lead to one new attempt and lengthen the rest once.
  if (again_ != kNever) return;
  again_ = after(rest_);
  // The rests are 2, 4, 8 and so on up to 256 seconds; 512 would be next, so it stays at 300 from
  // there.
  rest_ = std::min(2 * rest_, kLongest);
}

// Sends even what is in sent_, as the device may have been away then, and doesn't ask whether it
// is in online_. The marks keep a flush() that follows from sending the same keys again.
void RoomSession::deliver_keys_to(const std::string& device_id) {
  const auto pending = rooms_.read(room_id_, pending_key_deliveries);
  for (const KeyEnvelope& it : pending) {
    if (it.recipient_device_id != device_id) continue;
    sent_.insert(it.sig);
    put_signal(room_signal::Keys{it}, device_id);
  }
}

void RoomSession::ask_to_join(const JoinRequest& request) {
  constexpr Duration kPatience = 5s;
  put_signal(room_signal::AskToJoin{request}, request.inviter_device_id);
  join_due_ = after(kPatience);
}

// Who refuses somebody doesn't tell him.
void RoomSession::wait_no_longer_to_join() {
  join_due_ = kNever;
  const auto join = rooms_.read(room_id_, pending_join);
  // An inviter who is away hasn't refused anything. He is asked again when his presence comes.
  if (!join || !online_.contains(join->inviter_device_id)) return;
  peers_.snapshots.update(room_id_, [](RoomConnectionSnapshot& now) {
    now.last_error = "The invitation wasn't accepted. Ask for a new one, and join with that.";
  });
  // Remembers that last_error is this text, so that take_keys() clears it and not an error of the
  // relay.
  shows_refusal_ = true;
}

void RoomSession::ask_for_keys() {
  put_signal(
      rooms_.read(room_id_,
                  [](RoomJournal& room) -> DirectSignalKind {
                    return room_signal::AskForKeys{room.meta().current_epoch, owned_epochs(room)};
                  }),
      {});
}

// Until they come, and less and less often: the one who could send them may be away.
void RoomSession::ask_for_missed_keys() {
  constexpr Duration kLongest = 5min;
  // While a deadline stands, keys were asked for already. A hundred unreadable events in a row
  // cause one request.
  if (keys_due_ != kNever) return;
  ask_for_keys();
  keys_due_ = after(keys_rest_);
  // The rests are 5, 10, 20, 40, 80 and 160 seconds, then 300. Keys that arrive set it back to 5.
  keys_rest_ = std::min(2 * keys_rest_, kLongest);
}

void RoomSession::ask_for_events(const std::optional<std::string>& from,
                                 const std::optional<std::string>& cursor) {
  // The vector tells the others what we have, so they can send just the rest. Without `from` the
  // signal names no device; the cursor continues a former page.
  put_signal(room_signal::AskForEvents{rooms_.read(room_id_, vector_for_others), kPage, cursor},
             from);
}

std::optional<RoomSession::End> RoomSession::handle(const RoomRelayFrame& frame) {
  try {
    if (const auto* it = frame.as<room_frame::Subscribed>()) on(*it);
    if (const auto* it = frame.as<room_frame::RoomEvent>()) on(*it);
    if (const auto* it = frame.as<room_frame::Presence>()) on(*it);
    if (const auto* it = frame.as<room_frame::Error>()) return on(*it);
    if (const auto* it = frame.as<room_frame::DirectSignal>()) return on(*it);
    if (frame.as<room_frame::ResyncRequired>()) ask_for_events();
    // A confirmation for another room is passed over. Tag and number go together, so that the
    // journal can find which rotation is meant.
    if (const auto* it = frame.as<room_frame::RoomAuthRotated>(); it && it->room_id == room_id_) {
      rooms_.in(room_id_, [&](RoomJournal& room) {
        confirm_rotation(room, it->new_auth_tag, it->rotation_seq);
      });
    }
  } catch (const RoomError& error) {
    // Only this frame is refused. The room itself may be gone: then its connection will end as
    // well.
    log_warning(kLog, "collab_runtime: a frame for " + room_id_ + " was refused: " + error.what());
  }
  return std::nullopt;
}

void RoomSession::on(const room_frame::Subscribed& frame) {
  // Comes first, since flush() below does nothing without it.
  subscribed_ = true;
  const std::string& me = rooms_.identity.device_id();
  online_.clear();
  for (const PeerPresence& peer : frame.online_peers) {
    // This device is left out, so that it never sends keys to itself; the snapshot below keeps the
    // relay's whole list.
    if (peer.online && peer.device_id != me) online_.insert(peer.device_id);
  }
  const auto snapshot = peers_.snapshots.update(room_id_, [&](RoomConnectionSnapshot& now) {
    now.connected = true;
    now.online_peers = frame.online_peers;
    for (PeerPresence& peer : now.online_peers) {
      peer.payload = readable_presence(std::move(peer.payload));
    }
    now.last_error.reset();
  });
  peers_.events.emit("collab://presence",
                     {{"roomId", room_id_}, {"onlinePeers", to_json(snapshot.online_peers)}});
  const auto join = rooms_.in(room_id_, [&](RoomJournal& room) {
    observe_relay_generation(room, frame.relay_generation);
    note_refusal(room, false);
    return pending_join(room);
  });
  flush();
  // Who still waits to be let in asks just for that. The events are asked for in take_keys(), when
  // the inviter has answered.
  if (join) return ask_to_join(*join);
  ask_for_keys();
  ask_for_events();
}

void RoomSession::tell_change() const {
  peers_.events.emit("collab://room-updated", {{"roomId", room_id_}});
}

// What another device has sent may be refused: that is worth a line, and no more.
RoomSession::Ingested RoomSession::ingest(const SignedRoomEnvelope& envelope,
                                          std::optional<std::uint64_t> spool_seq) try {
  const bool online = peers_.is_owner_online();
  const IngestOutcome outcome = ingest_envelope(rooms_, room_id_, envelope, online, spool_seq);
  if (spool_seq) {
    // Recorded after the envelope was taken, together with the generation that the number belongs
    // to. Envelopes from other members come without a number and don't move the position.
    rooms_.in(room_id_,
              [&](RoomJournal& room) { record_spool_seq(room, generation_, *spool_seq); });
  }
  if (outcome.news) tell_news(peers_, room_id_, {*outcome.news});
  // The event may be what deferred ones were waiting for, so those are tried again at once.
  if (outcome.may_free_others) {
    tell_news(peers_, room_id_, replay_deferred(rooms_, room_id_, online));
  }
  return {.is_new = outcome.news.has_value(), .lacks_key = outcome.lacks_key};
} catch (const RoomError& error) {
  log_debug(kLog, [&] {
    return "collab_runtime: rejected envelope for " + room_id_ + ": " + error.what();
  });
  // Given back and not thrown, so that take() goes on with the rest of its batch.
  return {.is_refused = true};
}

void RoomSession::on(const room_frame::RoomEvent& frame) {
  const Ingested event = ingest(frame.envelope, frame.spool_seq);
  if (event.is_new) tell_change();
  if (event.lacks_key) ask_for_missed_keys();
  // What had the same number goes out again, when it is known which are free.
  if (event.is_new && frame.envelope.sender_device_id == rooms_.identity.device_id()) {
    // sent_ stays as it is, so that flush() sends only what has a new signature by then.
    again_ = after(kFirstRest);
  }
}

void RoomSession::on(const room_frame::Presence& frame) {
  const auto snapshot = peers_.snapshots.update(room_id_, [&](RoomConnectionSnapshot& now) {
    // The former entry goes first, so that a device is listed once, with its latest payload.
    std::erase_if(now.online_peers,
                  [&](const auto& peer) { return peer.device_id == frame.device_id; });
    if (frame.online) {
      now.online_peers.push_back({frame.device_id, true, readable_presence(frame.payload)});
    }
  });
  peers_.events.emit("collab://presence",
                     {{"roomId", room_id_}, {"onlinePeers", to_json(snapshot.online_peers)}});
  online_.erase(frame.device_id);
  if (!frame.online || frame.device_id == rooms_.identity.device_id()) return;
  online_.insert(frame.device_id);
  // Keys that were made while it was away, or sent and missed, are still pending in the journal.
  deliver_keys_to(frame.device_id);
  const auto join = rooms_.read(room_id_, pending_join);
  if (join && join->inviter_device_id == frame.device_id) ask_to_join(*join);
}

std::optional<RoomSession::End> RoomSession::on(const room_frame::Error& frame) {
  log_warning(kLog, "collab_runtime: relay error on " + room_id_ + " (" +
                        std::string(to_word(frame.code)) + "): " + frame.message);
  peers_.snapshots.update(room_id_,
                          [&](RoomConnectionSnapshot& now) { now.last_error = frame.message; });
  // last_error now holds the relay's message, which keys that arrive later must not clear.
  shows_refusal_ = false;
  switch (frame.code) {
    case RoomRelayErrorCode::not_subscribed:
      // So the new attempt subscribes again and doesn't just flush.
      subscribed_ = false;
      [[fallthrough]];
    case RoomRelayErrorCode::rate_limited:
    case RoomRelayErrorCode::quota_exceeded:
      send_again_later();
      return std::nullopt;
    case RoomRelayErrorCode::room_auth_failed:
      break;
    default:
      return std::nullopt;
  }
  // Only the founder can tell the relay anew how to get into the room.
  if (reclaimed_ || room_route_owner(room_id_) != rooms_.identity.device_id()) {
    return End::refused;
  }
  // Set before trying, so that a second failure ends in `refused` and not in an endless exchange.
  reclaimed_ = true;
  // The rotation goes first: the subscription right after it depends on the tag that it brings.
  put_rotation(rooms_.read(room_id_, reclaimed_route));
  subscribe();
  return std::nullopt;
}

std::optional<RoomSession::End> RoomSession::on(const room_frame::DirectSignal& frame) {
  const DirectSignalKind& signal = frame.payload;
  const auto& from = frame.from_device_id;
  if (const auto* it = signal.as<room_signal::AskToJoin>()) {
    let_in(it->request);
  } else if (const auto* it = signal.as<room_signal::Keys>()) {
    return take_keys(it->envelope, from);
  } else if (const auto* it = signal.as<room_signal::KeysArrived>(); it && from) {
    // A sender's name is needed here and for AskForKeys; without one the signal is passed over. A
    // refused receipt costs a line in the log and not the connection.
    attempt<RoomError>(kLog,
                       "collab_runtime: rejected KeyEnvelopeAck from " + *from + " on " + room_id_,
                       [&] { acknowledge_keys(rooms_, room_id_, *from, *it); });
  } else if (const auto* it = signal.as<room_signal::AskForKeys>(); it && from) {
    if (const auto keys = missing_keys(rooms_, room_id_, *from, *it)) {
      put_signal(room_signal::Keys{*keys}, from);
    }
  } else if (const auto* it = signal.as<room_signal::AskForEvents>()) {
    answer(*it, from);
  } else if (const auto* it = signal.as<room_signal::Events>()) {
    take(*it, from);
  }
  return std::nullopt;
}

void RoomSession::let_in(const JoinRequest& request) {
  constexpr std::size_t kLongestName = 200;
  try {
    admit(rooms_, room_id_, request);
  } catch (const RoomError& error) {
    log_warning(kLog, "collab_runtime: rejected JoinRequest for " + room_id_ + ": " + error.what());
    // Only the founder can help somebody whose invitation isn't valid any more.
    return peers_.events.emit(
        "collab://room-updated",
        {{"roomId", room_id_},
         {"refusedJoin",
          {{"displayName", first_characters(request.display_name, kLongestName)},
           {"reason", error.what()}}}});
  }
  // Sent directly, since the joiner may not be in online_ yet, and flush() would leave his keys
  // waiting.
  deliver_keys_to(request.joiner_device_id);
  flush();
  tell_change();
}

std::optional<RoomSession::End> RoomSession::take_keys(const KeyEnvelope& envelope,
                                                       const std::optional<std::string>& from) {
  bool rerouted = false;
  if (!attempt<RoomError>(kLog, "collab_runtime: rejected KeyEnvelope for " + room_id_,
                          [&] { rerouted = apply_key_envelope(rooms_, room_id_, envelope); })) {
    return std::nullopt;
  }
  // Both waits end here, as the keys answer a request to join as well as one for missed keys.
  keys_due_ = join_due_ = kNever;
  keys_rest_ = kKeysRest;
  if (std::exchange(shows_refusal_, false)) {
    peers_.snapshots.update(room_id_, [](RoomConnectionSnapshot& now) { now.last_error.reset(); });
  }
  // Read after the keys were applied, so that the receipt names the new epoch too.
  const auto epochs = rooms_.read(room_id_, owned_epochs);
  const std::string digest = key_envelope_digest(envelope);
  const std::string sig = rooms_.identity.sign_b64u(
      key_ack_bytes(rooms_.identity.device_id(), room_id_, envelope.epoch, digest, epochs));
  put_signal(room_signal::KeysArrived{envelope.epoch, digest, epochs, sig},
             envelope.sender_device_id);
  // Events that couldn't be read for lack of these keys are tried again.
  tell_news(peers_, room_id_, replay_deferred(rooms_, room_id_, peers_.is_owner_online()));
  tell_change();
  if (rerouted) {
    // run() closes the socket when this returns, so the receipt gets up to two seconds to go out.
    // The next session then takes the new way to the room.
    within(2s, [&] { wait_for(socket_.sent()); });
    return End::again_now;
  }
  flush();
  ask_for_events(from);
  return std::nullopt;
}

void RoomSession::answer(const room_signal::AskForEvents& request,
                         const std::optional<std::string>& from) {
  // A request for 100 bytes gets 4096, one for ten million gets 524288, and one that names no size
  // gets that too.
  const std::uint64_t budget = std::clamp(request.max_bytes.value_or(kPage), kLeastPage, kPage);
  bool asks_back = false;
  const MissingEnvelopes page = rooms_.read(room_id_, [&](RoomJournal& room) {
    // Who holds an invitation gets as far as the relay, but not into the room.
    if (from) {
      const auto member = room.member(*from);
      if (!member || !member->active) return MissingEnvelopes();
    }
    // Only on the first page, or each further one would make us ask again.
    asks_back = !request.cursor && may_have_others_of_ours(room, request.vector);
    return missing_envelopes(room, request.vector, budget, request.cursor);
  });
  if (!page.envelopes.empty()) {
    put_signal(room_signal::Events{page.envelopes, "batch_" + new_hex_id(), page.has_more,
                                   page.next_cursor},
               from);
  }
  if (asks_back) ask_for_events(from);
}

void RoomSession::take(const room_signal::Events& batch, const std::optional<std::string>& from) {
  bool has_news = false;
  for (const SignedRoomEnvelope& envelope : batch.envelopes) {
    const Ingested event = ingest(envelope, {});
    has_news = has_news || event.is_new;
    // Others may hold events of this device that its own journal lacks, as the numbers in them
    // show.
    if (!event.is_refused && envelope.sender_device_id == rooms_.identity.device_id()) {
      own_seq_heard_ = std::max(own_seq_heard_, envelope.sender_seq);
    }
  }
  // Once for all: the application reads the whole room then.
  if (has_news) tell_change();
  // Returns before the number is recorded, so own_seq_heard_ grows over all pages. With 7 on the
  // first page, 9 on the second and none on the last, 9 is recorded once, at the end.
  if (batch.has_more) return ask_for_events(from, batch.next_cursor);
  if (const std::uint64_t seq = std::exchange(own_seq_heard_, 0)) {
    rooms_.in(room_id_, [&](RoomJournal& room) { record_own_seq(room, seq); });
  }
  // Last, so that what waits is read as it stands after our own number was corrected.
  flush();
}

}  // namespace brask
