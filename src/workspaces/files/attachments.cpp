/*
 * Turns pictures that arrive as base64 data URLs into files of one directory, finds such a file
 * again by its bytes, and answers the commands for dropped files and their preview. An upload goes
 * image by image: one with a path keeps it, and for the others the URL is decoded and written
 * under a new name. The search goes the other way and decodes the URL with the same function, so
 * both agree on the bytes. The handlers hold the Activity by reference, so it has to outlive them.
 */
#include "workspaces/files/attachments.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "base/crypto/lenient_base64.h"
#include "base/crypto/random.h"
#include "base/files/change_time.h"
#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/or_os_error.h"
#include "base/text/sanitize_identifier.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// In bytes, for drop tokens and preview targets alike.
constexpr std::size_t kLongestId = 128;

struct Picture {
  std::string bytes;
  // When this is nothing, store_image falls back on the MIME type that was sent beside the URL.
  std::optional<std::string> type;
};

// "data:image/png;base64,…"
Picture read_data_url(std::string_view url) {
  if (!url.starts_with("data:")) throw Failure("Invalid image data URL");
  const std::size_t comma = url.find(',');
  if (comma == url.npos) throw Failure("Invalid image data URL format");
  // From "data:image/png;base64,AAAA" this takes "image/png;base64", and the type below is what
  // stands before the first semicolon, "image/png".
  const std::string_view head = url.substr(5, comma - 5);
  if (head.find(";base64") == head.npos) {
    throw Failure("Only base64 image data URLs are supported");
  }
  return {.bytes = from_lenient_base64(url.substr(comma + 1)),
          .type = trimmed_text(Json(head.substr(0, head.find(';'))))};
}

// A known image type wins over the name, and "png" is the last resort. "image/jpeg" with "a.gif"
// gives "jpg", "image/svg+xml" with "a.BMP" gives "bmp", and without a type "notes.txt" gives
// "png". The result is one of the listed words in any case, so no other text from the name gets
// into the path.
std::string extension_of(const std::optional<std::string>& type, const std::string& name) {
  constexpr std::array kExtensions = {"jpg", "jpeg", "gif", "bmp", "webp", "png"};
  const std::string folded = to_lower(type.value_or(""));
  std::string extension = to_lower(fs::path(name).extension().native());
  if (extension.starts_with('.')) extension.erase(0, 1);
  if (folded.starts_with("image/") &&
      std::ranges::find(kExtensions, folded.substr(6)) != kExtensions.end()) {
    extension = folded.substr(6);
  }
  if (std::ranges::find(kExtensions, extension) == kExtensions.end()) return "png";
  return extension == "jpeg" ? "jpg" : extension;
}

// Gives the path of the file, if the image has one.
std::optional<std::string> store_image(const std::string& id, const Json& image,
                                       const fs::path& directory) {
  // A path that came with the image is handed back as it is; nothing is read or written for it.
  if (auto path = first_path(image, {"image_path", "imagePath"})) return path;
  const auto url = first_text(image, {"data_url", "dataUrl"});
  // This is no failure: the image still gets its entry in the answer.
  if (!url) return std::nullopt;
  const Picture picture = read_data_url(*url);
  const auto type = picture.type ? picture.type : first_text(image, {"mime_type", "mimeType"});
  const std::string name = first_text(image, {"image_name", "imageName"}).value_or("image.png");

  // The new id keeps pictures apart that were sent with the same id, or without one, when
  // upload_images calls them all "image".
  const fs::path path =
      directory / (sanitize_identifier(id) + "-" + new_hex_id() + "." + extension_of(type, name));
  or_os_error("Failed to create image attachment dir", [&] { fs::create_directories(directory); });
  or_os_error("Failed to write image attachment",
              [&] { replace_file(path, picture.bytes, {.mode = kOwnerOnly}); });
  return to_utf8(path.native());
}

Json upload_images(const fs::path& directory, const Call& call) {
  const JsonArray* images = call.params()["images"].array();
  if (!images) throw Failure("Missing 'images' array parameter");
  JsonArray stored;
  // The answer has the order of the images. One that fails ends the whole call.
  for (const Json& image : *images) {
    const std::string id = trimmed_text(image["id"]).value_or("image");
    stored.push_back({{"id", id}, {"image_path", store_image(id, image, directory)}});
  }
  return stored;
}

