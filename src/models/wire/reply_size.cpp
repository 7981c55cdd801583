#include "models/wire/reply_size.h"

namespace brask {

void ReplySize::add(const Json& value) {
  constexpr std::size_t kValue = 64;  // with what is noted beside it
  add(kValue + value.text().value_or("").size());
  if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) add(item);
  }
  if (const JsonObject* members = value.object()) {
    for (const auto& [name, member] : *members) add(member);
  }
}

}  // namespace brask
