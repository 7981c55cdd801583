/*
 * Turns a message's text, attachments and images into the content blocks sent to an agent, and
 * into the metadata stored beside the message. Images travel as data URLs: load_images reads files
 * into data_url in place, build_prompt cuts each URL into MIME type and base64, and
 * message_metadata joins the two again for display. So load_images has to run before build_prompt
 * for images that have just a path, and message_metadata needs the same image list, in the same
 * order, that build_prompt got.
 */
#include "external_agents/prompt_blocks.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/crypto/encoding.h"
#include "base/files/read_file.h"
#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "chat/live/user_input.h"

namespace brask {

template struct RecordCode<ImageContextData>;

namespace {

namespace fs = std::filesystem;

constexpr std::string_view kBase64 = ";base64,";

std::string read_image(const fs::path& path) {
  // More than any agent takes. What isn't a file, such as a pipe, might never end.
  constexpr std::uintmax_t kLargest = 64 * 1024 * 1024;
  const auto fail = [&](std::string_view why) -> Failure {
    return Failure(fill_in("Failed to read ACP image '{}': {}", path.native(), why));
  };
  std::error_code error;
  if (!fs::exists(path, error)) throw fail("No such file or directory");
  if (!fs::is_regular_file(path, error)) throw fail("It is no file");
  // On an error file_size gives the largest uintmax_t, so a file whose size can't be told is
  // refused here too. Exactly 64 MiB still passes.
  if (fs::file_size(path, error) > kLargest) throw fail("It is too large");
  try {
    if (auto bytes = read_file(path)) {
      if (is_disguised(path, *bytes)) throw fail("It is a link to something else");
      return *std::move(bytes);
    }
  } catch (const std::system_error& failure) {
    throw fail(failure.code().message());
  }
  // Reached when read_file returns nothing, although the checks above found a file: it can vanish
  // in between.
  throw fail("No such file or directory");
}

}  // namespace

acp::ImageContent image_block(std::string_view url) {
  if (url.empty()) {
    throw Failure(
        "ACP image attachments require inline image data; re-attach the image and try again");
  }
  // In "data:image/png;base64,AAAA" the marker is found at 14. The data starts at 14 + 8 = 22, and
  // the MIME type is the 14 - 5 = 9 characters from 5, "image/png". A URL that ends with the
  // marker holds no data and is refused. The base64 itself isn't decoded here.
  const std::size_t at = url.find(kBase64);
  if (at == url.npos || !url.starts_with("data:image/") || at + kBase64.size() == url.size()) {
    throw Failure("ACP image attachment is not a base64 image data URL");
  }
  constexpr std::size_t kScheme = 5;  // "data:"
  return {.data = std::string(url.substr(at + kBase64.size())),
          .mime_type = std::string(url.substr(kScheme, at - kScheme))};
}

void load_images(std::vector<ImageContextData>& images, const std::optional<fs::path>& workspace) {
  for (ImageContextData& image : images) {
    if (!filled(image.data_url)) {
      const auto path = filled(image.image_path);
      if (!path) {
        throw Failure(
            fill_in("Image context not found for image_id={}. It may have expired. Please "
                    "re-attach the image and retry.",
                    image.id));
      }
      if (!path->starts_with('/') && !workspace) {
        throw Failure(
            "Path-only ACP images require a workspace; reattach the image as inline data");
      }
      // With an absolute path on its right, the / operator drops the left side. Below workspace
      // /w, "a.png" becomes /w/a.png, while /tmp/a.png stays as it is.
      const std::string bytes = read_image(workspace.value_or("/") / std::string(trim(*path)));
      image.data_url = "data:" + image.mime_type + std::string(kBase64) + to_base64(bytes);
    }
    // Called just for its exceptions. It also catches what was built above: an empty file leaves
    // no data after the marker, and a mime_type outside image/ gives the wrong prefix.
    image_block(*image.data_url);
  }
}

std::vector<acp::ContentBlock> build_prompt(const std::string& text,
                                            std::vector<acp::ContentBlock> attachments,
                                            const std::vector<ImageContextData>& images) {
  std::vector<acp::ContentBlock> prompt;
  if (!is_blank(text)) prompt.push_back(acp::TextContent{text});
  for (acp::ContentBlock& block : attachments) {
    const auto* words = block.as<acp::TextContent>();
    if (!words || !is_blank(words->text)) prompt.push_back(std::move(block));
  }
  // Images go last, one block each, because message_metadata finds them by counting back from the
  // end. One without a data_url becomes "" and makes image_block throw.
  for (const ImageContextData& image : images) {
    prompt.push_back(image_block(image.data_url.value_or("")));
  }
  if (prompt.empty()) throw Failure("An ACP dialog turn requires text or an attachment");
  return prompt;
}

std::optional<Json> message_metadata(std::optional<Json> given,
                                     const std::vector<acp::ContentBlock>& prompt,
                                     const std::vector<ImageContextData>& images,
                                     const std::string& turn_id, const std::string& original_text) {
  const auto is_image = [](const auto& block) { return block.template as<acp::ImageContent>(); };
  if (std::ranges::none_of(prompt, is_image)) return given;
  Json told = given.value_or(JsonObject());
  // Members can be set on an object only, so any other value is kept whole under raw_metadata.
  if (!told.object()) told = {{"raw_metadata", std::move(told)}};
  if (!told.find("images")) {
    // The last blocks belong to `images`. With 4 blocks and 2 images, first is 2, so block 3 is
    // images[1]. The min keeps the unsigned subtraction from wrapping when there are more images
    // than blocks.
    const std::size_t first = prompt.size() - std::min(prompt.size(), images.size());
    JsonArray shown;
    for (std::size_t at = 0; at < prompt.size(); ++at) {
      const auto* block = prompt[at].as<acp::ImageContent>();
      if (!block) continue;
      const ImageContextData* image = at >= first ? &images[at - first] : nullptr;
      const Json name = image && image->metadata ? (*image->metadata)["name"] : Json();
      // An image that came as an attachment has no id of its own, so it gets one from its place in
      // the whole prompt: block 1 of turn "t7" becomes "t7-image-1", even if it is the first
      // image.
      shown.push_back(
          {{"id", image ? image->id : turn_id + "-image-" + std::to_string(at)},
           {"name", name.text() ? name : Json()},
           {"mime_type", block->mime_type},
           {"image_path", image ? Json(image->image_path) : Json()},
           {"data_url", "data:" + block->mime_type + std::string(kBase64) + block->data}});
    }
    told.set("images", std::move(shown));
  }
  if (!told.find("original_text")) told.set("original_text", original_text);
  return told;
}

}  // namespace brask
