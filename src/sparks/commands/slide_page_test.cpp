#include "sparks/commands/slide_page.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"

namespace brask {
namespace {

using testing::HasSubstr;

TEST(SlidePage, TakesPlainHtmlOnly) {
  const std::string_view fine[] = {"", "<div a='>'><div/></div><!-- x -->", "1 <= 2",
                                   "<p data-onclick='x'>javascript</p>"};
  for (const auto html : fine) EXPECT_EQ(failure_of([&] { check_slide_html(html); }), "") << html;
  const std::pair<std::string_view, std::string_view> refused[] = {
      {"< SCRIPT>", "'<script>'"},
      {"</ style>", "'</style>'"},
      {"<x:iframe>", "'<x:iframe>'"},
      {"<svg:rect>", "'<svg:rect>'"},
      {"</div><div>", "wrapper breakout"},
      {"<div>", "unbalanced <div>"},
      {"1 < a", "unclosed tag"},
      {"<!doctype html>", "declarations"},
      {"<!-- x", "unterminated"},
      {"<p title='xmlns'>", "xmlns"},
      {"<a href='java&#9;script:x'>", "URI schemes"},
      {"<a href='&amp;#106avascript:x'>", "URI schemes"},
      {"<p onclick\n=x>", "event handlers"},
  };
  for (const auto& [html, reason] : refused) {
    EXPECT_THAT(failure_of([&] { check_slide_html(html); }), HasSubstr(std::string(reason)))
        << html;
  }
}

}  // namespace
}  // namespace brask
