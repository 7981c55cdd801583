/*
 * Writes segments of random documents, reads them back whole and compares; the generators have
 * fixed seeds, so a failure can be repeated. Most tests go through the helpers write() and read(),
 * some after changing files in between. The last test puts the files of posting lists together by
 * hand, in versions that the reader still knows.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>
#include <set>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "search/index/bytes.h"
#include "search/index/segment_reader.h"
#include "search/index/segment_writer.h"

namespace brask::search {
namespace {

using std::filesystem::path;

// What a test expects of one document. The terms are a set, so the order in which read() comes
// upon them doesn't matter to the comparison, and write() passes them on sorted and without
// duplicates.
struct Document {
  DocKey key;
  DocMetadata metadata;
  DocSourceKind kind;
  std::string content;
  std::set<Term> terms;

  bool operator==(const Document&) const = default;
};

// Terms from few to all documents; some terms are no neighbours of any other.
std::vector<Document> random_documents(std::mt19937& random, std::size_t count) {
  std::vector<Document> documents(count);
  for (std::size_t id = 0; id < count; ++id) {
    Document& document = documents[id];
    document.key = {"repository", "folder/file" + std::to_string(id)};
    document.metadata = {.size = random(), .modified_ns = random(), .crc32 = random()};
    document.content.assign(random() % 300, static_cast<char>('a' + random() % 26));
    // About one in four is a git_blob, whose text the segment doesn't keep.
    document.kind = random() % 4 ? DocSourceKind::inline_source : DocSourceKind::git_blob;
    for (Term term = 0; term < 150; ++term) {
      // Term 0 gets into about one of 150 documents, term 74 into half of them and term 149 into
      // all. The factor is odd, so different terms stay different when the product wraps around.
      if (random() % 150 <= term) document.terms.insert(term * 0x9E3779B1u);
    }
  }
  return documents;
}

SegmentMeta write(const path& segment, const std::vector<Document>& documents,
                  std::size_t memory = kPostingMemory) {
  SegmentWriter writer(segment, memory);
  for (const Document& document : documents) {
    writer.add_document(document.key, document.metadata, document.kind, document.content,
                        std::vector(document.terms.begin(), document.terms.end()));
  }
  // For an empty list finish() returns nothing, and value() throws.
  return writer.finish({.segment_id = "seg", .min_seq_no = 3, .max_seq_no = 7}).value();
}

// Everything that a segment has to tell.
std::vector<Document> read(const path& segment) {
  const SegmentReader reader = open_segment(segment);
  std::vector<Document> documents(reader.documents.count());
  for (DocumentId id = 0; id < reader.documents.count(); ++id) {
    const DocRecord record = reader.documents.record(id);
    // The key is copied out of its view, because the reader goes away when this function returns.
    documents[id] = {DocKey(reader.documents.doc_key(id)), record.metadata, record.kind, "", {}};
    std::string unpacked;
    if (record.kind == DocSourceKind::inline_source) {
      documents[id].content = reader.documents.source(id, unpacked);
    }
  }
  for (std::uint32_t entry = 0; entry < reader.postings.term_count(); ++entry) {
    const Term term = reader.postings.term_at(entry);
    for (const DocumentId id : reader.postings.get(term).value().documents()) {
      // A posting for a document that doesn't exist makes at() throw something other than an
      // AppError, so the damage test doesn't take it for noticed damage.
      documents.at(id).terms.insert(term);
    }
  }
  return documents;
}

// read() leaves these texts empty, so what is expected has to lose them too.
std::vector<Document> without_texts_kept_elsewhere(std::vector<Document> documents) {
  for (Document& document : documents) {
    if (document.kind != DocSourceKind::inline_source) document.content.clear();
  }
  return documents;
}

TEST(Segment, gives_back_what_was_written) {
  const TemporaryDirectory directory;
  std::mt19937 random(1);
  // Each round writes to the same directory, so nothing of the round before may be left in it.
  for (const std::size_t count : {1, 2, 700}) {
    const auto documents = random_documents(random, count);
    const SegmentMeta meta = write(directory / "seg", documents);
    EXPECT_EQ(meta.doc_count, count);
    EXPECT_EQ(open_segment(directory / "seg").meta, meta);
    EXPECT_EQ(read(directory / "seg"), without_texts_kept_elsewhere(documents));
  }
}

// It would be read from there.
TEST(Segment, has_no_documents_elsewhere) {
  const TemporaryDirectory directory;
  // Each place meets another condition of leads_out(): "/" in front, "../" in front, "/../" inside
  // and "/.." at the end. The writer takes them all; it is doc_key() that throws.
  for (const char* place : {"/etc/passwd", "../x", "a/../../x", "a/.."}) {
    write(directory / "seg", {{.key = {"repository", place}}});
    EXPECT_THROW(read(directory / "seg"), AppError) << place;
  }
}

TEST(Segment, finds_the_documents_with_all_terms) {
  const TemporaryDirectory directory;
  std::mt19937 random(2);
  const auto documents = random_documents(random, 2000);
  write(directory / "seg", documents);
  const SegmentReader reader = open_segment(directory / "seg");
  for (int round = 0; round < 300; ++round) {
    std::vector<Term> terms(1 + random() % 4);
    // The numbers 150 to 154 belong to no document, so some searches must find nothing. A term may
    // also come twice.
    for (Term& term : terms) term = static_cast<Term>(random() % 155) * 0x9E3779B1u;
    std::vector<DocumentId> expected;
    // Goes through the ids upwards, so with_all() has to return them in ascending order.
    for (DocumentId id = 0; id < documents.size(); ++id) {
      if (std::ranges::all_of(terms, [&](Term term) { return documents[id].terms.contains(term); }))
        expected.push_back(id);
    }
    EXPECT_EQ(reader.postings.with_all(terms), expected);
  }
}

TEST(Segment, is_the_same_with_little_memory) {
  const TemporaryDirectory directory;
  std::mt19937 random(3);
  const auto documents = random_documents(random, 700);
  write(directory / "much", documents);
  // The other segment has the default memory. The files are compared byte by byte, so how often
  // the postings had to leave memory must not show in them.
  for (const std::size_t memory : {1, 300'000}) {
    write(directory / "little", documents, memory);
    for (const std::string_view file : kSegmentFiles) {
      EXPECT_EQ(read_file(directory / "little" / file), read_file(directory / "much" / file));
    }
  }
}

TEST(Segment, without_documents_disappears) {
  const TemporaryDirectory directory;
  // The constructor has already made the directory, so finish() has to take it away again.
  EXPECT_FALSE(SegmentWriter(directory / "seg").finish({}));
  EXPECT_FALSE(std::filesystem::exists(directory / "seg"));
}

// Each byte of each file matters: a reader notices the damage or doesn't need the byte.
TEST(Segment, never_gives_wrong_answers_when_it_is_damaged) {
  const TemporaryDirectory directory;
  std::mt19937 random(4);
  write(directory / "seg", random_documents(random, 60));
  const auto whole = read(directory / "seg");
  std::vector<std::string> files(kSegmentFiles.begin(), kSegmentFiles.end());
  files.push_back("checksums.bin");
  int noticed = 0;
  const auto attempt = [&](const path& file, const std::string& bytes) {
    // The stream is a temporary and closes at the end of this statement, so all bytes are in the
    // file before read() opens it.
    std::ofstream(file, std::ios::binary) << bytes;
    try {
      // Both the old answer and an AppError are right. Other documents or another exception fail
      // the test.
      EXPECT_EQ(read(directory / "seg"), whole) << file;
    } catch (const AppError&) {
      ++noticed;
    }
  };
  for (const std::string& name : files) {
    const path file = directory / "seg" / name;
    const std::string bytes = read_file(file).value();
    for (int round = 0; round < 20; ++round) {
      std::string damaged = bytes;
      // Flips a single bit.
      damaged[random() % bytes.size()] ^= static_cast<char>(1 << random() % 8);
      attempt(file, damaged);
      // The remainder is less than the size, so at least one byte is cut off.
      attempt(file, bytes.substr(0, random() % bytes.size()));
      attempt(file, bytes + "more");
    }
    // Puts the file back as it was, so that only one file is damaged at a time.
    attempt(file, bytes);
  }
  // The places of the keys are found again without their file; nothing else is.
  EXPECT_EQ(noticed, 6 * 20 * 3);
}

TEST(Segment, finds_the_places_of_its_keys_again) {
  const TemporaryDirectory directory;
  std::mt19937 random(5);
  const auto documents = without_texts_kept_elsewhere(random_documents(random, 9));
  write(directory / "seg", documents);
  const path file = directory / "seg/path_offsets.bin";
  const auto bytes = read_file(file);
  std::filesystem::remove(file);
  // Opening the segment scans the path map and writes the missing file, which is then compared
  // with what the writer had made.
  EXPECT_EQ(read(directory / "seg"), documents);
  EXPECT_EQ(read_file(file), bytes);
}

// What older segments hold, which have no sums.
TEST(PostingLists, read_every_version) {
  const TemporaryDirectory directory;
  const std::string counts = std::string(4, '\0') + "\1" + std::string(251, '\0');
  // The length is given because the literal would otherwise end at its first '\0'.
  const std::string entry("\1\0\0\0\0\0\0\0\x10\0\0\0", 12);  // term 1, in bucket 1
  // Both stand for the documents 5, 6 and 300, once as 4-byte numbers and once as varints of the
  // differences. The last difference is 294 = 38 + 2 * 128, which gives 38 with the high bit set,
  // 0xA6, and then 2.
  const std::string numbers("\5\0\0\0\6\0\0\0\x2C\1\0\0", 12), varints = "\5\1\xA6\2";
  const std::string three("\3\0\0\0", 4);
  struct Case {
    std::uint32_t version;
    std::string list;
    std::string failure;
  };
  // Version 1 has plain numbers and version 2 varints; in version 3 a byte behind the count says
  // which, 0 or 1. An empty failure means that the list can be read.
  for (const auto& [version, list, failure] : std::vector<Case>{
           {1, three + numbers, ""},
           {2, three + varints, ""},
           {3, three + '\0' + numbers, ""},
           {3, three + '\1' + varints, ""},
           {3, three + '\2' + varints, "invalid posting encoding: 2"},
           {3, three + '\1' + "\5\1\xA6", "posting varint ended unexpectedly"},
           {3, three + '\1' + "\5\x80\x80\x80\x80\x80\x80", "posting varint is too large"},
           {3, three + '\0' + "\5", "posting doc ids are out of range"},
           {4, three + '\1' + varints, "unsupported postings version: 4"}}) {
    std::string terms, postings;
    append_header(terms, kTermDictionary, 1);
    append_header(postings, {"CGPSTG01", version, "", ""}, 1);
    std::ofstream(directory / "terms", std::ios::binary) << terms << counts << entry;
    std::ofstream(directory / "postings", std::ios::binary) << postings << list;
    // Only 6 and 300 are in the list; 1 lies before its first document, 7 between two and 301
    // behind the last.
    std::vector<DocumentId> documents, common = {1, 6, 7, 300, 301};
    const std::string failed = failure_of([&] {
      const PostingLists lists({directory / "terms", {}}, {directory / "postings", {}});
      documents = lists.get(1).value().documents();
      lists.get(1).value().keep_common(common);
      EXPECT_FALSE(lists.get(2));
    });
    EXPECT_EQ(failed, failure.empty() ? "" : "unsupported index format: " + failure);
    if (failure.empty()) {
      EXPECT_EQ(documents, (std::vector<DocumentId>{5, 6, 300}));
      EXPECT_EQ(common, (std::vector<DocumentId>{6, 300}));
    }
  }
}

}  // namespace
}  // namespace brask::search
