// OwnCallIds: gives each call of a conversation an id of its own. Some services begin anew
// with their ids in every reply, and others refuse a conversation in which one comes twice.
#pragma once

#include <deque>
#include <map>
#include <set>
#include <string>

#include "base/json/json.h"

namespace brask {

// The id itself if it has nothing but letters, digits, "_" and "-", and no more than 64 of them.
// Else one like that, always the same.
std::string plain_call_id(const std::string& id);
// The id itself if it has no more than 40 characters, which all take. Else a plain one, always the
// same.
std::string short_call_id(const std::string& id);

// Takes calls and results in the order of the conversation. What stood in front of a call
// doesn't change with what comes later, so caches stay good.
class OwnCallIds {
 public:
  enum class Form { any, brief, plain };  // the last two as above
  explicit OwnCallIds(Form form = Form::any) : form_(form) {}

  void made(Json& id);
  // Of several calls with an id, the first that has no result yet.
  void answered(Json& id);

 private:
  struct Calls {
    std::deque<std::string> open;
    std::string last;
  };

  Form form_;
  std::map<std::string, Calls> calls_;  // by the id that stands in the conversation
  std::set<std::string> taken_;
};

}  // namespace brask
