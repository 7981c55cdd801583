#pragma once

#include "sparks/store/spark_bundles.h"

namespace brask {

// Reads a bundle and checks all of it. Throws Failure.
ReviewedBundle review_bundle(const std::string& archive);

}  // namespace brask
