// Which document of an index a file is.
#pragma once

#include <filesystem>

#include "search/index/index_document.h"

namespace brask::search {

// Where the index of a repository lies when nobody says anything else.
std::filesystem::path default_index(const std::filesystem::path& repo);

// All throw AppError.
DocKey key_of(const std::filesystem::path& repo, const std::filesystem::path& file);
IndexDocument read_document(const std::filesystem::path& repo, const std::filesystem::path& file);

}  // namespace brask::search
