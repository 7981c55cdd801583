// The providers that the application offers out of the box, with their addresses.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct BuiltinEndpoint {
  std::string_view id;
  std::string_view api_format;  // "openai", "responses", "anthropic" or "gemini"
  std::string_view label;       // what the application calls it, as a key for its texts
  std::string_view base_url;
  std::vector<std::string_view> catalog_ids = {};  // whose models it serves
  // Whether a model with this address is taken for one of the provider's.
  bool trusted = true;
  std::string_view alias = {};  // another form of the address
};

// Which models are offered: those of the public catalogue, or the ones named here.
enum class ModelPolicy { curated, catalog, catalog_with_fallback };

struct BuiltinProvider {
  std::string_view id;
  int display_order;
  std::string_view name;
  std::string_view description;
  std::string_view help_url;  // may be empty
  bool requires_api_key;
  std::vector<std::string_view> catalog_ids;  // its names in the public catalogue
  ModelPolicy policy;
  std::vector<std::string_view> models;    // recommended
  std::vector<BuiltinEndpoint> endpoints;  // the first is the usual one
};

const std::vector<BuiltinProvider>& builtin_providers();

// The same text for all the ways to write one address: with or without the path of a request.
std::string trusted_form(std::string_view url);

}  // namespace brask
