// What a model, or its service, says when it refuses to answer.
#pragma once

#include <string>

#include "models/wire/model_call.h"

namespace brask {

// Its own words; empty when it says nothing, or has refused nothing. `reply.refusal` alone tells
// that a service has, which may keep its reasons to itself.
std::string refusal_words(const ModelReply& reply);

}  // namespace brask
