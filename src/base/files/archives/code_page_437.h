// What ZIP archives name their files in, unless they say that it is UTF-8.
#pragma once

#include <string>
#include <string_view>

namespace brask {

std::string from_code_page_437(std::string_view text);

}  // namespace brask
