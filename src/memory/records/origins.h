// Origins: in which turns of chats something was remembered. When the user takes such a turn back,
// that is set aside; with the turn it comes again.
#pragma once

#include <map>
#include <string>

#include "base/json/record.h"

namespace brask {

struct Origins {
  struct Turn {
    std::string session;
    std::string turn;
    static void fields(auto& f, auto& it) {
      f("session", it.session, required);
      f("turn", it.turn, required);
    }
  };
  std::map<std::string, Turn> entries;  // by their ids
  static void fields(auto& f, auto& it) { f("entries", it.entries, required); }
};

}  // namespace brask
