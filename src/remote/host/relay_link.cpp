#include "remote/host/relay_link.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/or_say.h"
#include "base/text/without_slashes.h"
#include "relay/account_api.h"
#include "relay/message_encoding.h"
#include "relay/relay_url.h"
#include "remote/host/hear_once.h"
#include "remote/host/host_news.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr auto kPlaceLimit = 10s;
constexpr std::size_t kMostWork = 16;
constexpr std::size_t kMostHeard = 20'000;

std::filesystem::path routing_directory(const DeviceRecord& device) {
  return device.file().parent_path() / "relay-routing";
}

// Two daemons can't be the same device at one relay. Nothing when that can't be arranged.
std::optional<FileLock> take_place(const DeviceRecord& device, const std::string& relay_url) {
  // One relay may be written in several ways.
  const std::string address = relay_endpoint(relay_url, "");
  const std::string_view relay = without_slashes_at_end(address);
  const auto directory = routing_directory(device);
  try {
    std::filesystem::create_directories(directory);
    const auto file = directory / (to_hex(sha256(relay)) + ".primary.lock");
    auto place = within(kPlaceLimit, [&] { return FileLock::acquire(file); });
    if (!place) {
      throw Failure(
          "Another Marivex Desktop on this machine already serves this device on the Relay");
    }
    return place;
  } catch (const std::system_error& error) {
    log_warning("relay", std::string("Relay routing arbitration failed; connecting without it: ") +
                             error.what());
    return std::nullopt;
  }
}

std::string nonce_in(const Json& params) {
  return std::string(params["nonce"].text().value_or(""));
}

Json device_event(std::string_view event, Json payload) {
  return {{"cmd", "device_event"}, {"event", event}, {"payload", std::move(payload)}};
}

Json refusal(const std::exception& why) { return {{"message", why.what()}, {"resp", "error"}}; }

// Whether nobody waits for an answer.
bool is_telling(const RemoteCommand& command) {
  return command.name == "execute_on_device" || command.name == "device_event";
}

}  // namespace

RelayLink::RelayLink(std::shared_ptr<AccountSession> account, const PeerHost& host,
                     Rejected rejected)
    : account_(std::move(account)),
      host_(host),
      rejected_(std::move(rejected)),
      serves_(host.device.remote_control_allowed()),
      place_(serves_ ? take_place(host.device, account_->access().relay_url) : std::nullopt),
      client_(account_->access(), serves_),
      heard_(BoundedLruMap<std::string, bool>(kMostHeard)) {}

void RelayLink::start() {
  const CancelShield outliving_the_caller;
  tasks_.spawn([this] { run(); });
  tasks_.spawn([this] { hear_events(); });
  if (!serves_) return;
  tasks_.spawn([this] {
    publish_host_news(host_, stream_, [this](const std::string& id, const Json& notice) {
      tell(id, device_event("host-stream-changed", notice));
    });
  });
}

void RelayLink::run() {
  auto strangers = account_->strangers();
  work_.spawn([this] { report_metadata(); });
  for (;;) {
    const auto won = wait_any(client_.events(), work_.next(), strangers);
    if (won.index() == 1) continue;
    if (won.index() == 2) {
      if (const auto* it = std::get_if<Broadcast<UntrustedDevice>::Value>(&std::get<2>(won))) {
        host_.events.emit("account://device-key-changed",
                          {{"deviceId", (*it)->device_id}, {"message", (*it)->what()}});
      }
      continue;
    }
    const auto& event = std::get<0>(won);
    if (!event) return;
    hear(*event);
    if (const auto* rejection = std::get_if<RelayRejected>(&*event)) {
      return rejected_(rejection->message);
    }
  }
}

void RelayLink::report_metadata() {
  try {
    account_->while_active([&] {
      report_device_metadata(account_->access().relay_url, account_->access().token, device_id());
    });
  } catch (const std::exception& error) {
    log_debug("relay", [&] {
      return std::string("Failed to report local device metadata to relay: ") + error.what();
    });
  }
}

void RelayLink::hear(const RelayEvent& event) {
  if (std::holds_alternative<RelayConnected>(event)) {
    account_->forget_peers();
    work_.spawn([this] { report_metadata(); });
  } else if (std::holds_alternative<RelayDisconnected>(event)) {
    set_presence({});
  } else if (const auto* presence = std::get_if<RelayPresence>(&event)) {
    account_->forget_peers();
    set_presence(presence->devices);
  } else if (const auto* message = std::get_if<DeviceMessage>(&event)) {
    hear(*message);
  }
}

