// Taking: what a command says, where it is registered, of how its requests are taken.
//
//   router.add("notes_list", handler);                         // beside all others
//   router.add("notes_save", saves("note", {"id"}), handler);  // after others that save that one
//   router.add("notes_cancel_export", urgent(), handler);
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <string_view>

namespace brask {

struct Taking {
  // Up to the first that is empty.
  using Names = std::array<std::string_view, 12>;

  // Requests about the same go one after the other, as they came. Behind one that hangs, the next
  // waits for a while, and then:
  enum class Order {
    none,
    saving,   // is refused, since the older one would win in the end
    telling,  // goes on
    typing,   // goes on, after a moment only
    leaving,  // is refused as well, but once it has begun nobody waits for it
  };
  Order order = Order::none;
  // What the requests are about, which commands may share; and the members of the parameters that
  // say which one, by all their names. "turn.id" is the member "id" of the member "turn".
  std::string_view subject = {};
  Names members = {};

  // Requests come after all earlier ones that save this subject, which has no members. Those never
  // wait for them.
  std::string_view follows = {};

  // These members are paths, or lists of them, however they are written. The request comes after
  // all earlier ones that change files at, below or around them, so that it finds what was saved
  // before. Nobody waits for it because of that, unless it changes files as well.
  Names files = {};
  bool changes_files = false;
  // Gives the directory that is meant when somebody names one inside it, such as the top of a
  // working tree. Requests with one go one after the other in each.
  using Whole = std::string (*)(const std::string& path);
  Whole whole = nullptr;

  // Only so many requests run at once. One for which there is no place is refused.
  enum class Place {
    usual,
    urgent,     // some places are kept for it: it stops or allows something
    immediate,  // needs none, and never waits for anything
    // These wait in line instead, since Sparks ask as often as they like. What reads or stores
    // something isn't held up by what may take long.
    for_spark,
    quick_for_spark,
    // The worker of a Spark does one thing after the other, as they came. What it tells meanwhile
    // is written before the answer.
    for_worker,
  };
  Place place = Place::usual;
  // When there are any, only these operations, as the parameter "op" says, are for a Spark. They
  // have no order.
  Names operations = {};
  // When there is one, requests are for the worker whose parameter "method" it accepts.
  using Accepts = bool (*)(std::string_view method);
  Accepts goes_to_worker = nullptr;
};

using TakingNames = std::initializer_list<std::string_view>;

consteval Taking take_in(Taking::Order order, std::string_view subject, TakingNames members) {
  Taking taking{.order = order, .subject = subject};
  std::ranges::copy(members, taking.members.begin());
  return taking;
}
// Without members for what there is only one of.
consteval Taking saves(std::string_view subject, TakingNames members = {}) {
  return take_in(Taking::Order::saving, subject, members);
}
consteval Taking tells(std::string_view subject, TakingNames members) {
  return take_in(Taking::Order::telling, subject, members);
}
consteval Taking types_into(std::string_view subject, TakingNames members) {
  return take_in(Taking::Order::typing, subject, members);
}
// For what takes long while it is in nobody's way.
consteval Taking leaves(Taking taking) {
  taking.order = Taking::Order::leaving;
  return taking;
}
// A request without an order of its own gets that of what is told.
consteval Taking after_saving(std::string_view subject, Taking taking = {}) {
  if (taking.order == Taking::Order::none) taking.order = Taking::Order::telling;
  taking.follows = subject;
  return taking;
}
// So it does here.
consteval Taking after_files(TakingNames members, Taking taking = {}) {
  if (taking.order == Taking::Order::none) taking.order = Taking::Order::telling;
  std::ranges::copy(members, taking.files.begin());
  return taking;
}

// For what changes the files and folders that it names.
consteval Taking changes_files(Taking taking) {
  taking.changes_files = true;
  return taking;
}
consteval Taking saves_files(TakingNames members) {
  return changes_files(after_files(members, {.order = Taking::Order::saving}));
}
// One at a time in the whole of what is named, after the files there.
consteval Taking changes_whole(Taking::Whole whole, TakingNames members) {
  Taking taking = after_files(members, {.order = Taking::Order::saving});
  taking.whole = whole;
  return taking;
}

consteval Taking urgent(Taking taking = {}) {
  taking.place = Taking::Place::urgent;
  return taking;
}
inline constexpr Taking kImmediate = {.place = Taking::Place::immediate};

consteval Taking for_spark(TakingNames operations = {}, Taking taking = {}) {
  taking.place = Taking::Place::for_spark;
  std::ranges::copy(operations, taking.operations.begin());
  return taking;
}
consteval Taking for_worker(Taking::Accepts methods) {
  return {.place = Taking::Place::for_spark, .goes_to_worker = methods};
}
consteval Taking quick_for_spark(Taking taking = {}) {
  taking.place = Taking::Place::quick_for_spark;
  return taking;
}

}  // namespace brask
