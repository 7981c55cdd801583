/*
 * Turns the JSON that comes with a prompt into checked texts and images. Files are read before
 * images, entry by entry, and the first fault throws, so a caller gets the complete inputs or
 * none. Counts are checked before any entry is read.
 */
#include "sparks/agents/run_inputs.h"

#include <set>

#include "base/crypto/encoding.h"
#include "base/failure.h"
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/image_header.h"
#include "base/text/letters.h"
#include "models/wire/image_part.h"

namespace brask {

namespace {

constexpr std::size_t kMostFiles = 8;
constexpr std::size_t kMostFileBytes = 4 * 1024 * 1024;
// For all files together. Two files of the largest size fill it exactly and still pass.
constexpr std::size_t kLargestInput = 8 * 1024 * 1024;
constexpr std::size_t kMostImages = 16;
// Counts base64 characters, not decoded bytes: 20 MiB of them hold about 15 MiB of image.
constexpr std::size_t kMostImageText = 20 * 1024 * 1024;

// Null counts as an empty list, while any other value that is no array throws. The result can
// refer into `params`, which therefore has to outlive it.
const JsonArray& list_in(const Json& params, std::string_view name) {
  static const JsonArray none;
  const Json& list = params[name];
  if (list.is_null()) return none;
  if (!list.array()) throw Failure(fill_in("Invalid {}", name));
  return *list.array();
}

bool is_plain_name(std::string_view name) {
  return !name.empty() && name.size() <= 128 && name != "." && name != ".." &&
         is_plain_word(name, ".-_");
}

ContextFiles read_files(const JsonArray& list) {
  if (list.size() > kMostFiles) {
    throw Failure(fill_in("contextFiles supports at most {} files", kMostFiles));
  }
  ContextFiles files;
  std::set<std::string> names;
  std::size_t total = 0;
  for (const Json& entry : list) {
    const auto name = entry["name"].text();
    if (!name) throw Failure("Missing context name");
    const auto content = entry["content"].text();
    if (!content) throw Failure("Missing context content");
    if (!is_plain_name(*name)) {
      throw Failure(fill_in("Invalid context file name '{}': use one plain file name", *name));
    }
    // Names that differ only in case are duplicates: "A.txt" after "a.txt" throws. The map keeps
    // the spelling given, so lookups in it still depend on case.
    if (!names.insert(to_lower(*name)).second) {
      throw Failure(fill_in("Duplicate context file name: {}", *name));
    }
    if (content->size() > kMostFileBytes) {
      throw Failure(fill_in("Context file '{}' exceeds the {} byte limit", *name, kMostFileBytes));
    }
    // Cannot overflow, since each file adds at most 4 MiB and the loop throws once the sum exceeds
    // 8 MiB.
    total += content->size();
    if (total > kLargestInput) {
      throw Failure(fill_in("contextFiles exceeds the {} byte total limit", kLargestInput));
    }
    files.emplace(*name, *content);
  }
  return files;
}

Json read_image(const Json& entry) {
  const auto url = deciding_text(entry, {"dataUrl", "data_url"});
  if (!url) throw Failure("Spark requires inline image data");
  const std::size_t comma = url->find(',');
  if (comma == url->npos) throw Failure("Invalid image context");
  const std::string_view header = url->substr(0, comma);
  const std::string_view data = url->substr(comma + 1);
  if (!header.starts_with("data:") || !header.ends_with(";base64")) {
    throw Failure("Invalid image data URL");
  }
  // Drops 5 characters of "data:" and 7 of ";base64": of the 21 in "data:image/png;base64", the 9
  // of "image/png" remain. The two cannot overlap, so the header has at least 12.
  const std::string_view type = header.substr(5, header.size() - 12);
  const bool is_known =
      type == "image/png" || type == "image/gif" || type == "image/jpeg" || type == "image/webp";
  // The size is checked before decoding, so that no oversized text gets decoded.
  if (!is_known || data.size() > kMostImageText) throw Failure("Unsupported image context");
  const auto bytes = from_base64(data);
  if (!bytes) throw Failure("Invalid image base64");
  const auto image = read_image_header(*bytes);
  // The bytes have to be what the header claims. substr(6) drops "image/", which leaves "png" to
  // compare with the format found.
  if (!image || type.substr(6) != image->format) throw Failure("Image MIME mismatch");
  // The base64 text itself is passed on; the decoded bytes serve only the check.
  return image_part(type, data);
}

}  // namespace

RunInputs read_run_inputs(const Json& params) {
  RunInputs inputs = {.files = read_files(list_in(params, "contextFiles"))};
  const JsonArray& images = list_in(params, "imageContexts");
  if (images.size() > kMostImages) throw Failure("Too many image contexts");
  for (const Json& image : images) inputs.images.push_back(read_image(image));
  return inputs;
}

}  // namespace brask
