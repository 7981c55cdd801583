// SessionHold: keeps turns out of a session while its files or its history are put back.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace brask {

class SessionHold {
 public:
  virtual ~SessionHold() = default;

  // Lets go of the session when it is dropped.
  class Held {
   public:
    virtual ~Held() = default;
  };

  // Closes the session. Until the result is dropped nothing opens it in this process, and no
  // turn of it begins in another; what comes for it meanwhile waits. Null, and nothing done,
  // while a turn of it runs, input waits for one, or the user is asked something.
  virtual std::unique_ptr<Held> try_hold(const std::string& session_id) = 0;

  using Turns = std::set<std::string, std::less<>>;
  // Whether these turns of the session have left anything running.
  virtual bool runs_on(const std::string& /*session_id*/, const Turns& /*turns*/) { return false; }
  struct Span {
    std::uint64_t begin_ms = 0;
    std::uint64_t end_ms = 0;
    std::string folder_of_others = {};  // where that ran, unless it's of these turns
    bool has_ended = false;             // by itself
  };
  // Ends what turns have left running that are about to go. Says when it has run, and also when
  // that did which had ended before, and the jobs of others.
  virtual std::vector<Span> end_turns(const std::string& /*session_id*/, const Turns& /*turns*/) {
    return {};
  }
};

}  // namespace brask
