/*
 * Converts code page 437 to UTF-8 byte by byte: ASCII is copied and the upper half is looked up in
 * a table. It can't fail, since each of the 256 values has a letter.
 */
#include "base/files/archives/code_page_437.h"

#include "base/text/utf8.h"

namespace brask {

std::string from_code_page_437(std::string_view text) {
  // From 128 on. All before are those of ASCII.
  constexpr std::u32string_view kLetters =
      U"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒ"
      U"áíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
      U"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
      U"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0";
  std::string result;
  for (const char byte : text) {
    const auto code = static_cast<unsigned char>(byte);
    if (code < 128) {
      result += byte;
    } else {
      // Byte 129 is at index 1, "ü", which takes two bytes in UTF-8.
      append_utf8(result, kLetters[code - 128]);
    }
  }
  return result;
}

}  // namespace brask
