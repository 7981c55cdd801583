// Origins: in which turns of chats something was remembered. When the user takes such a turn back,
// that is set aside, unless another turn tells it as well; with the turn it comes again.
#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct Origins {
  struct Turn {
    std::string session;
    std::string turn;
    // When the user has gone back to before the turn: the undo of that, and whether he has used it.
    std::string undo = {};
    bool is_back = false;
    std::vector<Turn> others = {};  // that tell it as well

    // Whether that holds for this one or any other.
    bool any(const auto& holds) const { return holds(*this) || std::ranges::any_of(others, holds); }

    static void fields(auto& f, auto& it) {
      f("session", it.session, required);
      f("turn", it.turn, required);
      f("undo", it.undo, omit_if(it.undo.empty()));
      f("isBack", it.is_back, omit_if(!it.is_back));
      f("others", it.others, omit_if(it.others.empty()));
    }
  };
  std::map<std::string, Turn> entries;  // by their ids
  static void fields(auto& f, auto& it) { f("entries", it.entries, required); }
};

}  // namespace brask
