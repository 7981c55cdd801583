/*
 * Checks both halves of the SVG path by tables of cases: what check_slide_html lets through or
 * refuses, and what html_as_xml writes. failure_of gives the message of a thrown Failure, and an
 * empty one means that nothing was thrown.
 */
#include "sparks/commands/slide_page.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"

namespace brask {
namespace {

using testing::HasSubstr;

TEST(SlidePage, TakesPlainHtmlOnly) {
  // The cases lie close to the rules: a ">" within quotes, a div that ends itself, a "<" without a
  // name, a handler behind a dash, and a scheme's word without its colon.
  const std::string_view fine[] = {"", "<div a='>'><div/></div><!-- x -->", "1 <= 2",
                                   "<p data-onclick='x'>javascript</p>"};
  for (const auto html : fine) EXPECT_EQ(failure_of([&] { check_slide_html(html); }), "") << html;
  // The second text is a part of the message, so that a case refused for another reason fails.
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

TEST(SlidePage, WritesWhatBrowsersReadAsXml) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"<p class='a'>Hi &amp; <b>you</b><br /></p>", ""},  // stays as it is
      {"a<br>b</br>", "a<br/>b"},
      {"x[y[0]]>1 &#xFFFF;\x01", "x[y[0]]&#62;1 "},
      {"a&nbsp;b &copy; &#8364; R & D &what; 1 < 2",
       "a&#160;b &#169; &#8364; R &#38; D &#38;what; 1 &#60; 2"},
      {"<IMG src=a?b=1&c=2 alt=\"x<y\" hidden>",
       "<img src=\"a?b=1&#38;c=2\" alt=\"x&#60;y\" hidden=\"\"/>"},
      {"<p>one<p>two<div class=x>three</div>", "<p>one</p><p>two</p><div class=\"x\">three</div>"},
      {"<ul><li>a<ul><li>b</ul><li>c</ul>", "<ul><li>a<ul><li>b</li></ul></li><li>c</li></ul>"},
      {"<table><tr><td>a<p>b<td>c<tr><td>d</table>e",
       "<table><tr><td>a<p>b</p></td><td>c</td></tr><tr><td>d</td></tr></table>e"},
      {"<b><i>x</b>y</i><!-- a -- b -->", "<b><i>x</i></b>y"},
      {"<a id=1 id=2/>", "<a id=\"1\"></a>"},
  };
  // An empty second text means that the HTML is expected back unchanged, so a result that is
  // itself empty can't be written in this table.
  for (const auto& [html, xml] : cases) EXPECT_EQ(html_as_xml(html), xml.empty() ? html : xml);
  EXPECT_THAT(failure_of([] { html_as_xml("<p @click=x>"); }), HasSubstr("'@click'"));
}

}  // namespace
}  // namespace brask
