// compile_page: the one document that the application shows of a Spark, made of its source.
#pragma once

#include <filesystem>
#include <string>

#include "sparks/records/spark.h"

namespace brask {

struct PageSettings {
  std::string app_id;
  std::string app_data_dir;
  std::string workspace_dir;  // empty when there is none
};

// Throws Failure when the source makes no page. A reviewed Spark has no worker and no modules, and
// its page reaches nothing.
std::string compile_page(const SparkSource& source, const SparkPermissions& permissions,
                         const PageSettings& settings, bool is_reviewed);

// The page of a stored Spark, whose files are in the directory.
std::string compile_spark_page(const SparkRecord& spark, const std::filesystem::path& directory);

}  // namespace brask
