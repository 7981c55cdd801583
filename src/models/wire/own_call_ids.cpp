/*
 * Rewrites the ids of calls and results in place. made() files each new id under the one the
 * conversation had, and answered() looks there, so a call has to pass through before its result.
 */
#include "models/wire/own_call_ids.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

bool is_id_character(char32_t c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-';
}

std::string made_plain(const std::string& id, std::size_t stem_size) {
  std::string stem;
  for (const char32_t c : characters_of(first_characters(id, stem_size))) {
    stem += is_id_character(c) ? static_cast<char>(c) : '_';
  }
  // For a stem of nothing but "_" the search gives npos, and min() turns that into the whole size.
  stem.erase(0, std::min(stem.size(), stem.find_first_not_of('_')));
  // With an empty stem npos + 1 wraps to 0, so it stays empty.
  stem.resize(stem.find_last_not_of('_') + 1);
  return (stem.empty() ? "call" : stem) + "_" + sha256_hex(id, 12);
}

}  // namespace

std::string plain_call_id(const std::string& id) {
  const auto is_plain = [](char c) { return is_id_character(c) || c == '_'; };
  if (!id.empty() && id.size() <= 64 && std::ranges::all_of(id, is_plain)) return id;
  return made_plain(id, 48);
}

std::string short_call_id(const std::string& id) {
  return id.size() <= 40 ? id : made_plain(id, 24);
}

void OwnCallIds::made(Json& id) {
  const std::string written(id.text().value_or(""));
  const auto formed = [&](const std::string& it) {
    if (form_ == Form::plain) return plain_call_id(it);
    return form_ == Form::brief ? short_call_id(it) : it;
  };
  std::string own = formed(written);
  // A second "a" becomes "a_2"; a third finds that taken too and gets "a_3".
  for (int again = 2; !taken_.insert(own).second; ++again) {
    own = formed(written + "_" + std::to_string(again));
  }
  if (own != written) id = own;
  calls_[written].open.push_back(std::move(own));
}

void OwnCallIds::answered(Json& id) {
  const auto found = calls_.find(std::string(id.text().value_or("")));
  if (found == calls_.end()) return;
  auto& [open, last] = found->second;
  // Once each call has its result, a further one gets the last id again.
  if (!open.empty()) {
    last = std::move(open.front());
    open.pop_front();
  }
  if (last != found->first) id = last;
}

}  // namespace brask
