/*
 * Runs ConfigStore against real files in a temporary directory, so that what it keeps in memory
 * can be compared with the JSON on disk. Tests change settings through the store, or write the
 * file directly as a hand edit would, and then look at the document, the typed config, the file,
 * or what the settings bring about in the log and in HTTP requests. Refusals are compared as text
 * through failure_of, where an empty string means that nothing was thrown. A second store on the
 * same path plays another process.
 */
#include "settings/config/config_store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/json/elements.h"
#include "base/log/log.h"
#include "base/net/http_client.h"
#include "base/net/test_server.h"
#include "settings/config/config_backup.h"
#include "settings/config/global_config.h"

namespace brask {
namespace {

class ConfigStoreTest : public testing::Test {
 protected:
  // Replaces the file without the store knowing. The stream is a temporary, so it is flushed and
  // closed at the end of the statement, and the next read finds the whole text.
  void write(const std::string& text) {
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << text;
  }
  // Reads from disk and not through the store, so a change that only reached memory is noticed.
  // Without a file, value() throws and the test fails.
  Json file() const { return parse_json(read_file(path).value()); }

  const TemporaryDirectory files;
  // Built from `files`, which therefore has to be declared first. The "config" directory doesn't
  // exist yet: a test that doesn't call write leaves it to the store to make it.
  const std::filesystem::path path = files / "config" / "app.json";
  const EventBus events{64};
};

TEST_F(ConfigStoreTest, TheFirstSettingMakesTheFile) {
  ConfigStore store(path);
  // Without a file the document is an empty object, not null.
  EXPECT_EQ(*store.document(), Json(JsonObject()));
  EXPECT_EQ(store.config()->app.language, GlobalConfig().app.language);
  EXPECT_FALSE(std::filesystem::exists(path)) << "reading leaves nothing behind";

  auto heard = events.subscribe();
  // The blanks around the path are dropped: both the file and the event below have plain
  // "ai.web.api_key". The subscription comes first, since the event is sent during this call.
  store.set(" ai.web.api_key ", "sk-1", events);
  EXPECT_EQ(file(), (Json{{"ai", {{"web", {{"api_key", "sk-1"}}}}}}));
  struct stat status;
  ASSERT_EQ(::stat(path.c_str(), &status), 0);
  // The mask leaves only the permission bits, without the file type. 0600 lets nobody but the
  // owner read the file, which has the key in plain text.
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  const HostEvent event = *std::get<0>(wait_for(heard));
  EXPECT_EQ(event.name, "config://changed");
  // Listeners learn which path has changed, but get a mask where the file has "sk-1".
  EXPECT_EQ(event.payload, (Json{{"path", "ai.web.api_key"}, {"value", "[REDACTED]"}}));
}

TEST_F(ConfigStoreTest, WritesWhereTheUsersLinkLeads) {
  const auto real = files / "dotfiles/app.json";
  std::filesystem::create_directories(real.parent_path());
  std::filesystem::create_directories(path.parent_path());
  // The text starts with a byte order mark, which the store has to read past, or the language
  // would be lost in the next write.
  std::ofstream(real) << "\uFEFF"
                      << R"({"app": {"language": "en-US"}})";
  // A relative target counts from the directory of the link: "config/../dotfiles/app.json" is the
  // file written above.
  std::filesystem::create_symlink("../dotfiles/app.json", path);
  ConfigStore store(path);
  store.set("app.telemetry", true, events);
  // Renaming a new file over the path would put a plain file in place of the link, and the user's
  // real file would no longer be changed.
  EXPECT_TRUE(std::filesystem::is_symlink(path));
  EXPECT_EQ(parse_json(read_file(real).value()),
            parse_json(R"({"app": {"language": "en-US", "telemetry": true}})"));
  store.reset(events);
  EXPECT_TRUE(std::filesystem::is_symlink(path));
}

TEST_F(ConfigStoreTest, PathsLeadThroughObjectsOnly) {
  write(R"({"n": 1, "ai": {"models": [{"id": "a"}]}})");
  ConfigStore store(path);
  // Each path is given the number 7, and an empty reason means that this succeeds. The rows share
  // one file, so accepted ones stay in it: "n.b.c" turns the number at "n" into an object.
  // "ai.compactions" only begins like "ai.compaction" and isn't checked as such.
  const std::pair<const char*, const char*> cases[] = {
      {"n.b.c", ""},
      {"ai.models.0.id",
       "Config path 'ai.models.0.id' leads through a list; write the whole list instead"},
      {"a..b", "Invalid config path: 'a..b'"},
      {"  ", "Config path must not be empty"},
      {"ai.compactions", ""},
      {"ai.compaction.enabled",
       "Invalid ai.compaction configuration: invalid type: integer `7`, expected a boolean"},
      {"schema_version", "Configuration file schema_version must be 1, found 7"},
      {"app.language",
       "Failed to deserialize config file: invalid type: integer `7`, expected a string"},
  };
  for (const auto& [at, why] : cases) {
    EXPECT_EQ(failure_of([&] { store.set(at, 7, events); }), why) << at;
  }
  // Takes "c" along and leaves "n" behind as an empty object. Removing a path that doesn't exist
  // is no failure and creates nothing.
  store.remove("n.b", events);
  store.remove("not.there", events);
  EXPECT_EQ(file(), parse_json(R"({"n": {}, "ai": {"compactions": 7, "models": [{"id": "a"}]}})"));
}

TEST_F(ConfigStoreTest, NeverWritesOverAFileItCouldNotRead) {
  // Four ways to be unreadable: JSON that breaks off, a root that is no object, a byte that can't
  // occur in UTF-8, and another schema version.
  for (const std::string text : {R"({"app": )", "[]", "\"\xFF\"", R"({"schema_version": 2})"}) {
    write(text);
    // Construction must not throw even for such a file, or nobody could get as far as the reset
    // below.
    ConfigStore store(path);
    const std::string why = failure_of([&] { store.set("a", 1, events); });
    EXPECT_TRUE(why.starts_with("Refusing to overwrite unreadable config file")) << why;
    EXPECT_NE(failure_of([&] { store.remove("a", events); }), "");
    EXPECT_NE(failure_of([&] { store.edit([](Json& it) { it.set("a", 1); }); }), "");
    EXPECT_NE(failure_of([&] { store.config(); }), "") << "defaults would hide the user's settings";
    // Neither set, remove nor edit has touched a byte.
    EXPECT_EQ(read_file(path), text);

    // Reset is the way out: the old text goes to the backup unchanged, an empty object takes its
    // place, and the same store can write again.
    const auto backup = store.reset(events);
    EXPECT_EQ(read_file(backup), text);
    EXPECT_EQ(file(), Json(JsonObject()));
    EXPECT_NO_THROW(store.config());
    store.set("a", 1, events);
    // A new store has nothing in memory, so the setting must have come from the file.
    EXPECT_EQ(*ConfigStore(path).document(), (Json{{"a", 1}}));
  }
}

TEST_F(ConfigStoreTest, AFileThatBreaksLaterLeavesTheSettingsAlone) {
  write(R"({"app": {"language": "de"}})");
  ConfigStore store(path);
  // Unlike in the test before, this store has read a good file once. It goes on answering from
  // that while reload and set fail.
  const auto before = store.config();
  write("{");
  EXPECT_NE(failure_of([&] { store.reload(); }), "");
  EXPECT_NE(failure_of([&] { store.set("a", 1, events); }), "");
  EXPECT_EQ(store.config(), before);

  write(R"({"app": {"language": "fr"}, "by": "hand"})");
  // Set starts from the file as it is now and not from what the store remembers. Otherwise "fr"
  // and "by" would be overwritten with the older state.
  store.set("a", 1, events);
  EXPECT_EQ(*store.document(), parse_json(R"({"a": 1, "app": {"language": "fr"}, "by": "hand"})"));
  EXPECT_EQ(store.config()->app.language, "fr");
}

// What the engine couldn't read would silently switch compaction off.
TEST_F(ConfigStoreTest, TakesCompactionSettingsAsTheEngineReadsThem) {
  ConfigStore store(path);
  EXPECT_EQ(failure_of([&] {
              store.set("ai.compaction", {{"enabled", true}, {"reserve_tokens", "all"}}, events);
            }),
            "Invalid ai.compaction configuration: invalid type: string \"all\", expected u64");
  // Null for a single member is the same as leaving it out, so the result equals a config in which
  // only `enabled` was given.
  store.set("ai.compaction", {{"enabled", true}, {"reserve_tokens", nullptr}}, events);
  EXPECT_EQ(store.config()->chosen.compaction, (CompactionConfig{.enabled = true}));
  store.set("ai.compaction", nullptr, events);
  EXPECT_TRUE(store.config()->ai.compaction.enabled) << "null is for the usual ones";
}

TEST_F(ConfigStoreTest, RefusesWhatAReaderCantRead) {
  write(R"({"hooks": "broken before"})");
  ConfigStore store(path);
  // A reader returns one line for each fault. The store compares the lines from before and after a
  // change, so the text decides whether a fault is new.
  store.add_reader([](const Json& document) {
    std::vector<std::string> faults;
    if (!document["hooks"].array()) faults.push_back("no list: " + write_json(document["hooks"]));
    for (const Json& hook : elements(document["hooks"])) {
      if (!hook.text()) faults.push_back("no text: " + write_json(hook));
    }
    return faults;
  });
  // "hooks" is at fault already, but this change adds nothing to that and goes through.
  store.set("other", 1, events);
  // The fault used to end in "broken before" and now ends in 7. That makes it a new one, though
  // there was one before as well.
  EXPECT_EQ(failure_of([&] { store.set("hooks", 7, events); }), "no list: 7");
  EXPECT_EQ(failure_of([&] { store.import({{"hooks", 7}}, true, events); }), "no list: 7");
  store.set("hooks", JsonArray(), events);
  EXPECT_EQ(failure_of([&] { store.set("hooks", 7, events); }), "no list: 7");
  // Two were written by hand, and can be mended one after the other.
  write(R"({"hooks": [1, 2]})");
  // Before, the faults were "no text: 1" and "no text: 2"; now they would be 2 and 3. Only the 3
  // is new, so only it is reported.
  EXPECT_EQ(failure_of([&] { store.set("hooks", JsonArray{2, 3}, events); }), "no text: 3");
  // The fault about 2 was there before, so the list may be saved with it, and faults_in still
  // names it.
  store.set("hooks", JsonArray{2}, events);
  EXPECT_EQ(store.faults_in(*store.document()), std::vector<std::string>{"no text: 2"});
}

// Older applications write it elsewhere.
TEST_F(ConfigStoreTest, GoesByTheModelThatWasChosenLast) {
  ConfigStore store(path);
  JsonArray models;
  for (const char* id : {"a", "b", "c"}) {
    models.push_back({{"id", id},
                      {"name", id},
                      {"provider", "openai"},
                      {"model_name", id},
                      {"base_url", "http://localhost/v1"}});
  }
  store.set("ai.models", models, events);
  // Asks the store anew at each call, so it follows the changes below.
  const auto mode = [&] { return store.config()->ai.effective_selections().mode; };
  store.set("ai.agent_model_defaults.mode", "a", events);
  EXPECT_EQ(mode(), ModelSelection(ModelChoice{"a"}));
  store.set("ai.agent_model_selections.mode", {{"kind", "model"}, {"model_ref", "b"}}, events);
  EXPECT_EQ(mode(), ModelSelection(ModelChoice{"b"}));
  // In each round the older place is written last and wins over a selection made before. Removing
  // either place then leads to "primary": what the other one held doesn't come back.
  for (const char* name : {"ai.agent_model_defaults", "ai.agent_model_selections.mode"}) {
    store.set("ai.agent_model_defaults.mode", "c", events);
    EXPECT_EQ(mode(), ModelSelection(ModelChoice{"c"}));
    store.remove(name, events);
    EXPECT_EQ(mode(), ModelSelection(ModelChoice{"primary"})) << name;
  }
  // A choice that names no model costs none of the others.
  write(R"({"ai": {"agent_model_defaults": {"mode": "d", "subagents": {
      "fork": {"kind": "fixed", "model_id": ""},
      "builtin": {"Explore": {"kind": "fixed", "model_id": " "}}}}}})");
  EXPECT_EQ(mode(), ModelSelection(ModelChoice{"d"}));
}

