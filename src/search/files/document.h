// Documents: files that are full of words and are searched by nobody, since no line of them is
// text.
#pragma once

#include <string_view>

namespace brask::search {

// A PDF, or what an office program writes. `beginning` is that of the file, of some bytes.
bool is_document(std::string_view path, std::string_view beginning);

}  // namespace brask::search
