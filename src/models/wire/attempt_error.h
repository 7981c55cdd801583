// AttemptError: why one attempt to get a reply failed, and whether another may help.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

struct AttemptError : ModelError {
  // Requests that never got a reply and replies that broke are counted apart. Where there is no way
  // to the service at all, that may last as long as the network is gone. One that hangs up without
  // a word may have no time, as in an outage, or not bear the request.
  enum class Retry { never, connection, request, stream, hung_up };

  AttemptError(Retry retry, std::uint16_t status, const std::string& message,
               std::optional<std::string> code = std::nullopt,
               std::optional<double> retry_after_s = std::nullopt)
      : ModelError(status, message, std::move(code)), retry(retry), retry_after_s(retry_after_s) {}

  // A reply that can't be used.
  static AttemptError broken(const std::string& message) { return {Retry::stream, 0, message}; }

  Retry retry;
  std::optional<double> retry_after_s;  // as the service wishes
};

// The error in what a service answers: alone or the first of several, and some put it into a member
// "error".
const Json& described_error(const Json& answer);

// The "code" of an error that a service describes, or its "type" where it has none.
std::optional<std::string> error_code(const Json& error);

// What a refusal says to people: the sentence in its JSON, with the code if there is one, else the
// whole text.
std::string readable_refusal(std::string_view text);

}  // namespace brask
