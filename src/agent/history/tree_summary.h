// tree_summary: the whole history of a session with all its branches, as people see it.
#pragma once

#include "agent/history/session_tree.h"

namespace brask {

// Every entry for the application, in the order of the file.
JsonArray tree_summary(const SessionTree& tree);

}  // namespace brask
