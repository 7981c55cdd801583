// answer_id: which request a line of a server answers.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace brask::search {

// Reads no further than it has to: answers are long, and begin with their id. Nothing for
// notifications, and for what is no message at all.
std::optional<std::uint64_t> answer_id(std::string_view message);

}  // namespace brask::search
