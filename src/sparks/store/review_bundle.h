// What comes in a bundle, looked at before anything of it is installed.
#pragma once

#include "sparks/store/spark_bundles.h"

namespace brask {

// Reads a bundle and checks all of it. Throws Failure.
ReviewedBundle review_bundle(const std::string& archive);

// The Spark that a bundle makes, with all the rights that it asks for, for a place in the store.
// Throws Failure when it would need more than an imported one gets.
SparkRecord spark_from(const ReviewedBundle& bundle, const std::filesystem::path& directory);

// Whether all systems take a file of that name.
bool is_safe_bundle_path(std::string_view path);

// What keeps others from using a bundle that was just written, if anything.
JsonArray faults_of_bundle(const SparkBundle& bundle, const std::string& archive,
                           const std::map<std::string, std::string>& contents);

}  // namespace brask
