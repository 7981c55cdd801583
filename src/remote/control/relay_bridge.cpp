/*
 * Holds the signed-in account, the link to the relay and the subscriptions to sessions of other
 * devices, and takes them through sign-in, connecting, rejection and sign-out. Whoever changes the
 * account or the link first takes the turn from connecting_, perhaps for long, and then state_ for
 * a short read or swap. Tasks in restoring_, delivering_ and rejecting_ retry the connection,
 * deliver revocations and drop a refused session. The counter in sign_ins_ ends a sign-in that
 * still goes on.
 */
#include "remote/control/relay_bridge.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "relay/relay_url.h"
#include "remote/host/peer_events.h"
#include "remote/protocol/remote_command.h"

namespace brask {

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

// Plain numbers of milliseconds, since ask() is given its timeout as one.
constexpr std::uint64_t kUsualTimeout = 120'000;
constexpr std::uint64_t kShortestTimeout = 1'000;
constexpr std::uint64_t kLongestTimeout = 190'000;
constexpr milliseconds kFirstPause = 5s;
constexpr milliseconds kLongestPause = 60s;
constexpr milliseconds kRarely = 1h;

// In place of another one, which ends first.
void replace_task(Guarded<Task<>>& place, Task<> task) {
  // The guard is a temporary that goes with this statement, while `before` lives until the closing
  // brace. So the old task ends without the place being locked.
  const Task<> before = std::exchange(*place.lock(), std::move(task));
}

}  // namespace

RelayBridge::RelayBridge(const PeerHost& host)
    : host_(host),
      files_(host.workspaces.roots().product_home_dir / "relay-v1.0.0"),
      role_(host.workspaces.roots().product_home_dir / "relay-v1.0.0" / "connection.role") {}

void RelayBridge::start(bool restores) {
  role_.start(
      [this, restores] {
        if (restores) restore();
      },
      [this] { end(); });
}

void RelayBridge::close() {
  role_.stop();
  end();  // what was begun while nobody had the role
}

void RelayBridge::end() {
  end_sign_in();
  // Goes before delivering_, because connect_patiently() starts a delivery once it has connected
  // and could fill that place again.
  replace_task(restoring_, {});
  replace_task(delivering_, {});
  const auto turn = connecting_.lock();
  disconnect(turn);
  if (const auto account = std::exchange(state_.lock()->account, nullptr)) account->retire();
  // Comes after disconnect(), because the callback of the link fills this place through
  // reject_soon() and could do so again while the link still runs.
  replace_task(rejecting_, {});
}

std::shared_ptr<AccountSession> RelayBridge::restore_account() {
  const auto turn = connecting_.lock();
  // Somebody may have signed in before this got the turn. That account is kept, and null tells
  // restore() to leave the connecting alone.
  if (account()) return nullptr;
  std::shared_ptr<AccountSession> restored;
  try {
    restored = restore_relay_session(files_);
  } catch (const Failure&) {
    state_.lock()->is_rejected = true;
    host_.events.emit("account://login-state",
                      {{"logged_in", false}, {"reason", "relay_reauthentication_required"}});
    return nullptr;
  }
  // No session and no failure: nothing is announced, and is_rejected stays as it was.
  if (!restored) return nullptr;
  state_.lock()->account = restored;
  host_.events.emit("account://login-state", {{"logged_in", true},
                                              {"relay_url", restored->access().relay_url},
                                              {"user_id", restored->user_id()}});
  return restored;
}

void RelayBridge::restore() {
  // Also to former relays, whether or not that of the session is ever there again.
  deliver_revocations_soon();
  replace_task(restoring_, spawn([this] {
                 if (const auto restored = restore_account()) connect_patiently(restored);
               }));
}

