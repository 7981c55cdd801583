// post_comment: a comment on an item, with images that are kept beside the ledger.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "work/items/item_ledger.h"

namespace brask {

// An image as the application sends it: a file of its own, or a "data:image/png;base64,…".
struct CommentImageInput {
  std::optional<std::string> image_path;
  std::optional<std::string> data_url;
  std::string mime_type;
  std::optional<Json> metadata;

  static void fields(auto& f, auto& it) {
    f("image_path", it.image_path, alias("imagePath"), required_in_array);
    f("data_url", it.data_url, alias("dataUrl"), required_in_array);
    f("mime_type", it.mime_type, alias("mimeType"), required);
    f("metadata", it.metadata, required_in_array);
  }
};

// Gives the event that holds the comment. When it fails, or the comment was made before under the
// same request id, none of the images is left. Throws Failure.
ItemEvent post_comment(const ItemLedger& ledger, const std::string& item_id, ItemComment comment,
                       const std::vector<CommentImageInput>& images, const std::string& author);

}  // namespace brask