TEST_F(ConfigStoreTest, LimitsToolsInSeconds) {
  ConfigStore store(path);
  // Hides the fixture's `path` from here on, so the store has to be made before it.
  const char* const path = "ai.tool_execution_timeout_secs";
  // Below the range, above it as a value in milliseconds would be, and text where a number is
  // needed.
  for (const Json& limit : {Json(0), Json(30'000), Json("30")}) {
    EXPECT_THAT(failure_of([&] { store.set(path, limit, events); }),
                testing::HasSubstr("must be a whole number from 1 to 3600 in seconds"));
  }
  // The upper bound itself is allowed, and null takes the limit away again. A refusal would throw
  // and fail the test.
  store.set(path, 3600, events);
  store.set(path, nullptr, events);
}

TEST_F(ConfigStoreTest, ReadsWhatOtherProcessesHaveWritten) {
  ConfigStore store(path);
  ConfigStore of_other_process(path);
  of_other_process.set("app.language", "de", events);
  // The store notices the other one's write by itself; nobody calls reload.
  EXPECT_EQ((*store.document())["app"]["language"], Json("de"));
  of_other_process.set("app.language", "fr", events);
  EXPECT_EQ(store.config()->app.language, "fr");
  // While the file is broken, the last good settings stay in use. Once it can be read again, the
  // store picks it up.
  write("{");
  EXPECT_EQ(store.config()->app.language, "fr");
  write(R"({"app": {"language": "es"}})");
  EXPECT_EQ(store.config()->app.language, "es");
}

TEST_F(ConfigStoreTest, TellsTheLogHowMuchToSay) {
  ConfigStore store(path);
  // The capital letter doesn't matter. At this level warnings are logged and infos are not.
  store.set("app.logging.level", "Warn", events);
  EXPECT_TRUE(logs(LogLevel::warning));
  EXPECT_FALSE(logs(LogLevel::info));
  store.set("app.logging.level", "off", events);
  EXPECT_FALSE(logs(LogLevel::error));
  // Removing the whole section brings back the usual level, at which debug messages are logged.
  // The level belongs to the process, so this also undoes it for later tests.
  store.remove("app.logging", events);
  EXPECT_TRUE(logs(LogLevel::debug));
}

// Whoever asks for something, and whether he knows of proxies or not.
TEST_F(ConfigStoreTest, SendsAllRequestsThroughTheUsersProxy) {
  // Answers by itself without passing anything on. What counts is that somebody connected.
  TestServer proxy([](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 418 The proxy\r\nContent-Length: 0\r\n\r\n");
  });
  // Made before the proxy is set, so a change has to reach clients that exist already.
  const HttpClient client;
  // Names under .invalid never resolve, so a request that goes around the proxy ends in HttpError.
  // That is expected here, and only the number of accepted connections decides.
  const auto goes_there = [&](const char* url) {
    const int before = proxy.accepted();
    try {
      wait_for(client.send({.url = url}).head());
    } catch (const HttpError&) {
      // There is no such host.
    }
    return proxy.accepted() > before;
  };
  ConfigStore store(path);
  store.set("ai.proxy", {{"enabled", true}, {"url", proxy.url()}}, events);
  EXPECT_TRUE(goes_there("http://service.invalid/"));
  ::setenv("NO_PROXY", "inner.invalid", 1);
  // An entry in NO_PROXY covers the hosts below it too: "inner.invalid" matches
  // "gateway.inner.invalid".
  EXPECT_FALSE(goes_there("http://gateway.inner.invalid/"));
  ::unsetenv("NO_PROXY");
  store.remove("ai.proxy", events);
  EXPECT_FALSE(goes_there("http://service.invalid/"));
}

TEST_F(ConfigStoreTest, WritersOfEveryKindLoseNothing) {
  // "newer" and "later" are members the store doesn't know. They have to survive several hundred
  // rewrites of the file.
  write(R"({"newer": {"kept": true}, "ai": {"models": [{"id": "pool", "auth":
      {"type": "subscription_pool", "provider": "codex", "accounts": ["a"], "later": 1}}]}})");
  ConfigStore store(path);
  ConfigStore of_other_process(path);
  constexpr int kWrites = 150;
  const auto each = [&](const auto& write) {
    // `write` is copied into the task, because the lambda passed in is a temporary and gone before
    // the task is done.
    return spawn([&, write] {
      for (int at = 0; at < kWrites; ++at) write("n" + std::to_string(at), at);
    });
  };
  Task<> writers[] = {
      each([&](const std::string& name, int at) {
        store.set("shell." + name, at, events);
        // Reads its own write back at once, while the others are writing. A read that began
        // earlier must not replace the newer document.
        EXPECT_EQ((*store.document())["shell"][name], at) << "a slow reader has brought back less";
      }),
      each([&](const std::string& name, int at) {
        // The second writer shares a store with the first, the third has its own. So this covers
        // threads within one store as well as separate stores on one file.
        store.edit([&](Json& document) { document.member("acp_clients").set(name, at); });
      }),
      each([&](const std::string& name, int at) {
        of_other_process.set("other." + name, at, events);
      }),
  };
  auto reader = spawn([&] {
    // Has no end of its own: the check between two rounds throws once the task is cancelled.
    for (;; throw_if_cancelled()) store.config();
  });
  for (auto& writer : writers) writer.join();
  // Gives up the reader only after the last write, so that it reads during all of them.
  reader = {};

  const ConfigStore reopened(path);
  const Json& document = *reopened.document();
  for (const char* kind : {"shell", "acp_clients", "other"}) {
    ASSERT_NE(document[kind].object(), nullptr) << kind;
    // Each writer uses 150 different names, so a lost write shows as a smaller count.
    EXPECT_EQ(document[kind].object()->size(), std::size_t{kWrites}) << kind;
  }
  EXPECT_EQ(document["newer"]["kept"], Json(true));
  EXPECT_EQ((*document["ai"]["models"].array())[0]["auth"]["later"], Json(1));
  // On disk the account model has another type than the "subscription_pool" it was given by hand.
  EXPECT_EQ((*file()["ai"]["models"].array())[0]["auth"]["type"].text(), "api_key");
}

