/*
 * Has yaml-cpp load a document and then walks its nodes to build JSON values. The library leaves
 * plain scalars as text, so their type is decided here, while quoted ones stay as they are. Front
 * matter is cut out of a Markdown text first and then takes the same way. Faults of the library
 * leave as Failure.
 */
#include "base/yaml/yaml.h"

#include <yaml-cpp/yaml.h>

#include <utility>

#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Makes values of nodes. One anchor may stand in many places, and in itself many
// times over, so what comes out is bounded rather than what went in.
class Converter {
 public:
  Json convert(const YAML::Node& node, int level = 0) {
    // Levels 0 to 127 pass, and so do 100,000 nodes. An alias is walked and counted anew wherever
    // it stands, so this also ends one that contains itself.
    if (level > 127 || --nodes_left_ < 0) throw Failure("the document is too deep or too large");
    switch (node.Type()) {
      case YAML::NodeType::Sequence: {
        JsonArray items;
        for (const auto& item : node) items.push_back(convert(item, level + 1));
        return items;
      }
      case YAML::NodeType::Map: {
        std::vector<JsonMember> members;
        for (const auto& member : node) {
          if (!member.first.IsScalar()) throw Failure("a key is no plain text");
          members.push_back(
              {std::string_view(member.first.Scalar()), convert(member.second, level + 1)});
        }
        return JsonObject::of(std::move(members));
      }
      case YAML::NodeType::Scalar:
        return is_text(node) ? Json(node.Scalar()) : plain(node);
      // Null nodes come here, such as "~" or an empty document.
      default:
        return nullptr;
    }
  }

 private:
  // "!" is the tag of what stands in quotes or in a block of its own.
  static bool is_text(const YAML::Node& node) {
    return node.Tag() == "!" || node.Tag() == "tag:yaml.org,2002:str";
  }

  static Json plain(const YAML::Node& node) {
    const std::string& text = node.Scalar();
    if (text == "true" || text == "True" || text == "TRUE") return true;
    if (text == "false" || text == "False" || text == "FALSE") return false;
    // The order matters: signed comes first, and unsigned takes only what is too large for it,
    // such as 18446744073709551615. Floating point comes last, since it would lose digits of large
    // integers.
    if (const auto number = parse_number<std::int64_t>(text)) return *number;
    if (const auto number = parse_number<std::uint64_t>(text)) return *number;
    if (text.starts_with("0x") || text.starts_with("0o")) {
      const int base = text[1] == 'x' ? 16 : 8;
      // "0x1F" gives 31 and "0o17" gives 15. "0xG" is no number and falls through to text.
      if (const auto number = parse_number<std::uint64_t>(text.substr(2), base)) return *number;
    }
    // Only what begins like a number: the library also reads words as one.
    if (text.find_first_of("0123456789") <= 2) {
      if (double number = 0; YAML::convert<double>::decode(node, number)) return number;
    }
    return text;
  }

  int nodes_left_ = 100'000;
};

}  // namespace

Json parse_yaml(std::string_view text) {
  try {
    // The converter is made for this one document, as its count of nodes is used up. Its own
    // Failure passes the handler below unchanged.
    return Converter().convert(YAML::Load(std::string(text)));
  } catch (const YAML::Exception& error) {
    throw Failure(error.what());
  }
}

FrontMatter split_front_matter(std::string_view text) {
  constexpr std::string_view kByteOrderMark = "\uFEFF";
  // The mark would otherwise hide the opening line.
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  const auto skip = [&text](std::string_view start) {
    const bool found = text.starts_with(start);
    if (found) text.remove_prefix(start.size());
    return found;
  };
  // The opening line must be the very first and hold nothing else; a blank line before it is
  // refused.
  if (!skip("---\n") && !skip("---\r\n")) throw Failure("Failed to capture content");
  const std::size_t end = text.find("\n---");
  if (end == std::string_view::npos) throw Failure("Failed to capture content");
  std::string_view block = text.substr(0, end);
  // With "\r\n" the search above stops at "\n" and leaves the "\r" in the block.
  if (block.ends_with('\r')) block.remove_suffix(1);
  try {
    // The 4 skips the line break and the three dashes. What follows on the same line belongs to
    // the body, so "--- more" gives "more".
    return {parse_yaml(block), std::string(trim_start(text.substr(end + 4)))};
  } catch (const Failure& failure) {
    throw Failure(std::string("Failed to parse YAML: ") + failure.what());
  }
}

}  // namespace brask
