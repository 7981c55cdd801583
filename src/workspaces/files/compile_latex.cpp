#include "workspaces/files/compile_latex.h"

#include <chrono>
#include <memory>
#include <system_error>
#include <vector>

#include "base/crypto/encoding.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/cage.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// TeX writes a file for each included chapter, at the chapter's path, and makes no folders. There
// may be any number of other folders beside the document; the nearest come first.
void make_folders_of(const fs::path& document, const fs::path& build) {
  constexpr std::size_t kMost = 1000;
  const fs::path top = document.parent_path();
  std::vector<fs::path> folders = {""};
  for (std::size_t at = 0; at < folders.size(); ++at) {
    std::error_code error;
    fs::directory_iterator entry(top / folders[at], error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
      std::error_code ignored;
      const fs::path name = entry->path().filename();
      if (name.native().starts_with('.') || !entry->is_directory(ignored)) continue;
      const fs::path folder = folders[at] / name;
      fs::create_directory(build / folder, ignored);
      if (folders.size() == kMost) return;
      if (!entry->is_symlink(ignored)) folders.push_back(folder);
    }
  }
}

// The log begins with all that was loaded. An error is a line with "!", and what follows shows its
// place.
std::string_view error_in(std::string_view log) {
  constexpr std::size_t kMost = 1200;
  const std::size_t line = log.starts_with('!') ? 0 : log.find("\n!");
  return line == log.npos ? last_characters(log, kMost)
                          : first_characters(trim(log.substr(line)), kMost);
}

}  // namespace

Json compile_latex(const fs::path& source, const std::string& engine) {
  if (engine != "pdflatex" && engine != "xelatex") {
    throw Failure(
        fill_in("Unsupported LaTeX engine '{}': expected 'pdflatex' or 'xelatex'", engine));
  }
  if (std::error_code error; !fs::is_regular_file(source, error)) {
    throw Failure(fill_in("LaTeX source file does not exist: '{}'", source.string()));
  }
  const auto program = find_tool(engine);
  if (!program) {
    throw Failure(
        fill_in("LaTeX engine '{}' was not found on PATH; install TeX Live or MiKTeX", engine));
  }
  const TemporaryDirectory build;
  make_folders_of(source, build.path());
  Command command = tool(*program, {"-interaction=nonstopmode", "-halt-on-error",
                                    "-output-directory=" + build.path().string(), source});
  command.directory = source.has_parent_path() ? source.parent_path() : ".";
  command.pipe_output = command.pipe_errors = true;
  // A document may have TeX start programs that write files, also behind links of the project.
  if (Cage::exists()) {
    const auto cage = std::make_shared<Cage>([](const fs::path&) { return Cage::Shown::all; },
                                             false, std::vector<fs::path>{build.path()});
    command.environment["TMPDIR"] = cage->scratch();
    command.environment["VARTEXFONTS"] = cage->scratch();
    command.cage = cage;
  }
  const Output output = or_os_error(fill_in("Failed to execute '{}'", engine), [&] {
    return run(std::move(command), {.time = std::chrono::minutes(5)});
  });
  const std::string log = to_utf8(output.text) + "\n" + to_utf8(output.errors);
  const auto pdf = read_file(build / (source.stem().native() + ".pdf"));
  if (!output.status.success() || !pdf) {
    throw Failure(fill_in("LaTeX compilation failed with exit code {}: {}", output.status.code,
                          error_in(log)));
  }
  return {{"log", log}, {"pdfBase64", to_base64(*pdf)}};
}

}  // namespace brask