void RelayLink::set_presence(std::vector<DevicePresenceEntry> devices) {
  std::vector<std::string> ids;
  for (const auto& device : devices) ids.push_back(device.device_id);
  stream_.retain_online(ids);
  Json news = {{"controllerOnly", !accepts_control()}, {"devices", to_json(devices)}};
  const auto before = std::exchange(*presence_.lock(), std::move(devices));
  host_.events.emit("account://device-presence", std::move(news));
  if (!serves_) return;
  // Those who have just come don't know yet what they may send.
  std::erase_if(ids, [&](const std::string& id) {
    return id == device_id() || std::ranges::count(before, id, &DevicePresenceEntry::device_id) > 0;
  });
  if (ids.empty()) return;
  work_.spawn([this, ids = std::move(ids)] {
    const Json offer =
        device_event("relay-message-encoding", {{"accept_encoding", kRelayEncoding}});
    for (const std::string& id : ids) {
      try {
        tell(id, offer);
      } catch (const std::exception& error) {
        log_debug("relay", [&] {
          return std::string("Relay encoding announcement unavailable: ") + error.what();
        });
      }
    }
  });
}

void RelayLink::hear(const DeviceMessage& message) {
  if (message.is_request()) {
    while (work_.size() >= kMostWork) wait_for(work_.next());
    work_.spawn([this, message] { answer(message); });
    return;
  }
  said_.send({message, wait_for(places_)});
}

// One after the other, as they came. The relay may take its time to say whose key opens one.
void RelayLink::hear_events() {
  while (const auto said = said_.take()) {
    const DeviceMessage& message = said->first;
    const std::string& source = message.source();
    attempt("relay", "A message from " + source + " makes no sense", [&] {
      const Json params = message.params();
      const auto command = parse_remote_command(open(source, params, AccountSession::Role::host));
      refuse_replayed(command, params);
      if (is_telling(command)) hear_telling(source, command);
    });
  }
}

// The relay can't read what it carries, but it can say it again.
std::string RelayLink::open(const std::string& source, const Json& params,
                            AccountSession::Role role) {
  std::string text = account_->open(source, params, role);
  const std::string nonce = nonce_in(params);
  const auto heard = heard_.lock();
  if (heard->find(nonce)) throw Failure("The message has come before");
  heard->put(nonce, true);
  return text;
}

// The keys of devices outlast connections and daemons, and so does what a relay keeps. No prompt
// may run twice or on the device that has sent it, no answer count for a later question, and no old
// settings come back.
void RelayLink::refuse_replayed(const RemoteCommand& command, const Json& params) const {
  if (!takes_effect(command)) return;
  if (command.for_device && command.for_device != device_id()) {
    throw Failure("The message is for another device");
  }
  hear_once(routing_directory(host_.device) / "heard_nonces", nonce_in(params));
}

void RelayLink::answer(const DeviceMessage& message) {
  const std::string& source = message.source();
  Json params;
  try {
    params = message.params();
  } catch (const RelayPayloadRefused& refused) {
    return message.reject(refused.what());
  } catch (const std::exception& error) {
    log_warning("relay", "A request from " + source + " can't be fetched: " + error.what());
    return message.reject("RPC payload unavailable");
  }
  bool accepts_encoding = params["accept_encoding"].text() == kRelayEncoding;
  Json reply;
  try {
    std::string text;
    try {
      text = open(source, params, AccountSession::Role::controller);
    } catch (const Failure& failure) {
      accepts_encoding = false;
      throw Failure(std::string("failed to decrypt RPC request: ") + failure.what());
    }
    const RemoteCommand command =
        or_say("invalid RPC command", [&] { return parse_remote_command(text); });
    refuse_replayed(command, params);
    if (is_telling(command)) return hear_telling(source, command);
    // Another daemon may have switched it off. Silence would keep the other device waiting.
    if (!accepts_control()) return message.reject("Remote control is disabled on this device");
    // Some ask again and again for what isn't here, so the log has nothing of that.
    try {
      reply = execute_host_command(host_, stream_, command, source);
    } catch (const std::exception& error) {
      reply = refusal(error);
    }
  } catch (const std::exception& error) {
    log_warning("relay", "A request from " + source + " is refused: " + error.what());
    reply = refusal(error);
  }
  const auto send = [&](const Json& said) {
    message.answer(account_->seal_answer(source, write_json(said), accepts_encoding));
  };
  try {
    try {
      send(reply);
    } catch (const std::exception& error) {
      send(refusal(error));  // which is short, and so may pass
    }
  } catch (const UntrustedDevice& stranger) {
    message.reject(stranger.what());
  } catch (const std::exception& error) {
    log_debug("relay", [&] { return "No answer to " + source + ": " + error.what(); });
  }
}

// What nobody waits for an answer to.
void RelayLink::hear_telling(const std::string& source, const RemoteCommand& command) {
  const bool is_for_us =
      command.name == "device_event" &&
      account_->deliver_device_event(source, *command["event"].text(), command["payload"]);
  if (is_for_us || (takes_effect(command) && !accepts_control())) return;
  execute_host_command(host_, stream_, command, source);
}

}  // namespace brask
