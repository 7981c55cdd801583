#include "base/rpc/request_order.h"

#include <algorithm>
#include <utility>

#include "base/failure.h"
#include "base/files/is_within.h"
#include "base/rpc/call.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

const Json& member_at(const Json& value, std::string_view path) {
  const std::size_t dot = path.find('.');
  const Json& member = value[path.substr(0, dot)];
  return dot == std::string_view::npos ? member : member_at(member, path.substr(dot + 1));
}

// A text that is the same for requests about the same. Names that nobody has given don't count, so
// it doesn't matter by which of its names a member comes.
std::string key_of(std::string_view subject, const Taking::Names& members, const Json& params) {
  std::string key(subject);
  for (const std::string_view name : members) {
    if (name.empty()) break;
    const Json& value = member_at(request_in(params), name);
    if (value.is_null()) continue;
    key += '\0';
    key += value.text() ? std::string(trim(*value.text())) : write_json(value);
  }
  return key;
}

// Nobody knows where a workspace is that is only named by its id, so that is anywhere.
std::vector<fs::path> paths_in(const Taking::Names& members, const Json& params) {
  std::vector<fs::path> paths;
  const auto add = [&](const Json& value) {
    const auto path = value.text();
    if (path && path->starts_with('/')) paths.emplace_back(directory_without_slashes(*path));
  };
  for (const std::string_view name : members) {
    if (name.empty()) break;
    const Json& value = member_at(request_in(params), name);
    add(value);
    if (const JsonArray* list = value.array()) std::ranges::for_each(*list, add);
  }
  if (paths.empty() && !members[0].empty()) paths.emplace_back("/");
  return paths;
}

// Where a path leads, also when nothing is there yet.
fs::path place_of(const fs::path& path, Taking::Whole whole) {
  std::error_code error;
  fs::path place = fs::weakly_canonical(path, error);
  if (error) place = path.lexically_normal();
  return whole ? fs::path(whole(place)) : place;
}

bool any_pair(const std::vector<fs::path>& some, const std::vector<fs::path>& others, auto is) {
  return std::ranges::any_of(some, [&](const fs::path& one) {
    return std::ranges::any_of(others, [&](const fs::path& other) { return is(one, other); });
  });
}

// Behind one that hangs. Whoever reads no keys, and a chat that can't be opened, would else fill
// the places of all requests.
constexpr auto kLongestTelling = std::chrono::seconds(30);
constexpr auto kLongestTyping = std::chrono::seconds(1);
// For the paths of an earlier one. On a disk that doesn't answer they count as they are written.
constexpr auto kLongestLook = std::chrono::seconds(1);

}  // namespace

RequestOrder::Turn::Turn(RequestOrder& order, const Taking& taking, const Json& params)
    : order_(order),
      kind_(taking.order),
      key_(taking.subject.empty() ? "" : key_of(taking.subject, taking.members, params)),
      follows_(taking.follows),
      changes_files_(taking.changes_files),
      whole_(taking.whole),
      paths_(paths_in(taking.files, params)),
      knows_places_(paths_.empty()) {
  order_.turns_.lock()->push_back(this);
}

RequestOrder::Turn::~Turn() {
  order_.turns_.lock()->remove(this);
  order_.changed_.notify();
}

void RequestOrder::Turn::begin() {
  if (!knows_places_) {
    Paths places;
    for (const fs::path& path : paths_) places.push_back(place_of(path, whole_));
    {
      const auto turns = order_.turns_.lock();
      paths_ = std::move(places);
      knows_places_ = true;
    }
    order_.changed_.notify();
  }
  if (kind_ != Taking::Order::saving && kind_ != Taking::Order::leaving) {
    wait_for(*this);
    return;
  }
  // Each of those before it has its time from when it begins, so a long line of quick ones is none
  // that hangs.
  const Deadline least = after(order_.patience_);
  const auto limit = [&] {
    Deadline latest = least;
    const auto turns = order_.turns_.lock();
    for (const Turn* earlier : *turns) {
      if (earlier == this) break;
      const bool has_begun = earlier->began_ != kNever;
      if ((has_begun && earlier->kind_ == Taking::Order::leaving) || !has_to_follow(*earlier)) {
        continue;
      }
      const Deadline from = has_begun                ? earlier->began_
                            : earlier->knows_places_ ? Clock::now()
                                                     : earlier->came_;
      latest = std::max(latest, from + order_.patience_);
    }
    return latest;
  };
  for (Deadline until = least; until > Clock::now(); until = limit()) {
    if (wait_any(*this, at(until)).index() == 0) return;
  }
  throw Failure(
      "Nothing was changed: an earlier change of the same still goes on. Try again when it has "
      "ended.");
}

bool RequestOrder::Turn::has_to_follow(const Turn& earlier) const {
  if (!key_.empty() && key_ == earlier.key_) return true;
  if (!follows_.empty() && follows_ == earlier.key_) return true;
  if (earlier.changes_files_ && any_pair(paths_, earlier.paths_, [](auto& one, auto& other) {
        return is_within(one, other) || is_within(other, one);
      })) {
    return true;
  }
  return whole_ && whole_ == earlier.whole_ &&
         any_pair(paths_, earlier.paths_, [](auto& one, auto& other) {
           return one == other || one == "/" || other == "/";
         });
}

// As long as nobody knows where the paths of the earlier one lead.
bool RequestOrder::Turn::may_have_to_follow(const Turn& earlier) const {
  return !earlier.knows_places_ && !paths_.empty() &&
         (earlier.changes_files_ || (whole_ && whole_ == earlier.whole_));
}

// Who is only slow isn't overtaken: his time begins when he does.
Deadline RequestOrder::Turn::may_begin(const std::list<Turn*>& turns) const {
  using enum Taking::Order;
  Deadline latest = Deadline::min();
  for (const Turn* earlier : turns) {
    if (earlier == this) break;
    const bool has_begun = earlier->began_ != kNever;
    if (has_begun && earlier->kind_ == leaving) continue;
    if (!has_to_follow(*earlier)) {
      if (may_have_to_follow(*earlier)) latest = std::max(latest, earlier->came_ + kLongestLook);
      continue;
    }
    if (kind_ == saving || kind_ == leaving || !has_begun) return kNever;
    latest =
        std::max(latest, earlier->began_ + (kind_ == typing ? kLongestTyping : kLongestTelling));
  }
  return latest;
}

std::optional<std::monostate> RequestOrder::Turn::try_take() {
  {
    const auto turns = order_.turns_.lock();
    const Deadline now = Clock::now();
    if (may_begin(*turns) > now) return std::nullopt;
    began_ = now;
  }
  order_.changed_.notify();
  return std::monostate();
}

Wake RequestOrder::Turn::wake() const {
  return {.signal = &order_.changed_, .at = may_begin(*order_.turns_.lock())};
}

std::unique_ptr<RequestOrder::Turn> RequestOrder::line_up(const Taking& taking,
                                                          const Json& params) {
  if (taking.order == Taking::Order::none) return nullptr;
  return std::make_unique<Turn>(*this, taking, params);
}

}  // namespace brask
