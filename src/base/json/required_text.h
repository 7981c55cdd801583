// required_text: a parameter that has to say something.
#pragma once

#include <string>

#include "base/json/first_member.h"

namespace brask {

// The first of the names under which a text stands that isn't blank, without the white space around
// it. Throws Failure when there is none.
inline std::string required_text(const Json& params, MemberNames names) {
  if (auto text = first_text(params, names)) return *std::move(text);
  throw Failure("Missing '" + std::string(*names.begin()) + "' parameter");
}

}  // namespace brask
