// normalize_file_reference: the plain path that a client means by "file:///a%20b" or
// "{{workspaceFolder}}/a".
#pragma once

#include <string>
#include <string_view>

namespace brask {

// What begins with "marivex://" isn't a path, and comes back as it is. Throws Failure for what
// names nothing.
std::string normalize_file_reference(std::string_view reference);

}  // namespace brask
