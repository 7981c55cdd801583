/*
 * Daemons of one user find each other by the names in a shared directory and speak JSON-RPC over
 * Unix sockets. A command wrapped by share() that doesn't belong here goes through ask() and
 * find_able(), which put "has" to the neighbours and then "run" to one that said yes; there
 * answer() dispatches it, marked as passed on. Own events go from the bus through pass_on() and
 * tell() to the neighbours, whose serve() puts them on their own bus as heard. One lock guards the
 * connections and the events that newcomers must be told.
 */
#include "base/rpc/other_daemons.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstddef>
#include <cstring>
#include <system_error>

namespace brask {

namespace {

// For the question who has what a command is about. A daemon that is stopped never answers.
constexpr auto kPatience = std::chrono::seconds(2);
// A parameter that says so: the command was passed on, and isn't passed on again.
constexpr const char* kPassedOn = "isFromAnotherDaemon";

std::string text_of(const HostEvent& event) { return event.name + write_json(event.payload); }

// Reads errno, so it must come straight after the call that failed.
[[noreturn]] void fail(const char* what) {
  throw std::system_error(errno, std::generic_category(), what);
}

// Where a daemon of that name listens. It's no file, which nobody could copy with the user's data;
// and a copy of these is another place, with other daemons.
struct Address {
  Address(const std::filesystem::path& directory, const std::string& name) {
    struct stat place;
    if (::stat(directory.c_str(), &place) != 0) fail("Can't find the directory of the daemons");
    const std::string text = "brask-daemon/" + std::to_string(place.st_dev) + "/" +
                             std::to_string(place.st_ino) + "/" + name;
    // The first byte of sun_path stays zero, which makes the address abstract on Linux. Of the 108
    // bytes 107 are left for the text, and a longer one is cut.
    const std::size_t used = std::min(text.size(), sizeof address.sun_path - 1);
    std::memcpy(address.sun_path + 1, text.data(), used);
    // An abstract name is all the bytes that the length covers, zeros too, so the size ends right
    // after the text.
    size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + used);
  }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }

  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  socklen_t size = 0;
};

Descriptor new_socket() {
  Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!socket) fail("socket");
  return socket;
}

std::unique_ptr<JsonRpcPeer> speak(Descriptor socket, JsonRpcHandlers handlers = {}) {
  // The peer takes one descriptor to read and one to write and owns both, so the second must be a
  // duplicate.
  Descriptor output(::fcntl(socket.get(), F_DUPFD_CLOEXEC, 0));
  if (!output) fail("dup");
  return std::make_unique<JsonRpcPeer>(std::move(socket), std::move(output), std::move(handlers));
}

// An abstract address has no file permissions that would keep other users out, so both ends
// compare the user: listen() for who comes, reach() for who is found.
bool is_same_user(const Descriptor& socket) {
  ucred other;
  socklen_t size = sizeof other;
  return ::getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &other, &size) == 0 &&
         other.uid == ::geteuid();
}

}  // namespace

OtherDaemons::OtherDaemons(std::filesystem::path directory, const EventBus& events,
                           std::function<bool(const HostEvent&)> concerns_all)
    : directory_(std::move(directory)), events_(events), concerns_all_(std::move(concerns_all)) {}

void OtherDaemons::share(Router& router, const std::string& command, IsHere is_here) {
  answer_others(router, command, is_here);
  router.wrap(command, [this, command, is_here](Call& call, const Handler& run) {
    // A command that was passed on runs here even if is_here has changed meanwhile, so two daemons
    // can't send it to and fro.
    if (call.raw_params()[kPassedOn] != true && !is_here(call)) {
      if (auto answer = ask(command, call.raw_params())) return *std::move(answer);
    }
    return run(call);
  });
}

void OtherDaemons::answer_others(const Router& router, const std::string& command, IsHere is_here) {
  router_ = &router;
  shared_[command] = std::move(is_here);
}

void OtherDaemons::gather(Router& router, const std::string& command, IsHere is_for_all) {
  router.wrap(command, [this, command, is_for_all](Call& call, const Handler& run) {
    // Our own part comes first and must be an array, since the parts of the others are moved to
    // its end.
    Json all = run(call);
    if (call.raw_params()[kPassedOn] == true || !is_for_all(call)) return all;
    find_able(command, call.raw_params(), [&](JsonRpcPeer& daemon, const Json& request) {
      try {
        Json outcome = daemon.request("run", request);
        if (JsonArray* const part = outcome.member("result").array()) {
          std::ranges::move(*part, std::back_inserter(*all.array()));
        }
      } catch (const Failure&) {
        // What it had is gone with it.
      }
      return true;
    });
    return all;
  });
}

void OtherDaemons::start() {
  std::filesystem::create_directories(directory_);
  auto living = std::make_unique<LivingProcesses>(directory_);
  Descriptor socket = new_socket();
  const Address address(directory_, living->name());
  // neighbours() counts a listed name that it can't reach as a stranger, so the socket listens
  // before mine() is called.
  if (::bind(socket.get(), address.get(), address.size) != 0) fail("bind");
  if (::listen(socket.get(), SOMAXCONN) != 0) fail("listen");
  living->mine();
  const CancelShield shield;
  neighbourhood_.lock()->living = std::move(living);
  listening_ = spawn([this, socket = std::move(socket)] { listen(socket); });
  // The subscription is made here and not in the task, so what is emitted after start() returns is
  // passed on even if the task hasn't run yet.
  passing_on_ =
      spawn([this, events = events_.subscribe()]() mutable { pass_on(std::move(events)); });
}

