// search_file: searches a file however large it is, without ever having much of it in memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "search/query/text_file.h"
#include "search/text/text_search.h"

namespace brask::search {

struct FileParts {
  std::size_t threads = 1;  // that search them at once
  // In bytes, but always whole lines. Larger ones wouldn't stay in the processor's cache, and to
  // get fresh memory for a whole file takes far longer than to search it.
  std::size_t size = 128 << 10;
};

// Finds what search.search() finds in the whole text. UTF-16, and matches across lines, do need
// the whole text, and one thread. `holder` only ever grows, so that it serves for many files.
//
// Throws AppError if the file can't be read, and Cancelled soon after a cancel.
SearchedText search_file(TextSearch& search, const TextFile& file, std::uint64_t limit,
                         std::string& holder, FileParts parts = {});

}  // namespace brask::search
