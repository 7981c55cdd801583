// Content, as prompts and messages of the Agent Client Protocol carry it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask::acp {

// Describes the kinds of content as plain records, each with a fields() that names its JSON
// members and tells which are required. Those with a tag are the alternatives of ContentBlock,
// which tells them apart by "type": {"type": "text", "text": "hi"} is a TextContent.
// ResourceContents has no tag, because it stands inside an EmbeddedResource, where there is
// nothing to choose.
struct TextContent {
  static constexpr std::string_view tag = "text";
  std::string text;

  bool operator==(const TextContent&) const = default;
  static void fields(auto& f, auto& it) { f("text", it.text, required); }
};

struct ImageContent {
  static constexpr std::string_view tag = "image";
  std::string data;  // Base64
  std::string mime_type;
  std::optional<std::string> uri = {};

  bool operator==(const ImageContent&) const = default;
  static void fields(auto& f, auto& it) {
    f("data", it.data, required);
    f("mimeType", it.mime_type, required);
    f("uri", it.uri);
  }
};

struct AudioContent {
  static constexpr std::string_view tag = "audio";
  std::string data;  // Base64
  std::string mime_type;

  bool operator==(const AudioContent&) const = default;
  static void fields(auto& f, auto& it) {
    f("data", it.data, required);
    f("mimeType", it.mime_type, required);
  }
};

// A resource that the agent may read by itself.
struct ResourceLink {
  static constexpr std::string_view tag = "resource_link";
  std::string name;
  std::string uri;
  std::optional<std::string> title = {};
  std::optional<std::string> description = {};
  std::optional<std::string> mime_type = {};
  // Absent means that the size wasn't told, which is not the same as 0.
  std::optional<std::int64_t> size = {};

  bool operator==(const ResourceLink&) const = default;
  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("uri", it.uri, required);
    f("title", it.title);
    f("description", it.description);
    f("mimeType", it.mime_type);
    f("size", it.size);
  }
};

// Either a text or a blob in Base64.
struct ResourceContents {
  std::string uri;
  std::optional<std::string> mime_type = {};
  // Only the uri is required by fields(), so a record with both of these or with neither can be
  // read too. Whoever uses one has to look which is set.
  std::optional<std::string> text = {};
  std::optional<std::string> blob = {};

  bool operator==(const ResourceContents&) const = default;
  static void fields(auto& f, auto& it) {
    f("uri", it.uri, required);
    f("mimeType", it.mime_type);
    f("text", it.text);
    f("blob", it.blob);
  }
};

struct EmbeddedResource {
  static constexpr std::string_view tag = "resource";
  ResourceContents resource;

  bool operator==(const EmbeddedResource&) const = default;
  static void fields(auto& f, auto& it) { f("resource", it.resource, required); }
};

// A new kind needs a tag that no other has, and a place in this list.
struct ContentBlock
    : Tagged<"type", TextContent, ImageContent, AudioContent, ResourceLink, EmbeddedResource> {
  using Tagged::Tagged;
};

}  // namespace brask::acp
