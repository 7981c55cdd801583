/*
 * Opens, moves and closes the one small window by keeping its description as JSON in a guarded
 * value and emitting an event with it. Opening replaces the whole description, snapping sets only
 * the corner, and closing makes it null. A request is checked in full before the value is touched,
 * so a refused one leaves the window as it was. The event is sent after the lock is released, and
 * the guarded value must outlive the handlers, which refer to it.
 */
#include "sparks/commands/picture_in_picture.h"

#include "base/net/web_url.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sparks/records/names.h"

namespace brask {

namespace {

// Blanks at the ends are trimmed away, while those inside lead to a refusal. The trimmed text is
// what is returned and shown.
std::string checked_url(std::string_view given) {
  const std::string url(trim(given));
  if (url.empty()) throw Failure("Spark PiP url must not be empty");
  if (has_control_character(url) || one_line(url).find(' ') != std::string::npos) {
    throw Failure("Spark PiP url must not contain control characters or whitespace");
  }
  const auto parts = parse_web_url(url);
  if (!parts) throw Failure("Spark PiP url is not a valid URL");
  if (parts->scheme != "spark" && parts->scheme != "https" && parts->scheme != "http") {
    throw Failure(fill_in("Spark PiP url scheme '{}' is not allowed", parts->scheme));
  }
  if (!parts->host || parts->host->empty()) throw Failure("Spark PiP url must include a host");
  return url;
}

// A wrong length is no error but becomes null: 320 stays 320, while 4294967296 or a text gives
// null.
Json length_of(const Json& value) {
  const auto number = value.natural();
  return number && *number <= UINT32_MAX ? Json(*number) : Json();
}

Json window_of(const Call& call) {
  const Json& params = call.params();
  const std::string id = call.deciding_text("appId", "app_id", "sparkId", "spark_id");
  // The id is checked before it goes into the default url below.
  if (!is_valid_spark_id(id)) throw Failure("Invalid Spark appId for PiP window");
  const std::string_view title = params["title"].text().value_or("");
  const auto url = params["url"].text();
  return {{"appId", id},
          {"title", is_blank(title) ? id : title},
          {"url", url ? checked_url(*url) : fill_in("spark://{}.localhost/?surface=pip", id)},
          {"corner", params["corner"].text().value_or("br")},
          {"width", length_of(params["width"])},
          {"height", length_of(params["height"])},
          {"visible", true}};
}

}  // namespace

constexpr Taking kSavesWindow = saves("picture in picture");

void add_picture_in_picture_commands(Router& router, OpenSparkWindow& window) {
  const auto tell = [](const Call& call, const Json& now) {
    call.events().emit("brask://spark-pip-changed", now);
    return Json();
  };
  router.add("brask_spark_pip_open", kSavesWindow, [&window, tell](Call& call) {
    const Json opened = window_of(call);
    *window.lock() = opened;
    return tell(call, opened);
  });
  router.add("brask_spark_pip_snap", kSavesWindow, [&window, tell](Call& call) {
    const std::string corner = call.deciding_text("corner");
    Json moved;
    {
      const auto now = window.lock();
      if (!now->is_null()) now->set("corner", corner);
      // A copy is taken under the lock, so the event can be sent without it. With no window open
      // the copy is null, and nothing is told.
      moved = *now;
    }
    return moved.is_null() ? Json() : tell(call, moved);
  });
  router.add("brask_spark_pip_close", kSavesWindow, [&window, tell](Call& call) {
    *window.lock() = {};
    // Closing tells of null even if no window was open.
    return tell(call, {});
  });
}

}  // namespace brask
