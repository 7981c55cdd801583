#include "base/rpc/request_order.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "base/failure.h"
#include "base/files/is_within.h"
#include "base/rpc/call.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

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
std::vector<std::string> paths_in(const Taking::Names& members, const Json& params) {
  std::vector<std::string> paths;
  const auto add = [&](const Json& value) {
    const auto path = value.text();
    if (!path || !path->starts_with('/')) return;
    const std::string plain = std::filesystem::path(*path).lexically_normal();
    paths.emplace_back(directory_without_slashes(plain));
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

// Whether a line is about a file at, below or around one of the paths.
bool is_about(const std::string& key, const std::vector<std::string>& paths) {
  constexpr std::string_view kFile("file\0", 5);
  if (!key.starts_with(kFile)) return false;
  const auto file = std::filesystem::path(key.substr(kFile.size())).lexically_normal();
  return std::ranges::any_of(paths, [&](const std::string& path) {
    return is_within(file, path) || is_within(path, file);
  });
}

// Behind one that hangs. Whoever reads no keys, and a chat that can't be opened, would else fill
// the places of all requests.
constexpr auto kLongestTelling = std::chrono::seconds(30);
constexpr auto kLongestTyping = std::chrono::seconds(1);

}  // namespace

// In all lines at once, so that no two turns wait for each other.
RequestOrder::Turn::Turn(RequestOrder& order, Taking::Order kind, std::set<std::string> keys,
                         const std::vector<std::string>& files)
    : order_(order), kind_(kind), keys_(std::move(keys)) {
  const auto lines = order_.lines_.lock();
  for (auto& [key, line] : *lines) {
    if (files.empty() || keys_.contains(key) || !is_about(key, files)) continue;
    watched_.insert(key);
    line.push_back(this);
  }
  for (const std::string& key : keys_) (*lines)[key].push_back(this);
}

RequestOrder::Turn::~Turn() {
  {
    const auto lines = order_.lines_.lock();
    for (const auto* keys : {&keys_, &std::as_const(watched_)}) {
      for (const std::string& key : *keys) {
        const auto line = lines->find(key);
        line->second.remove(this);
        if (line->second.empty()) lines->erase(line);
      }
    }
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
Deadline RequestOrder::Turn::may_begin(const std::map<std::string, Line>& lines) const {
  using enum Taking::Order;
  Deadline latest = Deadline::min();
  for (const auto* keys : {&keys_, &watched_}) {
    for (const std::string& key : *keys) {
      for (const Turn* earlier : lines.at(key)) {
        if (earlier == this) break;
        const bool has_begun = earlier->began_ != kNever;
        if (earlier->watched_.contains(key) || (has_begun && earlier->kind_ == leaving)) continue;
        if (kind_ == saving || !has_begun) return kNever;
        latest = std::max(latest,
                          earlier->began_ + (kind_ == typing ? kLongestTyping : kLongestTelling));
      }
    }
  }
  return latest;
}

std::optional<std::monostate> RequestOrder::Turn::try_take() {
  {
    const auto lines = order_.lines_.lock();
    const Deadline now = Clock::now();
    if (may_begin(*lines) > now) return std::nullopt;
    began_ = now;
  }
  order_.changed_.notify();
  return std::monostate();
}

Wake RequestOrder::Turn::wake() const {
  return {.signal = &order_.changed_, .at = may_begin(*order_.lines_.lock())};
}

std::unique_ptr<RequestOrder::Turn> RequestOrder::line_up(const Taking& taking,
                                                          const Json& params) {
  if (taking.order == Taking::Order::none) return nullptr;
  std::set<std::string> keys;
  if (!taking.subject.empty()) keys.insert(key_of(taking.subject, taking.members, params));
  if (!taking.other_members[0].empty()) {
    keys.insert(key_of(taking.subject, taking.other_members, params));
  }
  return std::make_unique<Turn>(*this, taking.order, std::move(keys),
                                paths_in(taking.files, params));
}

}  // namespace brask
