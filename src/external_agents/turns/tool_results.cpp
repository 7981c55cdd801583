#include "external_agents/turns/tool_results.h"

#include <set>

#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/json/only_filled.h"
#include "base/text/ascii.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

namespace {

constexpr int kDeepest = 8;

void collect_texts(const Json& value, int depth, std::vector<std::string_view>& texts) {
  if (depth > kDeepest) return;
  if (const auto text = value.text()) {
    texts.push_back(*text);
  } else if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) collect_texts(item, depth + 1, texts);
  } else if (const auto own = value["text"].text()) {
    texts.push_back(*own);
  } else if (const Json* content = value.find("content")) {
    collect_texts(*content, depth + 1, texts);
  }
}

std::optional<std::string> shown_text(const Json& value) {
  std::vector<std::string_view> texts;
  collect_texts(value, 0, texts);
  return texts.empty() ? std::nullopt : std::optional(joined(texts, "\n"));
}

std::vector<std::string_view> lines_of(std::string_view text) {
  auto lines = split_lines(text);
  for (std::string_view& line : lines) line = trim_end(line);
  return lines;
}

// The value, or a new one, with further members.
Json with(const Json& value, std::initializer_list<std::pair<std::string_view, Json>> members) {
  JsonObject result = value.object() ? *value.object() : JsonObject();
  for (const auto& [name, member] : members) result.set(name, member);
  return result;
}

// "Found 3 matches", "Found 2 of 10 matches"
std::optional<std::uint64_t> count_found(std::string_view line) {
  line = trim(line);
  constexpr std::string_view kBegin = "Found ";
  if (!line.starts_with(kBegin)) return std::nullopt;
  line.remove_prefix(kBegin.size());
  const bool many = line.ends_with(" matches");
  if (!many && !line.ends_with(" match")) return std::nullopt;
  line.remove_suffix(many ? 8 : 6);
  if (const std::size_t of = line.rfind(" of "); of != line.npos) line.remove_prefix(of + 4);
  return parse_number<std::uint64_t>(trim(line));
}

Json found_matches(const Json& value) {
  if (value.find("total_matches") || value["matches"].array()) return value;
  const auto text = shown_text(value);
  if (!text) return value;
  const std::string_view all = trim(*text);
  if (all == "No matches found") {
    return with(
        value,
        {{"result", *text}, {"total_matches", 0}, {"file_count", 0}, {"matches", JsonArray()}});
  }
  const auto lines = lines_of(all);
  const auto total = lines.empty() ? std::nullopt : count_found(lines.front());
  if (!total) return value;
  std::set<std::string_view> files;
  std::string_view file;
  JsonArray matches;
  for (std::size_t at = 1; at < lines.size(); ++at) {
    const std::string_view line = lines[at];
    if (line.empty()) continue;
    if (line.starts_with('(') && line.ends_with(')')) break;
    constexpr std::string_view kLine = "Line ";
    const std::size_t colon = line.find(": ");
    const auto place =
        line.starts_with(kLine) && colon != line.npos
            ? parse_number<std::uint64_t>(line.substr(kLine.size(), colon - kLine.size()))
            : std::nullopt;
    if (!place) {
      file = line;
      files.insert(line);
    } else if (!file.empty()) {
      matches.push_back({{"file", file}, {"line", *place}, {"text", line.substr(colon + 2)}});
    }
  }
  return with(value, {{"result", *text},
                      {"total_matches", *total},
                      {"file_count", files.size()},
                      {"matches", std::move(matches)}});
}

Json found_files(const Json& value) {
  if (value.array() || value["files"].array() || value["matches"].array()) return value;
  const auto text = shown_text(value);
  if (!text) return value;
  std::string_view all = trim(*text);
  JsonArray files;
  if (all != "No files found") {
    const std::size_t blank = all.find("\n\n");
    if (blank != all.npos && all.substr(blank + 2).starts_with('(') && all.ends_with(')')) {
      all = all.substr(0, blank);
    }
    for (const std::string_view line : lines_of(all)) {
      if (line.empty() || trim(line).size() < line.size() || line.find('\t') != line.npos) {
        return value;  // no plain list of paths
      }
      files.push_back(line);
    }
    if (files.empty()) return value;
  }
  return with(value, {{"result", *text}, {"files", std::move(files)}});
}

void show_path(Json& holder, const char* name) {
  if (!holder.object()) return;
  Json* path = holder.object()->find(name);
  if (path && path->text()) *path = shown_path(*path->text());
}

Json changed_file(Json value) {
  if (!value.object()) return value;
  show_path(value, "file_path");
  std::optional<std::string> changed;
  for (const char* list : {"content", "locations"}) {
    Json* found = value.object()->find(list);
    if (!found || !found->array()) continue;
    for (Json& item : *found->array()) {
      show_path(item, "path");
      const auto path = std::as_const(item)["path"].text();
      if (!changed && path && std::as_const(item)["type"].text() == "diff") {
        changed = std::string(*path);
      }
    }
  }
  if (changed && !value.find("file_path")) value.set("file_path", *changed);
  return value;
}

