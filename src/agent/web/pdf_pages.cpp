/*
 * Turns the XML of a PDF, in which each text has a position, into one Markdown text per page.
 * `read_pdf_pages` first makes the XML sound; `read_page` then gathers texts into lines,
 * `side_by_side` joins lines that belong beside each other, and `write_lines` writes them as code,
 * table or plain text. Headings are judged against the usual letters of the whole document, so
 * Markdown is made only when all pages are read. Fonts are kept from page to page, so that a later
 * page can use one declared earlier.
 */
#include "agent/web/pdf_pages.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <pugixml.hpp>
#include <span>

#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// Text that stands together in a line, and where.
struct Piece {
  // Also stands for a column of a table in `columns_of`, with an empty text.
  std::string text;
  int left = 0;
  int right = 0;
};

struct TextLine {
  // Holds at least one piece, from left to right. `read_page` and `write_code` take the last or
  // the first without asking.
  std::vector<Piece> pieces;
  double size = 0;  // of its letters
  int top = 0;
  int height = 0;
  bool is_bold = false;   // as a whole
  bool is_fixed = false;  // its letters are all equally wide, as in code
  // Empty until `write_lines`. `usual_letters`, `flaw_of` and `markdown_of` read it, so they have
  // to come later.
  std::string text = {};  // all of it
};

using TextPage = std::vector<TextLine>;

struct Font {
  double size = 0;
  bool is_fixed = false;
};

// The tags for bold words and links overlap, so that it would be no XML. Each text says by an
// attribute whether all of it is bold, and has no tags in it any more.
std::string without_inner_tags(std::string_view xml) {
  constexpr std::string_view kBegin = "<text ", kEnd = "</text>", kBold = "<b>", kBoldEnd = "</b>";
  std::string sound;
  while (!xml.empty()) {
    const std::size_t begin = std::min(xml.find(kBegin), xml.size());
    const std::size_t inner = std::min(xml.find('>', begin), xml.size());
    const std::size_t end = xml.find(kEnd, inner);
    // Also the usual way out: behind the last text, what is left goes along unchanged.
    if (end == xml.npos) return sound.append(xml);
    std::string_view text = xml.substr(inner + 1, end - inner - 1);
    // The first end tag has to be the last thing in the text. Two bold words with plain ones
    // between them begin with the tag as well, but there the first end tag comes too early.
    const bool is_bold = text.starts_with(kBold) && text.find(kBoldEnd) == text.size() - 4;
    sound.append(xml.substr(0, begin)).append(kBegin).append(is_bold ? "bold=\"1\" " : "");
    sound.append(xml.substr(begin + kBegin.size(), inner + 1 - begin - kBegin.size()));
    while (!text.empty()) {
      const std::size_t tag = std::min(text.find('<'), text.size());
      sound.append(text.substr(0, tag));
      // Without a closing ">" all the rest is dropped, so each round takes something away and the
      // loop ends.
      text.remove_prefix(std::min(text.find('>', tag), text.size() - 1) + 1);
    }
    sound.append(kEnd);
    xml.remove_prefix(end + kEnd.size());
  }
  return sound;
}

bool is_fixed(std::string_view family) {
  const std::string name = to_lower(family);
  return contains_any(name, {"cour", "mono", "consol", "menlo", "cmtt", "typewriter"});
}

using Lines = std::span<TextLine>;

bool is_beside(const TextLine& line, const TextLine& other) {
  // The tops may differ by less than half of the smaller height: with heights 12 and 10, by up to
  // 4. Pieces that only touch at an edge don't overlap.
  return std::abs(line.top - other.top) * 2 < std::min(line.height, other.height) &&
         std::ranges::none_of(line.pieces, [&](const Piece& a) {
           return std::ranges::any_of(
               other.pieces, [&](const Piece& b) { return a.left < b.right && a.right > b.left; });
         });
}

// Running text has longer lines, also in columns.
bool are_labels(std::span<const TextLine* const> lines) {
  constexpr std::size_t kLabel = 25;
  std::size_t characters = 0;
  for (const TextLine* line : lines) {
    for (const Piece& piece : line->pieces) characters += count_characters(piece.text);
  }
  // Fewer than 25 characters per line on average: three lines with 74 pass, with 75 they don't. No
  // lines at all are no labels.
  return characters < lines.size() * kLabel;
}