// Until somebody has connected, or uses another account.
void RelayBridge::connect_patiently(const std::shared_ptr<AccountSession>& session) {
  // The pauses are 5, 10, 20 and 40 seconds, then 60 each time.
  for (milliseconds pause = kFirstPause;; pause = std::min(pause * 2, kLongestPause)) {
    try {
      // Lives only inside the try, so the turn is given up before the pause and others can sign in
      // or disconnect meanwhile.
      const auto turn = connecting_.lock();
      // Checked anew in each round, as both may have changed during the pause. A rejection within
      // connect() clears the account, so that ends the loop here too.
      if (account() != session || link()) return;
      connect(turn);
      return deliver_revocations_soon();
    } catch (const std::exception& failure) {
      log_debug("relay", [&] {
        return std::string("The relay session can't connect yet: ") + failure.what();
      });
    }
    sleep_for(pause);
  }
}

void RelayBridge::deliver_revocations_soon() {
  const CancelShield outliving_the_caller;
  // Two deliveries at once would be in each other's way.
  replace_task(delivering_, {});
  // The argument is spawned before replace_task() gets to end the old task. Without emptying the
  // place first, both would run for a while.
  replace_task(delivering_, spawn([this] {
                 // The pauses double from 5 seconds up to 2560, then stay at an hour.
                 for (milliseconds pause = kFirstPause;; pause = std::min(pause * 2, kRarely)) {
                   const bool is_done = attempt("relay", "Relay revocation not confirmed",
                                                [&] { files_.deliver_revocations(); });
                   if (is_done) return;
                   sleep_for(pause);
                 }
               }));
}

void RelayBridge::tell_nobody_is_there() const {
  host_.events.emit("account://device-presence",
                    {{"controllerOnly", false}, {"devices", JsonArray()}});
}

// Gives the number of one that begins now.
std::uint64_t RelayBridge::end_sign_in() {
  std::uint64_t next = 0;
  // One step does two things: it ends the sign-in that holds the old number and gives the next its
  // own. If a sign-in holds 7 and disconnect() makes it 8, that sign-in sees a number other than
  // its own and stops.
  sign_ins_.update([&](std::uint64_t& now) { next = ++now; });
  return next;
}

// Nobody wants a session any more that the relay has given, or may still give. A relay that never
// answers is asked until a moment after our end.
void RelayBridge::refuse(Task<NewRelaySession> asking, std::optional<NewRelaySession> given) {
  if (!asking && !given) return;
  refusing_.start([asking = std::move(asking), given = std::move(given)]() mutable {
    constexpr Duration kLongest = 5s;
    try {
      // Waits without a limit of its own; the five seconds begin once the asking has ended or this
      // task is cancelled.
      if (!given) wait_for(asking.end());
    } catch (const Cancelled&) {
      // The answer may be on its way.
    }
    const CancelShield also_when_we_end;
    try {
      // The limit covers both getting the answer and giving the session back.
      within(kLongest, [&] {
        if (!given) given = asking.join();
        give_back(*given);
      });
    } catch (const std::exception&) {
      // It has given none.
    }
  });
}

std::string RelayBridge::sign_in(const std::optional<std::string>& relay_url) {
  const std::uint64_t own = end_sign_in();
  const Failure is_ended("The sign-in was ended by another request");
  const std::string address =
      relay_url && !is_blank(*relay_url) ? *relay_url : official_relay_endpoint();
  // A relay may never answer, and nobody is to wait for it who wants to be rid of another one.
  auto asking = [&] {
    const CancelShield outliving_the_caller;
    return spawn([=, this] {
      return ask_for_relay_session(address, host_.device, files_,
                                   [&] { return sign_ins_.get() == own; });
    });
  }();
  std::optional<NewRelaySession> given;
  std::optional<Turn> turn;
  std::shared_ptr<AccountSession> session;
  try {
    const auto is_other = [own](std::uint64_t now) { return now != own; };
    // Index 1 is the second of the two, so the number changed before the relay answered.
    if (wait_any(asking.end(), sign_ins_.until(is_other)).index() == 1) throw is_ended;
    given = asking.join();
    // Taken only now that the answer is there, so a slow relay doesn't keep others from connecting
    // or signing out.
    turn.emplace(connecting_.lock());
    // Waiting for the turn may have taken a while, and another request may have ended this one in
    // that time.
    if (sign_ins_.get() != own) throw is_ended;
    const CancelShield also_when_the_caller_gives_up;
    session = take_up(*given, files_);
  } catch (...) {
    turn.reset();
    // Adds one only while the number is still ours, so that the asking task sees it's over. With 7
    // as our own, 7 becomes 8, but an 8 set by a newer request stays, and that one goes on.
    sign_ins_.update([&](std::uint64_t& now) { now += now == own; });
    refuse(std::move(asking), std::move(given));
    throw;
  }
  // Reached only when the new session has been taken up. A sign-in that fails before leaves the
  // earlier account and its link in place.
  disconnect(*turn);
  std::shared_ptr<AccountSession> before;
  {
    const auto state = state_.lock();
    before = std::exchange(state->account, session);
    state->is_rejected = false;
  }
  if (before) before->retire();
  deliver_revocations_soon();
  host_.events.emit("account://login-state", {{"logged_in", true},
                                              {"relay_url", session->access().relay_url},
                                              {"user_id", session->user_id()}});
  return session->user_id();
}

