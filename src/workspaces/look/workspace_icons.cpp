/*
 * Reads and changes the icons of workspaces, each kept as one JSON document with its pictures
 * inside. The document that is saved has the same shape as the answer to the client. A change
 * compares the revision that the client saw, alters the snapshot in place, raises the revision and
 * then announces itself by an event. Wrong input is refused by throwing from within the change, so
 * no event goes out for it.
 */
#include <algorithm>
#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/random.h"
#include "base/files/saved_document.h"
#include "base/json/record_code.h"
#include "base/json/required_text.h"
#include "base/text/fill_in.h"
#include "base/text/sanitize_identifier.h"
#include "workspaces/commands.h"

namespace brask {

namespace {

// Both the check of a wanted glyph and the list sent to clients come from here, so a new name
// needs no other change in this code.
constexpr std::array kGlyphs = {
    "default", "code", "learning", "design",      "documents", "research", "web",      "mobile",
    "games",   "data", "business", "tools",       "travel",    "food",     "fitness",  "music",
    "reading", "home", "finance",  "photography", "pets",      "nature",   "shopping", "movies"};
constexpr std::array kColors = {"default", "blue", "cyan",   "green", "yellow",
                                "orange",  "red",  "purple", "pink"};

}  // namespace

// A glyph icon has the mode "default", a glyph and no asset ids. A picture has the mode "image",
// no glyph, and an id for each variant that was sent. `set_glyph` and `set_picture` switch between
// the two.
struct WorkspaceIconRecord {
  std::uint32_t version = 1;
  std::uint64_t revision = 0;  // grows with every change
  std::string mode = "default";
  std::string color = "default";
  std::optional<std::string> glyph = "default";
  std::optional<std::string> asset_id;  // new with every picture
  std::optional<std::string> dark_asset_id;

  // What has no value is left out of the JSON, so a glyph icon has no `assetId`.
  static void fields(auto& f, auto& it) {
    f("assetId", it.asset_id);
    f("color", it.color, required);
    f("darkAssetId", it.dark_asset_id);
    f("glyph", it.glyph);
    f("mode", it.mode, required);
    f("revision", it.revision, required);
    f("version", it.version, required);
  }
};

// As it is made by default, it stands for a workspace without a chosen icon: revision 0 and an
// empty id, which the commands fill in.
struct WorkspaceIconSnapshot {
  std::string workspace_id;
  WorkspaceIconRecord icon;
  std::optional<std::string> image_data;  // URLs with the pictures inside
  std::optional<std::string> dark_image_data;
  bool image_unavailable = false;
  std::optional<bool> dark_image_unavailable = false;
  bool supports_themed_images = true;
  std::vector<std::string> supported_glyphs{kGlyphs.begin(), kGlyphs.end()};

