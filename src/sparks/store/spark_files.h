// The files in a Spark's directory, none of which is reached through a link.
#pragma once

#include <sys/stat.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/files/replace_file.h"

namespace brask {

struct UnsafeSparkPath : Failure {
  explicit UnsafeSparkPath(std::string_view path);
};

enum class SparkEntry { missing, file, directory };

// What is there under a relative name. Throws UnsafeSparkPath for a link on the way, for what is
// neither file nor directory, and for names that may not be.
SparkEntry inspect_spark_entry(const std::filesystem::path& directory, std::string_view name);

// The whole file; nothing when there is none. Throws Failure when it is larger than `largest`: a
// page that may write files can fill them without end.
std::optional<std::string> read_spark_file(const std::filesystem::path& directory,
                                           std::string_view name, std::size_t largest = 1 << 30);

// Replaces it, and makes its directories when they are missing.
void write_spark_file(const std::filesystem::path& directory, std::string_view name,
                      std::string_view bytes, ReplaceOptions options = {});

}  // namespace brask