std::vector<DevicePresenceEntry> RelayBridge::connect() {
  const auto turn = connecting_.lock();
  return connect_now_or_later(turn);
}

std::vector<DevicePresenceEntry> RelayBridge::connect_now_or_later(const Turn& turn) {
  try {
    return connect(turn);
  } catch (...) {  // also when the caller gives up
    const CancelShield outliving_the_caller;
    // After a permanent rejection connect() has cleared the account, so nothing is tried again.
    // Otherwise the new task first waits for the turn that our caller still holds.
    if (const auto session = account()) {
      replace_task(restoring_, spawn([this, session] { connect_patiently(session); }));
    }
    throw;
  }
}

std::vector<DevicePresenceEntry> RelayBridge::connect(const Turn& turn) {
  const auto session = account();
  if (!session) throw Failure("not logged in");
  if (const auto now = link()) {
    // A link is used again only if it was made under the present permission for remote control.
    if (now->serves() == host_.device.remote_control_allowed()) return now->presence();
    std::shared_ptr<RelayLink> before;
    // The state is locked for this statement alone. `before` and `now` both go at the end of this
    // block, so we hold nothing of the old link when the new one is made.
    before.swap(state_.lock()->link);
  }
  std::shared_ptr<RelayLink> made;
  try {
    // The callback has no turn to pass on, so it goes through reject_soon(), while a rejection
    // during the making is handled below with the turn we have.
    made = std::make_shared<RelayLink>(session, host_, [this, session](const std::string& message) {
      reject_soon(session, message);
    });
  } catch (const PermanentAuthRejection& rejection) {
    reject(turn, session, rejection.what());
    throw;
  }
  // What the user has for that device would be done here.
  if (made->device_id() != host_.device.get().device_id &&
      session->is_another_device(made->device_id())) {
    throw Failure("The relay takes this machine for another device of the account");
  }
  // A failure here doesn't stop the connecting, so the id of the device and that of the link may
  // differ afterwards; forget_device() compares both.
  attempt("relay", "Failed to adopt AuthOk device_id", [&] {
    host_.device.adopt(made->device_id());
    files_.record_authenticated_device(session->access().token, made->device_id());
  });
  state_.lock()->link = made;
  try {
    made->start();
  } catch (...) {
    // `made` still holds the link, so it doesn't end under the lock of the state but when this
    // function is left.
    state_.lock()->link.reset();
    throw;
  }
  return made->presence();
}

void RelayBridge::disconnect(const Turn&) {
  // Declared before the lock and so destroyed after it: the link and the subscribers end when the
  // state is free again. The account and is_rejected stay.
  State ended;
  const auto state = state_.lock();
  ended.link.swap(state->link);
  ended.subscriptions.swap(state->subscriptions);
}

void RelayBridge::disconnect() {
  end_sign_in();
  const auto turn = connecting_.lock();
  // Done with the turn in hand, since a connect() that had it before us may have left a retry
  // here.
  replace_task(restoring_, {});
  disconnect(turn);
  tell_nobody_is_there();
}

