// Streams of events that one device lets others read, page by page.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// Asks for the records of one turn of a session, as they are at one moment.
struct TurnHistoryRequest {
  std::uint32_t version = 1;
  std::optional<std::uint64_t> before_turn;
  std::optional<std::string> snapshot_id;
  std::uint64_t offset = 0;  // from the second part on
  std::optional<std::uint64_t> max_bytes;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("before_turn", it.before_turn);
    f("snapshot_id", it.snapshot_id);
    f("offset", it.offset);
    f("max_bytes", it.max_bytes);
  }
};

struct StreamReadRequest {
  std::string stream_id;
  std::optional<std::string> subscription_id;
  std::optional<std::uint64_t> after;   // forward from there
  std::optional<std::uint64_t> before;  // or back
  std::optional<std::uint64_t> epoch;   // that the reader has seen
  std::optional<std::uint64_t> limit;
  bool subscribe = false;
  std::optional<TurnHistoryRequest> turn_history;

  static void fields(auto& f, auto& it) {
    f("stream_id", it.stream_id, required);
    f("subscription_id", it.subscription_id);
    f("after", it.after);
    f("before", it.before);
    f("epoch", it.epoch);
    f("limit", it.limit, usize);
    f("subscribe", it.subscribe);
    f("turn_history", it.turn_history);
  }
};

struct HostStreamEvent {
  std::uint64_t seq = 0;
  std::string event;
  Json payload;

  static void fields(auto& f, auto& it) {
    f("seq", it.seq, required);
    f("event", it.event, required);
    f("payload", it.payload, required);
  }
};

struct TurnHistoryPage {
  std::uint32_t version = 0;
  std::string snapshot_id;
  std::optional<std::string> turn_id;  // nothing: there is no such turn
  std::uint64_t record_count = 0;      // in all parts
  std::uint64_t offset = 0;
  std::optional<std::uint64_t> next_offset;
  std::optional<std::uint64_t> before_turn;  // leads to the turn before

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("snapshot_id", it.snapshot_id, required);
    f("turn_id", it.turn_id, null_when_absent);
    f("record_count", it.record_count, required);
    f("offset", it.offset, required);
    f("next_offset", it.next_offset, null_when_absent);
    f("before_turn", it.before_turn, null_when_absent);
  }
};

struct StreamPage {
  std::string stream_id;
  std::uint64_t epoch = 0;  // changes when the stream begins anew
  std::vector<HostStreamEvent> events;
  bool has_more = false;         // in the direction of the request
  std::uint64_t cursor = 0;      // the newest event that there ever was
  std::uint64_t oldest_seq = 0;  // that is still there
  bool truncated = false;
  std::optional<std::uint64_t> evicted_through;
  std::optional<TurnHistoryPage> turn_history;

  static void fields(auto& f, auto& it) {
    f("stream_id", it.stream_id, required);
    f("epoch", it.epoch, required);
    f("events", it.events, required);
    f("has_more", it.has_more, required);
    f("cursor", it.cursor, required);
    f("oldest_seq", it.oldest_seq, required);
    f("truncated", it.truncated, required);
    f("evicted_through", it.evicted_through);
    f("turn_history", it.turn_history);
  }
};

// The stream with news of a host as a whole. Others have the id of a session.
inline constexpr std::string_view kHostCatalog = "@host/catalog";

}  // namespace brask
