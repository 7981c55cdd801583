// atomic_write_json: for JSON files that people may open, with two spaces a level
// and a line feed at the end.
#pragma once

#include <filesystem>
#include <string>

#include "base/files/replace_file.h"
#include "base/json/json.h"

namespace brask {

// Replaces the file, and makes its directory when that is missing. Throws Failure;
// the file is then as it was.
void atomic_write_json(const std::filesystem::path& path, const Json& value,
                       ReplaceOptions options = {});

// The same for text that is JSON already; only the line feed is added.
void atomic_write_serialized(const std::filesystem::path& path, std::string text,
                             ReplaceOptions options = {});

}  // namespace brask
