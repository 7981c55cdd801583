/*
 * Decides from the first bytes of a file and, where these fit other files too, from its extension.
 */
#include "search/files/document.h"

#include <algorithm>
#include <array>

#include "base/text/ascii.h"

namespace brask::search {

bool is_document(std::string_view path, std::string_view beginning) {
  constexpr std::array<std::string_view, 16> kExtensions = {
      "doc",  "docx", "docm", "dotx", "xls", "xlsx", "xlsm", "ppt",
      "pptx", "pptm", "odt",  "ods",  "odp", "epub", "msg",  "pages"};
  if (beginning.starts_with("%PDF")) return true;
  const bool is_packed =
      beginning.starts_with("PK\x03\x04") || beginning.starts_with("\xD0\xCF\x11\xE0");
  // Any zip archive begins like this, so the extension must agree. Without a dot, `npos + 1` is 0
  // and the whole path is compared.
  return is_packed &&
         std::ranges::count(kExtensions, to_lower(path.substr(path.rfind('.') + 1))) > 0;
}

}  // namespace brask::search
