// The Sparks that we bring along.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sparks/store/spark_store.h"

namespace brask {

struct BuiltInSpark {
  std::string_view id;
  std::uint32_t version = 1;  // unlike that in the metadata, this one may never go down
  std::string_view metadata;
  std::string_view html;
  std::string_view css;
  std::string ui_js;
  std::string_view worker_js = "module.exports = {};\n";
};
const std::vector<BuiltInSpark>& built_in_sparks();

// Puts the Spark among the user's, unless that version is there already or he has deleted it. Where
// he has made it his own he is only offered the update, if he hasn't declined it. Says whether the
// Spark has changed. Throws Failure when that can't be done; the next start tries again.
bool install_built_in(const SparkStore& store, const BuiltInSpark& built_in);

}  // namespace brask
