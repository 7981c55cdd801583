// compile_latex: a LaTeX source as a PDF.
#pragma once

#include <filesystem>
#include <string>

#include "base/json/json.h"

namespace brask {

// Runs "pdflatex" or "xelatex" once, for five minutes at the most. Gives the PDF in base64 and
// what the engine said. Nothing is written beside the source. Throws Failure.
Json compile_latex(const std::filesystem::path& source, const std::string& engine);

}  // namespace brask
