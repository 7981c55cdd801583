#include "search/server/peer_user.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "base/async/fair_guarded.h"
#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask::search {

namespace {

// An address and a port as the system's tables write them. IPv4 has a form of its own, and one
// for sockets that could speak IPv6 as well.
struct TableForm {
  std::string ipv4;  // may be empty
  std::string ipv6;
};

TableForm table_form(const sockaddr_storage& address) {
  std::array<std::uint32_t, 4> words{0, 0, htonl(0xFFFF), 0};
  in_port_t port = 0;
  if (address.ss_family == AF_INET6) {
    const auto& it = reinterpret_cast<const sockaddr_in6&>(address);
    std::memcpy(words.data(), &it.sin6_addr, sizeof words);
    port = ntohs(it.sin6_port);
  } else {
    const auto& it = reinterpret_cast<const sockaddr_in&>(address);
    words[3] = it.sin_addr.s_addr;
    port = ntohs(it.sin_port);
  }
  const auto hexadecimal = [](std::uint32_t number, int digits) {
    std::array<char, 9> text{};
    std::snprintf(text.data(), text.size(), "%0*X", digits, number);
    return std::string(text.data());
  };
  const std::string end = ":" + hexadecimal(port, 4);
  TableForm form;
  for (const std::uint32_t word : words) form.ipv6 += hexadecimal(word, 8);
  form.ipv6 += end;
  const bool is_ipv4 = words[0] == 0 && words[1] == 0 && words[2] == htonl(0xFFFF);
  if (is_ipv4) form.ipv4 = hexadecimal(words[3], 8) + end;
  return form;
}

// Whose sockets connect what with what, on the whole machine. There may be thousands, which
// somebody has opened to keep us busy: so one look does for all who have come before it.
class SocketOwners {
 public:
  void look_unless_since(Clock::time_point arrival) {
    if (looked_ && *looked_ > arrival) return;
    const auto now = Clock::now();
    owners_.clear();
    for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"}) read(table);
    looked_ = now;
  }

  std::optional<uid_t> find(const TableForm& from, const TableForm& to) const {
    auto found = owners_.find(from.ipv4 + " " + to.ipv4);
    if (found == owners_.end()) found = owners_.find(from.ipv6 + " " + to.ipv6);
    return found == owners_.end() ? std::nullopt : std::optional(found->second);
  }

 private:
  // Without those that no process holds: what is left of a closed one counts as root's.
  void read(const char* table) {
    enum { local = 1, remote = 2, user = 7, inode = 9, count };
    const std::string text = read_file(table).value_or("");
    for (std::string_view line : split_lines(text)) {
      std::array<std::string_view, count> fields;
      for (std::string_view& field : fields) {
        line = trim_start(line);
        field = take_until(' ', line);
      }
      const auto owner = parse_number<uid_t>(fields[user]);  // none in the names of the columns
      if (!owner || fields[inode] == "0") continue;
      owners_.emplace(std::string(fields[local]) + " " + std::string(fields[remote]), *owner);
    }
  }

  std::optional<Clock::time_point> looked_;
  std::unordered_map<std::string, uid_t> owners_;
};

// Nothing for what isn't written in numbers, or isn't an address of this machine alone.
std::optional<sockaddr_storage> local_address(const std::string& text) {
  const std::size_t colon = text.rfind(':');
  const auto port = parse_number<std::uint16_t>(std::string_view(text).substr(colon + 1));
  if (colon == text.npos || !port) return std::nullopt;
  std::string host = text.substr(0, colon);
  sockaddr_storage address{};
  auto& ipv4 = reinterpret_cast<sockaddr_in&>(address);
  if (::inet_pton(AF_INET, host.c_str(), &ipv4.sin_addr) == 1) {
    if (ntohl(ipv4.sin_addr.s_addr) >> 24 != IN_LOOPBACKNET) return std::nullopt;
    ipv4.sin_family = AF_INET;
    ipv4.sin_port = htons(*port);
    return address;
  }
  if (host != "[::1]") return std::nullopt;
  auto& ipv6 = reinterpret_cast<sockaddr_in6&>(address);
  ipv6 = {.sin6_family = AF_INET6, .sin6_port = htons(*port), .sin6_addr = in6addr_loopback};
  return address;
}

}  // namespace

bool is_own_listener(const std::string& text) {
  const auto address = local_address(text);
  if (!address) return false;
  SocketOwners owners;
  owners.look_unless_since(Clock::now());
  const TableForm nobody{"00000000:0000", std::string(32, '0') + ":0000"};
  const auto owner = owners.find(table_form(*address), nobody);
  return owner && (*owner == ::geteuid() || *owner == 0);
}

bool is_from_own_user(const Descriptor& socket) {
  sockaddr_storage own{}, other{};
  socklen_t own_size = sizeof own, other_size = sizeof other;
  if (::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &own_size) != 0 ||
      ::getpeername(socket.get(), reinterpret_cast<sockaddr*>(&other), &other_size) != 0) {
    return false;
  }
  const TableForm to = table_form(own), from = table_form(other);
  static FairGuarded<SocketOwners> owners;
  // The system gives its tables in pieces, and a line can slip through between two of them.
  for (int attempt = 0; attempt < 3;) {
    try {
      const auto arrival = Clock::now();
      const auto now = owners.lock();
      now->look_unless_since(arrival);
      if (const auto owner = now->find(from, to)) return *owner == ::geteuid() || *owner == 0;
      ++attempt;
    } catch (const std::system_error& error) {
      if (error.code() != std::errc::too_many_files_open) throw;
      sleep_for(std::chrono::milliseconds(20));  // until others have closed theirs
    }
  }
  return false;
}

}  // namespace brask::search
