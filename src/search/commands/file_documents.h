// An index of files as they lie in a directory: which document a file is, and a whole index of
// them at once.
#pragma once

#include <cstdint>
#include <filesystem>

#include "search/files/repository_files.h"
#include "search/index/index_document.h"

namespace brask::search {

// Without links; a path that leads nowhere stays as it is.
std::filesystem::path canonical_or_same(const std::filesystem::path& path);

// Where the index of a repository lies when nobody says anything else.
std::filesystem::path default_index(const std::filesystem::path& repo);

// All throw AppError.
DocKey key_of(const std::filesystem::path& repo, const std::filesystem::path& file);
IndexDocument read_document(const std::filesystem::path& repo, const std::filesystem::path& file);

// Indexes every text file that `files` lets through, in place of all that the index held. Gives
// their number. Nobody else may write to the index meanwhile.
std::uint32_t build_file_index(const std::filesystem::path& repo,
                               const std::filesystem::path& index, const ScanOptions& files);

}  // namespace brask::search
