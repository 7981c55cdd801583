/*
 * Registers the commands that concern the application's window. Those that ask it to do something
 * emit an event and answer null straight away, without waiting for the window to act. State that
 * has to be read back is kept on this side: the sleep setting in the configuration, and the
 * clipboard image in HostControls, so reading the image gives what was last put there and doesn't
 * ask the window.
 */
#include "desktop/host_commands.h"

#include <cstdlib>

#include "base/crypto/encoding.h"
#include "base/json/elements.h"
#include "base/text/ascii.h"
#include "base/time/rfc3339.h"

namespace brask {

namespace {

// Takes an image in three forms: base64 text, a "bytes" list, or a list that makes up the whole
// parameters. Text goes first and is passed on without being decoded; a blank one counts as
// missing, so "bytes" gets its turn.
HostControls::ClipboardImage image_in(const Call& call) {
  constexpr auto kUsualType = "image/png";
  const bool is_list = call.raw_params().array() != nullptr;
  const Json& params = call.params();
  if (!is_list) {
    if (auto text = first_text(params, {"base64", "dataBase64", "data_base64"})) {
      return {*text, first_text(params, {"mimeType", "mime_type"}).value_or(kUsualType)};
    }
  }
  const Json& list = is_list ? call.raw_params() : params["bytes"];
  if (!list.array()) {
    throw Failure("write_clipboard_image expects PNG bytes or base64 image data");
  }
  std::string bytes;
  for (const Json& byte : elements(list)) {
    // Elements that aren't whole numbers from 0 to 255 are skipped, not refused: [137, 80, 300,
    // "x", 78] becomes the three bytes 137, 80 and 78. The kind is checked first, so that there is
    // a number to dereference.
    if (byte.kind() == Json::Kind::natural && *byte.natural() < 256) {
      bytes += static_cast<char>(*byte.natural());
    }
  }
  // Also reached when the list had elements but none of them was a byte.
  if (bytes.empty()) throw Failure("write_clipboard_image received an empty image");
  return {to_base64(bytes), kUsualType};
}

bool offers_devtools() {
  const char* const value = std::getenv("BRASK_DEVTOOLS");
  return value && (std::string_view(value) == "1" || equal_ignoring_case(value, "true"));
}

}  // namespace

// The handlers refer to `controls` and `config`, so both must outlive them.
void add_host_commands(Router& router, HostControls& controls, ConfigStore& config) {
  router.add("get_prevent_sleep_enabled",
             [&](Call&) { return Json((*config.document())["app"]["prevent_sleep"] == true); });
  router.add("set_prevent_sleep_enabled", saves("settings"), [&](Call& call) {
    // An optional, so false is a valid answer while the text "true" is refused.
    const auto enabled = call.params()["enabled"].boolean();
    if (!enabled) throw Failure("Missing 'enabled' boolean parameter");
    // Stored before the event goes out, so a listener that reads the setting back finds the new
    // value.
    config.set("app.prevent_sleep", *enabled, call.events());
    call.events().emit("host://prevent-sleep-changed", {{"enabled", *enabled}});
    return Json();
  });
  router.add("hide_main_window_after_close_request", [](Call& call) {
    call.events().emit("host://window-hide", {{"reason", "close_request_ack"}});
    return Json();
  });
  for (const auto& [command, event] : {std::pair("show_main_window", "host://window-show"),
                                       {"debug_open_devtools", "host://devtools-open"},
                                       {"debug_close_devtools", "host://devtools-close"}}) {
    // The handler outlives the loop, so it takes its own copy of the pointer, which leads to a
    // literal.
    router.add(command, [event = event](Call& call) {
      call.events().emit(event, {{"requestedAt", rfc3339_now()}});
      return Json();
    });
  }
  // Only one system has a clipboard whose files a program in the background can read.
  router.add("get_clipboard_files", [](Call&) {
    return Json{{"files", JsonArray()}, {"isCut", false}, {"is_cut", false}};
  });
  router.add("get_clipboard_image", [&](Call&) {
    // The lock is held until the answer is built, so that the data and its type belong to the same
    // image.
    const auto image = controls.clipboard.lock();
    return Json{{"base64", image->base64}, {"mimeType", image->mime_type}};
  });
  router.add("write_clipboard_image", saves("clipboard"), [&](Call& call) {
    // Worked out before the lock is taken: a request that fails leaves the stored image as it was.
    const HostControls::ClipboardImage image = image_in(call);
    *controls.clipboard.lock() = image;
    call.events().emit("host://clipboard-write-image",
                       {{"base64", image.base64}, {"mimeType", image.mime_type}});
    return Json();
  });
  router.add("debug_devtools_available", [](Call&) { return Json(offers_devtools()); });
  router.add("debug_element_picked", [&](Call& call) {
    controls.has_picked_element = true;
    call.events().emit("devtools://element-picked", call.params());
    return Json();
  });
}

}  // namespace brask
