// What HTTP says of a status.
#pragma once

#include <string>

namespace brask {

// "404 Not Found"; the number alone when it has no name.
std::string status_text(int status);

}  // namespace brask
