// What a host's name stands for, to be looked at before anybody connects there.
//
//   for (const std::string& address : look_up(host)) {
//     if (is_private_address(address)) throw Failure("...");
//   }
//   client.send({.url = url, .address = addresses.front()});
#pragma once

#include <string>
#include <vector>

namespace brask {

// The IP addresses of a host, such as "203.0.113.7" or "2001:db8::1"; an address stands for
// itself. There is at least one. Throws std::system_error with what the system says. It can be
// cancelled; a look-up that hangs goes on behind the caller's back.
std::vector<std::string> look_up(const std::string& host);

// Whether an IP address belongs to this machine, to a local network or to no single machine. So
// does a text that is no IP address.
bool is_private_address(const std::string& address);

}  // namespace brask
