// HTML as XML: what browsers read in spite of its faults, in the form that SVG images need.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Closes elements, quotes values, and writes entities as numbers. What is well-formed stays as it
// is, but for comments. Throws Failure for what no XML can say.
std::string html_as_xml(std::string_view html);

}  // namespace brask
