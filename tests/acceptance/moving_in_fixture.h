// MovingInTest: somebody has used the application for years, with an earlier version that wrote its
// files in older forms. Now this daemon starts on them.
//
// They lie in earlier_data/ as they would on the disk: the data directory, the home and a project.
// In their texts $PROJECT, $DATA and $HOME stand for where these lie, "$MODEL" for the settings of
// a model that says what the test tells it to, and $SERVICE for its address. The directory with the
// project's data is named $PROJECT, that with Anna's, who is an assistant, $ANNA. What ends in
// ".sql" makes the database of that name.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <string>

#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/sqlite/database.h"
#include "base/test_file.h"
#include "model_server.h"
#include "running_daemon.h"
#include "settings/workspace_directories.h"

namespace brask {

struct MovingInTest : testing::Test {
  MovingInTest() {
    std::filesystem::create_directories(project);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(earlier_data)) {
      if (entry.is_regular_file()) bring(entry.path());
    }
    start();
  }

  // Again, after it has ended.
  void start() {
    daemon.emplace(
        std::map<std::string, std::string>{{"BRASK_DATA_DIR", data}, {"BRASK_HOME_DIR", home}});
  }

  // The answer as a text, or that of the error.
  std::string ask(const char* command, Json params = JsonObject()) {
    const Json answer = daemon->answer(daemon->call(command, std::move(params)));
    return write_json(answer["error"].is_null() ? answer["result"] : answer["error"]);
  }
  // The next request to the model with that text.
  std::string asked(const std::string& text) {
    for (;;) {
      const std::string request = model.request().bytes;
      if (request.find(text) != request.npos) return request;
    }
  }
  Json saved(const std::filesystem::path& file) const {
    return read_json_file<Json>(file).value_or(Json());
  }

  const std::filesystem::path earlier_data = test_file("acceptance/earlier_data");
  ModelServer model;
  const TemporaryDirectory files;  // outlive the daemon
  const std::filesystem::path data = files / "data";
  const std::filesystem::path home = files / "home";
  const std::filesystem::path project = files / "project";
  const std::filesystem::path anna = home / "personal_assistant/workspace-anna";
  const std::filesystem::path sessions = sessions_of(project);
  std::optional<RunningDaemon> daemon;

 private:
  std::filesystem::path sessions_of(const std::filesystem::path& workspace) const {
    return local_workspace_sessions_dir({data, data / "data", home}, workspace);
  }

  static void put(std::string& text, std::string_view in_place_of, const std::string& value) {
    for (std::size_t at = 0; (at = text.find(in_place_of, at)) != text.npos; at += value.size()) {
      text.replace(at, in_place_of.size(), value);
    }
  }

  void bring(const std::filesystem::path& file) const {
    std::string name = std::filesystem::relative(file, earlier_data);
    put(name, "$PROJECT", sessions.parent_path().filename());
    put(name, "$ANNA", sessions_of(anna).parent_path().filename());
    std::filesystem::path to = files / name;
    std::filesystem::create_directories(to.parent_path());
    std::string text = read_file(file).value();
    put(text, "\"$MODEL\"", write_json(model.entry()));
    put(text, "$SERVICE", model.url());
    put(text, "$STAND_INS", test_file("stand_ins"));
    put(text, "$PROJECT", project);
    put(text, "$DATA", data);
    put(text, "$HOME", home);
    if (to.extension() == ".sql") {
      Database(to.replace_extension()).run_script(text);
    } else {
      std::ofstream(to, std::ios::binary) << text;
    }
  }
};

}  // namespace brask
