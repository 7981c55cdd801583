// ModelExchange: one request to a model service, which can be sent again, and its reply.
#pragma once

#include "models/wire/attempt_error.h"
#include "models/wire/rate_limit.h"
#include "models/wire/wire_service.h"

namespace brask {

class ModelExchange {
 public:
  // Throws AttemptError when the request can't be made.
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
  Answer post(WaitBudget& budget);
  HttpHead wait_for_head(const HttpReply& reply) const;
  // Whether the request can go again, without a member that the service refuses.
  bool leave_out_rejected(const AttemptError& error);
  ModelReply read_whole(const Answer& answer) const;
  ModelReply read_stream(Answer& answer) const;

  const CorvaleConfig& config_;
  const WireService& service_;
  const EventSink on_event_;
  const std::optional<std::string> api_key_;
  const std::vector<std::string> secrets_;
  const HttpClient client_;
  const std::string endpoint_;
  const std::string route_;
  std::set<std::string>* const rejected_;
  HttpHeaders headers_;
  Json body_;
};

}  // namespace brask