// The application is shown lists with masks in them, and sends them back.
TEST_F(ConfigStoreTest, KeepsTheKeysThatWereMasked) {
  write(R"({"ai": {"models": [{"id": "a", "api_key": "one"}, {"id": "b", "api_key": "two"}]}})");
  ConfigStore store(path);
  const auto set = [&](const char* models) {
    return failure_of([&] { store.set("ai.models", parse_json(models), events); });
  };
  // "b" was second and is now first. Its key is found by id: going by position would give "one".
  EXPECT_EQ(set(R"([{"id": "b", "name": "B", "api_key": "[REDACTED]"}])"), "");
  const Json kept = file()["ai"]["models"];
  EXPECT_EQ((*kept.array())[0]["api_key"].text(), "two");
  EXPECT_EQ((*kept.array())[0]["name"].text(), "B");
  // No stored model has this id, so there is no key the mask could stand for, and saving it would
  // destroy the setting.
  EXPECT_EQ(set(R"([{"id": "new", "api_key": "[REDACTED]"}])"),
            "Refusing to overwrite live value at 'ai.models[0].api_key' with '[REDACTED]' "
            "placeholder");
}

// Only those with fallbacks or accounts are stored in another form.
TEST_F(ConfigStoreTest, UnderstandsItsOwnBackups) {
  write(R"({"ai": {"models": [{"id": "a", "name": "A", "provider": "openai", "model_name": "m",
      "base_url": "http://a", "api_key": "k",
      "channel_routing": {"version": 1, "fallback_model_ids": ["b"]}},
      {"id": "b", "name": "B", "provider": "openai", "model_name": "m"}]}})");
  ConfigStore store(path);
  // Any change will do: it makes the store write the file, and the models with it, in its own
  // form.
  store.set("app.x", 1, events);
  const Json backup = parse_json(*read_file(store.reset(events)));
  // Makes sure that the backup really has the other form. Otherwise the import below would prove
  // nothing.
  ASSERT_NE((*backup["ai"]["models"].array())[0]["base_url"].text(), "http://a");
  store.import(*backup.object(), false, events);
  const Json model = (*(*store.document())["ai"]["models"].array())[0];
  EXPECT_EQ(model["name"].text(), "A");
  EXPECT_EQ(model["base_url"].text(), "http://a");
}

