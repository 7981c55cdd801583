#include "base/rpc/request_order.h"

#include <algorithm>

#include "base/failure.h"
#include "base/rpc/call.h"
#include "base/text/trim.h"

namespace brask {

namespace {

const Json& member_at(const Json& value, std::string_view path) {
  const std::size_t dot = path.find('.');
  const Json& member = value[path.substr(0, dot)];
  return dot == std::string_view::npos ? member : member_at(member, path.substr(dot + 1));
}

// A text that is the same for requests about the same. Names that nobody has given don't count, so
// it doesn't matter by which of its names a member comes.
std::string key_of(const Taking& taking, const Json& params) {
  std::string key(taking.subject);
  for (const std::string_view name : taking.members) {
    if (name.empty()) break;
    const Json& value = member_at(request_in(params), name);
    if (value.is_null()) continue;
    key += '\0';
    key += value.text() ? std::string(trim(*value.text())) : write_json(value);
  }
  return key;
}

// Behind one that hangs. Whoever reads no keys, and a chat that can't be opened, would else fill
// the places of all requests.
constexpr auto kLongestTelling = std::chrono::seconds(30);
constexpr auto kLongestTyping = std::chrono::seconds(1);

}  // namespace

RequestOrder::Turn::Turn(RequestOrder& order, Taking::Order kind, const std::string& key)
    : order_(order), kind_(kind), key_(key) {
  (*order_.lines_.lock())[key_].push_back(this);
}

RequestOrder::Turn::~Turn() {
  {
    const auto lines = order_.lines_.lock();
    const auto line = lines->find(key_);
    line->second.remove(this);
    if (line->second.empty()) lines->erase(line);
  }
  order_.changed_.notify();
}

void RequestOrder::Turn::begin() {
  const bool saves = kind_ == Taking::Order::saving;
  if (wait_any(*this, at(saves ? after(order_.patience_) : kNever)).index() == 0) return;
  throw Failure(
      "Nothing was changed: an earlier change of the same still goes on. Try again when it has "
      "ended.");
}

// Who is only slow isn't overtaken: his time begins when he does.
Deadline RequestOrder::Turn::may_begin(const Line& line) const {
  Deadline latest = Deadline::min();
  for (const Turn* earlier : line) {
    if (earlier == this) break;
    if (kind_ == Taking::Order::saving || earlier->began_ == kNever) return kNever;
    latest = std::max(latest, earlier->began_ + (kind_ == Taking::Order::typing ? kLongestTyping
                                                                                : kLongestTelling));
  }
  return latest;
}

std::optional<std::monostate> RequestOrder::Turn::try_take() {
  {
    const auto lines = order_.lines_.lock();
    const Deadline now = Clock::now();
    if (may_begin(lines->at(key_)) > now) return std::nullopt;
    began_ = now;
  }
  order_.changed_.notify();
  return std::monostate();
}

Wake RequestOrder::Turn::wake() const {
  return {.signal = &order_.changed_, .at = may_begin(order_.lines_.lock()->at(key_))};
}

std::unique_ptr<RequestOrder::Turn> RequestOrder::line_up(const Taking& taking,
                                                          const Json& params) {
  if (taking.order == Taking::Order::none) return nullptr;
  return std::make_unique<Turn>(*this, taking.order, key_of(taking, params));
}

}  // namespace brask
