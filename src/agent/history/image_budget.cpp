#include "agent/history/image_budget.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "agent/history/context_size.h"
#include "agent/history/image_tokens.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

void replace(Json& image, const std::string& text, ProviderKind kind) {
  Json remark = {{"text", text}};
  if (kind != ProviderKind::gemini) {
    remark.set("type", kind == ProviderKind::openai_responses ? "input_text" : "text");
    if (const Json* mark = image.find("cache_control")) remark.set("cache_control", *mark);
  }
  image = std::move(remark);
}

// Where the image can be looked at again, if that is known.
std::string source_of(const Json& image) {
  const std::string_view path = trim(image["path"].text().value_or(""));
  if (!path.empty()) return " (path: " + std::string(path) + ")";
  const std::string_view url = image_address(image);
  const bool is_web = url.starts_with("http://") || url.starts_with("https://");
  return is_web ? " (url: " + std::string(url) + ")" : "";
}

// Without its images, and without what is no text to the model.
std::uint64_t characters_of(const Json& value) {
  constexpr std::array<std::string_view, 5> kFree = {"encrypted_content", "id", "signature",
                                                     "thoughtSignature", "thought_signature"};
  std::uint64_t characters = count_characters(value.text().value_or(""));
  if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) characters += characters_of(item);
  }
  if (!value.object() || is_image_part(value)) return characters;
  for (const auto& [name, member] : *value.object()) {
    if (std::ranges::find(kFree, std::string_view(name)) == kFree.end()) {
      characters += characters_of(member);
    }
  }
  return characters;
}

std::uint64_t bytes_of(const Json& value) {
  std::uint64_t bytes = value.text().value_or("").size();
  if (!value.object()) return bytes;
  for (const auto& [name, member] : *value.object()) bytes += bytes_of(member);
  return bytes;
}

std::uint64_t tokens(std::uint64_t characters) { return (characters + 3) / 4; }

}  // namespace

void leave_out_refused_images(Json& item, ProviderKind kind) {
  for (Json* image : images_in(item)) {
    replace(
        *image,
        "[image that the model service has refused" + source_of(*image) + "; you have not seen it]",
        kind);
  }
}

std::uint64_t enforce_image_budget(WireItems& items, const EngineSettings& config,
                                   std::string_view instructions, const std::vector<Json>& tools,
                                   std::uint64_t left_out) {
  constexpr std::size_t kMost = 20, kFew = 4;
  constexpr std::uint64_t kMostBytes = 19'000'000;  // services take requests of 20 MB, or more
  std::vector<Json*> images;
  std::size_t seen = 0;  // how many of them the model has answered
  for (Json& item : items) {
    if (is_of_model(item)) seen = images.size();
    std::ranges::copy(images_in(item), std::back_inserter(images));
  }
  if (images.empty()) return 0;
  std::uint64_t taken = tokens(count_characters(instructions));
  for (const Json& tool : tools) taken += tokens(characters_of(tool));
  for (const Json& item : items) taken += tokens(characters_of(item));
  const std::uint64_t available = available_input_tokens(config);
  const std::uint64_t room = available - std::min(available, taken);

  // The last ones that have room together. A few may take that of others: then the conversation is
  // summed up sooner, but the model sees what the user talks of. The very last may be of any size.
  std::size_t fitting = images.size();
  for (std::uint64_t cost = 0, bytes = 0; fitting > 0 && images.size() - fitting < kMost;) {
    cost += estimate_image_tokens(*images[fitting - 1], config.provider);
    bytes += bytes_of(*images[fitting - 1]);
    const bool are_few = images.size() - fitting < kFew && cost <= available / 4;
    const bool is_last = fitting == images.size();
    if ((cost > room && !are_few) || (bytes > kMostBytes && !is_last)) break;
    --fitting;
  }
  std::size_t first = left_out > images.size() ? 0 : left_out;  // the history may be another one
  // What the model hasn't seen yet only goes when it has to.
  while (first < fitting) {
    first = first < seen ? std::min(seen, first + (images.size() - first + 1) / 2) : fitting;
  }
  for (Json* image : std::span(images).first(first)) {
    replace(*image,
            "[image omitted to fit context window budget; reattach or inspect in smaller "
            "batches if needed]",
            config.provider);
  }
  return first;
}

}  // namespace brask
