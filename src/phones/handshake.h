// The first word of a phone: a new one is paired, and one that was paired proves that it is the
// same.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "phones/phone_host.h"

namespace brask {

struct Handshake {
  ProtocolFrame reply;
  std::shared_ptr<ActiveClient> client;  // nothing when it is refused; not admitted yet
};

// Whether a frame is the beginning of one.
bool begins_handshake(const ProtocolFrame& frame);

// `relay_peer` is whom the relay takes the phone for. Waits for files at most.
Handshake shake_hands(PhoneHost& host, const ProtocolFrame& frame,
                      const std::optional<std::string>& relay_peer = {});

}  // namespace brask
