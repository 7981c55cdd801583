// What others see of an open conversation.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "base/json/record.h"
#include "models/provider_kind.h"

namespace brask {

// The values run from 0 in the order of words() below, so a new status needs its word at the same
// place there: stale_turn is 2 and takes the third word.
enum class DialogCancelStatus { cancelled, already_settled, stale_turn };
constexpr auto words(DialogCancelStatus) {
  return std::array{"cancelled", "already_settled", "stale_turn"};
}

// How a session stands, for lists.
struct KernelSessionSummary {
  std::string session_id;
  std::string preset_id;
  std::string model;
  ProviderKind provider{};
  std::string active_leaf_id;
  // summary_of() counts the entries of the whole tree here, other branches included, and not just
  // those that lead to active_leaf_id.
  std::uint64_t entry_count = 0;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id);
    f("presetId", it.preset_id);
    f("model", it.model);
    f("provider", it.provider);
    f("activeLeafId", it.active_leaf_id);
    f("entryCount", it.entry_count);
  }
};

}  // namespace brask
