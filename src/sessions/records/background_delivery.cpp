/*
 * Reads the delivery of one run out of the metadata of a turn, and treats what is missing,
 * malformed or another run's alike: as nothing.
 */
#include "sessions/records/background_delivery.h"

#include "base/json/record_code.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<BackgroundDelivery>;

std::optional<BackgroundDelivery> BackgroundDelivery::from_metadata(const Json& metadata,
                                                                    std::string_view run_id) {
  const Json* stored = metadata.find("backgroundDelivery");
  if (!stored) return std::nullopt;
  try {
    auto delivery = from_json<BackgroundDelivery>(*stored);
    // Parsing checks only the shape. A blank task id or another schema version still parses, so it
    // is turned down here.
    const bool sound = delivery.schema_version == 1 && delivery.run_id == run_id &&
                       !is_blank(delivery.task_id) && delivery.source == "scheduled_job";
    if (sound) return delivery;
  } catch (const JsonError&) {
    // A newer version may write it otherwise.
  }
  return std::nullopt;
}

}  // namespace brask
