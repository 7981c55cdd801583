#include "search/server/serve.h"

#include <unistd.h>

#include <chrono>
#include <exception>
#include <iostream>
#include <optional>
#include <system_error>
#include <utility>

#include "base/async/permits.h"
#include "base/async/task.h"
#include "base/async/ticker.h"
#include "base/process/stop_signals.h"
#include "search/index/app_error.h"
#include "search/server/connection.h"
#include "search/server/listener.h"
#include "search/server/peer_user.h"
#include "search/server/state_file.h"

namespace brask::search {

namespace {

using namespace std::chrono_literals;
using protocol::Framing;

// How long clients may take for their last answers once the server is to end.
constexpr auto kLastAnswers = 2s;
// A server that clients have started is theirs to find, and nobody else's to stop.
constexpr auto kLookAtStateFileEvery = 2s;
constexpr auto kLongestIdle = 1h;
// How many connections are looked at at once whose user isn't known yet: anybody can open
// thousands.
constexpr int kMostUnknown = 64;

void tell_error(const std::exception& error) {
  std::clog << std::string("daemon connection error: ") + error.what() + "\n";
}

void serve_socket(DaemonService& service, const Descriptor& socket,
                  std::optional<Permit>& unknown) try {
  with_io_errors([&] {
    // Whoever may ask can read every file that we can.
    if (!is_from_own_user(socket)) {
      throw AppError(AppError::Kind::protocol, "refused a client of another user");
    }
    unknown.reset();
    serve_connection(service, socket.get(), socket.get(), Framing::lines);
  });
} catch (const ClientGone&) {
  // It needs no more answers.
} catch (const std::exception& error) {
  tell_error(error);
}

void serve_tcp(const ServerOptions& options) {
  const StopSignals stop;
  std::optional<Listener> listener(options.bind);
  std::optional<OwnStateFile> state_file;
  if (options.state_file) state_file.emplace(*options.state_file, listener->address());
  std::cout << "quarrix daemon listening on " << listener->address() << std::endl;

  DaemonService service;
  Permits unknown(kMostUnknown);
  TaskGroup<> clients;
  const auto accept = [&](Descriptor socket, Permit place) {
    try {
      clients.spawn([&service, socket = std::move(socket),
                     place = std::optional(std::move(place))]() mutable {
        serve_socket(service, socket, place);
      });
    } catch (const std::system_error& error) {
      tell_error(error);  // the system has no thread left
    }
  };
  Deadline last_use = Clock::now();
  const auto is_forgotten = [&] {
    if (!state_file) return false;
    if (!clients.empty() || service.has_active_tasks()) last_use = Clock::now();
    return !state_file->is_there() || Clock::now() - last_use > kLongestIdle;
  };

  Ticker beat(kLookAtStateFileEvery);
  while (!service.ending.get()) {
    auto place = wait_any(stop, service.ending.until(true), unknown);
    auto event = wait_any(stop, service.ending.until(true), clients.next(), *listener, beat);
    if (event.index() == 3) accept(std::get<3>(std::move(event)), std::get<2>(std::move(place)));
    if (event.index() == 0 || (event.index() == 4 && is_forgotten())) service.ending.set(true);
  }
  // A long search may go on for a while. Whoever comes now finds another server.
  state_file.reset();
  listener.reset();
  within(kLastAnswers, [&] {
    while (!clients.empty()) wait_for(clients.next());
  });
}

}  // namespace

void serve_pipes(int input, int output) {
  const StopSignals stop;
  DaemonService service;
  auto client = spawn([&] { serve_connection(service, input, output, Framing::headers); });
  if (wait_any(client.end(), service.ending.until(true), stop).index() != 0) {
    service.ending.set(true);
    if (wait_any(client.end(), at(after(kLastAnswers))).index() == 1) return;
  }
  client.join();
  // A client that just sends no more still wants the index it has asked for.
  auto task_ends = service.ended_tasks().changes();
  while (!service.ending.get() && service.has_active_tasks()) {
    if (wait_any(stop, task_ends).index() == 0) return;
  }
}

void serve(const ServerOptions& options) {
  with_io_errors(
      [&] { options.stdio ? serve_pipes(STDIN_FILENO, STDOUT_FILENO) : serve_tcp(options); });
}

}  // namespace brask::search
