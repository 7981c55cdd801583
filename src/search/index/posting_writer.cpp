/*
 * Writes the dictionary and the postings side by side, one entry and one list for each call of
 * add. The counts are known only at the end, so the constructor leaves room for them and finish
 * fills them in. Terms have to be added in dictionary order, which isn't checked here.
 */
#include "search/index/posting_writer.h"

#include <limits>
#include <string>

#include "search/index/bytes.h"

namespace brask::search {

// The order drops the term's low six bits, but they can be worked out again from the bucket and
// the bits that remain.
static_assert(term_in_order(dictionary_order(0xDEADBEEF)) == 0xDEADBEEF);

namespace {

constexpr char kVarints = 1;  // how a list is encoded

}  // namespace

PostingWriter::PostingWriter(const std::filesystem::path& segment)
    : terms_(segment / "term_dict.bin"), postings_(segment / "postings.bin") {
  append_header(terms_.buffer(), kTermDictionary);
  terms_.buffer().append(sizeof buckets_, '\0');
  append_header(postings_.buffer(), kPostings);
}

void PostingWriter::add(Term term, std::span<const DocumentId> documents) {
  varints_.clear();
  std::uint32_t before = 0;
  for (const DocumentId document : documents) {
    // The first document may be 0, which equals the initial `before`; empty varints tell that case
    // apart.
    if (document <= before && !varints_.empty()) {
      throw bad_index("posting doc ids must be strictly increasing");
    }
    append_varint(varints_, document - before);
    before = document;
  }
  add(term, static_cast<std::uint32_t>(documents.size()), varints_);
}

void PostingWriter::add(Term term, std::uint32_t count, std::string_view varints) {
  if (postings_.size() > std::numeric_limits<std::uint32_t>::max()) {
    throw out_of_range("postings offset exceeds u32 range");
  }
  append_number(terms_.buffer(), std::uint64_t(term));
  append_number(terms_.buffer(), static_cast<std::uint32_t>(postings_.size()));
  terms_.flush_if_full();
  append_number(postings_.buffer(), count);
  postings_.buffer() += kVarints;
  postings_.write(varints);
  ++count_;
  ++buckets_[bucket_of_term(term)];
}

PostingWriter::Sums PostingWriter::finish(FilesToSync& files) {
  std::string counts;
  append_number(counts, count_);
  postings_.replace(kCountOffset, counts);
  // The bucket counts follow the total directly, so one string fills the whole gap in the
  // dictionary.
  for (const std::uint32_t bucket : buckets_) append_number(counts, bucket);
  terms_.replace(kCountOffset, counts);
  return {terms_.finish(files), postings_.finish(files)};
}

}  // namespace brask::search
