// os_error: what the system says of a failure.
#pragma once

#include <string>
#include <system_error>

namespace brask {

// "No such file or directory (os error 2)". Applications look for the number.
inline std::string os_error(const std::error_code& error) {
  return error.message() + " (os error " + std::to_string(error.value()) + ")";
}
inline std::string os_error(int error) { return os_error({error, std::generic_category()}); }

}  // namespace brask
