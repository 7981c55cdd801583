// OwnCallIds: gives each call of a conversation an id of its own. Some services begin anew
// with their ids in every reply, and others refuse a conversation in which one comes twice.
#pragma once

#include <map>
#include <set>
#include <string>

#include "base/json/json.h"

namespace brask {

// Takes calls and results in the order of the conversation. What stood in front of a call
// doesn't change with what comes later, so caches stay good.
class OwnCallIds {
 public:
  void made(Json& id) {
    const std::string written(id.text().value_or(""));
    std::string own = written;
    for (int again = 2; !taken_.insert(own).second; ++again) {
      own = written + "_" + std::to_string(again);
    }
    if (own != written) id = own;
    own_ids_[written] = own;
  }
  void answered(Json& id) const {
    const auto own = own_ids_.find(std::string(id.text().value_or("")));
    if (own != own_ids_.end() && own->first != own->second) id = own->second;
  }

 private:
  std::map<std::string, std::string> own_ids_;  // of the last call with an id
  std::set<std::string> taken_;
};

}  // namespace brask
