// QueryPlan: what a document must hold to match a pattern, as far as an index can tell.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "search/index/terms.h"
#include "search/query/query_request.h"
#include "search/text/regex_parser.h"

namespace brask::search {

// The patterns of a query as one, for a QueryPlan: only the query itself says whether case counts.
// Throws BadPattern.
RegexTree tree_of(const QueryConfig& query);

// One way to match: texts without upper case that all stand in a match.
using RequiredLiterals = std::vector<std::string>;

// All ways to match. None if there is one without any literal, or if there are too many.
std::vector<RequiredLiterals> plan_literals(const RegexTree& tree);

struct QueryPlan {
  struct Branch {
    RequiredLiterals literals;
    std::vector<Term> terms;  // ascending; none if the literals are too short to be in an index
    // What else a document has that holds the literals: it saves looking into many texts, but
    // doesn't count for the number of candidates that people are told.
    std::vector<Term> more_terms;
  };

  // A document can only match if it has all of one of these. If there are none, each can.
  std::vector<Branch> branches;

  static QueryPlan build(const RegexTree& tree, TokenizerOptions options);

  // For documents that are in no index yet.
  bool may_match(std::string_view text) const;
};

}  // namespace brask::search
