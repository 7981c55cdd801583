// truncate_middle: long texts with only their beginning and end.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace brask {

// Leaves `limit` characters and says between them how many are gone, and where the whole
// text is, if it is kept. 0 stands for no limit.
std::string truncate_middle(std::string_view text, std::size_t limit,
                            std::string_view full_output_path = {});

}  // namespace brask