Json command_output(const Json& value) {
  if (value.find("output") || value.find("stdout")) return value;
  const auto text = shown_text(value);
  return text ? with(value, {{"output", *text}}) : value;
}

// MCP servers wrap their content in several ways.

void also_as(Json& block, const char* from, const char* to) {
  if (!block.object() || block.find(to)) return;
  if (const Json* value = std::as_const(block).find(from)) block.set(to, Json(*value));
}

Json linked_resource(const Json& link) {
  return {
      {"type", "resource"},
      {"resource", only_filled({{"uri", link["uri"]},
                                {"name", link["name"]},
                                {"description", first_member(link, {"description", "title"})},
                                {"mime_type", first_member(link, {"mime_type", "mimeType"})}})}};
}

void flatten(Json block, int depth, JsonArray& out) {
  const std::string type(std::as_const(block)["type"].text().value_or(""));
  const Json* held = std::as_const(block).find("content");
  if (held && depth < kDeepest && (type == "content" || type == "tool-result")) {
    const Json inner = *held;
    if (type == "content") return flatten(inner, depth + 1, out);
    if (inner.array()) {
      for (const Json& item : *inner.array()) flatten(item, depth + 1, out);
      return;
    }
    block.object()->erase("content");
  } else if (type == "image") {
    also_as(block, "mimeType", "mime_type");
  } else if (type == "resource" && std::as_const(block)["resource"].object()) {
    also_as(block.member("resource"), "mimeType", "mime_type");
  } else if (type == "resource_link") {
    block = linked_resource(block);
  }
  out.push_back(std::move(block));
}

Json text_blocks(std::string_view text) { return JsonArray{{{"type", "text"}, {"text", text}}}; }

Json mcp_result(Json value) {
  if (const auto text = value.text()) {
    const Json inner = json_or_null(trim(*text));
    if (inner["content"].array()) return mcp_result(inner);
    return {{"content", text_blocks(*text)}};
  }
  if (!value.object()) return value;
  const Json content = std::as_const(value)["content"];
  value.object()->erase("content");
  if (content.array()) {
    JsonArray flat;
    for (const Json& item : *content.array()) flatten(item, 0, flat);
    value.set("content", std::move(flat));
  } else if (const auto raw = std::as_const(value)["rawOutput"].text(); raw && !is_blank(*raw)) {
    value.set("content", text_blocks(std::string(*raw)));
  }
  return value;
}

template <class Record>
Json list(const std::vector<Record>& records) {
  return records.empty() ? Json(JsonArray()) : to_json(records);
}

Json whole_result(const std::optional<Json>& raw_output,
                  const std::vector<acp::ToolContent>& content,
                  const std::vector<acp::ToolLocation>& locations) {
  const bool has_more = !content.empty() || !locations.empty();
  if (!raw_output) {
    return has_more ? Json{{"content", list(content)}, {"locations", list(locations)}} : Json();
  }
  Json value = *raw_output;
  if (!value.object()) {
    if (!has_more) return value;
    return {{"rawOutput", std::move(value)},
            {"content", list(content)},
            {"locations", list(locations)}};
  }
  if (!content.empty() && !value.find("content")) value.set("content", list(content));
  if (!locations.empty() && !value.find("locations")) value.set("locations", list(locations));
  return value;
}

}  // namespace

std::string shown_path(std::string_view path) {
  const bool has_drive = path.size() > 3 && path[0] == '/' && is_letter(path[1]) &&
                         path[2] == ':' && (path[3] == '/' || path[3] == '\\');
  return std::string(has_drive ? path.substr(1) : path);
}

Json tool_result(const std::string& tool_name, const std::optional<Json>& raw_output,
                 const std::vector<acp::ToolContent>& content,
                 const std::vector<acp::ToolLocation>& locations) {
  Json value = whole_result(raw_output, content, locations);
  if (value.is_null()) return value;
  if (to_lower(trim(tool_name)).starts_with("mcp_")) return mcp_result(std::move(value));
  if (tool_name == "Grep") return found_matches(value);
  if (tool_name == "Glob") return found_files(value);
  if (tool_name == "ExecCommand" || tool_name == "RunCode") return command_output(value);
  const bool is_file =
      tool_name == "Read" || tool_name == "Edit" || tool_name == "Write" || tool_name == "Delete";
  return is_file ? changed_file(std::move(value)) : value;
}

std::string tool_failure(const std::optional<Json>& raw_output,
                         const std::vector<acp::ToolContent>& content) {
  if (raw_output) {
    const auto text = raw_output->text();
    return text ? std::string(*text) : write_json_pretty(*raw_output);
  }
  return content.empty() ? "ACP tool failed" : write_json_pretty(to_json(content));
}

}  // namespace brask
