// What the models behind the Messages format differ in.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace brask {

// How much a reply may have when nobody says.
std::uint32_t usual_output_limit(std::string_view model);

// Whether remarks of the program can stand in the middle of a conversation as such. Other
// models take them as said by the user.
bool takes_system_notes(std::string_view model);

// How hard the model is to think, in its own words. Nothing when it isn't to, or can't.
std::optional<std::string_view> thinking_effort(std::string_view model,
                                                std::string_view configured);

}  // namespace brask
