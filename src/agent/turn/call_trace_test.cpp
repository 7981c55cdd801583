/*
 * Sends requests through two traces that share a directory, as two processes would, and puts them
 * together again from the files alone. The result has to equal what was sent, byte for byte, also
 * after both files end in half a line. Reading back follows the format step by step, so it fails
 * when a count, an index or a reference is wrong.
 */
#include "agent/turn/call_trace.h"

#include <gtest/gtest.h>

#include <fstream>
#include <map>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/text/lines.h"

namespace brask {
namespace {

// Puts every request together again, as the files tell.
std::vector<std::string> requests_in(const std::filesystem::path& trace) {
  std::map<std::string, Json> blobs;
  const auto for_each_line = [&](const char* file, const auto& action) {
    const std::string text = read_file(trace / file).value();
    for (const std::string_view line : split_lines(text)) {
      try {
        action(parse_json(line));
      } catch (const JsonError&) {  // a crash has cut it off
      }
    }
  };
  for_each_line("blobs.jsonl", [&](const Json& blob) {
    // No hash may stand in the file twice, even with two writers.
    EXPECT_TRUE(blobs.emplace(blob["h"].text().value(), blob["v"]).second);
  });
  std::vector<std::string> bodies;
  std::vector<std::string> items;
  for_each_line("requests.jsonl", [&](const Json& request) {
    // Cuts the list of the request before down to the common beginning; then the new hashes
    // follow.
    items.resize(request["keep"].natural().value());
    for (const Json& hash : *request["add"].array()) items.emplace_back(hash.text().value());
    EXPECT_EQ(request["items"], items.size());
    EXPECT_EQ(request["n"], bodies.size() + 1);
    JsonArray said;
    for (const std::string& hash : items) said.push_back(blobs.at(hash));
    if (const Json* points = request.find("cache_points")) {
      for (const Json& point : *points->array()) {
        // The pieces are stored without marks, so the mark goes back into the last block of each
        // item that is named.
        said.at(*point.natural())
            .array("content")
            ->back()
            .set("cache_control", {{"type", "ephemeral"}});
      }
    }
    Json body = blobs.at(std::string(request["frame"].text().value()));
    // Puts the conversation in the place of the placeholder in the frame.
    body.set(*request["key"].text(), std::move(said));
    bodies.push_back(write_json(body));
    EXPECT_EQ(request["bytes"], bodies.back().size());
  });
  return bodies;
}

TEST(CallTrace, TellsEachRequestToTheLastByte) {
  const TemporaryDirectory files;
  const auto directory = CallTrace::directory_of(files / "s");
  std::vector<std::string> sent;
  // `mark` is the index of the message that carries the cache mark; one past the end, such as 9,
  // marks none.
  const auto send = [&](CallTrace& trace, const std::vector<std::string>& said, std::size_t mark) {
    JsonArray messages;
    for (const std::string& text : said) {
      Json part = {{"type", "text"}, {"text", text}};
      if (messages.size() == mark) part.set("cache_control", {{"type", "ephemeral"}});
      messages.push_back({{"role", "user"}, {"content", JsonArray{part}}});
    }
    const Json body = {{"model", "m"}, {"messages", messages}, {"tools", JsonArray()}};
    sent.push_back(write_json(body));
    trace.record({body, "messages", sent.back()}, 1);
  };
  CallTrace one(directory);
  send(one, {"a"}, 0);
  // "a" comes twice, once with the mark and once without, and still has to be stored as one piece.
  send(one, {"a", "b", "a"}, 2);
  CallTrace other(directory);  // of another process
  // This trace has sent nothing yet and has to learn from the file that three items are already
  // there.
  send(other, {"a", "b", "a", "c"}, 3);
  send(one, {"a", "b", "a", "c", "d"}, 9);
  EXPECT_EQ(requests_in(directory), sent);

  for (const char* file : {"blobs.jsonl", "requests.jsonl"}) {
    // Half a line at the end of each file, as a crash would leave it.
    std::ofstream(directory / file, std::ios::app) << R"({"h":")";
  }
  // Shares no beginning with the request before, as after a compaction. The next one, from the
  // other trace, has "summary" in common with it.
  send(one, {"summary", "d"}, 0);
  send(other, {"summary", "e"}, 0);
  EXPECT_EQ(requests_in(directory), sent);
}

}  // namespace
}  // namespace brask
