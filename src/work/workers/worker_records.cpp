#include "work/workers/worker_records.h"

#include "base/json/record_code.h"
#include "base/text/shortened.h"

namespace brask {

template struct RecordCode<WorkerSummaryView>;
template struct RecordCode<WorkerReadView>;
template struct RecordCode<WorkerListFilter>;
template struct RecordCode<WorkerStartRequest>;
template struct RecordCode<WorkerSendRequest>;
template struct RecordCode<WorkerStopRequest>;
template struct RecordCode<WorkerReadRequest>;

std::string worker_report(std::string_view text) {
  constexpr std::size_t kLongest = 1600;  // in characters
  return excerpt(text, kLongest);
}

void WorkerTranscript::add(std::string_view more) {
  constexpr std::size_t kLongest = 128 * 1024;
  text += more;
  if (text.size() <= kLongest) return;
  std::size_t cut = text.size() - kLongest;
  while (cut < text.size() && (text[cut] & 0xC0) == 0x80) ++cut;
  text.erase(0, cut);
  is_cut = true;
}

}  // namespace brask