// Documents may have the labels of a form first and then what was filled in, or a table column by
// column. Those lines stand side by side; the columns of a paper are read one after the other.
TextPage side_by_side(TextPage lines) {
  TextPage page;
  for (auto begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    // A run goes on as long as the lines don't go back up. A jump upwards, as to the next column,
    // begins a new one.
    do {
      ++end;
    } while (end != lines.end() && end->top >= (end - 1)->top);
    // These point into `page` and into the run. They may be used only until `page` changes below,
    // as inserting moves its lines.
    std::vector<const TextLine*> found, added;
    for (const TextLine& line : std::span(begin, end)) {
      const auto other = std::ranges::find_if(
          page, [&](const TextLine& earlier) { return is_beside(line, earlier); });
      added.push_back(&line);
      if (other != page.end()) found.push_back(&*other);
    }
    // At least half of the run has to stand beside earlier lines: of six lines, two are too few
    // and three are enough. The first run finds an empty `page` and is taken over as it is.
    if (found.size() * 2 < added.size() || found.empty() || !are_labels(found) ||
        !are_labels(added)) {
      page.insert(page.end(), std::move_iterator(begin), std::move_iterator(end));
      continue;
    }
    for (TextLine& line : std::span(begin, end)) {
      // Searched anew and not taken from `found`, because earlier rounds may have inserted lines
      // into `page`.
      const auto other = std::ranges::find_if(
          page, [&](const TextLine& earlier) { return is_beside(line, earlier); });
      if (other == page.end()) {
        // A line without a partner goes before the first one that is lower on the page, or to the
        // end if there is none.
        const auto below = std::ranges::find_if(
            page, [&](const TextLine& earlier) { return earlier.top > line.top; });
        page.insert(below, std::move(line));
        continue;
      }
      std::ranges::move(line.pieces, std::back_inserter(other->pieces));
      std::ranges::sort(other->pieces, {}, &Piece::left);
      // A joined line is a row of a form or table, and must not be taken for a bold heading.
      other->is_bold = false;
      other->is_fixed = other->is_fixed && line.is_fixed;
    }
  }
  return page;
}

// Lines of code stand as far to the right as on the page.
void write_code(Lines lines) {
  // The leftmost beginning counts as no indentation, and the other lines are measured from there.
  // There has to be at least one line.
  const int margin =
      std::ranges::min(lines, {}, [](const auto& it) { return it.pieces[0].left; }).pieces[0].left;
  for (TextLine& line : lines) {
    int end = margin;
    for (const Piece& piece : line.pieces) {
      // The mean width of a character turns the gap into spaces: "abcd" from 100 to 140 is 10 per
      // character, so with a margin of 80 it gets two spaces.
      const double width =
          static_cast<double>(piece.right - piece.left) /
          static_cast<double>(std::max<std::size_t>(count_characters(piece.text), 1));
      const double gap = width > 0 ? (piece.left - end) / width : 0;
      // Overlapping pieces give a negative gap, which counts as none, and 200 limits what an odd
      // position can add.
      line.text.append(static_cast<std::size_t>(std::clamp(std::round(gap), 0.0, 200.0)), ' ');
      line.text += piece.text;
      end = piece.right;
    }
    line.text.resize(trim_end(line.text).size());
  }
}

// Where the columns of a table are, from left to right.
std::vector<Piece> columns_of(Lines rows) {
  const auto is_in = [](const Piece& column, const Piece& cell) {
    return cell.left < column.right && cell.right > column.left;
  };
  std::vector<Piece> cells;
  for (const TextLine& row : rows) {
    for (const Piece& cell : row.pieces) {
      // Over several columns there may be a title, or amounts that arrive in one piece.
      const bool is_wide = std::ranges::any_of(rows, [&](const TextLine& other) {
        // A cell over two or more pieces of one row is left out, since it would melt their columns
        // into one.
        return std::ranges::count_if(other.pieces,
                                     [&](const Piece& below) { return is_in(cell, below); }) > 1;
      });
      if (!is_wide) cells.push_back(cell);
    }
  }
  std::ranges::sort(cells, {}, &Piece::left);
  // A number may stand beside the name of its column, and not below.
  const auto belong_together = [&](const Piece& a, const Piece& b) {
    // Neighbours become one column if no row has a cell in both and the gap is less than three
    // times the height of the first row: at height 12, up to 35.
    return b.left - a.right < 3 * rows[0].height &&
           std::ranges::none_of(rows, [&](const TextLine& row) {
             const auto has = [&](const Piece& column) {
               return std::ranges::any_of(row.pieces,
                                          [&](const Piece& cell) { return is_in(column, cell); });
             };
             return has(a) && has(b);
           });
  };
  std::vector<Piece> columns;
  for (const Piece& cell : cells) {
    // Needs the order by `left`: cells at 10–40, 30–60 and 80–100 give the columns 10–60 and
    // 80–100.
    if (!columns.empty() && cell.left < columns.back().right) {
      columns.back().right = std::max(columns.back().right, cell.right);
    } else {
      columns.push_back({"", cell.left, cell.right});
    }
  }
  for (std::size_t at = 1; at < columns.size();) {
    if (belong_together(columns[at - 1], columns[at])) {
      // `at` stays, so the widened column is compared with its next neighbour too.
      columns[at - 1].right = columns[at].right;
      columns.erase(columns.begin() + static_cast<std::ptrdiff_t>(at));
    } else {
      ++at;
    }
  }
  return columns;
}

