// YAML, read as JSON values.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/json/json.h"

namespace brask {

// Reads one document. Plain scalars are what they look like (null, true, 12, 1.5),
// quoted ones are texts. Throws Failure with the place of the fault.
Json parse_yaml(std::string_view text);

struct FrontMatter {
  Json values;
  std::string body;
};

// Splits a Markdown file that begins with a YAML block between two lines "---".
// Throws Failure when there is none, or it is no YAML.
FrontMatter split_front_matter(std::string_view text);

}  // namespace brask
