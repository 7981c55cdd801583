/*
 * Searches files without an index: scan_paths() lists them, text_files() keeps those that are
 * text, and ScannedFiles offers them to search_documents() as it would any list of documents.
 */
#include "search/query/scan_search.h"

#include "base/async/parallel.h"
#include "base/text/utf8.h"
#include "search/query/document_search.h"

namespace brask::search {

namespace {

class ScannedFiles : public DocumentList {
 public:
  explicit ScannedFiles(std::vector<RepositoryFile> files) : files_(std::move(files)) {}

  std::size_t size() const override { return files_.size(); }
  std::string path(std::size_t file) const override { return to_utf8(files_[file].path); }
  std::uint64_t bytes(std::size_t file) const override { return files_[file].size; }
  Text text(std::size_t file, std::string&) const override { return TextFile(files_[file].path); }

 private:
  const std::vector<RepositoryFile> files_;
};

std::vector<RepositoryFile> text_files(std::vector<RepositoryFile> files) {
  each_in_parallel(processor_count(), files, [](RepositoryFile& file) {
    // To erase here would move files that other threads are working on. An empty path marks the
    // file instead, and all marked ones go once the threads are done.
    if (!is_corpus_text_file(file.path)) file.path.clear();
  });
  std::erase_if(files, [](const RepositoryFile& file) { return file.path.empty(); });
  return files;
}

}  // namespace

SearchResults scan_search(const QueryConfig& query, std::span<const std::filesystem::path> roots,
                          const ScanOptions& options, const PathFilter* filter) {
  const ScannedFiles files(text_files(scan_paths(roots, options, filter)));
  SearchResults results = search_documents(query, files);
  if (query.search_mode != SearchMode::line_matches) {
    // In these modes each file counts with the size that the scan found, however much of it the
    // search has read.
    results.bytes_searched = 0;
    for (std::size_t file = 0; file < files.size(); ++file) {
      results.bytes_searched += files.bytes(file);
    }
  }
  return results;
}

}  // namespace brask::search
