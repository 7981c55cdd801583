// The sessions in which agents work for Sparks: a directory each, bound to one workspace for good.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "sparks/store/spark_store.h"

namespace brask {

struct SparkAgentSession {
  std::string id;
  std::filesystem::path workspace;
  std::filesystem::path directory;
  bool created = false;
};

// The session that the parameters name, or a new one. `sessions` are the directories that hold
// those of the Spark, and a new one gets into the first. A new one that is asked for by itself has
// to say which directory of the Spark it works in. Throws Failure.
SparkAgentSession open_agent_session(const SparkStore& store,
                                     const std::vector<std::filesystem::path>& sessions,
                                     const std::string& spark, const Json& params,
                                     bool asked_for_itself);

}  // namespace brask
