// The models that a service offers, in the words of the service and in ours.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "models/providers/provider_access.h"
#include "models/public_catalog/catalog_service.h"

namespace brask {

struct ListedModel {
  std::string id;
  std::optional<std::string> display_name = {};
  std::optional<std::uint32_t> context_window = {};
  std::vector<std::string> supported_reasoning_efforts = {};
  bool is_embedding = false;
  // How it is reached, where the models of one service aren't reached in one way.
  std::optional<std::string> api_format = {};
  std::optional<std::string> base_url = {};
  std::optional<std::string> request_url = {};

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("display_name", it.display_name);
    f("context_window", it.context_window);
    f("supported_reasoning_efforts", it.supported_reasoning_efforts,
      omit_if(it.supported_reasoning_efforts.empty()));
    f("is_embedding", it.is_embedding, omit_if(!it.is_embedding));
    f("api_format", it.api_format);
    f("base_url", it.base_url);
    f("request_url", it.request_url);
  }
};

// Asks the service, or the public catalogue where that knows better. Throws Failure, without any
// credential in its text.
std::vector<ListedModel> list_models(const ProviderAccess& access,
                                     const PublicCatalogService& known,
                                     Duration limit = std::chrono::seconds(25));

// Where a service lists them, from the address of whatever it does.
std::string listing_url(ProviderKind kind, std::string_view base_url);

// What it answers. Entries that can't be read are passed over; a Failure says that there is no
// list at all.
enum class ListingForm { usual, gemini, codex };
std::vector<ListedModel> read_listing(const Json& answer, ListingForm form);

}  // namespace brask
