/*
 * Offers the tool that posts to a board, with limits on length and rounds and with locks on named
 * resources. A post is checked first, then its target is read, and only then is a lock taken, so
 * arguments that are refused leave no lock behind. The locks are held in memory by workspace root
 * and are shared by the calls of one family.
 */
#include <map>
#include <memory>

#include "base/async/guarded.h"
#include "base/crypto/random.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "orchestration/tool_families.h"

namespace brask {

namespace {

using Owners = std::map<std::string, std::string, std::less<>>;  // by what they hold
using Boards = Guarded<std::map<std::filesystem::path, Owners>>;

// Relies on the three members being texts, which the tool's schema requires: they are dereferenced
// without asking.
void check(const Json& post) {
  constexpr std::size_t kLongestBody = 8000;
  constexpr std::uint64_t kMostRounds = 2;
  for (const char* name : {"boardId", "element", "body"}) {
    if (is_blank(*post[name].text())) refuse_arguments(fill_in("{} must not be empty", name));
  }
  if (count_characters(*post["body"].text()) > kLongestBody) {
    throw JsonRpcError(ToolCode::kTooMuch,
                       fill_in("Board post body exceeds {} characters", kLongestBody));
  }
  const Json& round = post["round"];
  constexpr std::uint64_t kLargest = std::numeric_limits<std::uint32_t>::max();
  // A number beyond 32 bits is refused as a malformed argument, before the limit on rounds answers
  // with its own code and data. So 5000000000 gets the first error, 3 gets the second, and 2
  // passes. A missing round counts as 0.
  if (round.natural().value_or(0) > kLargest) {
    refuse_arguments(
        fill_in("Invalid arguments: invalid value: integer `{}`, expected u32", *round.natural()));
  }
  if (round.natural().value_or(0) > kMostRounds) {
    throw JsonRpcError(ToolCode::kTooMuch,
                       fill_in("Adversarial review permits at most {} bounces; got {}", kMostRounds,
                               *round.natural()),
                       Json{{"maxRound", kMostRounds}, {"requestedRound", round}});
  }
}

// Whom the post speaks to: "@reviewer" is "reviewer".
std::optional<std::string> target_of(const Json& post) {
  if (!post["targetElement"].text()) return std::nullopt;
  std::string_view target = trim(*post["targetElement"].text());
  // For a target of nothing but "@" the search gives npos. The minimum turns that into the full
  // length, so remove_prefix stays in range and the next line refuses the empty rest. "@@reviewer"
  // becomes "reviewer".
  target.remove_prefix(std::min(target.find_first_not_of('@'), target.size()));
  if (target.empty()) refuse_arguments("targetElement must name an element after '@'");
  // Case and outer blanks don't count, so "@Coder" is refused when "coder" posts.
  if (equal_ignoring_case(target, trim(*post["element"].text()))) {
    refuse_arguments("targetElement must differ from the posting element");
  }
  return std::string(target);
}

Json post(Boards& boards, const ToolCaller& caller, const Json& arguments) {
  check(arguments);
  const auto target = target_of(arguments);
  const Json& lock = arguments["lock"];
  if (lock.object()) {
    const std::string resource(*lock["resource"].text()), owner(*lock["owner"].text());
    const auto all = boards.lock();
    // emplace leaves an entry that is already there, so `held` shows the first owner. The same
    // owner may post again, and another one is refused. Looking and taking happen under one lock
    // of the map, so two posts at once can't both get the resource.
    const auto held = (*all)[caller.root].emplace(resource, owner).first;
    if (held->second != owner) {
      throw JsonRpcError(ToolCode::kForbidden,
                         fill_in("resource {} is locked by {}", resource, held->second));
    }
  }
  // Reached only when no lock was refused, so "lockAcquired" just says whether one was asked for.
  // It is also true for an owner who had it before.
  Json answer{{"postId", "post_" + new_hex_id()},
              {"boardId", arguments["boardId"]},
              {"element", arguments["element"]},
              {"round", arguments["round"].natural().value_or(0)},
              {"lockAcquired", lock.object() != nullptr}};
  if (target) answer.set("targetElement", *target);
  return answer;
}

}  // namespace

ToolFamily board_family() {
  using namespace schema;
  // Shared, because the handler outlives this function and its copies must see the same locks.
  // Each call of board_family starts with an empty map.
  const auto boards = std::make_shared<Boards>();
  return {{"board_post",
           "Post to the heterogeneous element board (M14+). Adversarial review is capped at two "
           "bounces per thread.",
           members({{"boardId", kFilledText},
                    {"element", kFilledText},
                    {"body", kFilledText},
                    {"author", kText},
                    {"targetElement", kText},
                    {"round", {{"type", "integer"}, {"minimum", 0}}},
                    {"budget",
                     {{"type", "object"},
                      {"properties", {{"tokens", kCount}, {"wallClockSecs", kCount}}},
                      {"additionalProperties", false}}},
                    {"lock", members({{"resource", kFilledText}, {"owner", kFilledText}},
                                     {"resource", "owner"})}},
                   {"boardId", "element", "body"}),
           [boards](const ToolCaller& caller, const Json& arguments) {
             return post(*boards, caller, arguments);
           },
           nullptr,
           [](const ToolCaller&, const Json& arguments) {
             // Allows for a missing body, unlike `check`, so it can be asked about arguments that
             // haven't been checked.
             auto intents = usual_intents("board_post", arguments);
             intents.push_back(
                 CustomIntent{"tell_agents", std::string(arguments["body"].text().value_or(""))});
             return intents;
           },
           [](const ToolCaller&, const Json&) { return true; }}};
}

}  // namespace brask
