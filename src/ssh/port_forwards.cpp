#include "ssh/port_forwards.h"

#include <arpa/inet.h>
#include <signal.h>
#include <sys/socket.h>

#include <algorithm>
#include <tuple>

#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/net/sockets/connect.h"
#include "base/process/child.h"
#include "base/process/tools.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "ssh/sign_in.h"

namespace brask {

namespace {

constexpr std::size_t kMostClients = 128;

Descriptor listen_at(bool everywhere, std::uint16_t port) {
  Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const int on = 1;
  ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address{.sin_family = AF_INET,
                      .sin_port = htons(port),
                      .sin_addr = {htonl(everywhere ? INADDR_ANY : INADDR_LOOPBACK)}};
  if (!socket || ::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      ::listen(socket.get(), SOMAXCONN) != 0) {
    throw std::system_error(errno, std::generic_category());
  }
  return socket;
}

std::uint16_t port_of(int socket) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

// Until `from` ends.
void copy(int from, int to) {
  std::array<char, 64 * 1024> buffer;
  while (const std::size_t size = read_some(from, buffer)) {
    write_all(to, std::string_view(buffer.data(), size));
  }
}

// The same for what a client says. One that breaks off, as browsers do, isn't there to hear any
// more.
enum class Said { all, broken_off };
Said copy_from_client(int client, int to) {
  try {
    copy(client, to);
    return Said::all;
  } catch (const std::system_error&) {
    return Said::broken_off;
  }
}

// One client, from its first byte to its last, where the other side can be reached from here.
void carry(Descriptor client, const std::string& place) {
  const Descriptor server = connect_to(place);
  auto up = spawn([&] {
    const Said said = copy_from_client(client.get(), server.get());
    ::shutdown(server.get(), said == Said::all ? SHUT_WR : SHUT_RDWR);
  });
  copy(server.get(), client.get());
  ::shutdown(client.get(), SHUT_WR);
  up.join();
}

// The same elsewhere. The system's client makes the way to the other side; it gets a shared
// connection when there is one.
void carry(Descriptor client, const CommandTarget& machine, const std::string& place) {
  Command command = tool("ssh", {"-T", "-W", place});
  const HeardOnTheWay way(machine);
  const auto rest = ssh_arguments(*machine.ssh);
  command.arguments.insert(command.arguments.end(), rest.begin(), rest.end());
  command.pipe_input = command.pipe_output = command.pipe_errors = true;
  if (machine.sign_in) machine.sign_in->prepare(command);
  Child child(command);
  std::atomic<bool> is_gone = false;
  auto up = spawn([&] {
    is_gone = copy_from_client(client.get(), child.input.get()) == Said::broken_off;
    child.input.close();
    if (!is_gone) return;
    // A client that is just about to wait for the shared connection misses a signal.
    do ::kill(child.id(), SIGTERM);
    while (wait_any(child.end(), at(after(std::chrono::seconds(1)))).index() == 1);
  });
  copy(child.output.get(), client.get());
  ::shutdown(client.get(), SHUT_RDWR);
  up = {};  // before its descriptor is closed
  if (child.wait().success() || is_gone) return;
  std::array<char, 4096> said;
  const std::string reason =
      way.said() + std::string(said.data(), read_some(child.errors.get(), said));
  // A page that asks again and again would have the user locked out there.
  machine.hear(reason);
  throw Failure(is_blank(reason) ? "SSH forward failed" : std::string(trim(to_utf8(reason))));
}

}  // namespace

PortForward PortForwards::start(const PortForwardRequest& request, const CommandTarget& target) {
  if (target.container) {
    throw Failure("This transport does not support SSH port forwarding");
  }
  const std::string host =
      request.remote_host.value_or("").empty() ? "127.0.0.1" : *request.remote_host;
  if (!is_valid_host(host)) throw Failure("Invalid forwarding host");
  const std::uint16_t wanted = request.local_port.value_or(0);
  const auto forward = std::make_shared<Forward>();
  try {
    forward->listener = listen_at(request.expose_on_lan, wanted);
  } catch (const std::system_error& error) {
    try {
      if (error.code() != std::errc::address_in_use || wanted == 0) throw;
      forward->listener = listen_at(request.expose_on_lan, 0);
    } catch (const std::system_error& last) {
      throw Failure("Cannot bind forward: " + os_error(last.code()));
    }
  }
  const std::uint16_t port = port_of(forward->listener.get());
  PortForward record{.id = "pf-" + new_hex_id(),
                     .connection_id = request.connection_id,
                     .label = request.label,
                     .local_host = request.expose_on_lan ? "0.0.0.0" : "127.0.0.1",
                     .local_port = port,
                     .remote_host = host,
                     .remote_port = request.remote_port};
  if (wanted != 0 && port != wanted) record.requested_local_port = wanted;
  *forward->record.lock() = record;

  const std::string name = host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
  const std::string place = (name.find(':') == name.npos ? name : "[" + name + "]") + ":" +
                            std::to_string(request.remote_port);
  const CancelShield lasting;
  // Its handle is dropped before all it uses.
  forward->accepting = spawn([forward = forward.get(), machine = target, place] {
    TaskGroup<> clients;
    const auto settle = [&](auto& task) {
      std::optional<std::string> failed;
      try {
        task.join();
      } catch (const std::exception& error) {
        failed = error.what();
      }
      const auto now = forward->record.lock();
      --now->active_connections;
      if (failed) now->last_error = failed;
    };
    for (;;) {
      const bool crowded = clients.size() >= kMostClients;
      auto next = wait_any(clients.next(), ready::to_read(crowded ? -1 : forward->listener.get()));
      if (auto* task = std::get_if<0>(&next)) {
        settle(*task);
        continue;
      }
      Descriptor client(::accept4(forward->listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
      if (!client) {
        // Out of descriptors, or the client is gone already.
        sleep_for(std::chrono::milliseconds(100));
        continue;
      }
      {
        const auto now = forward->record.lock();
        ++now->active_connections;
        ++now->total_connections;
      }
      clients.spawn([&, client = std::move(client)]() mutable {
        machine.ssh ? carry(std::move(client), machine, place) : carry(std::move(client), place);
      });
    }
  });
  (*all_.lock())[record.id] = forward;
  return record;
}

void PortForwards::stop(const std::string& id) {
  std::shared_ptr<Forward> forward;
  if (auto found = all_.lock()->extract(id)) forward = std::move(found.mapped());
  if (!forward) throw Failure("Unknown port forward");
  forward->accepting = {};
}

void PortForwards::stop_all(const std::optional<std::string>& connection) {
  for (const PortForward& forward : list(connection)) {
    if (auto found = all_.lock()->extract(forward.id)) found.mapped()->accepting.cancel();
  }
}

std::vector<PortForward> PortForwards::list(const std::optional<std::string>& connection) const {
  std::vector<PortForward> forwards;
  for (const auto now = all_.lock(); const auto& [id, forward] : *now) {
    const PortForward record = *forward->record.lock();
    if (!connection || record.connection_id == *connection) forwards.push_back(record);
  }
  std::ranges::sort(forwards, {}, [](const auto& it) { return std::tuple(it.local_port, it.id); });
  return forwards;
}

}  // namespace brask
