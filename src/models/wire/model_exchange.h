// ModelExchange: one attempt to get a reply from a model service.
#pragma once

#include "models/wire/attempt_error.h"
#include "models/wire/continuation.h"
#include "models/wire/rate_limit.h"
#include "models/wire/wire_service.h"

namespace brask {

class ModelExchange {
 public:
  // The request has to outlive it, and to name its memory of what was refused. Throws AttemptError
  // when it can't be made.
  explicit ModelExchange(const ModelRequest& request);

  // Sends the request and reads the reply, telling of it as it comes. Throws
  // AttemptError, without any secret in it. A service that has enough of us is left
  // alone for as long as it says, or else for `pause`.
  ModelReply attempt(WaitBudget& budget, Seconds pause);

 private:
  struct Answer {
    HttpReply reply;
    HttpHead head;
  };
  // Makes the headers and the body.
  void prepare(const ModelRequest& request, const std::optional<std::string>& session_header);
  void leave_out_continuation();
  Answer post(WaitBudget& budget);
  HttpHead wait_for_head(const HttpReply& reply) const;
  // Whether the request can go again, without what the service has refused.
  bool leave_out_rejected(const AttemptError& error);
  bool lower_guessed_limit(const AttemptError& error);
  std::uint64_t asked_limit();  // how many tokens the answer may have; 0 where nothing is said
  void note_answer();
  void check_for_error(const Json& event, const HttpHead& head) const;
  ModelReply read_whole(const Answer& answer) const;
  ModelReply read_stream(Answer& answer) const;
  ModelReply read_events(Answer& answer, StreamedReply& reply, StreamWatchdog& watchdog,
                         const std::string& shown, bool& has_begun) const;

  const ModelRequest& request_;
  const EngineSettings& config_;
  const WireService& service_;
  const EventSink on_event_;
  const std::optional<std::string> api_key_;
  const std::vector<std::string> secrets_;
  const HttpClient client_;
  const std::string endpoint_;
  const std::string route_;
  RejectedMembers::ByRoute& rejected_;
  std::optional<Continuation> continuation_;  // while the request refers to one
  HttpHeaders headers_;
  Json body_;
  std::optional<std::uint64_t> modest_limit_;  // in the place of a guess that was refused
};

}  // namespace brask
