// PublicCatalog: what the public catalogue of models says, which is a JSON document with the
// providers of the world, their models, and what those can do.
//
// People all over the world write it, so whatever can't be read in it is left out.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct CatalogModalities {
  static constexpr bool object_only = true;
  std::vector<std::string> input;
  std::vector<std::string> output;

  static void fields(auto& f, auto& it) {
    f("input", it.input);
    f("output", it.output);
  }
};

struct CatalogLimits {
  static constexpr bool object_only = true;
  std::optional<std::uint32_t> context;
  std::optional<std::uint32_t> input;
  std::optional<std::uint32_t> output;

  static void fields(auto& f, auto& it) {
    f("context", it.context);
    f("input", it.input);
    f("output", it.output);
  }
  bool empty() const { return !context && !input && !output; }
};

// As written there. Nobody reckons with them.
struct CatalogPrices {
  std::optional<std::string> input;
  std::optional<std::string> output;
  std::optional<std::string> cache_read;
  std::optional<std::string> cache_write;

  static void fields(auto& f, auto& it) {
    f("input", it.input);
    f("output", it.output);
    f("cache_read", it.cache_read);
    f("cache_write", it.cache_write);
  }
  bool empty() const { return !input && !output && !cache_read && !cache_write; }
};

// A way in which a model can be told how much to think.
struct EffortOption {
  std::vector<std::optional<std::string>> values;  // nothing: no effort at all
};
struct ToggleOption {};
struct BudgetOption {
  std::optional<std::uint32_t> min;
  std::optional<std::uint32_t> max;
};
using ReasoningOption = std::variant<EffortOption, ToggleOption, BudgetOption>;

struct PublicModel {
  static constexpr bool object_only = true;

  std::string id;
  std::optional<std::string> name;
  std::optional<std::string> description;
  std::optional<std::string> family;
  std::optional<std::string> status;
  std::optional<std::string> release_date;
  std::optional<std::string> last_updated;
  std::optional<std::string> knowledge;
  std::optional<bool> open_weights;
  std::optional<bool> attachment;
  std::optional<bool> reasoning;
  std::optional<bool> tool_call;
  std::optional<bool> structured_output;
  std::optional<CatalogModalities> modalities;
  std::optional<CatalogLimits> limit;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("description", it.description);
    f("family", it.family);
    f("status", it.status);
    f("release_date", it.release_date);
    f("last_updated", it.last_updated);
    f("knowledge", it.knowledge);
    f("open_weights", it.open_weights);
    f("attachment", it.attachment);
    f("reasoning", it.reasoning);
    f("tool_call", it.tool_call);
    f("structured_output", it.structured_output);
    f("modalities", it.modalities);
    f("limit", it.limit);
  }

  // These are no plain members of the document.
  std::optional<CatalogPrices> cost;
  std::optional<std::vector<ReasoningOption>> reasoning_options;  // nothing: it doesn't say
  bool reasoning_options_invalid = false;                         // it says more than we can read

  bool reasons() const { return reasoning.value_or(false); }
  // Whether one can talk with it, and get text.
  bool is_chat() const;
};

struct PublicProvider {
  static constexpr bool object_only = true;

  std::string id;
  std::string name;
  std::optional<std::string> api;
  std::optional<std::string> doc;
  std::vector<std::string> env;  // variables that hold its key

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("api", it.api);
    f("doc", it.doc);
    f("env", it.env);
  }

  std::map<std::string, PublicModel, std::less<>> models;
};

class PublicCatalog {
 public:
  using Providers = std::map<std::string, PublicProvider, std::less<>>;  // by id in lower case

  // Nothing when the text holds no model at all, or is something else.
  static std::optional<PublicCatalog> parse(std::string_view text);

  const Providers& providers() const { return providers_; }
  // Null when there is none.
  const PublicProvider* provider(std::string_view id) const;
  const PublicModel* model(std::string_view provider, std::string_view id) const;

 private:
  explicit PublicCatalog(Providers providers) : providers_(std::move(providers)) {}

  Providers providers_;
};

}  // namespace brask
