// For the .cpp of each record that has ReadableItems.
#pragma once

#include "base/json/readable_items.h"
#include "base/json/record_code.h"

namespace brask {

template <class T>
struct JsonForm<ReadableItems<T>> {
  static ReadableItems<T> read(JsonInput& in) {
    ReadableItems<T> items;
    // Each item is read as plain Json first, so one that fails as a T is still whole and can be
    // kept. Errors from reading the list itself are not caught here.
    for (Json& item : JsonForm<std::vector<Json>>::read(in)) {
      try {
        items.push_back(from_json<T>(item));
      } catch (const JsonError&) {
        items.unreadable.push_back(std::move(item));
      }
    }
    return items;
  }
  static void write(JsonOutput& out, const ReadableItems<T>& items) {
    out.begin(Json::Kind::array);
    for (const T& item : items) JsonForm<T>::write(out, item);
    // Order may change: [a, x, b] with x unreadable becomes [a, b, x].
    for (const Json& item : items.unreadable) out.value(item);
    out.end();
  }
};

}  // namespace brask
