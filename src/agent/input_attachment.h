// What travels with a message to an agent: an image, a file, a reference.
#pragma once

#include <map>
#include <string>

#include "base/json/record.h"

namespace brask {

struct AgentInputAttachment {
  std::string kind;
  std::string id;
  std::map<std::string, Json> metadata;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind, required);
    f("id", it.id, required);
    f("metadata", it.metadata, omit_if(it.metadata.empty()));
  }
};

}  // namespace brask
