// RelayPayloads: the side entrance of a relay, for what is too large for its connection.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/async/watched.h"
#include "base/failure.h"
#include "base/json/json.h"

namespace brask {

// A payload that isn't fetched at all: there is no room for it now, or its reference makes no
// sense.
class RelayPayloadRefused : public Failure {
  using Failure::Failure;
};

// For any number of tasks. Everything throws Failure.
class RelayPayloads {
 public:
  RelayPayloads(const std::string& relay_url, std::string token);

  // What to send in place of the value: the value itself, or a reference to where it was put.
  Json send(Json value) const;

  // The value that was sent. What we hold at a time is limited. An answer that we have asked for
  // waits until there is room; for what others want of us this throws RelayPayloadRefused then.
  enum class WhenBusy { refuse, wait };
  Json receive(Json value, WhenBusy when_busy) const;

 private:
  struct InFlight {
    int count = 0;
    std::uint64_t bytes = 0;

    bool has_room(std::uint64_t more) const;
  };
  class Place;

  const std::string endpoint_;
  const std::string token_;
  const std::shared_ptr<Watched<InFlight>> in_flight_ = std::make_shared<Watched<InFlight>>();
};

}  // namespace brask
