// The models of OpenCode's plans, Zen and Go. Behind one address they speak several formats, and
// only the public catalogue tells which of them speaks which.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "models/providers/model_listing.h"
#include "settings/config/model_config.h"

namespace brask {

// The plan whose base address that is.
std::optional<OpenCodePlan> opencode_plan(std::string_view base_url);

// What the catalogue says of a plan, by format and name. Throws Failure when the document isn't
// one.
std::vector<ListedModel> read_opencode_models(const Json& catalog, OpenCodePlan plan);

// The same from a catalogue that is an hour old at most: the one that is known, or else the newest.
// Throws Failure.
std::vector<ListedModel> list_opencode_models(OpenCodePlan plan, const PublicCatalogService& known,
                                              const HttpClient& client);

}  // namespace brask
