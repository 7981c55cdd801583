/*
 * Recognizes images in the shapes that different services use, and yields their address or their
 * base64 data. inline_image looks for an inline data object first, then for a data URL, and for
 * type "image" at its source. The views returned point into the value or string passed in, which
 * must outlive them.
 */
#include "models/wire/image_part.h"

#include "base/json/first_member.h"

namespace brask {

namespace {

std::string_view text_of(const Json& value) { return value.text().value_or(""); }

const Json& inline_data(const Json& part) {
  return first_member(part, {"inlineData", "inline_data"});
}

const Json& media_type(const Json& data) { return first_member(data, {"mimeType", "mime_type"}); }

}  // namespace

bool is_image_part(const Json& part) {
  const Json& type = part["type"];
  if (type == "image" || type == "image_url" || type == "input_image") return true;
  return text_of(media_type(inline_data(part))).starts_with("image/");
}

Json image_part(std::string_view media_type, std::string_view base64) {
  std::string url = "data:";
  url.append(media_type).append(";base64,").append(base64);
  return {{"type", "input_image"}, {"image_url", url}, {"detail", "auto"}};
}

// The place may be a plain string or an object with a "url"; both forms end in the same lookup.
std::string_view image_address(const Json& part) {
  const Json& place = part["type"] == "image" ? part["source"] : part["image_url"];
  return text_of(place.object() ? place["url"] : place);
}

// Whatever stands before the mark is the media type, further parameters included:
// "data:image/png;x=1;base64,QQ==" gives "image/png;x=1" and "QQ==".
std::optional<InlineImage> parse_data_url(std::string_view url) {
  constexpr std::string_view kScheme = "data:";
  constexpr std::string_view kMark = ";base64,";
  if (!url.starts_with(kScheme)) return std::nullopt;
  url.remove_prefix(kScheme.size());
  const std::size_t mark = url.find(kMark);
  if (mark == url.npos) return std::nullopt;
  return InlineImage{url.substr(0, mark), url.substr(mark + kMark.size())};
}

std::optional<InlineImage> inline_image(const Json& part) {
  if (const Json& data = inline_data(part); data.object()) {
    return InlineImage{text_of(media_type(data)), text_of(data["data"])};
  }
  if (part["type"] != "image") return parse_data_url(image_address(part));
  const Json& source = part["source"];
  if (source["type"] != "base64") return std::nullopt;
  return InlineImage{text_of(source["media_type"]), text_of(source["data"])};
}

}  // namespace brask
