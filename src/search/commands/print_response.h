// What commands write to standard output: texts, and what a server has answered.
#pragma once

#include <string_view>

#include "search/protocol/responses.h"

namespace brask::search {

// All throw Failure, also when nobody reads the output any more.
void print(std::string_view text);

// As a line of JSON.
void print_daemon_response(const protocol::Response& response);

// The status of a repository as lines for people; anything else as above.
void print_daemon_status_response(const protocol::Response& response);

// Both take the answer to a search as it came, and throw the error that it may tell. One
// prints "{path}:{line number}" for each matching line, the other the answer itself.
void print_daemon_compact_line_matches(std::string_view answer);
void print_daemon_counts(std::string_view answer);

}  // namespace brask::search
