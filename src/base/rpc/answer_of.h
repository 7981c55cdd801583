// For tests: what a command answers.
#pragma once

#include <string>

#include "base/rpc/router.h"

namespace brask {

// The result as text, or the text of the failure.
inline std::string answer_of(const Router& router, const std::string& method,
                             const std::string& params, const EventBus& events) {
  const Reply reply = router.dispatch(method, parse_json(params), events);
  const auto* error = std::get_if<RpcError>(&reply);
  return error ? error->message : write_json(std::get<Json>(reply));
}

}  // namespace brask
