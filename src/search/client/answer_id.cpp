/*
 * Walks the members of the outermost object and stops at "id", so faulty JSON gives nothing only
 * when it comes before the id's end.
 */
#include "search/client/answer_id.h"

#include "base/json/input.h"

namespace brask::search {

std::optional<std::uint64_t> answer_id(std::string_view message) try {
  TextInput in(message);
  if (in.next().kind != Json::Kind::object) return std::nullopt;
  while (const auto name = in.next_member()) {
    if (*name == "id") return in.value().natural();
    in.skip();
  }
  return std::nullopt;
} catch (const JsonError&) {
  return std::nullopt;
}

}  // namespace brask::search
