#include "chat/queues/dialog_queue_records.h"

#include "base/json/record_code.h"

namespace brask {

template <>
struct JsonForm<DialogQueueRequest> {
  struct Flat {
    std::string session_id;
    std::optional<std::string> queue_epoch;
    JsonObject action;

    static constexpr bool object_only = true;
    static void fields(auto& f, auto& it) {
      f("sessionId", it.session_id, required);
      f("queueEpoch", it.queue_epoch, null_when_absent);
      f.others(it.action);
    }
  };

  static DialogQueueRequest read(JsonInput& in) {
    Flat flat = JsonForm<Flat>::read(in);
    const Json rest = std::move(flat.action);
    ValueInput action(rest);
    return {std::move(flat.session_id), std::move(flat.queue_epoch),
            JsonForm<DialogQueueAction>::read(action)};
  }
  static void write(JsonOutput& out, const DialogQueueRequest& request) {
    ValueOutput action;
    JsonForm<DialogQueueAction>::write(action, request.action);
    JsonForm<Flat>::write(out, {request.session_id, request.queue_epoch, *action.take().object()});
  }
};

template struct RecordCode<DialogQueueRequest>;
template struct RecordCode<DialogQueueItem>;

}  // namespace brask
