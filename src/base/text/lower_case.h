// lower_case: the letters of all scripts in lower case.
#pragma once

#include <string>
#include <string_view>

namespace brask {

std::string lower_case(std::string_view text);

}  // namespace brask
