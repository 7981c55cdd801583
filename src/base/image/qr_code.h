// QrCode: a text as a pattern of squares, for the camera of a phone.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

class QrCode {
 public:
  // In the smallest pattern that can do without 15 % of its area. Throws Failure when the text is
  // empty or too long for any.
  explicit QrCode(std::string_view text);

  // Squares on each side, with the empty margin that cameras need.
  std::size_t size() const { return size_; }
  bool is_dark(std::size_t x, std::size_t y) const { return dark_[y * size_ + x]; }

 private:
  std::size_t size_ = 0;
  std::vector<bool> dark_;
};

// As a document for browsers. `square` is the size of one, in pixels.
std::string to_svg(const QrCode& code, std::size_t square, std::string_view dark = "#000",
                   std::string_view light = "#fff");

// As a file in black and white.
std::string to_png(const QrCode& code, std::size_t square);

}  // namespace brask
