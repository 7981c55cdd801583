/*
 * Rewrites the image parts of chat messages into the one {"type": "image_url"} form. Two shapes
 * are read: an address nested under image_url, which find_image unwraps, and a source object,
 * which source_url turns into an address. Both give an empty address when nothing usable is there,
 * and sendable_part then puts a text part in its place, so one part always comes back for one
 * part.
 */
#include "models/wire/chat_images.h"

#include <algorithm>
#include <array>

namespace brask {

namespace {

struct Image {
  std::string url;
  std::string detail;
};

// The address may stand some levels down: {"image_url": {"image_url": "..."}}.
Image find_image(const Json& part) {
  Image image{.detail = std::string(part["detail"].text().value_or(""))};
  const Json* place = part.find("image_url");
  // Each turn goes one level deeper until a text or nothing is left. A detail found deeper wins
  // over one further out.
  while (place && place->object()) {
    if (const auto detail = (*place)["detail"].text()) image.detail = *detail;
    const Json* url = place->find("url");
    const bool here = url && !url->text().value_or("").empty();
    place = here ? url : place->find("image_url");
  }
  if (place) image.url = place->text().value_or("");
  return image;
}

// The address of {"type": "url", "url"} or {"type": "base64", "media_type", "data"}.
std::string source_url(const Json& source) {
  if (source["type"] == "url") return std::string(source["url"].text().value_or(""));
  constexpr std::array<std::string_view, 4> kTypes = {"image/jpeg", "image/png", "image/gif",
                                                      "image/webp"};
  const auto type = source["media_type"].text().value_or("");
  const auto data = source["data"].text().value_or("");
  // An image/bmp or empty data gives an empty address, which the caller turns into the remark.
  const bool known = source["type"] == "base64" && std::ranges::find(kTypes, type) != kTypes.end();
  if (!known || data.empty()) return "";
  return "data:" + std::string(type) + ";base64," + std::string(data);
}

}  // namespace

Json sendable_part(const Json& part) {
  const auto type = part["type"].text().value_or("");
  const bool is_source = type == "image";
  if (type != "input_image" && type != "image_url" && !is_source) return part;
  if (type == "image_url" && !part["image_url"]["url"].text().value_or("").empty()) return part;

  Image image = find_image(part);
  if (is_source) image.url = source_url(part["source"]);
  JsonObject sendable;
  if (image.url.empty()) {
    sendable = {{"type", "text"},
                {"text", "[harness] image not sent: missing or invalid image URL or source."}};
  } else {
    Json address = {{"url", image.url}};
    const bool known = image.detail == "low" || image.detail == "high" || image.detail == "auto";
    if (known) address.set("detail", image.detail);
    sendable = {{"type", "image_url"}, {"image_url", std::move(address)}};
  }
  // The new part starts empty, so the cache mark has to be carried over by hand.
  if (const Json* mark = part.find("cache_control")) sendable.set("cache_control", *mark);
  return sendable;
}

}  // namespace brask