// Each cell keeps its column, also behind an empty one.
void write_table(Lines rows) {
  const std::vector<Piece> columns = columns_of(rows);
  for (TextLine& row : rows) {
    auto column = columns.begin();
    for (const Piece& cell : row.pieces) {
      if (&cell != &row.pieces.front()) row.text += " | ";
      // Each column that ends before the cell adds a separator. With three columns and cells "a"
      // in the first and "c" in the third, the row becomes "a |  | c".
      for (; column != columns.end() && column->right <= cell.left; ++column) row.text += " | ";
      row.text += cell.text;
      // Steps past the cell's own column, and then past those it reaches into, so that they don't
      // count as empty for the next cell.
      if (column != columns.end()) ++column;
      while (column != columns.end() && column->left < cell.right) ++column;
    }
    row.text = trim_start(row.text);
  }
}

// Writes the lines that belong together: code, the rows of a table, or one.
void write_lines(std::vector<TextLine>& lines) {
  const auto kind = [](const TextLine& line) {
    // 2 is code, 1 a row with several pieces, 0 a line in one piece. Code goes first, since its
    // lines may have several pieces too.
    return line.is_fixed ? 2 : line.pieces.size() > 1 ? 1 : 0;
  };
  for (auto begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    const auto is_near = [&](auto line) {
      // Looks at the line before, so it must not be asked about the first one.
      return line != lines.end() && std::abs(line->top - (line - 1)->top) < 4 * line->height;
    };
    // One row of a table may arrive in one piece.
    const auto goes_on = [&](auto line) {
      // A line in one piece belongs to a table only if a row with several pieces follows closely.
      // The sentence behind a table stays out of it.
      return kind(*line) == kind(*begin) ||
             (kind(*begin) == 1 && kind(*line) == 0 && is_near(line + 1) && kind(*(line + 1)) == 1);
    };
    do {
      ++end;
    } while (is_near(end) && goes_on(end));
    if (kind(*begin) == 2) {
      write_code({begin, end});
    } else {
      write_table({begin, end});
    }
  }
}

// "ﬂ" is a letter of its own in many fonts, and nobody who looks for "fl" would find it.
std::string without_ligatures(std::string text) {
  constexpr std::array<std::string_view, 7> kLetters = {"ff", "fi", "fl", "ffi", "ffl", "st", "st"};
  constexpr std::string_view kFirstBytes = "\xEF\xAC";
  for (std::size_t at = text.find(kFirstBytes); at != text.npos;
       at = text.find(kFirstBytes, at + 1)) {
    // The ligatures are EF AC 80 to EF AC 86: "ﬂ" ends in 82, which gives 2 and so "fl". A byte
    // below 80 wraps round to a huge number and fails the same test, as does the terminating zero
    // of a text that ends here.
    const std::size_t which = static_cast<std::uint8_t>(text[at + 2]) - 0x80u;
    if (which < kLetters.size()) text.replace(at, 3, kLetters[which]);
  }
  return text;
}

TextPage read_page(const pugi::xml_node& node, std::map<int, Font>& fonts) {
  TextPage page;
  for (const auto& child : node.children()) {
    if (std::string_view(child.name()) == "fontspec") {
      fonts[child.attribute("id").as_int()] = {child.attribute("size").as_double(),
                                               is_fixed(child.attribute("family").value())};
    }
    if (std::string_view(child.name()) != "text") continue;
    // An unknown id gives a font of size 0 that isn't fixed. The reference stays good, as a map
    // doesn't move its entries.
    const Font& font = fonts[child.attribute("font").as_int()];
    const std::string_view text = child.child_value();
    if (is_blank(text)) continue;
    const int top = child.attribute("top").as_int(), left = child.attribute("left").as_int();
    // A height of 0 would make the comparisons below fail, even for texts at the same top.
    const int height = std::max(child.attribute("height").as_int(), 1);
    const int right = left + child.attribute("width").as_int();
    // Code keeps its spaces, since they are part of its layout and of the width that `write_code`
    // measures.
    Piece piece{without_ligatures(std::string(font.is_fixed ? text : trim(text))), left, right};
    if (!page.empty()) {
      TextLine& line = page.back();
      Piece& last = line.pieces.back();
      // The same line if the tops differ by less than half the height and the text begins at most
      // half a height before the end of the last one: at height 12, up to 5 and 6.
      if (std::abs(top - line.top) * 2 < height && left >= last.right - height / 2) {
        line.is_bold = false;  // a heading is in one piece
        line.is_fixed = line.is_fixed && font.is_fixed;
        // A gap wider than the height begins a new cell; a smaller one is a space between words.
        // Code keeps each piece apart, so that `write_code` can work out the gaps.
        if (line.is_fixed || left - last.right > height) {
          line.pieces.push_back(std::move(piece));
        } else {
          last.text += " " + piece.text;
          last.right = right;
        }
        continue;
      }
    }
    page.push_back({.pieces = {std::move(piece)},
                    .size = font.size,
                    .top = top,
                    .height = height,
                    .is_bold = child.attribute("bold").as_bool(),
                    .is_fixed = font.is_fixed});
  }
  // Pieces must have their final lines before `write_lines` makes the text from them.
  page = side_by_side(std::move(page));
  write_lines(page);
  return page;
}

