// add_once: puts something at the end of a list that doesn't have it yet.
//
//   for (const Job& job : jobs) add_once(sessions, job.session_id);
#pragma once

#include <algorithm>
#include <utility>

namespace brask {

template <class List, class Item>
void add_once(List& list, Item&& item) {
  if (std::ranges::find(list, item) == list.end()) list.push_back(std::forward<Item>(item));
}

}  // namespace brask
