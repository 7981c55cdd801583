// For patterns like "(?-u:\xFF)" that match bytes which are no whole characters.
#pragma once

#include "search/text/regex_tree.h"

namespace brask::search {

bool needs_bytes(const RegexTree& tree);

// The same pattern with every character replaced by its bytes in UTF-8.
RegexTree in_bytes(const RegexTree& tree);

}  // namespace brask::search