// Keys that he has removed stand in them.
TEST_F(ConfigStoreTest, FewBackupsStayAndNoneForEver) {
  ConfigStore store(path);
  std::filesystem::path last;
  for (int time = 0; time < 8; ++time) {
    // Each reset leaves an empty file, so something is set first for the next backup.
    store.set("app.x", time, events);
    last = store.reset(events);
  }
  const auto count = [&] {
    const std::filesystem::directory_iterator all(last.parent_path());
    // Counting uses up a directory iterator, so each call opens a new one.
    return std::distance(begin(all), end(all));
  };
  EXPECT_EQ(count(), 5);
  EXPECT_TRUE(std::filesystem::exists(last));
  const auto now = std::filesystem::file_time_type::clock::now();
  // Made nine weeks old, the backup goes although there are no more than five. Age counts apart
  // from number.
  std::filesystem::last_write_time(last, now - std::chrono::weeks(9));
  remove_old_backups(path);
  EXPECT_EQ(count(), 4);
  EXPECT_FALSE(std::filesystem::exists(last));
}

TEST_F(ConfigStoreTest, WhatIsOutOfOrderIsNoObstacleToOtherChanges) {
  // A fallback to a model that isn't in the list, and a font size given as text. Neither has to do
  // with the servers changed below.
  for (const char* broken :
       {R"({"ai": {"models": [{"id": "a", "name": "A", "provider": "openai", "model_name": "m",
            "channel_routing": {"version": 1, "fallback_model_ids": ["gone"]}}]}})",
        R"({"font": {"font_size": "14"}})"}) {
    write(broken);
    ConfigStore store(path);
    const auto change = [&] { store.edit([](Json& it) { it.set("mcp_servers", JsonObject()); }); };
    EXPECT_EQ(failure_of(change), "") << broken;
    EXPECT_TRUE(file()["mcp_servers"].object());
  }
}

TEST_F(ConfigStoreTest, ServicesCantBreakWhatWorks) {
  // The second model has no name, so the document is at fault before anything is changed.
  write(R"({"ai": {"models": [{"id": "a", "name": "A", "provider": "p", "enabled": true},
                              {"id": "b", "name": "", "provider": "p", "enabled": true}]}})");
  ConfigStore store(path);
  const std::string before = read_file(path).value();
  const auto rename_first = [&](const char* name) {
    return failure_of([&] {
      store.edit([&](Json& it) { (*it.member("ai").array("models"))[0].set("name", name); });
    });
  };
  // A blank name counts as none. The change is refused for the fault it adds at index 0, not for
  // the old one at index 1.
  EXPECT_EQ(rename_first(" "),
            "Invalid configuration update: ai.models[0]: Model name is required at index 0");
  EXPECT_EQ(read_file(path), before);
  EXPECT_EQ(rename_first("New"), "") << "that the other was broken before is no reason";
  // The text written above has no such member: the store adds it when it saves.
  EXPECT_EQ(file()["product_id"].text(), "brask");
}

}  // namespace
}  // namespace brask
