/*
 * Makes, copies, compares and drops JSON values, and looks up members by name. The kind of a value
 * tells how its bytes are read: as a plain value, a short text, or a pointer to a text, array or
 * object on the heap that this value alone owns. Copying therefore duplicates what the pointer
 * leads to, and release() frees it. An object relies on its vector being sorted by name without
 * repeats: of() and member() keep it so, and find() needs it for its binary search.
 */
#include "base/json/json.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "base/text/utf8.h"

namespace brask {

// Arrays and objects come through here too, with their pointer as the number. held() reads it back
// from the same place, byte 6.
Json::Json(Kind kind, std::uint64_t value) {
  data_.kind = kind;
  std::memcpy(data_.bytes.data() + 6, &value, sizeof value);
}

Json::Json(double number) {
  if (!std::isfinite(number)) return;
  data_.kind = Kind::real;
  std::memcpy(data_.bytes.data() + 6, &number, sizeof number);
}

Json::Json(std::string_view text) {
  *this = is_utf8(text) ? valid_text(text) : valid_text(to_utf8(text));
}

Json Json::valid_text(std::string_view text) {
  Json json;
  json.data_.kind = Kind::text;
  // 14 bytes still stand inside, 15 go to the heap. A short size is thus at most 14 and can't be
  // mistaken for kLong.
  if (text.size() <= json.data_.bytes.size()) {
    json.data_.size = static_cast<std::uint8_t>(text.size());
    text.copy(json.data_.bytes.data(), text.size());  // takes an empty view, unlike memcpy
    return json;
  }
  if (text.size() > std::numeric_limits<std::uint32_t>::max()) {
    throw std::length_error("A JSON text has at most 4 GiB");
  }
  const auto length = static_cast<std::uint32_t>(text.size());
  char* const copy = new char[text.size()];
  std::memcpy(copy, text.data(), text.size());
  // Set only after the allocation. If new throws, the size is still 0, and the destructor sees a
  // short text with nothing to free.
  json.data_.size = kLong;
  std::memcpy(json.data_.bytes.data() + 2, &length, sizeof length);
  std::memcpy(json.data_.bytes.data() + 6, &copy, sizeof copy);
  return json;
}

Json::Json(JsonArray items)
    : Json(Kind::array, reinterpret_cast<std::uintptr_t>(new JsonArray(std::move(items)))) {}

Json::Json(JsonObject members)
    : Json(Kind::object, reinterpret_cast<std::uintptr_t>(new JsonObject(std::move(members)))) {}

Json::Json(Members members) : Json(JsonObject(members)) {}

// Arrays and objects are copied, freed and compared one after the other, never one
// within the other: however deep a value is, the stack stays small.

Json::Json(const Json& other) : Json() {
  // Pairs of a container still to be copied and the place for it, which stays null until its turn.
  // Json() has already completed, so if an allocation throws on the way, the destructor frees what
  // was copied so far.
  std::vector<std::pair<const Json*, Json*>> rest;
  const auto copy = [&rest](const Json& from, Json& to) {
    if (from.kind() < Kind::text) {
      to.data_ = from.data_;
    } else if (from.kind() == Kind::text) {
      to = valid_text(from.text_view());
    } else {
      rest.emplace_back(&from, &to);
    }
  };
  copy(other, *this);
  while (!rest.empty()) {
    const auto [from, to] = rest.back();
    rest.pop_back();
    if (const JsonArray* items = from->array()) {
      *to = JsonArray(items->size());
      for (std::size_t at = 0; at < items->size(); ++at) copy((*items)[at], (*to->array())[at]);
    } else {
      *to = JsonObject();
      auto& members = to->object()->members_;
      // rest keeps pointers to the values placed here. Without the reserve, a growing vector would
      // move them and leave those pointers dangling. Arrays get their full size at once for the
      // same reason.
      members.reserve(from->object()->size());
      for (const auto& [name, value] : *from->object()) {
        copy(value, members.emplace_back(JsonMember{name, Json()}).value);
      }
    }
  }
}

void Json::release() {
  if (kind() == Kind::text) {
    if (data_.size == kLong) delete[] held<char*>();
    return;
  }
  // Containers taken out of their parents, waiting to be freed. Each parent has null in their
  // place when it is deleted, so its destructors go no deeper. For [[1],{"a":[2]}] the outer array
  // goes first, then the object, then [2], and [1] last.
  std::vector<Data> rest;
  const auto take = [&rest](Json& value) {
    if (value.kind() >= Kind::array) rest.push_back(std::exchange(value.data_, Data()));
  };
  for (Json next = std::move(*this);; rest.pop_back()) {
    if (JsonArray* items = next.array()) {
      for (Json& item : *items) take(item);
      delete items;
    } else {
      for (auto& [name, value] : *next.object()) take(value);
      delete next.object();
    }
    // The old pointer was deleted above, so it is overwritten, not released. The loop's pop_back()
    // then drops the entry taken over here; at the end null is left, and next has nothing to free.
    next.data_ = rest.empty() ? Data() : rest.back();
    if (rest.empty()) return;
  }
}

bool Json::operator==(const Json& other) const {
  std::vector<std::pair<const Json*, const Json*>> rest;
  const auto same = [&rest](const Json& a, const Json& b) {
    if (a.kind() != b.kind()) return false;
    // Compared as numbers, not as bits, so 0.0 equals -0.0.
    if (a.kind() == Kind::real) return a.held<double>() == b.held<double>();
    if (a.kind() == Kind::text) return a.text_view() == b.text_view();
    if (a.kind() < Kind::text) return a.held<std::uint64_t>() == b.held<std::uint64_t>();
    // True only for the time being: the loop below compares the contents of the pair later.
    rest.emplace_back(&a, &b);
    return true;
  };
  if (!same(*this, other)) return false;
  while (!rest.empty()) {
    const auto [a, b] = rest.back();
    rest.pop_back();
    const auto same_member = [&same](const JsonMember& one, const JsonMember& two) {
      return one.name == two.name && same(one.value, two.value);
    };
    // same() has checked that both are of one kind, so b is an array whenever a is.
    if (!(a->array() ? std::ranges::equal(*a->array(), *b->array(), same)
                     : std::ranges::equal(*a->object(), *b->object(), same_member))) {
      return false;
    }
  }
  return true;
}

std::optional<bool> Json::boolean() const {
  if (kind() != Kind::boolean) return std::nullopt;
  return held<std::uint64_t>() != 0;
}

std::optional<std::int64_t> Json::integer() const {
  // 18446744073709551615 reads as -1 here but is of kind natural, so it gives nothing.
  const auto number = held<std::int64_t>();
  // A natural number beyond the signed range looks negative here.
  if (kind() == Kind::integer || (kind() == Kind::natural && number >= 0)) return number;
  return std::nullopt;
}

std::optional<std::uint64_t> Json::natural() const {
  if (kind() != Kind::natural) return std::nullopt;
  return held<std::uint64_t>();
}

std::optional<double> Json::number() const {
  switch (kind()) {
    case Kind::integer:
      return static_cast<double>(held<std::int64_t>());
    case Kind::natural:
      // A double holds whole numbers exactly only up to 2^53; beyond that this may round.
      return static_cast<double>(held<std::uint64_t>());
    case Kind::real:
      return held<double>();
    default:
      return std::nullopt;
  }
}

// A short text stands in the value itself, so the view ends when the value is moved, changed or
// dropped.
std::optional<std::string_view> Json::text() const {
  if (kind() != Kind::text) return std::nullopt;
  return text_view();
}

const Json* Json::find(std::string_view name) const {
  const JsonObject* members = object();
  return members ? members->find(name) : nullptr;
}

namespace {

const Json& or_null(const Json* member) {
  // One null shared by all failed lookups. As it outlives them, value["a"]["b"] works even without
  // an "a".
  static const Json null;
  return member ? *member : null;
}

}  // namespace

const Json& Json::operator[](std::string_view name) const { return or_null(find(name)); }

Json* Json::find(std::string_view name) { return object() ? object()->find(name) : nullptr; }

JsonArray* Json::array(std::string_view name) {
  Json* const member = find(name);
  return member ? member->array() : nullptr;
}

JsonObject* Json::object(std::string_view name) {
  Json* const member = find(name);
  return member ? member->object() : nullptr;
}

Json& Json::member(std::string_view name) {
  if (is_null()) *this = JsonObject();
  if (!object()) throw std::logic_error("Only a JSON object has members");
  return object()->member(name);
}

// The value is a parameter of its own, so it stays intact when making the member moves the others.
void Json::set(std::string_view name, Json value) { member(name) = std::move(value); }

Json Json::take(std::string_view name) {
  Json* const member = find(name);
  // The name stays in the object; only its value becomes null.
  return member ? std::exchange(*member, Json()) : Json();
}

namespace {

constexpr auto kName = [](const JsonMember& member) { return std::string_view(member.name); };

// Members of one name stay in their order.
void sort_by_name(std::vector<JsonMember>& members) {
  constexpr std::size_t kFew = 32;
  if (members.size() > kFew) {
    std::ranges::stable_sort(members, {}, kName);
    return;
  }
  // Most objects are small. This needs no memory of its own.
  for (auto it = members.begin(); it != members.end(); ++it) {
    // All before it is sorted already. The rotation puts the member behind those with the same or
    // a smaller name: b, a, b becomes a, b, b with the first b still ahead of the second.
    std::rotate(std::upper_bound(members.begin(), it, kName(*it),
                                 [](auto name, const auto& other) { return name < kName(other); }),
                it, it + 1);
  }
}

}  // namespace

JsonObject::JsonObject(std::initializer_list<std::pair<std::string_view, Json>> members) {
  std::vector<JsonMember> all;
  all.reserve(members.size());
  for (const auto& [name, value] : members) all.push_back({name, value});
  *this = of(std::move(all));
}

JsonObject JsonObject::of(std::vector<JsonMember> members) {
  JsonObject object;
  object.members_ = std::move(members);
  auto& all = object.members_;
  // Looks for a name that isn't smaller than the next one. If there is none, the members are
  // sorted without repeats, which also holds for none or one.
  const auto out_of_order = std::ranges::adjacent_find(all, std::ranges::greater_equal(), kName);
  if (out_of_order == all.end()) return object;
  sort_by_name(all);
  // The place of the last member kept. A later one of the same name overwrites it: b:1, a:2, b:3
  // is sorted to a:2, b:1, b:3, then b:3 moves onto b:1, and the erase cuts off the third place.
  std::size_t kept = 0;
  for (std::size_t at = 1; at < all.size(); ++at) {
    if (all[at].name != all[kept].name) ++kept;
    if (at != kept) all[kept] = std::move(all[at]);
  }
  all.erase(all.begin() + static_cast<std::ptrdiff_t>(kept) + 1, all.end());
  return object;
}

const Json* JsonObject::find(std::string_view name) const {
  const auto at = std::ranges::lower_bound(members_, name, {}, kName);
  return at != members_.end() && kName(*at) == name ? &at->value : nullptr;
}

Json* JsonObject::find(std::string_view name) {
  return const_cast<Json*>(std::as_const(*this).find(name));
}

const Json& JsonObject::operator[](std::string_view name) const { return or_null(find(name)); }

Json& JsonObject::member(std::string_view name) {
  // Most objects are built in order, or read that way.
  if (members_.empty() || kName(members_.back()) < name) {
    return members_.emplace_back(JsonMember{name, Json()}).value;
  }
  // The last name is not smaller than this one, so the search can't end behind the members, and
  // *at exists. Inserting may move members, which ends references given out earlier.
  auto at = std::ranges::lower_bound(members_, name, {}, kName);
  if (kName(*at) != name) at = members_.insert(at, {name, Json()});
  return at->value;
}

void JsonObject::set(std::string_view name, Json value) { member(name) = std::move(value); }

bool JsonObject::erase(std::string_view name) {
  return std::erase_if(members_, [&](const auto& member) { return kName(member) == name; }) > 0;
}

}  // namespace brask
