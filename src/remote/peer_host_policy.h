// Which commands a machine runs for the desktop of another one.
#pragma once

#include <string>
#include <string_view>

namespace brask {

struct PeerHostVerdict {
  enum class Kind {
    dispatch,         // the host runs it for the controller
    peer_control,     // part of how the two talk to each other
    controller_only,  // the controller keeps it to itself
    unsupported,      // not by this kind of host
    retired,
    unregistered,
    empty_name
  };

  Kind kind;
  std::string_view reason = "";  // for `unsupported` and `retired`

  bool operator==(const PeerHostVerdict&) const = default;
};

// A host without a desktop, run from the command line, can do less.
enum class PeerHostKind { desktop, command_line };

PeerHostVerdict peer_host_verdict(std::string_view command, PeerHostKind host);

}  // namespace brask
