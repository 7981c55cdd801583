// Conversations that a service remembers by itself. A request can refer to one, by members
// and headers that the user has set or by the header with the session. When the service has
// forgotten it, the request goes again without, since it holds everything that was said.
#pragma once

#include <optional>
#include <string>

#include "models/wire/attempt_error.h"

namespace brask {

struct Continuation {
  std::string id;  // tells one from another
  bool names_previous_response;

  // Nothing when the request refers to none.
  static std::optional<Continuation> of(const ModelRequest& request,
                                        const std::optional<std::string>& session_header);

  // Whether that's what the error is about.
  bool is_forgotten(const AttemptError& error) const;
};

// `conversation` is the member of the body with what was said, which nobody else may set then.
EngineSettings without_continuation(EngineSettings config, std::string_view conversation);

}  // namespace brask
