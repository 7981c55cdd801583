// find_withdrawn: which entries of a scope its files don't say any more.
#pragma once

#include <string>
#include <vector>

#include "memory/files/scope_files.h"
#include "memory/records/withdrawn_fact.h"

namespace brask {

struct ToldBefore {
  std::string id;
  std::string text;
  std::string file;
};
std::vector<WithdrawnFact> find_withdrawn(const ScopeFiles& now,
                                          const std::vector<ToldBefore>& before);

}  // namespace brask