std::optional<std::string> flaw_of(const TextPage& page) {
  std::size_t characters = 0, unreadable = 0;
  for (const TextLine& line : page) {
    for (const char32_t c : characters_of(line.text)) {
      ++characters;
      // The replacement character, the private use area and control characters show that the font
      // didn't tell what its letters mean.
      unreadable += c == 0xFFFD || (c >= 0xE000 && c < 0xF900) || c < 0x20;
    }
  }
  if (characters < 8) return "no text layer";
  // More than a fifth: of 100 characters, 20 are still accepted and 21 are not.
  if (unreadable * 5 > characters) return "garbled text";
  return std::nullopt;
}

// A key for the map in `usual_letters`, ordered by size and then by weight.
struct Letters {
  double size = 0;
  bool is_bold = false;

  auto operator<=>(const Letters&) const = default;
};

// Those that most of the text has.
Letters usual_letters(const std::vector<TextPage>& pages) {
  std::map<Letters, std::size_t> characters;
  for (const auto& page : pages) {
    for (const auto& line : page) {
      // Weighed by length of text, so that many short headings don't outweigh a few long
      // paragraphs.
      characters[{line.size, line.is_bold}] += line.text.size();
    }
  }
  const auto most =
      std::ranges::max_element(characters, {}, [](const auto& entry) { return entry.second; });
  // Without any line the size is 0, and `markdown_of` then takes each line as of usual size.
  return most == characters.end() ? Letters() : most->first;
}

// Many papers have no larger letters for them.
bool is_bold_heading(const TextLine& line, const Letters& usual) {
  // Bold says something only where the usual text isn't bold. The last test also turns away an
  // empty text, as both sides are then the largest number.
  return line.is_bold && !usual.is_bold && line.size >= usual.size &&
         count_characters(line.text) <= 80 &&
         line.text.find_last_of(".:,;") != line.text.size() - 1;
}

std::string markdown_of(const TextPage& page, const Letters& usual) {
  std::string text;
  const TextLine* before = nullptr;
  for (const TextLine& line : page) {
    // With usual letters of 10, a line of 12 gets the third level, 14 the second and 18 the first.
    // A bold heading of usual size gets the third.
    const double larger = usual.size > 0 ? line.size / usual.size : 1;
    const bool is_heading =
        !line.is_fixed &&
        ((larger >= 1.15 && count_characters(line.text) <= 140) || is_bold_heading(line, usual));
    if (before) {
      // Going back up means a new column or block, and so a new paragraph, like a distance of more
      // than two heights.
      const bool is_apart = line.top - before->top > 2 * line.height || line.top < before->top;
      text += is_apart || is_heading || before->size != line.size ? "\n\n" : "\n";
    }
    if (is_heading) text += larger >= 1.7 ? "# " : larger >= 1.35 ? "## " : "### ";
    text += line.text;
    before = &line;
  }
  return text;
}

}  // namespace

std::vector<PdfPage> read_pdf_pages(std::string_view xml) {
  const std::string sound = without_inner_tags(xml);
  pugi::xml_document document;
  // Where it isn't sound it is read up to there.
  document.load_buffer(sound.data(), sound.size(), pugi::parse_default | pugi::parse_ws_pcdata);
  std::vector<TextPage> pages;
  std::vector<double> sizes;
  std::map<int, Font> fonts;
  for (const auto& page : document.child("pdf2xml").children("page")) {
    constexpr double kPerInch = 108;
    // The area in square inches: 918 by 1188 is 8.5 by 11 inches, which gives 93.5.
    sizes.push_back(page.attribute("width").as_double() * page.attribute("height").as_double() /
                    (kPerInch * kPerInch));
    pages.push_back(read_page(page, fonts));
  }
  // Needs the written text of all pages, so the Markdown has to wait for a second loop.
  const Letters usual = usual_letters(pages);
  std::vector<PdfPage> read;
  for (std::size_t at = 0; at < pages.size(); ++at) {
    read.push_back({markdown_of(pages[at], usual), flaw_of(pages[at]), sizes[at]});
  }
  return read;
}

}  // namespace brask
