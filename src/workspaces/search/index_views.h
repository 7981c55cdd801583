// What the application is told of the index of a repository.
#pragma once

#include "base/json/json.h"
#include "search/protocol/status.h"

namespace brask {

Json view_of(const search::protocol::RepoStatus& status);
Json view_of(const search::protocol::TaskStatus& task);

}  // namespace brask
