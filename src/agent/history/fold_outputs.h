// fold_aged_tool_outputs: room in a conversation without losing what was said.
#pragma once

#include <cstddef>

#include "models/wire/model_call.h"

namespace brask {

struct FoldedOutputs {
  std::size_t outputs = 0;
  std::size_t characters = 0;  // that were won
};

// Leaves of long tool outputs only an excerpt, in the first `limit` items of any format. Meant
// for what is sent to a model: the history keeps all of it.
FoldedOutputs fold_aged_tool_outputs(WireItems& items, std::size_t limit);

}  // namespace brask
