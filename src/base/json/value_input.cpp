/*
 * Offers a Json value that already exists through the same steps as a text being read. next_
 * points at the value whose turn it is, and levels_ holds each open array or object with the
 * number of its entries handed out. Nothing is copied to walk through, so the value must outlive
 * the reading.
 */
#include "base/json/input.h"

namespace brask {

JsonError ValueInput::error(const std::string& fault) const { return JsonError(fault); }

JsonError ValueInput::too_long() const {
  return error("invalid length " + std::to_string(levels_.back().container->array()->size()) +
               ", expected fewer elements in array");
}

JsonInput::Head ValueInput::next() {
  const Json::Kind kind = next_->kind();
  if (kind == Json::Kind::array || kind == Json::Kind::object) {
    levels_.push_back({next_, 0});
    return {kind};
  }
  if (kind == Json::Kind::text) return {kind, {}, *next_->text()};
  return {kind, *next_};
}

bool ValueInput::take_null() { return next_->is_null(); }

bool ValueInput::next_item() {
  // These refer into levels_ and must not be used once the level is popped.
  auto& [container, passed] = levels_.back();
  const JsonArray& items = *container->array();
  if (passed == items.size()) {
    levels_.pop_back();
    return false;
  }
  next_ = &items[passed++];
  return true;
}

std::optional<std::string_view> ValueInput::next_member() {
  auto& [container, passed] = levels_.back();
  const JsonObject& members = *container->object();
  if (passed == members.size()) {
    levels_.pop_back();
    return std::nullopt;
  }
  // Counted on before the value is read, so that coming back from a nested one finds the next
  // member.
  const auto& [name, value] = members.begin()[static_cast<std::ptrdiff_t>(passed++)];
  next_ = &value;
  return name;
}

// Looks the name up directly, so there is no position to restore.
std::optional<Json> ValueInput::ahead(std::string_view name) {
  const Json* member = levels_.back().container->find(name);
  return member ? std::optional(*member) : std::nullopt;
}

}  // namespace brask
