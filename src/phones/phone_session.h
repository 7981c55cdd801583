// PhoneSession: one phone that is connected to this machine, from its handshake to its end.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>

#include "base/net/web_socket/web_socket.h"
#include "phones/phone_host.h"

namespace brask {

// The way to a phone: a connection of its own, or a part of one. Used by one task.
class PhoneLine {
 public:
  virtual ~PhoneLine() = default;

  struct Received {
    std::optional<ProtocolFrame> frame = {};  // nothing when it can't be read
    bool has_left = false;
  };
  // A source. Throws WebSocketError when the connection is lost.
  virtual std::optional<Received> try_take() = 0;
  virtual Wake wake() = 0;

  // Never waits.
  virtual void put(const ProtocolFrame& frame) = 0;
  // The source of the moment when there is room for more.
  virtual WebSocket::Sent sent() const = 0;

  // The source of the moment when the phone has received all that was put until now. Behind a relay
  // nobody can tell, and it gets three seconds.
  struct Receipt {
    std::optional<WebSocket::Received> known;
    Deadline guessed = after(std::chrono::seconds(3));

    std::optional<std::monostate> try_take() const {
      if (known) return known->try_take();
      return Clock::now() < guessed ? std::nullopt : std::optional(std::monostate());
    }
    Wake wake() const { return known ? known->wake() : Wake{.at = guessed}; }
  };
  virtual Receipt receipt() const { return {}; }
};

class PhoneSession {
 public:
  // From now on the phone counts as connected, and hears what happens.
  PhoneSession(PhoneHost& host, std::shared_ptr<ActiveClient> client);
  PhoneSession(const PhoneSession&) = delete;
  PhoneSession& operator=(const PhoneSession&) = delete;
  ~PhoneSession();

  // Answers the phone, and tells it what happens, until it leaves, `ending` is true, it has to
  // prove anew who it is, or it has to go: then it gives why. Throws WebSocketError.
  //
  // Nothing is put for a phone that takes nothing, and it gets no more answers than it had asked
  // for. One that has missed events by then has to come anew: it can't tell by itself, and who
  // comes asks what has happened.
  std::optional<std::string> serve(PhoneLine& line, const Watched<bool>& ending);

 private:
  void hear(const ProtocolFrame& frame);
  void await_receipt(const PhoneLine& line, std::uint64_t seq);
  bool wants(const SequencedMobileEvent& event) const;

  PhoneHost& host_;
  const std::shared_ptr<ActiveClient> client_;
  MobileEventHub::Receiver events_;
  int running_ = 0;                         // frames without an answer
  std::unordered_set<std::string> nonces_;  // of all that it has said
  struct Told {
    std::uint64_t seq;
    PhoneLine::Receipt receipt;
  };
  std::deque<Told> told_;  // what it may not have received yet
};

}  // namespace brask
