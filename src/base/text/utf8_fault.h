// utf8_fault: for messages about files that are no text.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Where the bytes stop being UTF-8: "invalid utf-8 sequence of 1 bytes from index 7". They
// have to be invalid.
std::string utf8_fault(std::string_view bytes);

}  // namespace brask
