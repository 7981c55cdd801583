/*
 * Turns the JSON items that an MCP server lists into tool, resource and prompt records. The three
 * readers share one loop, which keeps the order of the items and passes over those for which a
 * reader gives nothing, so one bad item doesn't cost the others. Tools and resources are picked
 * out member by member, while prompts go through the field list of their record.
 */
#include "extensions/mcp/records.h"

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/json/text_of.h"

namespace brask {

template struct RecordCode<McpToolInfo>;
template struct RecordCode<McpResourceInfo>;
template struct RecordCode<McpPromptInfo>;

namespace {

// Gives what `read` makes of each item that it can use.
template <class Info, class Read>
std::vector<Info> read_items(const Json& items, Read read) {
  std::vector<Info> all;
  for (const Json& item : elements(items)) {
    if (std::optional<Info> info = read(item)) all.push_back(*std::move(info));
  }
  return all;
}

}  // namespace

std::vector<McpToolInfo> read_mcp_tools(const Json& items, const std::string& server_id) {
  return read_items<McpToolInfo>(items, [&](const Json& item) -> std::optional<McpToolInfo> {
    constexpr std::size_t kLongestName = 256;  // every request to a model has the names
    const auto name = text_of(item["name"]);
    // The limit drops the whole tool and cuts nothing: a name of 256 bytes is kept, one of 257
    // loses its item.
    if (!name || name->size() > kLongestName) return std::nullopt;
    // Looked up first, so that a tool with neither spelling gets the schema {"type": "object"}.
    const bool has_schema = item.find("inputSchema") || item.find("input_schema");
    return McpToolInfo{.name = *name,
                       .description = text_of(item["description"]),
                       .input_schema = has_schema
                                           ? first_member(item, {"inputSchema", "input_schema"})
                                           : Json{{"type", "object"}},
                       .server_id = server_id,
                       .ui_resource_uri = text_of(item["_meta"]["ui"]["resourceUri"]),
                       .only_reads = item["annotations"]["readOnlyHint"] == true};
  });
}

std::vector<McpResourceInfo> read_mcp_resources(const Json& items) {
  return read_items<McpResourceInfo>(items, [](const Json& item) -> std::optional<McpResourceInfo> {
    const auto uri = text_of(item["uri"]);
    if (!uri) return std::nullopt;
    // Only the uri is needed. An item that has just the uri "mem:a" gets "mem:a" as its name too.
    return McpResourceInfo{.uri = *uri,
                           .name = text_of(item["name"]).value_or(*uri),
                           .title = text_of(item["title"]),
                           .description = text_of(item["description"]),
                           .mime_type = text_of(first_member(item, {"mimeType", "mime_type"})),
                           .size = item["size"].natural(),
                           .text = text_of(item["text"]),
                           .blob = text_of(item["blob"])};
  });
}

std::vector<McpPromptInfo> read_mcp_prompts(const Json& items) {
  return read_items<McpPromptInfo>(items, [](const Json& item) -> std::optional<McpPromptInfo> {
    try {
      // Caught for each item, as an exception that left the reader would also lose the prompts
      // read before it.
      return from_json<McpPromptInfo>(item);
    } catch (const JsonError&) {
      return std::nullopt;
    }
  });
}

}  // namespace brask
