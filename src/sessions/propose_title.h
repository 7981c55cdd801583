// Titles that tell what a conversation is about, written by a model of the user's.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "models/catalog/model_catalog.h"

namespace brask {

struct TitleRequest {
  std::string user_message;
  std::optional<std::string> assistant_reply;
  std::size_t most_characters = 24;
  bool force_model = false;  // whatever the settings say
  // As own_model_of() has it; blank for the usual one.
  std::optional<std::string> chat_model = "";
};

struct ProposedTitle {
  std::string text;
  bool by_model = false;
};

// The beginning of the message, unless a model writes a better title in time. `settings` is the
// document of what the user has set.
ProposedTitle propose_title(const TitleRequest& request, const GlobalConfig& settings,
                            const DaemonModelCatalog& models);

// The title in what a model has answered. Nothing when there is none.
std::optional<std::string> read_title_answer(std::string_view answer, std::size_t most_characters);

}  // namespace brask
