/*
 * Instantiates the JSON code of the records, and gathers the blob names of edits, each once,
 * passing over states that have no blob.
 */
#include "changes/review/review_records.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::ReviewIndex>;
template struct brask::RecordCode<brask::SessionEdits>;

std::set<std::string> brask::contents_of(const std::vector<OperationRecord>& edits) {
  std::set<std::string> names;
  for (const OperationRecord& it : edits) {
    for (const RecordedState* state : {&it.before, &it.after}) {
      if (state->blob_id) names.insert(*state->blob_id);
    }
  }
  return names;
}