// Tokens stand for what a browser won't tell the page. Nobody hands any out so far.
Json dropped_files(const Call& call) {
  constexpr std::uint64_t kMostFiles = 4096;
  const std::string token = trimmed_text(call.params()["token"]).value_or("");
  if (token.empty() || token.size() > kLongestId || !is_plain_word(token, "-_")) {
    throw Failure("Invalid browser drop token");
  }
  // A missing count becomes 0 and is refused below like one that is too large.
  const auto count = first_natural(call.params(), {"fileCount", "file_count"}).value_or(0);
  if (count < 1 || count > kMostFiles) {
    throw Failure(fill_in("Browser drop file count must be between 1 and {}", kMostFiles));
  }
  return JsonArray();
}

bool are_bounds(const Json& bounds) {
  // NAN stands for what is missing or no number. isfinite refuses it, and so does a comparison,
  // since NAN > 0 is false. Scale therefore needs no isfinite: infinity fails at the upper limit.
  const auto number = [&](const char* name) { return bounds[name].number().value_or(NAN); };
  const double scale = number("scale");
  return std::isfinite(number("x")) && std::isfinite(number("y")) &&
         std::isfinite(number("width")) && number("width") > 0 && std::isfinite(number("height")) &&
         number("height") > 0 && scale > 0 && scale <= 10;
}

void set_drop_preview(const Call& call) {
  const auto target = first_text(call.params(), {"targetId", "target_id"});
  if (!target || target->size() > kLongestId) throw Failure("Invalid file preview target id");
  const Json& bounds = call.params()["bounds"];
  // Null is allowed and goes out as null in both events.
  if (!bounds.is_null() && !are_bounds(bounds)) {
    throw Failure("Invalid file preview target bounds");
  }
  const Json payload = {{"targetId", *target}, {"bounds", bounds}};
  call.events().emit("brask://file-drop-preview-target", payload);
  call.events().emit("marivex://file-drop-preview", payload);
}

}  // namespace

fs::path pictures_directory(const StorageRoots& roots) {
  return roots.user_root / "temp/attachments/images";
}

// Of several files with these bytes, the latest one that was written by the time of sending is
// taken. With equal copies written at 100, 200 and 300 and a message sent at 250, that is the one
// of 200.
std::optional<fs::path> find_picture(const fs::path& directory, std::string_view url,
                                     std::uint64_t sent_at_ms) {
  std::optional<std::string> bytes;
  std::optional<fs::path> found;
  std::uint64_t latest = 0;
  for (const fs::path& picture : entries_in(directory)) {
    try {
      // Decoded once, at the first file, so an empty directory costs no decoding. If the URL can't
      // be read, each round ends in the catch below and nothing is found.
      if (!bytes) bytes = read_data_url(url).bytes;
      // Dates and sizes are compared first, so that a file is read only when both fit.
      const std::uint64_t written = change_time(picture);
      // The same one may be pasted into another chat, where it waits to be sent.
      if (written < latest || written > sent_at_ms || fs::file_size(picture) != bytes->size() ||
          read_file(picture) != bytes) {
        continue;
      }
      found = picture;
      latest = written;
    } catch (const std::exception&) {
      // Somebody has removed it, or the URL has no picture.
    }
  }
  return found;
}

void add_attachment_commands(Router& router, const fs::path& directory, Activity& activity) {
  router.add("upload_image_contexts", [directory, &activity](Call& call) {
    Json stored = upload_images(directory, call);
    // Added after all images are stored, so a call that fails counts none. Images that came with a
    // path count too.
    activity.images_uploaded += stored.array()->size();
    return stored;
  });
  router.add("resolve_browser_dropped_file_paths", [](Call& call) { return dropped_files(call); });
  router.add("set_file_drop_preview_target", saves("drop target"), [&activity](Call& call) {
    set_drop_preview(call);
    // Comes after the call, so that refused bounds or a refused target leave it as it was.
    activity.has_drop_target = true;
    return Json();
  });
}

}  // namespace brask
