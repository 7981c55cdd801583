/*
 * Exercises the readers of HTML, search answers, PDFs and image headers, first as plain functions
 * on literal input, then as tools run through a ToolBench. Small PDFs are put together by pdf(),
 * larger samples are read by document(), and the answers of web servers come from handlers given
 * to a TestServer. Many checks compare whole texts, down to blank lines and punctuation, so a
 * change to the wording of an output has to be made here as well. The sample page kPage and the
 * helpers are shared between tests, so an edit to one of them can touch tests further down.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/tools/test_workspace.h"
#include "agent/web/html_text.h"
#include "agent/web/pdf_pages.h"
#include "agent/web/pdf_text.h"
#include "agent/web/readable_html.h"
#include "agent/web/search_answers.h"
#include "agent/web/web_tools.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/net/test_server.h"
#include "base/test_file.h"
#include "base/text/image_header.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// One pass only: "&amp;lt;" has to end as "&lt;" and not as "<". Names are matched with their
// case, so "&AMP;" stays, as do unknown names, an empty name and D800, which is half of a
// surrogate pair and no character of its own.
TEST(HtmlText, DecodesEachEntityOnce) {
  for (const auto& [text, decoded] : std::vector<std::pair<std::string, std::string>>{
           {"&amp;lt;&#169;&#x263A; &", "&lt;©☺ &"},
           {"&AMP;&#xD800;&unknown;&;", "&AMP;&#xD800;&unknown;&;"},
           {"a&nbsp;&b;&apos;", "a &b;'"}}) {
    EXPECT_EQ(decode_html_entities(text), decoded);
  }
  // Asked for src, the reader takes data-src, which stands first here, rather than c. Blanks
  // around the equals sign are accepted and entities in the value are decoded.
  EXPECT_EQ(html_attr_value("<img data-src = 'a&amp;b' src=c>", "src"), "a&b");
  // A longer name such as hrefs is not taken for href, and an empty value counts as no value.
  EXPECT_EQ(html_attr_value("<a hrefs=x href=\"\">", "href"), std::nullopt);
}

// Nearly every part has a counterpart in the expected Markdown or is missing there on purpose: the
// script, navigation, comment, footer, blank list item, repeated picture, logo and narrow picture
// all have to vanish. FetchPagesAndTryAgain serves the same page over HTTP.
constexpr std::string_view kPage = R"(<!DOCTYPE html><html><head><title>Tea &amp; more</title>
<meta name="description" content="All about tea"><script>var x = "<p>no</p>";</script></head>
<body><nav><a href="/">Home</a></nav><article>
<h1>Tea</h1><p>Read <a href="../leaf?a=1&amp;lt=2">about <b>leaves</b></a>,
or <a href="#top">go up</a>.</p><!-- <p>hidden</p> -->
<ul><li>Green</li><li> </li><li>Black &lt;strong&gt;</li></ul>
<pre><code>#include &lt;stdio.h&gt;
  &lt;li&gt;kept&lt;/li&gt;</code></pre>
<figure><img src="/cup.jpg" width="640"><figcaption>A cup</figcaption></figure>
<img src="/cup.jpg"><img src="/logo.png" alt="The company"><img src="/x.png" width=80 alt="Too small">
</article><footer>Imprint</footer></body></html>)";

TEST(ReadableHtml, KeepsTheContentOfAPage) {
  const ReadableHtml page = extract_readable_html(kPage, "https://tea.example/a/b/");
  // "../leaf" is resolved against /a/b/ and gives /a/leaf, while the link to "#top" keeps just its
  // words. In the link "&amp;lt=2" becomes "&lt=2"; a second decoding would damage the address.
  // Tags written as entities inside the code block come out as text and are not removed as markup.
  EXPECT_EQ(page.markdown,
            "# Tea & more\n> All about tea\n\n# Tea\n\nRead [about leaves]"
            "(https://tea.example/a/leaf?a=1&lt=2),\nor go up.\n\n- Green\n- Black <strong>\n\n"
            "```\n#include <stdio.h>\n  <li>kept</li>\n```\n\nA cup\n\n---\n"
            "Filtered Content Figures (use `InspectImage` on demand to view):\n"
            "- [Figure 1] A cup — https://tea.example/cup.jpg");
  EXPECT_FALSE(page.js_only);
  // Filler that gives each article below plenty of text of its own, so that each could pass for
  // the main content.
  const std::string long_text(300, 'x');
  const auto article = [&](const std::string& text) {
    return "<article>" + long_text + text + "</article>";
  };
  // Three articles side by side: the last must appear, so the first one may not be taken for the
  // whole content.
  const std::string list =
      "<main>" + article("one") + article("two") + article("three") + "</main>";
  EXPECT_THAT(extract_readable_html(list, "https://a").markdown, HasSubstr("three"));
  // The inner article closes before "the rest" comes. Ending the content at the first closing tag
  // would lose those words.
  const std::string nested = "<body>" + article(article("inside") + "the rest") + "</body>";
  EXPECT_THAT(extract_readable_html(nested, "https://a").markdown, HasSubstr("the rest"));
  // Here the long text itself lies in a form, with another form inside, and must survive whatever
  // is done about forms.
  const std::string form = "<body><form>" + long_text + "<form>Search</form></form></body>";
  EXPECT_THAT(extract_readable_html(form, "https://a").markdown, HasSubstr("xxx"));
  // Much script and no readable text marks a page that only a browser can fill.
  const std::string shell = "<body><script>" + std::string(1200, 'x') + "</script></body>";
  EXPECT_TRUE(extract_readable_html(shell, "https://a").js_only);
  // The same verdict without a long script: an empty div, a script from elsewhere and a noscript
  // notice are enough.
  const std::string small =
      "<title>Shop</title><body><noscript>Enable JavaScript</noscript><div></div><script src=a.js>"
      "</script></body>";
  EXPECT_TRUE(extract_readable_html(small, "https://a").js_only);
  // The charset of the header decides: byte E9 is é in ISO-8859-1, but not valid UTF-8 at the end
  // of a text.
  EXPECT_EQ(decode_page("caf\xE9", "text/html; charset=ISO-8859-1"), "café");
  // Without a content type the meta element in the page names the charset.
  EXPECT_EQ(decode_page("<meta charset=\"gbk\">\xB2\xE8", ""), "<meta charset=\"gbk\">茶");
}

// Dropping the tags alone would turn 10<sup>5</sup> into 105, which is another number.
TEST(ReadableHtml, KeepsNumbersApart) {
  // A raised number gets a caret, also when it is a link to a note, and an exponent with blanks
  // gets brackets as well. A reference in square brackets and the "st" of 1st need no caret, and
  // the 2 of CO2 simply joins the letters.
  for (const auto& [page, text] : {std::pair("5·10<sup>5</sup> m<sup>2</sup>", "5·10^5 m^2"),
                                   {"500<sup><a href='#n1'>1</a></sup> Euro", "500^1 Euro"},
                                   {"7<sup>[3]</sup>, 1<sup>st</sup>", "7[3], 1st"},
                                   {"2<sup>n + 1</sup> CO<sub>2</sub>", "2^(n + 1) CO2"},
                                   {"log<sub>10</sub>100", "log_10100"},
                                   {"<h2>10<sup>-3</sup></h2>", "## 10^-3"}}) {
    EXPECT_EQ(extract_readable_html(page, "https://a").markdown, text);
  }
}

TEST(SearchAnswers, BecomeHits) {
  const SearchHits web = parse_duckduckgo_html(
      R"(<a rel="nofollow" class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fa.example%2Fx%3Fy&amp;rut=1">A <b>b</b></a>
         <a class="result__a" href="ftp://b.example">no</a>
         <a href="https://c.example" class="result__a">C</a><div class="result__snippet">About &amp; C</div>)",
      5);
  ASSERT_EQ(web.size(), 2u);
  // The fields are joined to check them at once. Nothing follows the title, so the first hit has
  // no snippet and hasn't picked up the one that belongs to C.
  EXPECT_EQ(web[0].url + web[0].title + web[0].snippet, "https://a.example/x?yA b");
  EXPECT_EQ(web[1].url + web[1].snippet, "https://c.exampleAbout & C");

  const SearchHits papers = parse_arxiv_atom_xml(
      R"(<feed xmlns="http://www.w3.org/2005/Atom"><entry><id>http://arxiv.org/abs/1</id>
         <title>On
          tea</title><summary>)" +
          std::string(400, 'x') + R"(</summary><published>2024-05-06T01:02:03Z</published>
         <author><name>Ada</name></author><author><name>Bob</name></author></entry></feed>)",
      5);
  ASSERT_EQ(papers.size(), 1u);
  // The line break in the title folds into one blank, the time is cut to its date and the authors
  // are joined with commas.
  EXPECT_EQ(papers[0].title + " " + *papers[0].published + " " + *papers[0].meta,
            "On tea 2024-05-06 Ada, Bob");
  // The feed names no PDF here; its address is derived from the id, with /abs/ turned into /pdf/.
  EXPECT_EQ(papers[0].pdf_url, "http://arxiv.org/pdf/1");
  // The summary of 400 letters is cut to 360, and the ellipsis comes on top of these.
  EXPECT_EQ(papers[0].snippet, std::string(360, 'x') + "…");
  EXPECT_TRUE(parse_arxiv_atom_xml("no feed", 5).empty());

  // The result without a url is skipped. The other has no title, so its url "u" stands in for one,
  // and its highlight is a number and no text, so the snippet is the trimmed "t".
  const SearchHits found = parse_external_json(
      parse_json(R"({"results":[{"title":"no url"},{"url":"u","highlights":[1],"text":" t "}]})"),
      "external:exa", 5);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].title + found[0].snippet, "ut");
}

// A document without a table of its objects, which readers make up for.
std::string pdf(const std::vector<std::string>& pages) {
  // An object's number is its index plus one: 1 is the catalogue, 2 the page tree, which is filled
  // in later, and 3 to 5 are the fonts that pages call F, C and B. Inserting an object here would
  // shift the numbers written out below.
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "",
                                      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
                                      "<</Type/Font/Subtype/Type1/BaseFont/Courier>>",
                                      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"};
  std::string kids;
  for (const std::string& content : pages) {
    // Each page takes two objects, its content and then the page itself. The size after a push is
    // the number of the object just added, so the first page has its content in 6 and itself in 7.
    objects.push_back("<</Length " + std::to_string(content.size()) + ">>\nstream\n" + content +
                      "\nendstream");
    const std::string stream = std::to_string(objects.size()) + " 0 R";
    // Every page carries the same link. Its rectangle spans heights 398 to 410, where the case
    // with bold words in KeepsPlacesAndHiddenWords draws its line.
    objects.push_back(
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Resources<</Font<</F 3 0 "
        "R/C 4 0 R/B 5 0 R>>>>/Annots[<</Type/Annot/Subtype/Link/Rect[113 398 "
        "160 410]/A<</S/URI/URI(https://tea.example)>>>>]/Contents " +
        stream + ">>");
    kids += std::to_string(objects.size()) + " 0 R ";
  }
  // The page tree needs the number of each page, so it can be written only after the loop.
  objects[1] = "<</Type/Pages/Count " + std::to_string(pages.size()) + "/Kids[" + kids + "]>>";
  // This must stay the last object, because the trailer finds the title by the number of objects.
  objects.push_back("<</Title(Tea)>>");
  std::string document = "%PDF-1.4\n";
  for (std::size_t i = 0; i < objects.size(); ++i) {
    document += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
  }
  return document + "trailer<</Root 1 0 R/Info " + std::to_string(objects.size()) + " 0 R>>\n";
}

TEST(PdfText, HasPagesHeadingsAndTables) {
  // Td moves from the start of the current line, so the 12 point lines lie at heights 660, 646 and
  // 586. The 24 point line becomes a heading, the gap of 60 ends the paragraph, and two words 200
  // points apart on one line become a table row.
  const std::string text =
      "BT /F 24 Tf 50 700 Td (Brewing) Tj ET BT /F 12 Tf 50 660 Td (Boil the water.) Tj "
      "0 -14 Td (Then pour it.) Tj 0 -60 Td (Green) Tj 200 0 Td (80 C) Tj ET";
  // The second page only fills a rectangle. With no text on it the report calls the document mixed
  // and advises a look at page 2.
  const std::string document = pdf({text, "0 0 100 100 re f"});
  const PdfReport report = extract_pdf(document);
  EXPECT_EQ(report.text,
            "# PDF: Tea\nPages: 2 | Type: Mixed | Extracted pages: [1, 2]\n"
            "Pages needing visual inspection (scanned/vector/garbled): [2]\n"
            "\nDetected Headings:\n- [p.1] Brewing\n\n--- [Page 1/2] ---\n"
            "# Brewing\n\nBoil the water.\nThen pour it.\n\nGreen | 80 C\n\n"
            "--- [Page 2/2 | VISUAL/OCR RECOMMENDED] ---\n"
            "[No extractable text layer on this page; likely scanned image or vector diagram. Call "
            "`ReadPdf` with `pages: \"2\"` and `render_pages: true` to inspect visually.]");
  // Semicolons, blanks and a trailing comma are accepted. Page 9 lies behind the end and drops
  // out, and 2-7 is cut to the one page that exists.
  EXPECT_THAT(extract_pdf(document, {.pages = " 9; 2-7,"}).extracted, ElementsAre(2));
  // One bad part fails the whole list, as "1, 3-1" shows, and the message quotes that part alone.
  for (const auto& [pages, fault] : std::vector<std::pair<std::string, std::string>>{
           {"0", "PDF pages are 1-indexed (page 0 is invalid)"},
           {"1, 3-1", "invalid 1-indexed page range `3-1` (must satisfy 1 <= start <= end)"},
           {"-3", "invalid page range start in `-3`"},
           {"2-x", "invalid page range end in `2-x`"},
           {"abc", "invalid page number `abc`"}}) {
    EXPECT_EQ(failure_of([&] { extract_pdf(document, {.pages = pages}); }), fault);
  }
  // A proper beginning is not enough: a file with nothing usable behind it has to fail with a
  // message rather than give an empty report.
  EXPECT_THAT(failure_of([] { extract_pdf("%PDF-1.4 and nothing"); }),
              HasSubstr("PDF inspection failed: "));
}

TEST(WebTools, ReadDocumentsAndImagesOfTheWorkspace) {
  ToolBench bench;
  // The GIF is just the start of its header: six letters, then width and height as two bytes each,
  // low byte first, so 10 00 is 16 and 40 00 is 64. The length of 10 is given because the text
  // holds zero bytes, at which a plain literal would end.
  bench.workspace.add({{"a.pdf", pdf({"BT /F 12 Tf 50 700 Td (Words to read) Tj ET"})},
                       {"b.txt", "text"},
                       {"tiny.gif", std::string("GIF89a\x10\0\x40\0", 10)}});
  // The blanks around the file name are trimmed. The expected note names pdftoppm, so this test
  // depends on that program.
  const ToolOutput output =
      bench.run(*read_pdf_tool(), R"({"source":" a.pdf ","render_pages":true})");
  EXPECT_THAT(output.text, HasSubstr("[Visual Render] Rendered 1 page(s) via pdftoppm"));
  ASSERT_EQ(output.images.size(), 1u);
  // "iVBOR" is how the signature of a PNG begins in base64, so this checks the kind of picture and
  // not just the label.
  EXPECT_THAT(*std::as_const(output.images[0])["image_url"].text(),
              HasSubstr("data:image/png;base64,iVBOR"));

  // "path" works in place of "source", and the four bytes are the length of "text".
  EXPECT_THAT(bench.run(*read_pdf_tool(), R"({"path":"b.txt"})").text,
              HasSubstr("does not begin with %PDF header (4 bytes)"));
  EXPECT_THAT(bench.run(*inspect_image_tool(), R"({"source":"tiny.gif"})").text,
              HasSubstr("skipped tiny image (16x64 px"));
  // With allow_small the same picture is attached after all, and the caption loses its blanks.
  EXPECT_EQ(
      bench
          .run(*inspect_image_tool(), R"({"source":"tiny.gif","allow_small":true,"caption":" c "})")
          .text,
      "Attached image `tiny.gif` (gif, 16x64 px, 10 bytes) for direct visual inspection."
      "\nCaption: c");
}

// Reads a sample by its full file name; pages, PDFs and pictures all come this way.
std::string document(const std::string& name) {
  return read_file(test_file("stand_ins/documents/" + name)).value();
}

// A server that has one thing only.
TestServer serving(const std::string& type, const std::string& body) {
  // The handler copies type and body, since it goes on being used after this function has returned
  // and its references may be gone.
  return TestServer([=](TestServer::Connection& connection) {
    // One connection may bring several requests, and an empty one ends the loop. Content-Length
    // tells the client where each answer stops while the connection stays open.
    while (!connection.request().empty()) {
      connection.send("HTTP/1.1 200 OK\r\nContent-Type: " + type +
                      "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    }
  });
}

TEST(WebTools, ReadANewsSite) {
  TestServer server = serving("text/html", document("news.html"));
  ToolBench bench;
  // The address of the server already ends with a slash, so the path is added without one.
  const ToolOutput output =
      bench.run(*web_fetch_tool(), write_json({{"url", server.url() + "city/bridge"}}));
  // Pieces that have to survive: title with description, author line, heading, quotation, table
  // rows, list, a link to a PDF and both figures with their captions.
  for (const char* content :
       {"# Harbour bridge reopens after three years of repairs | The Evening Lantern\n"
        "> Cars may cross again from Monday; trams follow in spring & tolls stay.\n",
        "By [Mara Odúya](", "/by/m-oduya), 3 April 2031", "\n## What it has cost\n",
        "“We found rust where no drawing showed any steel,” said the engineer Ines Köhler.",
        "Year | Planned | Spent\n\n2029 | 10 | 14\n\n2030 | 8 | 21",
        "- May: buses (lines 3 & 8)\n- Spring 2032: trams\n", "/maps/detour.pdf).",
        "- [Figure 1] The bridge on Thursday, seen from the old quay",
        "- [Figure 2] Plan of the lanes on the new deck — https://img.lantern.example/plan-"}) {
    EXPECT_THAT(output.text, HasSubstr(content));
  }
  // Words from around the article that must not slip in. "<" and "&l" are looked for in the whole
  // output, so a single leftover tag or undecoded "&lt;" fails the test.
  for (const char* other : {"cookies", "World", "Read more", "Half price", "Share", "votes",
                            "read this", "Ferry", "<", "&l"}) {
    EXPECT_THAT(output.text, Not(HasSubstr(other)));
  }
  EXPECT_EQ(std::as_const(*output.structured)["needs_browser"], false);
}

TEST(WebTools, ReadAPdfInThreeScripts) {
  ToolBench bench;
  bench.workspace.add({{"tea.pdf", document("tea.pdf")}});
  const ToolOutput output = bench.run(*read_pdf_tool(), R"({"source":"tea.pdf"})");
  // Headings, sentences and table rows are checked in Latin, Cyrillic and Chinese, as gaps between
  // words and columns can't be judged alike in all of them.
  for (const char* content :
       {"# PDF: Tea at Home — Чай — 茶\nPages: 3 | Type: TextBased | ", "- [p.1] Water\n",
        "- [p.2] Чай дома\n- [p.3] 在家泡茶\n", "Kind | Heat | Minutes\nGreen | 80 C | 2\n",
        "Мягкая вода раскрывает вкус зелёного чая.", "Сорт | Минуты\nЗелёный | 2\n",
        "软水能带出绿茶的味道。", "种类 | 分钟\n绿茶 | 2\n红茶 | 4"}) {
    EXPECT_THAT(output.text, HasSubstr(content));
  }
}

TEST(PdfText, KeepsPlacesAndHiddenWords) {
  // Each case is the content of one page and the end of the text expected from it. In the first,
  // the columns begin at 50, 200 and 350. Green is drawn at 50 and its 2 at 350, so the cell at
  // 200 is empty and has to show as "Green |  | 2"; closing the gap would put the minutes under
  // Heat. In the last, "3 Tr" makes text invisible, and it still counts.
  const std::pair<const char*, const char*> cases[] = {
      // A cell is empty.
      {"/F 12 Tf 50 700 Td (Name) Tj 150 0 Td (Heat) Tj 150 0 Td (Minutes) Tj "
       "-300 -14 Td (Green) Tj 300 0 Td (2) Tj -300 -14 Td (Black) Tj 150 0 Td (95) Tj "
       "150 0 Td (4) Tj",
       "Name | Heat | Minutes\nGreen |  | 2\nBlack | 95 | 4"},
      // One row arrives in one piece, and has no gap for the others.
      {"/F 12 Tf 50 700 Td (Costs) Tj 100 0 Td (2021) Tj 60 0 Td (2022) Tj 60 0 Td (2023) Tj "
       "-220 -14 Td (Rent) Tj 100 0 Td (100           200           300) Tj "
       "-100 -14 Td (Light in all of the rooms 10 20 30) Tj 0 -14 Td (Post) Tj 220 0 Td (7) Tj",
       "Costs | 2021 | 2022 | 2023\nRent | 100           200           300\n"
       "Light in all of the rooms 10 20 30\nPost |  |  | 7"},
      // The labels of a form are painted first.
      {"/F 12 Tf 50 700 Td (Name) Tj 0 -20 Td (Born) Tj 0 -20 Td (Town) Tj "
       "150 0 Td (Ulm) Tj 0 40 Td (Ann) Tj",
       "Name | Ann\nBorn\nTown | Ulm"},
      // Code, which documents indent by places or by blanks.
      {"/C 10 Tf 50 600 Td (def f\\(x\\):) Tj 24 -12 Td (if x:) Tj -24 -12 Td "
       "(        return 1) Tj",
       "def f(x):\n    if x:\n        return 1"},
      // A link begins among bold words, and ends behind them.
      {"/B 12 Tf 50 400 Td (Important: ) Tj (the ) Tj /F 12 Tf (rules) Tj 0 -20 Td (Go on) Tj",
       "Important: the rules\nGo on"},
      // A scan that was made searchable.
      {"3 Tr /F 12 Tf 50 500 Td (Words behind the picture) Tj", "Words behind the picture"},
  };
  for (const auto& [content, text] : cases) {
    const std::string document = pdf({"BT " + std::string(content) + " ET"});
    // Only the end is compared, because title, page count and page line come before it.
    EXPECT_THAT(extract_pdf(document).text, testing::EndsWith(text));
  }
}

TEST(PdfText, SpellsLigaturesOut) {
  // The XML goes straight to the reader, without a PDF. Each of the three ligatures is one
  // character that a search for "first" or "floor" would miss, and the bold part must not split
  // the line.
  const auto pages = read_pdf_pages(
      "<pdf2xml><page><text top=\"9\" left=\"9\" width=\"90\" height=\"9\">"
      "An eﬃcient <b>ﬁrst</b> ﬂoor</text></page></pdf2xml>");
  ASSERT_EQ(pages.size(), 1u);
  EXPECT_EQ(pages[0].text, "An efficient first floor");
}

// Each page of a scan may have a stamp, and a letter a small picture.
TEST(PdfText, NamesScansThatHaveSomeText) {
  // Draws a grey image of 200 by 200 samples with one bit each, so a row takes 25 bytes and the
  // whole 5000. The cm operator stretches it to the given size in points, and q and Q keep that
  // scale away from the text drawn next.
  const auto picture = [](int width, int height) {
    return "q " + std::to_string(width) + " 0 0 " + std::to_string(height) +
           " 0 0 cm BI /W 200 /H 200 /CS /G /BPC 1 ID " + std::string(200 * 25, 'x') + " EI Q ";
  };
  // Each copy ends by moving down 14 points, so twenty of them fill the heights from 700 to 434
  // and make a real letter, while one is a mere stamp.
  const std::string line = "(Annex K 3 - page 1 of 3) Tj 0 -14 Td ";
  std::string letter;
  for (int at = 0; at < 20; ++at) letter += line;
  const std::string begin = "BT /F 12 Tf 50 700 Td ";
  // The pages measure 600 by 800. The first is covered by one picture and the third has two of
  // half its area each, both with only a stamp. The second has a small picture, and the fourth a
  // full one with a whole letter of text.
  const PdfReport report = extract_pdf(
      pdf({picture(600, 800) + begin + line + "ET", picture(100, 100) + begin + line + "ET",
           picture(600, 400) + picture(600, 400) + begin + line + "ET",
           picture(600, 800) + begin + letter + "ET"}));
  EXPECT_EQ(report.needs_ocr, PageNumbers({1, 3}));
  // The stamp is still printed below the advice, so words that were found are not thrown away.
  EXPECT_THAT(report.text, HasSubstr("[Page 1/4 | VISUAL/OCR RECOMMENDED] ---\nAnnex K 3"));
}

// As large as a phone makes them: a point for each pixel of the photo.
TEST(PdfText, ShowsHugePages) {
  std::string huge = pdf({"BT /F 12 Tf 50 700 Td (Words) Tj ET"});
  const std::string box = "[0 0 600 800]";
  // The box must be spelled as pdf() writes it. Otherwise find() gives npos and replace() throws.
  huge.replace(huge.find(box), box.size(), "[0 0 12000 16000]");
  const RenderedPages rendered = render_pdf_pages(huge, {1});
  ASSERT_EQ(rendered.images.size(), 1u) << rendered.note;
  // 16000 points of height come out as 1684 pixels, so the picture doesn't grow with the page.
  EXPECT_EQ(read_image_header(rendered.images[0])->height, 1684u);
}

TEST(PdfText, SaysThatCopyingIsForbiddenAndStillShowsThePages) {
  const std::string locked = document("locked.pdf");
  EXPECT_THAT(extract_pdf(locked).text, HasSubstr("[This document forbids copying its text."));
  // The ban concerns the text only; the page can still be shown as a picture.
  EXPECT_EQ(render_pdf_pages(locked, {1}).images.size(), 1u);
}

TEST(PdfText, FollowsTheColumnsOfAPaper) {
  const std::string text = extract_pdf(document("paper.pdf")).text;
  // The second piece runs over the end of a paragraph and a hyphenated word, "fol-" and "lows". It
  // stays in one piece only if a column is read downwards; reading across the page would put lines
  // of the other column between.
  for (const char* content :
       {"- [p.1] A Paper on Tea\n- [p.1] 1. Introduction\n- [p.1] 2. Method\n\n",
        "kitchens of unequal temperature.\nThe rest of this paper is organised as fol-\nlows: "
        "first ",
        "Kitchen | Heat | Minutes\nNorth | 80 | 2\n"}) {
    EXPECT_THAT(text, HasSubstr(content));
  }
}

TEST(WebTools, FetchPagesAndTryAgain) {
  // Atomic, as the handler may run on another thread than the test.
  std::atomic<int> requests = 0;
  TestServer server([&](TestServer::Connection& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      // The count runs over all connections, so only the very first request gets the 503, even if
      // the second try connects anew.
      const bool first = requests++ == 0;
      const std::string body = first ? "busy" : std::string(kPage);
      // The second bracket makes a std::string first; without it two plain character pointers
      // would be added, which doesn't compile.
      connection.send((first ? "HTTP/1.1 503 Busy\r\n" : "HTTP/1.1 200 OK\r\n") +
                      ("Content-Type: text/html\r\nContent-Length: " + std::to_string(body.size()) +
                       "\r\n\r\n" + body));
    }
  });
  ToolBench bench;
  const ToolOutput output =
      bench.run(*web_fetch_tool(), write_json({{"url", server.url() + "/a/"}}));
  // Text of the page, and not "busy", shows that the second answer was used.
  EXPECT_THAT(output.text, HasSubstr("#include <stdio.h>"));
  EXPECT_THAT(output.text, Not(HasSubstr("Imprint")));
  EXPECT_EQ(std::as_const(*output.structured)["retries"], 1);
  // Another scheme is refused as a bad argument, before anything is loaded.
  EXPECT_EQ(failure_of([&] { bench.run(*web_fetch_tool(), R"({"url":"file:///etc/passwd"})"); }),
            "invalid tool arguments: WebFetch requires an http:// or https:// `url`");
}

TEST(WebTools, AskTheUserForNothingThatWouldFail) {
  // One address without a scheme and one query of blanks. Both have to throw while the permissions
  // are being worked out, so that the user is not asked about a call that can't succeed.
  const std::pair<std::shared_ptr<const KernelTool>, std::string> kCalls[] = {
      {web_fetch_tool(), R"({"url":"a.txt"})"}, {web_search_tool(), R"({"query":" "})"}};
  for (const auto& [tool, arguments] : kCalls) {
    EXPECT_THROW(tool->permission_intents(parse_json(arguments), {}), ToolError) << tool->name();
  }
}

TEST(WebTools, SayWhatIsNoPage) {
  ToolBench bench;
  // The first type says what the file is. The second says nothing, so the advice to use
  // InspectImage has to come from the bytes of the picture.
  for (const auto& [type, body, advice] :
       {std::tuple("application/msword", std::string("\xD0\xCF\x11\xE0\0\0", 6), "Download it"),
        {"application/octet-stream", document("cup.png"), "`InspectImage`"}}) {
    TestServer server = serving(type, body);
    const ToolOutput output = bench.run(*web_fetch_tool(), write_json({{"url", server.url()}}));
    EXPECT_TRUE(output.is_error);
    // An answer this short can't contain the loaded bytes.
    EXPECT_LT(output.text.size(), 300u);
    EXPECT_THAT(output.text, HasSubstr(advice));
  }
}

TEST(WebTools, GiveUpAStreamThatNeverEnds) {
  TestServer server([](TestServer::Connection& connection) {
    connection.request();
    connection.send("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n");
    // A piece every 10 milliseconds means that the connection is never silent for long, so only a
    // limit on the whole load can end it.
    for (;; sleep_for(std::chrono::milliseconds(10))) connection.send("data: tick\n\n");
  });
  ToolBench bench;
  const std::string url = server.url();
  EXPECT_EQ(failure_of([&] {
              // One second replaces the default of five minutes, for which the test would
              // otherwise have to wait.
              bench.run(*web_fetch_tool(true, std::chrono::seconds(1)), write_json({{"url", url}}));
            }),
            url + " was given up, as the server hasn't come to an end: it may be a stream");
}

TEST(WebTools, FollowNoRedirectWithoutPermission) {
  std::string asked;  // of the server
  TestServer server([&](TestServer::Connection& connection) {
    const std::string request = connection.request();
    // Skips the four characters of "GET " and takes all up to the next blank: "GET /a HTTP/1.1"
    // gives "/a".
    const std::string page = request.substr(4, request.find(' ', 4) - 4);
    asked += page;
    // The way leads from /a to /b and from there to /end, which alone has a body.
    connection.send(page == "/end" ? "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\ntea"
                                   : "HTTP/1.1 302 Found\r\nLocation: " +
                                         std::string(page == "/a" ? "/b" : "/end") +
                                         "\r\nContent-Length: 0\r\n\r\n");
  });
  // Notes each question it is asked and refuses the one target set in `forbidden`, which is empty
  // at first and so matches no page.
  struct : PermissionPort {
    std::string judged, forbidden;
    ApprovalDecision authorize(const PermissionRequest& request) override {
      const auto page = [](const PermissionIntent& intent) {
        const std::string& url = intent.as<NetworkIntent>()->target;
        return url.substr(url.rfind('/'));
      };
      const std::string to = page(request.intents.at(0));
      // led_on_from holds the intent whose address sent the redirect. value() throws if there is
      // none, so this port serves questions about redirects only.
      judged += request.tool_name + " " + page(request.led_on_from.value()) + " " + to + "\n";
      return to == forbidden ? ApprovalDecision::deny("no") : ApprovalDecision::approve();
    }
  } permissions;
  ToolBench bench;
  bench.permissions = &permissions;
  const std::string url = server.url();
  const std::string page = write_json({{"url", url + "a"}});
  EXPECT_EQ(bench.run(*web_fetch_tool(), page).text, "tea");
  // Each step is asked about on its own, with the page that led there; leave for /b doesn't cover
  // /end.
  EXPECT_EQ(permissions.judged, "WebFetch /a /b\nWebFetch /b /end\n");
  permissions.forbidden = "/end";
  asked.clear();
  for (const auto& tool : {web_fetch_tool(), read_pdf_tool()}) {
    EXPECT_EQ(
        failure_of([&] { bench.run(*tool, page); }),
        "permission denied: " + url + "b redirects to " + url + "end, which was not followed: no");
  }
  // Both tools asked for /a and /b, and neither sent a request to /end before the refusal.
  EXPECT_EQ(asked, "/a/b/a/b");
}

}  // namespace
}  // namespace brask
