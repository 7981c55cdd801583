// What a user says to an agent, in the many forms in which the application sends it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace brask {

struct UserInput {
  std::string text;
  std::vector<Json> images = {};  // {"type": "input_image", "image_url"}
  std::string id = {};            // where it goes into a running turn; made up when blank
  // Others, as the application has sent them. Whoever speaks to the agent reads their files.
  std::vector<Json> image_contexts = {};
  std::uint64_t written_at = 0;  // as TurnInput has it
};

// Reads the message and its images from the parameters of a command. Throws Failure when
// there is nothing in them, or something that can't be sent.
UserInput build_user_input(const Json& request);

// The images that come beside the message. Throws Failure when the file of one can't be read.
std::vector<Json> extract_image_parts(const Json& request);

// Whether a file that the user shows as a picture is none, and lies behind a link: in a project
// that he has unpacked that may lead to his keys.
bool is_disguised(const std::filesystem::path& picture, std::string_view bytes);

// Adds the images to the metadata of a message, from which the application shows them, unless some
// are there.
void show_images(std::optional<Json>& metadata, const std::vector<Json>& images);

}  // namespace brask
