// Images in conversations. Each kind of service writes them in its own way, and all of these
// are read here.
#pragma once

#include <optional>
#include <string_view>

#include "base/json/json.h"

namespace brask {

bool is_image_part(const Json& part);

// An image as turns of the engine take it, from its data in base64.
Json image_part(std::string_view media_type, std::string_view base64);

// Where the image lies: on the web, or in the address itself. Empty when nothing is said.
std::string_view image_address(const Json& part);

struct InlineImage {
  std::string_view media_type;
  std::string_view data;  // in base64
};

// The parts of "data:image/png;base64,…".
std::optional<InlineImage> parse_data_url(std::string_view url);

// The image itself, unless it lies elsewhere.
std::optional<InlineImage> inline_image(const Json& part);

}  // namespace brask
