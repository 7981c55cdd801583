// search_in_parts: searches one large file on all processors, without ever having all of it in
// memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "search/query/text_file.h"
#include "search/text/text_search.h"

namespace brask::search {

// Finds what search.search() finds in the whole text. A part is about so many bytes, and always
// whole lines. UTF-16, and matches across lines, do need the whole text, and one thread.
//
// Throws AppError if the file can't be read, and Cancelled soon after a cancel.
SearchedText search_in_parts(TextSearch& search, const TextFile& file, std::uint64_t limit,
                             std::size_t part_size = 1 << 20);

}  // namespace brask::search
