#include "sessions/usage/short_pages.h"

#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>

#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

void put(std::string& bytes, const auto& value) {
  using Value = std::decay_t<decltype(value)>;
  if constexpr (std::is_same_v<Value, std::string>) {
    put(bytes, value.size());
    bytes += value;
  } else if constexpr (requires { value.has_value(); }) {
    put(bytes, value.has_value());
    if (value) put(bytes, *value);
  } else {
    static_assert(std::is_trivially_copyable_v<Value>);
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
}

// Takes what `put` has written from the beginning of `bytes`, whose sum was right.
void take(std::string_view& bytes, auto& value) {
  using Value = std::decay_t<decltype(value)>;
  if constexpr (std::is_same_v<Value, std::string>) {
    std::size_t size = 0;
    take(bytes, size);
    value = bytes.substr(0, size);
    bytes.remove_prefix(size);
  } else if constexpr (requires { value.has_value(); }) {
    bool is_there = false;
    take(bytes, is_there);
    value.reset();
    if (is_there) take(bytes, value.emplace());
  } else {
    std::memcpy(&value, bytes.data(), sizeof value);
    bytes.remove_prefix(sizeof value);
  }
}

// Which state of the page it is, and the names and types of the members: what another version has
// written isn't taken for ours.
std::string heading(const fs::path& page) {
  auto stamp = json_file_stamp(page);
  if (!stamp) return {};
  stamp->device = 0;  // the same disk may have another number when the machine has started again
  std::string bytes;
  put(bytes, *stamp);
  const auto member = [&](const char* name, const auto& value, const auto&...) {
    bytes += name;
    put(bytes, typeid(value).hash_code());
  };
  const StoredTokenUsageRecord record;
  StoredTokenUsageRecord::fields(member, record);
  return bytes;
}

fs::path place_of(const fs::path& page) { return page.parent_path() / ".short" / page.stem(); }

std::string sum_of(std::string_view bytes) {
  std::string sum;
  put(sum, std::hash<std::string_view>()(bytes));
  return sum;
}

}  // namespace

std::optional<std::vector<StoredTokenUsageRecord>> read_short_form(const fs::path& page) {
  const std::string wanted = heading(page);
  const std::string text = readable_file(place_of(page)).value_or("");
  std::string_view bytes = text;
  const std::string sum(bytes.substr(0, sizeof(std::size_t)));
  bytes.remove_prefix(sum.size());
  if (wanted.empty() || !bytes.starts_with(wanted) || sum != sum_of(bytes)) return std::nullopt;
  bytes.remove_prefix(wanted.size());
  std::vector<StoredTokenUsageRecord> records;
  records.reserve(512);  // as many as a full page has
  StoredTokenUsageRecord record;
  const auto member = [&](const char*, auto& value, const auto&...) {
    bool has_changed = false;
    take(bytes, has_changed);
    if (has_changed) take(bytes, value);
  };
  while (!bytes.empty()) {
    StoredTokenUsageRecord::fields(member, record);
    records.push_back(record);
  }
  return records;
}

// Of each record only what differs from the one before.
void keep_short_form(const fs::path& page, const std::vector<StoredTokenUsageRecord>& records) {
  std::string bytes = heading(page);
  // Nor has anybody written it since it was read.
  std::error_code error;
  const auto written = fs::last_write_time(page, error);
  if (error || written + std::chrono::hours(24) > fs::file_time_type::clock::now()) return;
  std::vector<std::string> before;
  for (const StoredTokenUsageRecord& record : records) {
    std::size_t at = 0;
    const auto member = [&](const char*, const auto& value, const auto&...) {
      std::string now;
      put(now, value);
      const bool is_first = at == before.size();
      if (is_first) before.emplace_back();
      const bool has_changed = is_first || before[at] != now;
      put(bytes, has_changed);
      if (has_changed) bytes += now;
      before[at++] = std::move(now);
    };
    StoredTokenUsageRecord::fields(member, record);
  }
  try {
    fs::create_directory(place_of(page).parent_path());
    replace_file(place_of(page), sum_of(bytes) + bytes, {.mode = kOwnerOnly, .may_be_lost = true});
  } catch (const std::system_error&) {  // it can be made anew
  }
}

}  // namespace brask
