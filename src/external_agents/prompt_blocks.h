// A prompt for an agent, made of what the application sends: a text, attachments and images.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "external_agents/client/acp_content.h"

namespace brask {

// An image beside a message. Its content is in it, or in a file.
struct ImageContextData {
  std::string id;
  std::optional<std::string> image_path;
  std::optional<std::string> data_url;
  std::string mime_type;
  std::optional<Json> metadata;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("image_path", it.image_path, alias("imagePath"));
    f("data_url", it.data_url, alias("dataUrl"));
    f("mime_type", it.mime_type, required, alias("mimeType"));
    f("metadata", it.metadata);
  }
};

// The image that a "data:" URL holds. Throws Failure when there is none.
acp::ImageContent image_block(std::string_view url);

// Gives each image its content. Relative paths are below `workspace`. Throws Failure when one has
// none, or it isn't an image.
void load_images(std::vector<ImageContextData>& images,
                 const std::optional<std::filesystem::path>& workspace);

// Throws Failure when nothing is left to send.
std::vector<acp::ContentBlock> build_prompt(const std::string& text,
                                            std::vector<acp::ContentBlock> attachments,
                                            const std::vector<ImageContextData>& images);

// What is stored with the message, so that the application can show its images.
std::optional<Json> message_metadata(std::optional<Json> given,
                                     const std::vector<acp::ContentBlock>& prompt,
                                     const std::vector<ImageContextData>& images,
                                     const std::string& turn_id, const std::string& original_text);

}  // namespace brask
