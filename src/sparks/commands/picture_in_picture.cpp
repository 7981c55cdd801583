#include "sparks/commands/picture_in_picture.h"

#include "base/json/record_code.h"
#include "base/net/web_url.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sparks/records/names.h"

template struct brask::RecordCode<brask::SparkWindow>;

namespace brask {

namespace {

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

std::optional<std::uint32_t> length_of(const Json& value) {
  const auto number = value.natural();
  return number && *number <= UINT32_MAX ? std::optional(static_cast<std::uint32_t>(*number))
                                         : std::nullopt;
}

SparkWindow window_of(const Call& call) {
  const Json& params = call.params();
  SparkWindow window = {.app_id = call.deciding_text("appId", "app_id", "sparkId", "spark_id")};
  if (!is_valid_spark_id(window.app_id)) throw Failure("Invalid Spark appId for PiP window");
  const std::string_view title = params["title"].text().value_or("");
  window.title = is_blank(title) ? window.app_id : title;
  const auto url = params["url"].text();
  window.url =
      url ? checked_url(*url) : fill_in("spark://{}.localhost/?surface=pip", window.app_id);
  if (const auto corner = params["corner"].text()) window.corner = *corner;
  window.width = length_of(params["width"]);
  window.height = length_of(params["height"]);
  return window;
}

}  // namespace

constexpr Taking kSavesWindow = saves("picture in picture");

void add_picture_in_picture_commands(Router& router, OpenSparkWindow& window) {
  const auto tell = [](const Call& call, const std::optional<SparkWindow>& now) {
    call.events().emit("brask://spark-pip-changed", to_json(now));
    return Json();
  };
  router.add("brask_spark_pip_open", kSavesWindow, [&window, tell](Call& call) {
    const SparkWindow opened = window_of(call);
    *window.lock() = opened;
    return tell(call, opened);
  });
  router.add("brask_spark_pip_snap", kSavesWindow, [&window, tell](Call& call) {
    const std::string corner = call.deciding_text("corner");
    std::optional<SparkWindow> moved;
    {
      const auto now = window.lock();
      if (*now) (*now)->corner = corner;
      moved = *now;
    }
    return moved ? tell(call, moved) : Json();
  });
  router.add("brask_spark_pip_close", kSavesWindow, [&window, tell](Call& call) {
    window.lock()->reset();
    return tell(call, std::nullopt);
  });
}

}  // namespace brask