void OtherDaemons::hide() {
  listening_ = {};
  const CancelShield shield;
  // Without living, neighbours() keeps the connections it has and looks for no new ones, so events
  // still go out.
  neighbourhood_.lock()->living = nullptr;
}

void OtherDaemons::close() {
  hide();
  // First: who passes events on may hold the neighbourhood.
  passing_on_ = {};
  const CancelShield shield;
  const auto here = neighbourhood_.lock();
  // One second for all together, however many there are. "has" without a command is answered with
  // null, which will do: it's the reply that counts.
  const Deadline enough = after(std::chrono::seconds(1));
  for (const auto& [name, daemon] : here->others) {
    try {
      wait_any(daemon->start("has"), at(enough));  // it has heard all that was told before
    } catch (const Failure&) {
      // It's gone as well.
    }
  }
  *here = {};
}

void OtherDaemons::listen(const Descriptor& socket) {
  for (TaskGroup<> connections;;) {
    // Index 1 is a connection's task that has ended, so there is nobody to accept.
    if (wait_any(ready::to_read(socket.get()), connections.next()).index() == 1) continue;
    Descriptor accepted(::accept4(socket.get(), nullptr, nullptr, SOCK_CLOEXEC));
    // The socket stays readable while somebody waits to be accepted, so without the pause the loop
    // would spin.
    if (!accepted) sleep_for(std::chrono::milliseconds(50));  // we may have too many files open
    if (!accepted || !is_same_user(accepted)) continue;
    try {
      connections.spawn(
          [this, accepted = std::move(accepted)]() mutable { serve(std::move(accepted)); });
    } catch (const std::system_error&) {
      // There is no thread left: the other finds nobody here, and asks again.
    }
  }
}

void OtherDaemons::serve(Descriptor accepted) {
  // What is to follow when that daemon is gone, by the first of each.
  std::map<std::string, std::vector<HostEvent>> left;
  // The handlers refer to left, so the peer is declared after it and goes first, also when the
  // wait below is cancelled.
  auto peer = speak(
      std::move(accepted),
      {.answer = [this](const std::string& method,
                        const auto& params) { return answer(method, params.value_or(Json())); },
       .notice =
           [&](const std::string& how, const auto& params) {
             const Json told = params.value_or(Json());
             const HostEvent event{std::string(told["name"].text().value_or("")), told["payload"],
                                   true};
             heard_.emit(event);
             if (how == "told") return;
             left.erase(text_of(event));
             if (auto events = when_gone_(event); !events.empty()) {
               left.insert_or_assign(text_of(events.front()), std::move(events));
             }
             events_.emit(event);
           }});
  wait_for(peer->ended());
  peer.reset();  // so that nobody writes into the list any more
  for (auto& [first, events] : left) {
    for (HostEvent& event : events) {
      event.is_heard = true;  // all see that the daemon is gone
      heard_.emit(event);
      events_.emit(std::move(event));
    }
  }
}

// "has" asks whether a shared command belongs here, "run" has it carried out.
Json OtherDaemons::answer(const std::string& method, const Json& params) {
  const std::string command(params["command"].text().value_or(""));
  const auto shared = shared_.find(command);
  if (shared == shared_.end()) return nullptr;
  // Checked for "run" as well, since what was here at "has" may be gone by now.
  if (!shared->second(Call(params["params"], events_))) return nullptr;
  if (method == "has") return true;
  neighbours();  // who asks may be new, and is to hear what holds here
  JsonObject passed_on = params["params"].object() ? *params["params"].object() : JsonObject();
  passed_on.set(kPassedOn, true);
  Reply reply = router_->dispatch(command, std::move(passed_on), events_);
  if (const auto* error = std::get_if<RpcError>(&reply)) {
    throw JsonRpcError(error->code, error->message);
  }
  // Wrapped, so that a command whose result is null differs from the null that means "not here".
  return {{"result", std::get<Json>(std::move(reply))}};
}

// Null when nobody listens there.
std::shared_ptr<JsonRpcPeer> OtherDaemons::reach(const std::string& name) const try {
  // The socket doesn't block, so a full queue at the other end makes connect fail at once. A
  // stopped process is still connected by the kernel, and shows itself by its silence alone.
  Descriptor socket = new_socket();
  const Address address(directory_, name);
  if (::connect(socket.get(), address.get(), address.size) == 0) {
    return is_same_user(socket) ? speak(std::move(socket)) : nullptr;
  }
  return nullptr;
} catch (const std::system_error&) {
  return nullptr;
}

