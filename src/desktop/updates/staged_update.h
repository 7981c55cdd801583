// A package of the application that waits to be installed: in "staged" beside a record about it.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// The digest that a SHA256SUMS.txt gives for a file, in lower case. Nothing when it gives none, or
// none that one can trust.
std::optional<std::string> find_checksum(std::string_view checksums, std::string_view file);

// The name under which a package may be kept. Throws Failure for one that could lead elsewhere.
std::string package_file_name(const std::string& name);

// What the application does with a package of that name: {"artifactKind", "applyMode"}.
Json classify_package(std::string_view name);

std::filesystem::path staged_directory(const std::filesystem::path& updates);

// The record of a package that is there whole and newer than what is installed, or null. One that
// has been installed is removed. `installed` is a release's tag or a version.
Json load_staged(const std::filesystem::path& updates, const std::string& installed);

// Puts the record and the package in the place of what was staged before. The package is moved.
// Throws Failure.
void stage(const std::filesystem::path& updates, const std::filesystem::path& package,
           const Json& record);

// Reads the package once more. Gives the record as the application gets it; throws Failure when
// the package isn't what the record says.
Json verify_staged(const std::filesystem::path& updates, const Json& record);

}  // namespace brask
