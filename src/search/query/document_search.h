// search_documents: looks for a query in the texts of a list of documents, on all processors.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "search/query/query_request.h"
#include "search/query/search_results.h"
#include "search/query/text_file.h"
#include "search/text/text_search.h"

namespace brask::search {

// Several threads ask it at once.
class DocumentList {
 public:
  virtual ~DocumentList() = default;

  virtual std::size_t size() const = 0;
  virtual std::string path(std::size_t document) const = 0;
  // As far as it is known without reading the text.
  virtual std::uint64_t bytes(std::size_t document) const = 0;
  // `holder` may be used to hold it.
  using Text = std::variant<std::string_view, TextFile>;
  virtual Text text(std::size_t document, std::string& holder) const = 0;
};

// What looks for the query in one text. Throws AppError: "invalid regex pattern: " and what is
// wrong with a pattern.
TextSearch search_for(const QueryConfig& query);

// What is found comes in the order of the list, cut off where the query's limit is reached.
//
// Throws what search_for() does, and AppError for whatever keeps a text from being read. Throws
// Cancelled soon after a cancel.
SearchResults search_documents(const QueryConfig& query, const DocumentList& documents);

}  // namespace brask::search