  static void fields(auto& f, auto& it) {
    f("darkImageData", it.dark_image_data);
    f("darkImageUnavailable", it.dark_image_unavailable);
    f("icon", it.icon, required);
    f("imageData", it.image_data);
    f("imageUnavailable", it.image_unavailable, required);
    f("supportedGlyphs", it.supported_glyphs, required);
    f("supportsThemedImages", it.supports_themed_images, required);
    f("workspaceId", it.workspace_id, required);
  }
};

template struct RecordCode<WorkspaceIconSnapshot>;

namespace {

using IconFile = SavedDocument<WorkspaceIconSnapshot>;

// The id "proj.one" gives "proj_one.json". The name can't be turned back into the id, so the
// document holds the id itself.
IconFile file_of(const std::filesystem::path& directory, const std::string& workspace_id) {
  return IconFile(directory / (sanitize_identifier(workspace_id) + ".json"));
}

// A missing colour counts as "default". Besides the names, a code such as "#1A2b3C" is taken:
// seven characters, with the search for anything but hex digits starting behind the "#". Its case
// is kept.
std::string color_of(const Json& wanted) {
  const std::string color = trimmed_text(wanted["color"]).value_or("default");
  const bool is_code = color.size() == 7 && color[0] == '#' &&
                       color.find_first_not_of("0123456789abcdefABCDEF", 1) == color.npos;
  if (!is_code && std::ranges::find(kColors, color) == kColors.end()) {
    throw Failure(fill_in("Unsupported workspace icon color: '{}'", color));
  }
  return color;
}

std::optional<std::string> picture_of(const Json& wanted, MemberNames names) {
  constexpr std::string_view kUrl = "data:image/png;base64,";
  constexpr std::size_t kLongest = 720'000;
  auto picture = first_text(wanted, names);
  // Both bare base64 and a whole URL are taken. The prefix is added before the length is measured,
  // so 719,978 characters remain for the data.
  if (picture && !picture->starts_with(kUrl)) picture->insert(0, kUrl);
  if (picture && picture->size() > kLongest) {
    throw Failure("Workspace icon PNG exceeds maximum size");
  }
  return picture;
}

// Colour and glyph are both checked before anything in `now` changes.
void set_glyph(WorkspaceIconSnapshot& now, const Json& wanted) {
  const std::string color = color_of(wanted);
  const std::string glyph = trimmed_text(wanted["glyph"]).value_or("default");
  if (std::ranges::find(kGlyphs, glyph) == kGlyphs.end()) {
    throw Failure(fill_in("Unsupported workspace icon glyph: '{}'", glyph));
  }
  // Members that aren't named here start anew, which drops the asset ids of earlier pictures.
  // Version and revision have to be carried over for that reason.
  now.icon = {.version = now.icon.version,
              .revision = now.icon.revision,
              .mode = "default",
              .color = color,
              .glyph = glyph};
  now.image_data.reset();
  now.dark_image_data.reset();
  now.image_unavailable = false;
  now.dark_image_unavailable = false;
}

// A picture that isn't sent stays.
void set_picture(WorkspaceIconSnapshot& now, const Json& wanted) {
  now.icon.color = color_of(wanted);
  now.icon.mode = "image";
  now.icon.glyph.reset();
  if (auto light = picture_of(wanted, {"dataBase64", "data_base64"})) {
    now.icon.asset_id = "light-" + new_hex_id();
    now.image_data = std::move(light);
    now.image_unavailable = false;
  }
  if (auto dark = picture_of(wanted, {"darkDataBase64", "dark_data_base64"})) {
    now.icon.dark_asset_id = "dark-" + new_hex_id();
    now.dark_image_data = std::move(dark);
    now.dark_image_unavailable = false;
  }
}

void set_icon(WorkspaceIconSnapshot& now, const std::string& workspace_id, const Json& wanted) {
  // Kept aside because a reset replaces the whole snapshot, and the revision with it.
  const std::uint64_t revision = now.icon.revision;
  const std::string kind = trimmed_text(wanted["kind"]).value_or("default");
  if (kind == "default") {
    set_glyph(now, wanted);
  } else if (kind == "image") {
    set_picture(now, wanted);
  } else if (kind == "reset") {
    now = {.workspace_id = workspace_id};
  } else {
    throw Failure(fill_in("Unsupported workspace icon kind: '{}'", kind));
  }
  // Revision 3 gives 4. At the highest value the sum wraps to 0, and the larger of the two is then
  // the old one.
  now.icon.revision = std::max(revision + 1, revision);  // the highest one stays
}

std::string workspace_id_of(const Json& params) {
  return required_text(params, {"workspaceId", "workspace_id"});
}

Json set_workspace_icon(const std::filesystem::path& directory, const Call& call) {
  const std::string id = workspace_id_of(call.params());
  // A client that sends no revision overwrites whatever is there.
  const auto expected = first_natural(call.params(), {"expectedRevision", "expected_revision"});
  const Json& wanted = call.params()["icon"];
  if (!wanted.object()) throw Failure("Missing 'icon' parameter");
  IconFile file = file_of(directory, id);
  const Json snapshot = file.change([&](WorkspaceIconSnapshot& now) {
    // A document that was never saved doesn't know its workspace yet.
    if (now.workspace_id.empty()) now.workspace_id = id;
    // When two windows have seen revision 1, the first change makes it 2 and the second is refused
    // instead of undoing the first unseen. The comparison is inside the change so that it looks at
    // the very icon that is about to be altered.
    if (expected && *expected != now.icon.revision) {
      throw Failure(fill_in("Workspace icon revision conflict: expected {}, actual {}", *expected,
                            now.icon.revision));
    }
    set_icon(now, id, wanted);
    return to_json(now);
  });
  // Sent after the change, so that whoever reads the icon on this event gets the new one.
  call.events().emit("workspace-catalog-changed",
                     {{"workspaceId", id}, {"reason", "icon_updated"}});
  return snapshot;
}

}  // namespace

void add_workspace_icon_commands(Router& router, const std::filesystem::path& directory) {
  // The handlers hold copies of the directory, since the router keeps them after this call and the
  // argument may be a temporary.
  router.add("get_workspace_icon", [directory](Call& call) {
    const std::string id = workspace_id_of(call.params());
    // This is a copy, so the id that is filled in goes into the answer and not into the document.
    WorkspaceIconSnapshot snapshot = *file_of(directory, id).get();
    if (snapshot.workspace_id.empty()) snapshot.workspace_id = id;
    return to_json(snapshot);
  });
  router.add("set_workspace_icon", saves("workspace icon", {"workspaceId", "workspace_id"}),
             [directory](Call& call) { return set_workspace_icon(directory, call); });
}

}  // namespace brask