void RelayBridge::set_remote_control_allowed(bool allowed) {
  // It holds at once, however long somebody else takes to connect.
  host_.device.set_remote_control_allowed(allowed);
  // Keeps the link from being replaced between the check and the new connection. Where there is no
  // link, the change doesn't connect anything.
  const auto turn = connecting_.lock();
  // Nothing here may hold the old link: it has to end before the new one connects.
  if (link()) connect_now_or_later(turn);
}

std::string RelayBridge::invite() {
  const auto turn = connecting_.lock();
  if (!account()) throw Failure("Not logged in to the account Relay");
  host_.device.require_remote_control();
  // Unlike the public connect(), a failure here leaves no retry behind.
  connect(turn);
  // Can't be null: connect() has just returned with a link in place, and that changes only with
  // the turn, which we hold.
  const auto now = link();
  if (!now->is_connected()) {
    throw Failure(
        "start remote connect: Device routing is not online; cannot create an invitation");
  }
  return pairing_url(now->account()->access().relay_url, now->device_id());
}

// The session is gone for good; the user has to sign in again.
void RelayBridge::reject(const Turn& turn, const std::shared_ptr<AccountSession>& session,
                         const std::string& message) {
  {
    const auto state = state_.lock();
    // A late refusal of an earlier session must not sign out the account that has replaced it.
    if (state->account != session) return;
    state->account.reset();
    state->is_rejected = true;
  }
  session->retire();
  disconnect(turn);
  attempt("relay", "Failed to retire rejected Relay credential",
          [&] { files_.clear_rejected(session->access().token); });
  host_.events.emit("account://login-state", {{"logged_in", false}, {"reason", "session_expired"}});
  tell_nobody_is_there();
  log_warning("relay", "Invalidated daemon relay session after auth failure: " + message);
}

void RelayBridge::reject(const std::shared_ptr<AccountSession>& session,
                         const std::string& message) {
  // Whoever has the turn already calls the overload that is given it.
  const auto turn = connecting_.lock();
  reject(turn, session, message);
}

// For those who would have to wait for their own end.
void RelayBridge::reject_soon(std::shared_ptr<AccountSession> session, std::string message) {
  const CancelShield outliving_the_caller;
  replace_task(rejecting_, spawn([this, session = std::move(session),
                                  message = std::move(message)] { reject(session, message); }));
}

// Gives whether the relay has confirmed that.
bool RelayBridge::leave(const Turn& turn) {
  // Stays empty when nobody is signed in; the files are retired all the same.
  std::optional<RelaySessionFiles::Live> live;
  if (const auto session = std::exchange(state_.lock()->account, nullptr)) {
    session->retire();
    live = {session->access().relay_url, session->user_id(), session->access().token};
  }
  disconnect(turn);
  bool is_confirmed = true;
  try {
    files_.retire(live);
  } catch (const RevocationUnconfirmed&) {
    is_confirmed = false;
  } catch (const std::exception& error) {
    // The account and the link are already gone from memory at this point, and this failure
    // doesn't bring them back.
    throw Failure("Could not retire local Relay session", error);
  }
  // One that still waits for a former relay would keep this token from being revoked.
  replace_task(delivering_, {});
  if (!attempt("relay", "Relay revocation not confirmed", [&] { files_.deliver_revocations(); })) {
    is_confirmed = false;
    // The user is signed out here either way; only the confirmation is still sought in the
    // background.
    deliver_revocations_soon();
  }
  files_.clear_hint();
  state_.lock()->is_rejected = false;
  tell_nobody_is_there();
  return is_confirmed;
}

bool RelayBridge::sign_out() {
  // Comes before the wait for the turn, so a sign-in that gets the turn first finds its number
  // changed and gives up.
  end_sign_in();
  const auto turn = connecting_.lock();
  return leave(turn);
}

void RelayBridge::forget_device(const std::shared_ptr<AccountSession>& session,
                                const std::string& device_id) {
  const auto turn = connecting_.lock();
  const auto now = link();
  const bool is_here =
      (now && now->device_id() == device_id) || host_.device.get().device_id == device_id;
  // Does nothing for another device, or when the account has changed since the caller got its
  // session.
  if (account() != session || !is_here) return;
  const bool is_confirmed = leave(turn);
  host_.events.emit("account://login-state", {{"logged_in", false}});
  // Thrown only after the event, so the application learns of the sign-out even when the relay
  // hasn't confirmed it.
  if (!is_confirmed) throw RevocationUnconfirmed();
}