// Looks through the directory afresh: living connections are kept, new names are connected, and
// the rest drop out with the swap. Shared pointers let callers use the peers after the lock is
// released, even if another call drops them.
std::vector<std::shared_ptr<JsonRpcPeer>> OtherDaemons::neighbours(const Note& note) {
  const auto here = neighbourhood_.lock();
  decltype(here->others) now;
  here->has_strangers = false;
  if (!here->living) now = here->others;  // who hides looks for nobody
  for (const std::string& name : here->living ? here->living->all() : std::set<std::string>()) {
    if (name == here->living->name()) continue;
    const auto known = here->others.find(name);
    if (known != here->others.end() && !known->second->ended().try_take()) {
      now.insert(*known);
    } else if (auto daemon = reach(name)) {
      // A newcomer has missed the events that still hold, so it gets them before any other.
      for (const auto& [end, event] : here->holding) {
        daemon->notify("event", Json{{"name", event.name}, {"payload", event.payload}});
      }
      now.emplace(name, std::move(daemon));
    } else if (here->living->all().contains(name)) {  // it hasn't ended since
      here->has_strangers = true;
    }
  }
  here->others.swap(now);
  // Under the same lock as the search: who is found now gets the event from the caller, who is
  // found later gets it from holding.
  note(here->holding);
  std::vector<std::shared_ptr<JsonRpcPeer>> all;
  for (const auto& [name, peer] : here->others) all.push_back(peer);
  return all;
}

bool OtherDaemons::has_strangers() {
  const Deadline enough = after(kPatience);
  const auto is_silent = [&](const std::shared_ptr<JsonRpcPeer>& daemon) {
    try {
      return wait_any(daemon->start("has"), at(enough)).index() == 1;
    } catch (const Failure&) {
      return false;  // it has gone this very moment
    }
  };
  // The order matters: neighbours() sets the flag that is read after it.
  return std::ranges::any_of(neighbours(), is_silent) || neighbourhood_.lock()->has_strangers;
}

void OtherDaemons::find_able(const std::string& command, const Json& params, const UseDaemon& use) {
  const Json request = {{"command", command}, {"params", params}};
  struct Asked {
    std::shared_ptr<JsonRpcPeer> daemon;
    JsonRpcPeer::Request answer;
  };
  std::vector<Asked> asked;
  // All are asked before the first answer is awaited, and they share one deadline: three that are
  // stopped cost two seconds together, not six.
  for (const auto& daemon : neighbours()) {
    try {
      asked.push_back({daemon, daemon->start("has", request)});
    } catch (const JsonRpcEnded&) {
      // It has gone this very moment.
    }
  }
  const Deadline enough = after(kPatience);
  const auto has_it = [&](Asked& it) {
    try {
      const auto won = wait_any(it.answer, at(enough));
      // Index 0 is an answer in time. Null isn't true, so it counts as a no.
      return won.index() == 0 && std::get<0>(won) == true;
    } catch (const Failure&) {
      return false;
    }
  };
  for (Asked& it : asked) {
    if (has_it(it) && !use(*it.daemon, request)) return;
  }
}

std::optional<Json> OtherDaemons::ask(const std::string& command, const Json& params) {
  std::optional<Json> answer;
  find_able(command, params, [&](JsonRpcPeer& daemon, const Json& request) {
    try {
      const Json outcome = daemon.request("run", request);
      // Without a "result" the daemon no longer has what it said it had, and the next one is
      // tried.
      if (const Json* const result = outcome.find("result")) answer = *result;
    } catch (const JsonRpcEnded&) {
      // It may have done it, and mustn't be followed by another who does it again.
      throw Failure(
          "The window that was doing this has closed; look whether it is done before you try "
          "again");
    }
    return !answer;
  });
  return answer;
}

void OtherDaemons::tell(std::string_view how, const HostEvent& event, const Note& note) {
  for (const auto& daemon : neighbours(note)) {
    daemon->notify(how, Json{{"name", event.name}, {"payload", event.payload}});
  }
}

void OtherDaemons::pass_on(EventBus::Receiver events) {
  const auto pass = [&](const Broadcast<HostEvent>::Received& received) {
    const auto* const event = std::get_if<Broadcast<HostEvent>::Value>(&received);
    // What was heard has come from another daemon, which tells the others itself; passing it on
    // would send it round and round.
    if (!event || (*event)->is_heard) return;
    if (!concerns_all_(**event)) {
      if (is_told_(**event)) tell(**event);
      return;
    }
    tell("event", **event, [&](Holding& holding) {
      holding.erase(text_of(**event));
      const auto later = when_gone_(**event);
      if (!later.empty()) holding.insert_or_assign(text_of(later.front()), **event);
    });
  };
  const auto is_closed = [](const auto& received) {
    return std::holds_alternative<Broadcast<HostEvent>::Closed>(received);
  };
  try {
    for (;;) {
      const auto received = wait_for(events);
      if (is_closed(received)) return;
      pass(received);
    }
  } catch (const Cancelled&) {
    // close() ends this task while events may still wait in the receiver. They are sent before the
    // cancellation goes on, and the shield keeps it from breaking off the waiting inside pass().
    const CancelShield shield;
    for (auto left = events.try_take(); left && !is_closed(*left); left = events.try_take()) {
      pass(*left);
    }
    throw;
  }
}

}  // namespace brask
