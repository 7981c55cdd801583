/*
 * Makes the user's input out of a request whose fields may come in several spellings and shapes.
 * Pictures are gathered first from the list beside the message and then from the blocks inside it,
 * and each becomes an image part in the form that models take. Files are read and encoded on the
 * way, and formats that models can't read are refused with a message for the user. show_images()
 * goes the other way, and puts the pictures into the metadata for display.
 */
#include "chat/live/user_input.h"

#include <filesystem>

#include "base/crypto/encoding.h"
#include "base/failure.h"
#include "base/files/read_file.h"
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "models/wire/image_part.h"
#include "sessions/records/user_content.h"

namespace brask {

namespace {

// More than any service takes.
constexpr std::uintmax_t kLargestImage = 64 * 1024 * 1024;

// The first that is there, even when it is null.
const Json* first_present(const Json& object, MemberNames names) {
  // The order of the names decides. With "imageContexts" set to null and a full "images", the null
  // is found, and extract_image_parts() returns nothing.
  for (const std::string_view name : names) {
    if (const Json* value = object.find(name)) return value;
  }
  return nullptr;
}

Json image_by_reference(const std::string& url) {
  return {{"type", "input_image"}, {"image_url", url}};
}

std::optional<std::string> media_type_of(std::string_view bytes) {
  if (bytes.starts_with("\x89PNG\r\n\x1A\n")) return "image/png";
  if (bytes.starts_with("\xFF\xD8\xFF")) return "image/jpeg";
  if (bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a")) return "image/gif";
  // RIFF also holds sound and video, so the four bytes from the ninth on have to say WEBP. The
  // min() keeps substr() from throwing when there are fewer than eight bytes.
  if (bytes.starts_with("RIFF") &&
      bytes.substr(std::min<std::size_t>(8, bytes.size()), 4) == "WEBP") {
    return "image/webp";
  }
  return std::nullopt;
}

// Pictures as phones, scanners and old programs save them. Services refuse them.
std::string_view unread_format(std::string_view bytes) {
  using std::string_view_literals::operator""sv;
  // Files of this family have "ftyp" in bytes 4 to 7 and their brand in the next four, so both are
  // compared as one piece of eight.
  const std::string_view brand = bytes.substr(std::min<std::size_t>(4, bytes.size()), 8);
  if (brand == "ftypavif") return "AVIF";
  for (const std::string_view known :
       {"ftypheic", "ftypheix", "ftyphevc", "ftypheim", "ftypmif1", "ftypmsf1"}) {
    if (brand == known) return "HEIC";
  }
  // The sv suffix keeps the zero byte in the literal. As a plain C string "MM\0*" would end after
  // "MM" and match far too much.
  if (bytes.starts_with("II*\0"sv) || bytes.starts_with("MM\0*"sv)) return "TIFF";
  if (bytes.starts_with("BM")) return "BMP";
  return "";
}

std::string media_type_by_name(const std::filesystem::path& path) {
  const std::string extension = to_lower(path.extension().native());
  if (extension == ".jpg" || extension == ".jpeg") return "image/jpeg";
  if (extension == ".webp") return "image/webp";
  if (extension == ".gif") return "image/gif";
  if (extension == ".svg") return "image/svg+xml";
  // Also the answer for an unknown extension, or none.
  return "image/png";
}

// The model would answer as if the user had shown nothing.
[[noreturn]] void refuse_image(const std::filesystem::path& path, const char* why) {
  throw Failure("The picture " + path.filename().string() + " " + why +
                ". Add it again, or leave it out");
}

void refuse_unread_format(std::string_view bytes, const std::string& what) {
  const std::string_view format = unread_format(bytes);
  if (format.empty()) return;
  throw Failure(
      fill_in("{} is in the format {}, which models can't read. Save it as JPEG or PNG, "
              "and add it again",
              what, format));
}

Json image_from_file(const std::filesystem::path& path, std::optional<std::string> given_type) {
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) refuse_image(path, "isn't there any more");
  // Checked before reading, so that a huge file never gets into memory. When the size can't be
  // found out, file_size() gives the largest number there is, and the file is refused here as
  // well.
  if (std::filesystem::file_size(path, error) > kLargestImage) refuse_image(path, "is too large");
  std::optional<std::string> bytes;
  try {
    bytes = read_file(path);
  } catch (const std::system_error&) {
    // Nobody may look at it.
  }
  if (!bytes) refuse_image(path, "can't be read");
  refuse_unread_format(*bytes, "The picture " + path.filename().string());
  if (is_disguised(path, *bytes)) refuse_image(path, "is a link to something else");
  // The bytes count most, then the type that was given, then the name: a PNG saved as "a.jpg" goes
  // out as image/png.
  auto type = media_type_of(*bytes);
  if (!type) type = std::move(given_type);
  return image_part(type ? *type : media_type_by_name(path), to_base64(*bytes));
}

// One that comes with the message.
Json readable_image(Json part) {
  // 64 characters of base64 make 48 bytes, and the longest signature looked at needs 12. It has to
  // stay a multiple of four, or the cut would split a group.
  constexpr std::size_t kBeginning = 64;
  if (const auto image = inline_image(part)) {
    const auto bytes = from_base64(image->data.substr(0, kBeginning));
    // A beginning that can't be decoded is no reason to refuse: the part goes on unchanged, as
    // does one that is no inline image.
    if (bytes) refuse_unread_format(*bytes, "A picture of this message");
  }
  return part;
}

std::optional<Json> image_beside_message(const Json& entry) {
  // An entry that is already an image part. If its address is text it is taken whole, with its
  // other members; otherwise a new part is made from the address alone.
  if (entry["type"].text() && entry.find("image_url")) {
    if (entry["type"] == "input_image" && entry["image_url"].text()) return entry;
    const std::string url(image_address(entry));
    return url.empty() ? std::nullopt : std::optional(image_by_reference(url));
  }
  const Json& metadata = entry["metadata"];
  const auto find = [&](MemberNames names) {
    // The entry's own members come before those of its metadata, whatever the spelling: "imageUrl"
    // in the entry beats "data_url" in the metadata.
    const auto own = first_text(entry, names);
    return own ? own : first_text(metadata, names);
  };
  if (const auto url = find({"data_url", "dataUrl", "image_url", "imageUrl"}))
    return image_by_reference(*url);
  if (const auto data = find({"base64Data", "base64_data", "data"})) {
    // The data may be a whole data URL, which names its own type. Bare base64 needs one, and
    // counts as PNG when none is given.
    if (data->starts_with("data:")) return image_by_reference(*data);
    return image_part(find({"mime_type", "mimeType"}).value_or("image/png"), *data);
  }
  if (const auto path = find({"image_path", "imagePath"}))
    return image_from_file(*path, find({"mime_type", "mimeType"}));
  // An entry that shows no picture is skipped by the caller, whereas an unknown block within the
  // message makes image_in_message() throw.
  return std::nullopt;
}

Json image_in_message(const Json& block) {
  const auto type = block["type"].text();
  if (type == "image" || type == "image_url" || type == "input_image") {
    // The address may stand in the block itself or, as the next case has it, in an object under
    // "image_url". After these comes the form with a "source" of type and data.
    if (const auto url = first_text(block, {"image_url", "dataUrl", "data_url"})) {
      return image_by_reference(*url);
    }
    if (const auto url = first_text(block["image_url"], {"url"})) return image_by_reference(*url);
    const auto media_type = block["source"]["media_type"].text().value_or("");
    const auto data = block["source"]["data"].text().value_or("");
    constexpr std::string_view kImage = "image/";
    if (media_type.starts_with(kImage) && !data.empty()) {
      return image_part(media_type, data);
    }
  }
  // Reached also by an image block without a usable address or data, so nothing in the message is
  // dropped silently.
  throw Failure("Unsupported userInput content block");
}

}  // namespace

bool is_disguised(const std::filesystem::path& picture, std::string_view bytes) {
  // An SVG has no fixed signature, so its opening tag is looked for, but only in this much of the
  // file.
  constexpr std::size_t kBeginning = 4096;
  std::error_code error;
  const bool is_picture = media_type_of(bytes) || !unread_format(bytes).empty() ||
                          bytes.substr(0, kBeginning).find("<svg") != bytes.npos;
  // Links matter only when the bytes aren't a known picture: "a.png" that links to a real PNG
  // passes. canonical() follows links in the directories of the path as well, and gives an empty
  // path on failure, which counts as disguised.
  return !is_picture && std::filesystem::canonical(picture, error) !=
                            std::filesystem::absolute(picture, error).lexically_normal();
}

std::vector<Json> extract_image_parts(const Json& request) {
  std::vector<Json> images;
  const Json* list =
      first_present(request, {"imageContexts", "image_contexts", "images", "attachments"});
  if (!list || !list->array()) return images;
  for (const Json& entry : *list->array()) {
    if (auto image = image_beside_message(entry)) {
      images.push_back(readable_image(*std::move(image)));
    }
  }
  return images;
}

UserInput build_user_input(const Json& request) {
  static const Json kNothing;
  const Json* found = first_present(request, {"userInput", "user_input", "message", "text"});
  // A request without a message is treated as null, and may still be valid through its images.
  const Json& message = found ? *found : kNothing;
  UserInput input{readable_user_content(message), extract_image_parts(request)};
  if (!message.is_null() && !message.text()) {
    for (const Json& block : user_message_content(message)) {
      // Blocks with text are left out here, since each one that remains has to be a picture. Their
      // pictures follow those from beside the message.
      if (!user_block_text(block)) input.images.push_back(readable_image(image_in_message(block)));
    }
  }
  if (is_blank(input.text) && input.images.empty()) throw Failure("userInput cannot be empty");
  return input;
}

void show_images(std::optional<Json>& metadata, const std::vector<Json>& images) {
  if (images.empty()) return;
  // Pictures that the metadata already has are kept as they are; an empty list is filled.
  if (metadata && (*metadata)["images"].array() && !(*metadata)["images"].array()->empty()) return;
  JsonArray shown;
  for (const Json& image : images) {
    const Json& url = image["image_url"];
    // The address is either text or an object with "url". An image with neither isn't shown.
    if (const auto text = url.text() ? url.text() : url["url"].text()) {
      shown.push_back({{"data_url", *text}});
    }
  }
  // set() needs an object, so metadata of another kind is replaced, and missing metadata is made.
  if (!metadata || !metadata->object()) metadata = JsonObject();
  metadata->set("images", std::move(shown));
}

}  // namespace brask