void RelayBridge::let_in(const std::string& device_id) const {
  // Read from the files and not from account(), so it also works in a daemon that has no account
  // in memory.
  const auto session = files_.load();
  if (!session) return;
  KnownDeviceKeys(files_.known_keys(session->relay_url, session->user_id)).let_in(device_id);
}

std::optional<std::string> RelayBridge::ask(const std::string& device_id, Json command,
                                            std::optional<std::uint64_t> timeout_ms) {
  const auto session = account();
  if (!session) return std::nullopt;
  // No timeout gives 120000 ms, 500 is raised to 1000, and 300000 is cut to 190000.
  const milliseconds limit(
      std::clamp(timeout_ms.value_or(kUsualTimeout), kShortestTimeout, kLongestTimeout));
  const std::string text = addressed_command(std::move(command), device_id);
  // The call gets the limit itself and the wait around it 5 seconds more, which leaves the call
  // room to end by its own limit. For 120 seconds that makes 125, though the message below names
  // 120000ms.
  auto answer = within(limit + 5s, [&] {
    return with_account(session,
                        [&](AccountSession& it) { return it.call(device_id, text, limit); });
  });
  if (!answer) {
    throw Failure("device RPC timed out after " + std::to_string(limit.count()) + "ms");
  }
  return answer;
}

std::optional<std::string> RelayBridge::subscribe(const std::string& device_id,
                                                  const std::string& session_id) {
  const auto session = account();
  if (!session) return std::nullopt;
  const std::string id = "sub-" + new_hex_id();
  // The listeners capture by value, which for a reference copies the object it names. So they keep
  // an EventBus of their own and don't depend on this bridge.
  const EventBus& events = host_.events;
  const bool is_catalog = session_id == kHostCatalog;
  const auto subscriber = std::make_shared<HostStreamSubscriber>(
      device_streams(session, device_id), device_id, session_id,
      HostStreamSubscriber::Listener{
          [=](std::string_view event, Json payload) {
            // Another device must not pass off an event as one of this host, so such an event is
            // logged and dropped.
            if (is_host_event(event)) {
              log_warning("relay",
                          "Device " + device_id + " may not tell of " + std::string(event));
              return;
            }
            payload = tag_peer_event_source(std::move(payload), device_id);
            if (is_catalog && event == "session-interaction-changed") {
              payload.object()->erase("subscriptionId");
            } else {
              payload.set("subscriptionId", id);
            }
            events.emit(event, std::move(payload));
          },
          [=](const std::string& message) {
            events.emit("account://session-sync-error", {{"message", message},
                                                         {"retrying", true},
                                                         {"sessionId", session_id},
                                                         {"subscriptionId", id},
                                                         {"targetDeviceId", device_id}});
          }},
      session->hints());
  const auto state = state_.lock();
  // The account may have changed since it was read above. Check and insertion share one lock, so
  // nothing of the old session is added after the change.
  if (state->account != session) throw Failure("account context changed");
  state->subscriptions.emplace(id, subscriber);
  return id;
}

void RelayBridge::unsubscribe(const std::string& id) {
  // Declared before the lock, so the subscriber ends only after the state is unlocked.
  std::shared_ptr<HostStreamSubscriber> ended;
  const auto state = state_.lock();
  const auto found = state->subscriptions.find(id);
  if (found == state->subscriptions.end()) return;
  ended = std::move(found->second);
  state->subscriptions.erase(found);
}

bool RelayBridge::load_older(const std::string& id) {
  std::shared_ptr<HostStreamSubscriber> subscriber;
  {
    const auto state = state_.lock();
    const auto found = state->subscriptions.find(id);
    if (found == state->subscriptions.end()) return false;
    // This copy keeps the subscriber alive if somebody unsubscribes meanwhile, and lets
    // load_older() run without the lock.
    subscriber = found->second;
  }
  subscriber->load_older();
  return true;
}

}  // namespace brask
