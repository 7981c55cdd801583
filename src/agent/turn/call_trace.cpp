/*
 * Writes each request to a model into two files that only grow: the distinct pieces by their hash,
 * and one line per request that names its pieces. Before a write it reads the lines that were
 * added since the last one, so that the new line builds on the latest request, whoever sent it.
 * The pieces go to disk before the line that refers to them, and what is held in memory changes
 * after both.
 */
#include "agent/turn/call_trace.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/json/elements.h"
#include "base/log/attempt.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The block that tells the service to keep in its cache all that stands before its end.
const Json* marked_block(const Json& item) {
  // Looks at the last block alone. Without an array of content, or with an empty one, there is no
  // mark. A mark with anything besides its type isn't taken for one and stays part of the item.
  const JsonArray* blocks = item["content"].array();
  const Json* last = blocks && !blocks->empty() ? &blocks->back() : nullptr;
  return last && (*last)["cache_control"] == Json{{"type", "ephemeral"}} ? last : nullptr;
}

// These marks move from request to request, and the item stays the same.
Json without_mark(Json item) {
  // For items in which marked_block has found a mark: it takes for granted that there is a last
  // block.
  item.array("content")->back().object()->erase("cache_control");
  return item;
}

// The request with a placeholder for its conversation. As long as model, tools and settings stay
// the same, so does the hash of the frame, however long the chat grows.
Json frame_of(const SentRequest& request) {
  JsonObject frame = {{request.conversation, "<items>"}};
  for (const auto& [name, value] : *request.body.object()) {
    if (std::string_view(name) != request.conversation) frame.set(name, value);
  }
  return frame;
}

}  // namespace

// Those of one request, and the lines of the new ones.
struct CallTrace::Blobs {
  const std::unordered_set<std::string>& known;
  // Kept apart from `known` until the lines are written: after a failed write, no hash passes for
  // stored that isn't.
  std::unordered_set<std::string> added = {};
  std::string lines = {};

  std::string put(const Json& value) {
    const std::string text = write_json(value);
    std::string hash = sha256_hex(text);
    // A piece that occurs twice in one request gets one line: the items a, b, a make two.
    if (!known.contains(hash) && added.insert(hash).second) {
      lines += R"({"h":")" + hash + R"(","v":)" + text + "}\n";
    }
    return hash;
  }
};

fs::path CallTrace::directory_of(const fs::path& session) {
  // "/x/sessions/s" leads to "/x/trace/s", any other "/x/s" to "/x/.s.trace".
  const fs::path parent = session.parent_path();
  const std::string name = session.filename();
  return parent.filename() == "sessions" ? parent.parent_path() / "trace" / name
                                         : parent / ("." + name + ".trace");
}

void CallTrace::record(const SentRequest& request, std::uint64_t turn) {
  attempt("agent", "Can't keep a trace in " + directory_.string(), [&] { write(request, turn); });
}

void CallTrace::write(const SentRequest& request, std::uint64_t turn) {
  using Missing = HistoryFile::Missing;
  fs::create_directories(directory_);
  HistoryFile requests(directory_ / "requests.jsonl", Missing::is_made);
  HistoryFile blobs_file(directory_ / "blobs.jsonl", Missing::is_made);
  catch_up(requests);
  // If the file has been emptied or removed, every piece of this request has to be written again.
  if (blobs_file.size() == 0) known_.clear();

  Blobs blobs{known_};
  std::vector<std::string> items;
  JsonArray cache_points;
  for (const Json& item : elements(request.body[request.conversation])) {
    const bool is_marked = marked_block(item) != nullptr;
    // Taken before the item is added, so it is the index of this item.
    if (is_marked) cache_points.emplace_back(items.size());
    items.push_back(blobs.put(is_marked ? without_mark(item) : item));
  }
  const std::string frame = blobs.put(frame_of(request));

  // The length of the common beginning. After a, b, a the request a, b, a, c keeps 3 and adds c;
  // one that starts with a new summary keeps 0 and adds everything.
  const auto differs = std::ranges::mismatch(items, items_).in1;
  Json line = {{"add", JsonArray(differs, items.end())},
               {"bytes", request.bytes.size()},
               {"frame", frame},
               {"items", items.size()},
               {"keep", differs - items.begin()},
               {"key", request.conversation},
               {"kind", "request"},
               {"n", count_ + 1},
               {"sha", sha256_hex(request.bytes)},
               {"ts", static_cast<double>(unix_milliseconds()) / 1000},
               {"turn", turn}};
  if (!cache_points.empty()) line.set("cache_points", std::move(cache_points));

  // A crash may have cut off the last line.
  const std::uint64_t end = blobs_file.size();
  if (end > 0 && blobs_file.read(end - 1) != "\n") blobs.lines.insert(0, 1, '\n');
  // Before the request: a crash in between leaves pieces that nobody refers to, not a request
  // whose pieces are missing.
  blobs_file.write(end, blobs.lines);
  const std::string text = write_json(line) + "\n";
  // bytes_ is the end of the last whole line, so the new one starts there, over a line that was
  // cut off.
  requests.write(bytes_, text);

  bytes_ += text.size();
  ++count_;
  items_ = std::move(items);
  known_.merge(blobs.added);
}

// With what other processes have sent, or this session in an earlier one.
void CallTrace::catch_up(const HistoryFile& requests) {
  // The file is shorter than what was read of it, so it isn't the same any more: all is read from
  // the start.
  if (requests.size() < bytes_) {
    bytes_ = count_ = 0;
    items_.clear();
    known_.clear();
  }
  const std::string text = requests.read(bytes_);
  std::string_view left = text;
  // Takes whole lines only. A last line without its end isn't counted in bytes_, while a whole one
  // that can't be parsed is counted and skipped.
  for (std::size_t end; (end = left.find('\n')) != left.npos; left.remove_prefix(end + 1)) {
    bytes_ += end + 1;
    Json line;
    try {
      line = parse_json(left.substr(0, end));
    } catch (const JsonError&) {
      continue;
    }
    const Json& request = line;
    if (request["kind"] != "request") continue;
    count_ = request["n"].natural().value_or(count_);
    // Never makes the list longer, which would fill it with empty hashes.
    items_.resize(std::min<std::size_t>(items_.size(), request["keep"].natural().value_or(0)));
    for (const Json& hash : elements(request["add"])) {
      if (hash.text()) known_.insert(items_.emplace_back(*hash.text()));
    }
    known_.emplace(request["frame"].text().value_or(""));
  }
}

}  // namespace brask
