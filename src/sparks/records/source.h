// The code of a Spark: what its page, its worker and their packages are.
#pragma once

#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct NpmDep {
  std::string name;
  std::string version;

  bool operator==(const NpmDep&) const = default;
  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("version", it.version, required);
  }
};

struct EsmDep {
  std::string name;
  std::optional<std::string> version;
  std::optional<std::string> url;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("version", it.version);
    f("url", it.url);
  }
};

struct SparkSource {
  std::string html;
  std::string css;
  std::string ui_js;
  std::vector<Json> esm_dependencies;
  std::string worker_js;
  std::vector<Json> npm_dependencies;

  bool operator==(const SparkSource&) const = default;
  static void fields(auto& f, auto& it) {
    f("html", it.html);
    f("css", it.css);
    f("ui_js", it.ui_js, alias("uiJs"));
    f("esm_dependencies", it.esm_dependencies, alias("esmDependencies"));
    f("worker_js", it.worker_js, alias("workerJs"));
    f("npm_dependencies", it.npm_dependencies, alias("npmDependencies"));
  }
};

// The four texts of a source with their files, for all who go through them.
struct SourceText {
  std::string_view name;      // of the member
  std::string_view file;      // in the directory "source"
  std::string_view old_file;  // what older versions called it
  std::string SparkSource::*text;
};
inline constexpr SourceText kSourceTexts[] = {
    {"html", "index.html", "index.html", &SparkSource::html},
    {"css", "styles.css", "style.css", &SparkSource::css},
    {"ui_js", "ui.js", "ui.js", &SparkSource::ui_js},
    {"worker_js", "worker.js", "worker.js", &SparkSource::worker_js},
};

// The packages that can be read as such.
std::vector<NpmDep> npm_packages(const SparkSource& source);

// Changes whenever the source does: 64 hexadecimal digits.
std::string source_hash(const SparkSource& source);

}  // namespace brask
