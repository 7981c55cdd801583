/*
 * Turns session entries into lines of JSON and back. An entry's own members and those of its kind
 * share one object, and the tag under "kind" tells the reader which type to fill. Both directions
 * go through entry_fields and the fields of the kind, so member names are set in one place.
 */
#include "agent/history/session_entry.h"

#include <atomic>
#include <cstdio>

#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

void entry_fields(auto& f, auto& entry) {
  f("id", entry.id, required);
  f("parent_id", entry.parent_id);
  f("timestamp_ms", entry.timestamp_ms, required);
  f("turn_id", entry.turn_id);
}

// The members of an entry and of its kind stand in one object.
template <class Kind>
struct Line {
  static constexpr std::string_view tag = Kind::tag;
  SessionEntry entry;
  Kind kind;

  static void fields(auto& f, auto& it) {
    entry_fields(f, it.entry);
    Kind::fields(f, it.kind);
  }
};

template <class Choice>
struct LineOf;
// Takes the kinds from the variant itself, so one that is added to SessionEntryKind can be read
// without a change here.
template <class... Kinds>
struct LineOf<std::variant<Kinds...>> {
  using Type = Tagged<"kind", Line<Kinds>...>;
};
using AnyLine = LineOf<SessionEntryKind::variant>::Type;

}  // namespace

std::string new_entry_id() {
  static std::atomic<std::uint64_t> made = 0;
  std::array<char, 64> id;
  // The counter tells apart ids that this process makes in the same millisecond, and the piece of
  // a UUID those of different processes. Even with both numbers at 20 characters the id has 52, so
  // it fits.
  std::snprintf(id.data(), id.size(), "e_%013lld_%04llu_%.8s",
                static_cast<long long>(unix_milliseconds()),
                static_cast<unsigned long long>(++made), new_uuid().c_str());
  return id.data();
}

std::string write_entry(const SessionEntry& entry) {
  std::string line;
  TextOutput out(line);
  record::MemberWriter members{out};
  out.begin(Json::Kind::object);
  entry_fields(members, entry);
  std::visit(
      [&]<class Kind>(const Kind& kind) {
        out.name("kind");
        out.text(Kind::tag);
        Kind::fields(members, kind);
      },
      static_cast<const SessionEntryKind::variant&>(entry.kind));
  out.end();
  return line;
}

SessionEntry parse_entry(std::string_view text) {
  TextInput in(text);
  auto any = JsonForm<AnyLine>::read(in);
  in.end();
  return std::visit(
      [](auto&& line) {
        line.entry.kind = std::move(line.kind);
        return std::move(line.entry);
      },
      static_cast<AnyLine::variant&&>(any));
}

}  // namespace brask
