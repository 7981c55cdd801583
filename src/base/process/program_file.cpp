#include "base/process/program_file.h"

#include <fstream>
#include <string>

namespace brask {

namespace {

std::string beginning_of(const std::filesystem::path& file) {
  std::string text(512, '\0');
  std::ifstream stream(file, std::ios::binary);
  stream.read(text.data(), static_cast<std::streamsize>(text.size()));
  text.resize(static_cast<std::size_t>(stream.gcount()));
  return text;
}

bool is_text(const std::string& beginning) { return beginning.find('\0') == beginning.npos; }

// What programs of one system and processor have in common: the format with its word size and byte
// order, and the number of the processor.
std::string kind_of(const std::string& program) {
  constexpr std::size_t kProcessor = 18;
  if (program.size() < kProcessor + 2) return "";
  return program.substr(0, 6) + program.substr(kProcessor, 2);
}

}  // namespace

bool is_text_file(const std::filesystem::path& file) { return is_text(beginning_of(file)); }

bool is_program_for_us(const std::filesystem::path& file) {
  static const std::string ours = kind_of(beginning_of("/proc/self/exe"));
  const std::string beginning = beginning_of(file);
  return is_text(beginning) || kind_of(beginning) == ours;
}

}  // namespace brask
