// Where the application may show a Spark, and what it offers to searches and agents.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The words below stand in the same order as these kinds, so a new kind needs its word at the same
// place.
enum class SparkSurfaceKind { stage, tile, pip, island, sidebar_widget, command };
constexpr auto words(SparkSurfaceKind) {
  return std::array{"stage", "tile", "pip", "island", "sidebar_widget", "command"};
}

// Reading demands that id, title and action are present; that they aren't blank or too long, and
// that no id comes twice, is seen to by SparkSurfaceManifest::validate.
struct SparkCommandSpec {
  std::string id;
  std::string title;
  std::optional<std::string> description;
  std::string action;
  std::optional<SparkSurfaceKind> surface;
  std::vector<std::string> keywords;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("title", it.title, required);
    f("description", it.description);
    f("action", it.action, required);
    f("surface", it.surface);
    f("keywords", it.keywords, omit_if(it.keywords.empty()));
  }
};

struct SparkAgentToolSpec {
  std::string name;
  std::string description;
  // Kept as it came: validate doesn't look into it.
  std::optional<Json> parameters;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("description", it.description, required);
    f("parameters", it.parameters);
  }
};

struct SparkSurfaceManifest {
  std::vector<SparkSurfaceKind> surfaces;
  std::vector<SparkCommandSpec> commands;
  std::vector<SparkAgentToolSpec> agent_tools;
  bool background_audio = false;
  bool media_webview = false;
  std::vector<std::string> media_domains;

  // Each member is left out when it has its default, so a manifest that offers nothing is written
  // as an empty object.
  static void fields(auto& f, auto& it) {
    f("surfaces", it.surfaces, omit_if(it.surfaces.empty()));
    f("commands", it.commands, omit_if(it.commands.empty()));
    f("agent_tools", it.agent_tools, omit_if(it.agent_tools.empty()));
    f("background_audio", it.background_audio, omit_if(!it.background_audio));
    f("media_webview", it.media_webview, omit_if(!it.media_webview));
    f("media_domains", it.media_domains, omit_if(it.media_domains.empty()));
  }

  // Throws Failure with the first thing that is wrong.
  void validate() const;
};

}  // namespace brask
