/*
 * Walks the blocks of a message and replaces, in place, each image that has no usable source by
 * one read from the file at its "path". read_source throws a Failure for what is wrong, and
 * sendable_image turns that into a text block, so one bad image doesn't stop the others.
 */
#include "models/wire/local_image.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>

#include "base/crypto/encoding.h"
#include "base/text/image_header.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "models/wire/image_part.h"

namespace brask {

namespace {

constexpr std::array<std::string_view, 4> kFormats = {"png", "jpeg", "gif", "webp"};

// The prefix is checked before substr(6) cuts it off: "image/png" leaves "png", which is in the
// list, while "image/svg+xml" leaves something that isn't.
bool has_usable_source(const Json& image) {
  const Json& source = image["source"];
  if (source["type"] == "url") return !source["url"].text().value_or("").empty();
  const auto data = inline_image(image);
  return data && !data->data.empty() && data->media_type.starts_with("image/") &&
         std::ranges::find(kFormats, data->media_type.substr(6)) != kFormats.end();
}

// The source of an image that lies in a file. Throws Failure with what is wrong with it.
Json read_source(std::string_view name, const EngineSettings& config) {
  if (name.empty()) throw Failure("missing or invalid source and no local image path.");
  if (name.find('\0') != name.npos) throw Failure("local image path contains a NUL byte.");
  const auto workspace = config.workdir.here();
  if (!workspace) throw Failure("the image is on another machine.");
  const std::filesystem::path path = *workspace / name;
  const std::string quoted = "'" + to_utf8(path.native()) + "'";
  std::error_code error;
  // The overload with an error code reports a missing file as false instead of throwing an
  // exception of its own.
  if (!std::filesystem::is_regular_file(path, error)) {
    throw Failure(quoted + " does not exist or is not a regular file.");
  }
  std::ifstream file(path, std::ios::binary);
  if (!file) throw Failure("could not open " + quoted + ".");
  // One byte more than allowed is asked for. With a limit of 10, a file of 11 bytes or more fills
  // all 11 and is known to be too large without being read to its end.
  std::string bytes(config.image_max_bytes + 1, '\0');
  file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  // Only bad() counts here: a file shorter than the buffer also sets the fail bit, and that is the
  // normal case.
  if (file.bad()) throw Failure("could not read " + quoted + ": input/output error");
  bytes.resize(static_cast<std::size_t>(file.gcount()));
  if (bytes.size() > config.image_max_bytes) throw Failure(quoted + " is too large.");
  const auto header = read_image_header(bytes);
  if (!header || std::ranges::find(kFormats, header->format) == kFormats.end()) {
    throw Failure(quoted + " is not a supported PNG, JPEG, GIF or WEBP image.");
  }
  return {{"type", "base64"},
          {"media_type", "image/" + std::string(header->format)},
          {"data", to_base64(bytes)}};
}

Json sendable_image(const Json& image, const EngineSettings& config) {
  Json sendable;
  try {
    sendable = {{"type", "image"},
                {"source", read_source(image["path"].text().value_or(""), config)}};
  } catch (const Failure& reason) {
    sendable = {{"type", "text"},
                {"text", "[harness] image not sent: " + std::string(reason.what())}};
  }
  // The cache mark moves to the new block, even when that is only a remark.
  if (const Json* mark = image.find("cache_control")) sendable.set("cache_control", *mark);
  return sendable;
}

}  // namespace

void load_local_images(Json& message, const EngineSettings& config) {
  Json* content = message.object() ? message.object()->find("content") : nullptr;
  // Content that is plain text has no blocks and stays as it is.
  JsonArray* blocks = content ? content->array() : nullptr;
  if (!blocks) return;
  for (Json& block : *blocks) {
    const Json& type = std::as_const(block)["type"];
    // A tool result has a "content" of its own, with blocks of the same shape.
    if (type == "tool_result") load_local_images(block, config);
    if (type == "image" && !has_usable_source(block)) block = sendable_image(block, config);
  }
}

}  // namespace brask
