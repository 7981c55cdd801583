// What the application shows when the user adds a model: the providers it knows, where they
// are reached, and their models as far as the public catalogue describes them.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "models/public_catalog/public_catalog.h"

namespace brask {

// Where the public catalogue in use comes from: its last download, or this program.
enum class CatalogSource { cache, bundle };
constexpr auto words(CatalogSource) { return std::array{"cache", "bundle"}; }

// Each provider with its endpoints and models.
Json provider_catalog(const PublicCatalog& catalog, std::string_view revision,
                      CatalogSource source);
// The models of the public catalogue that think before they answer, by their providers.
Json reasoning_catalog(const PublicCatalog& catalog, std::string_view revision,
                       CatalogSource source);

// The model of the public catalogue that a configured one is, when its address is that of a
// provider we know.
struct CatalogBinding {
  std::string provider;
  std::string model;
};
std::optional<CatalogBinding> trusted_binding(const PublicCatalog& catalog,
                                              std::string_view protocol, std::string_view url,
                                              std::string_view model);

}  // namespace brask
