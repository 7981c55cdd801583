/*
 * Drives the memory engine on real files in a temporary directory and checks what a user, an
 * editor, git or another engine would see afterwards. Most tests go the same way: remember
 * something through a view, change the Markdown files or the index behind its back, then search,
 * list or consolidate again. The Markdown is the truth and the index follows it, so a search after
 * an edit has to show the edit. The fixture holds one engine with one view; tests that need
 * another project, other hearers or a fresh start make further views or engines on the same roots.
 * Services that embed texts are played by a local test server.
 */
#include "memory/memory_engine.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <ctime>
#include <fstream>

#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The members build on each other in the order they are declared: the paths need the directory,
// the engine needs the roots, and the view refers to the engine. They go in reverse order, so the
// directory outlives the engine whose files lie in it. Keep that order when adding members.
class MemoryTest : public testing::Test {
 protected:
  // Keeps the order of the hits, so a test with ElementsAre also checks which one ranks first.
  static std::vector<std::string> texts(const MemorySearchResponse& found) {
    std::vector<std::string> texts;
    for (const auto& hit : found.hits) texts.push_back(hit.entry.text);
    return texts;
  }
  // Searches with nothing but the query set, so superseded entries stay out and no access is
  // counted. A search also brings the index in line with the files, and some tests call this for
  // that alone and ignore the result.
  std::vector<std::string> find(const std::string& query) {
    return texts(memory.search({.query = query}));
  }
  // A missing file reads as an empty text here. A test that has to tell the two apart asks the
  // file system instead.
  std::string file(const std::string& name) {
    return read_file(workspace / ".brask/memory" / name).value_or("");
  }

  // Looks at the bytes of all regular files below the folder, whatever their format, so it also
  // finds a word that lingers in a database or in a journal beside it. File names aren't looked
  // at, and the folder has to exist, or the iterator throws.
  static bool is_below(const std::filesystem::path& folder, const std::string& word) {
    bool found = false;
    for (const auto& it : std::filesystem::recursive_directory_iterator(folder)) {
      found |= it.is_regular_file() && read_file(it.path())->find(word) != std::string::npos;
    }
    return found;
  }

  TemporaryDirectory directory;
  // Only a path: nothing creates the folder here. Tests that put files of their own into it before
  // anything is remembered have to make it first.
  const std::filesystem::path workspace = directory.path() / "shop";
  const StorageRoots roots = StorageRoots::from_user_root(directory.path());
  MemoryEngine engine{roots};
  // Has a project and a chat, so it reaches the project, session and global scopes. The id "s1" is
  // plain and short, so session_directory() keeps it as it is and the chat's notes lie in
  // "sessions/s1" below the global memory.
  const MemoryView memory = engine.view(
      engine.roots_for({.workspace = workspace, .session_id = "s1"}), Hearers::as_chosen());
};

TEST_F(MemoryTest, AnotherEngineFindsWhatWasRemembered) {
  memory.remember({.text = "We deploy  the shop on Fridays.", .tags = {"Deploy", "deploy "}});
  memory.remember({.text = "Colours: dark", .scope = MemoryScope::global});
  // The text was given with two blanks after "deploy" and stands in the file with one. Without a
  // scope and a topic, it went to the project and there to MEMORY.md.
  EXPECT_THAT(file("MEMORY.md"), HasSubstr(" — We deploy the shop on Fridays. <!-- brask:{"));

  // A second engine on the same roots while the first still runs, as with two daemons that share
  // files and index.
  MemoryEngine later(roots);
  const auto here = later.view(later.roots_for({.workspace = workspace}), Hearers::as_chosen());
  EXPECT_THAT(texts(here.search({.query = "when to deploy?"})),
              ElementsAre("We deploy the shop on Fridays."));
  // Another project sees nothing of the shop's memories, but what was remembered globally is there
  // as well.
  const auto elsewhere =
      later.view(later.roots_for({.workspace = directory.path() / "other"}), Hearers::as_chosen());
  EXPECT_THAT(texts(elsewhere.search({.query = "deploy"})), IsEmpty());
  EXPECT_THAT(texts(elsewhere.search({.query = "dark colours"})), ElementsAre("Colours: dark"));
}

TEST_F(MemoryTest, PeopleEditTheFilesMeanwhile) {
  const std::string id = memory.remember({.text = "The build needs Node 18."}).id;
  EXPECT_THAT(find("Node"), ElementsAre("The build needs Node 18."));
  std::string text = file("MEMORY.md");
  // Only the visible words change; the comment with the id stays. So the entry keeps its identity,
  // and the update by `id` further down still finds it.
  text.replace(text.find("Node 18"), 7, "Node 22");
  // Mixes what people may add: Windows line ends, a list item without a mark, which is no entry,
  // one with a mark, which is one, and a last line without an end.
  text += "\r\nMy own notes\r\n- a list\n* By hand <!-- brask:{\"id\":\"mine\"} -->\n\n\nend";
  std::ofstream(workspace / ".brask/memory/MEMORY.md") << text;

  EXPECT_THAT(find("Node"), ElementsAre("The build needs Node 22."));
  EXPECT_THAT(find("hand"), ElementsAre("By hand"));
  memory.update(id, {.pinned = true});
  EXPECT_TRUE(memory.forget("mine"));
  // Forgetting "mine" takes out its line and nothing else. The text before and after it has to
  // come through byte for byte, with its "\r\n" and its blank lines, although two changes were
  // written in between.
  EXPECT_THAT(file("MEMORY.md"), HasSubstr("\r\nMy own notes\r\n- a list\n\n\nend"));
  EXPECT_THAT(find("hand"), IsEmpty());

  // With the file go its entries. The index still had them and must not answer from what it knew.
  std::filesystem::remove(workspace / ".brask/memory/MEMORY.md");
  EXPECT_THAT(find("Node"), IsEmpty());
}

TEST_F(MemoryTest, WhatPeopleLeaveOfALineIsUnderstood) {
  const auto path = workspace / ".brask/memory/MEMORY.md";
  const std::string id = memory.remember({.text = "We paint the shop blue each spring"}).id;
  const std::string whole = file("MEMORY.md");
  // `line` is where the entry begins and `mark` where its comment does. The cases cut the file at
  // these two places.
  const std::size_t line = whole.find("- 2"), mark = whole.find(" <!-- brask:");
  const auto changed = [&](std::size_t at, std::size_t length, std::string_view with) {
    return std::string(whole).replace(at, length, with);
  };
  // As an editor wraps it, also within the title.
  std::string wrapped = whole;
  // Breaks the line at each blank behind the list mark, also within the comment. One blank becomes
  // three characters, and the step of 3 passes over them: a blank at 10 turns into 10 to 12, and
  // the search goes on at 13. With a smaller step it would find the blanks just put in and never
  // end.
  for (std::size_t at = line + 2; (at = wrapped.find(' ', at)) != wrapped.npos; at += 3) {
    wrapped.replace(at, 1, "\n  ");
  }
  using Texts = std::vector<std::string>;
  // `withdrawn` is by how many the facts that no longer hold must grow. Other words or a line
  // taken out withdraw the old text. A line that only lost its comment stops being an entry but
  // withdraws nothing, and neither does a file that is gone as a whole.
  const struct {
    const char* what;
    std::string text;
    Texts titles;
    std::size_t withdrawn = 0;
  } cases[] = {
      {"wrapped", wrapped, {"We paint the shop blue each spring"}},
      {"without its comment", changed(mark, whole.size() - mark, "\n"), {}},
      {"another word",
       changed(whole.find("blue"), 4, "black"),
       {"We paint the shop black each spring"},
       1},
      {"no such line", changed(line, whole.size() - line, ""), {}, 1},
      {"no such file", "", {}},
  };
  // Each case starts from the untouched file, and the search makes the index learn it. Without
  // that, a case would be compared with what the one before it left behind.
  for (const auto& it : cases) {
    SCOPED_TRACE(it.what);
    replace_file(path, whole);
    find("shop");
    // Withdrawn facts pile up over the cases, so only the difference says what this one did.
    const std::size_t before = memory.withdrawn().size();
    // An empty text stands for removing the file, not for writing an empty one.
    it.text.empty() ? void(std::filesystem::remove(path)) : replace_file(path, it.text);
    Texts titles;
    for (const auto& entry : memory.list({}, false).entries) titles.push_back(entry.title);
    EXPECT_EQ(titles, it.titles);
    EXPECT_EQ(memory.withdrawn().size() - before, it.withdrawn);
  }
  // An entry that was wrapped is read as one text, and the next change writes it on one line
  // again.
  replace_file(path, wrapped);
  memory.update(id, {.pinned = true});
  EXPECT_THAT(file("MEMORY.md"), HasSubstr("We paint the shop blue each spring <!-- brask:{"));
}

TEST_F(MemoryTest, NothingOfWhatIsForgottenStaysOnTheDisk) {
  const std::string secret = "Zanzibar";
  // Searches the files themselves, not through the engine. A deleted row can leave its bytes in
  // the free pages of an SQLite file or in its log, and those would be found here.
  const auto is_there = [&] { return is_below(roots.product_home_dir, secret); };
  memory.remember({.text = "We meet in " + secret});
  memory.remember({.text = "The chat is about " + secret, .scope = MemoryScope::session});
  // Makes the index take in both entries, so that the word lies there too before anything is
  // forgotten.
  find(secret);
  EXPECT_TRUE(is_there());
  // The same text once more gives the consolidation something to merge. That leaves a hidden copy
  // and a history, and both still hold the word.
  memory.remember({.text = "We meet in " + secret});
  const std::string hidden = memory.consolidate(MemoryScope::project).summary;
  EXPECT_THAT(hidden, HasSubstr("1 merged"));
  const auto history = memory.roots().history_of(MemoryScope::project, workspace / ".brask/memory");
  EXPECT_TRUE(std::filesystem::exists(history));
  // Forgetting the entry that is left must also take the copy it hides and the history, since an
  // older state in there would still tell the word. The chat's own note stays until its chat is
  // forgotten.
  memory.forget(memory.list({}, false).entries.at(0).id);
  EXPECT_FALSE(std::filesystem::exists(history));
  engine.forget_session("s1");
  EXPECT_FALSE(is_there());
  EXPECT_THAT(find(secret), IsEmpty());
}

// Whoever gets the project doesn't get it, and with its chat it goes.
TEST_F(MemoryTest, WhatNobodyHasAskedForLiesWithTheChats) {
  memory.remember({.text = "We deploy on Fridays"});
  // Imitates what is learnt from a chat without anybody asking. The source ties it to the chat:
  // for an entry without a known origin, forget_session() compares the source with kDigestOf and
  // the id, so "s1" takes the sick leave along and leaves the tea of "s2".
  const auto learn = [&](const std::string& what, const std::string& chat) {
    memory.remember({.text = what,
                     .scope = MemoryScope::project,
                     .topic = kNotShared,
                     .source = kDigestOf + chat});
  };
  learn("Ann was on sick leave", "s1");
  memory.consolidate(MemoryScope::project);
  // Earlier versions kept it in the project, and in the history of that.
  const auto here = *memory.roots().project_here / "topics/not-shared.md";
  const auto older = workspace / ".brask/memory/topics/not-shared.md";
  // Moves the file into the project, and the consolidation after it works with it there. So the
  // project holds the word before it is taken out.
  std::filesystem::rename(here, older);
  memory.consolidate(MemoryScope::project);
  // What is learnt now goes to the place outside the project, even while an older file with the
  // same topic lies in it.
  learn("Ann likes tea", "s2");
  EXPECT_TRUE(is_below(workspace, "sick"));
  memory.take_out_of_project();
  EXPECT_FALSE(is_below(workspace, "sick"));
  EXPECT_FALSE(std::filesystem::exists(workspace / ".brask/memory/.index/history"));
  EXPECT_FALSE(is_below(workspace, "tea"));
  EXPECT_THAT(find("sick"), ElementsAre("Ann was on sick leave"));
  EXPECT_THAT(find("tea"), ElementsAre("Ann likes tea"));
  // Moving an entry to another place isn't forgetting it, so open chats must not be told that it
  // no longer holds.
  EXPECT_THAT(memory.withdrawn(), IsEmpty());

  engine.forget_session("s1");
  // Looks through the whole temporary directory, so the project, the places beside the chats, the
  // index and the histories all have to be rid of it.
  EXPECT_FALSE(is_below(directory.path(), "sick"));
  EXPECT_THAT(find("tea"), ElementsAre("Ann likes tea"));
  EXPECT_THAT(find("deploy"), ElementsAre("We deploy on Fridays"));

  // Somebody has committed it all the same, and everybody has it.
  const TestRepository project;
  const std::string file = ".brask/memory/topics/not-shared.md";
  project.write(file, "- mine\n");
  project.git({"add", "-f", file});
  // The file is known to git here, added with -f even if an ignore rule covers it. Then it has to
  // stay where it is, as taking it away would show up as a change in the user's repository.
  engine.whole(engine.roots_for({.workspace = project.path()})).take_out_of_project();
  EXPECT_TRUE(std::filesystem::exists(project / file));
}

// Any agent can read the files of the project or assistant in whose directory it works, and some
// of them think elsewhere.
TEST_F(MemoryTest, WhatOnlyModelsOnThisMachineMayHearLiesElsewhere) {
  const auto home = directory.path() / "ann";
  // The same has to hold for a project and for an assistant, whose hidden entries go to
  // project_here and assistant_here.
  for (const MemoryEngine::Place& place :
       {MemoryEngine::Place{.workspace = workspace}, MemoryEngine::Place{.assistant = home}}) {
    const auto& where = place.workspace ? workspace : home;
    const MemoryView local = engine.view(engine.roots_for(place), Hearers::here_only());
    const MemoryView remote = engine.view(engine.roots_for(place), Hearers::as_chosen());
    const std::string id = remote.remember({.text = "The shop is blue"}).id;
    local.remember({.text = "Ann was on sick leave"});
    // The hidden entry replaces one that lies in the open. The open file must not give that away,
    // so the link may stand only with the new entry.
    local.remember({.text = "The shop is green since Ann is sick", .supersedes = id});
    EXPECT_FALSE(is_below(where, "sick"));
    EXPECT_THAT(texts(remote.search({.query = "Ann"})), IsEmpty());
    // Both entries that mention Ann are there for the local view. It also treats the blue shop as
    // replaced, which the next check shows.
    EXPECT_EQ(texts(local.search({.query = "Ann"})).size(), 2);
    EXPECT_THAT(texts(local.search({.query = "blue"})), IsEmpty());
    // The last scope is the one of the project or the assistant. That its entries lie in two
    // places is no reason for a consolidation to move or merge any.
    EXPECT_FALSE(local.consolidate(local.roots().scopes().back()).changed);
  }
}

TEST_F(MemoryTest, AProjectWithoutMemoriesGetsNoFolderForThem) {
  std::filesystem::create_directories(workspace);
  // A text of blanks alone is refused, and that has to happen before any folder is made.
  EXPECT_THROW(memory.remember({.text = " "}), Failure);
  EXPECT_FALSE(memory.consolidate(MemoryScope::project).changed);
  // An entry with this topic is kept outside the project, so remembering, consolidating and
  // forgetting it all leave the workspace as empty as it was.
  const auto learnt = memory.remember({.text = "Ann likes tea", .topic = kNotShared});
  memory.consolidate(MemoryScope::project);
  EXPECT_TRUE(memory.forget(learnt.id));
  EXPECT_TRUE(std::filesystem::is_empty(workspace));
}

TEST_F(MemoryTest, ColleaguesRememberSomethingEach) {
  const TestRepository shop;
  const MemoryView ours =
      engine.view(engine.roots_for({.workspace = shop.path()}), Hearers::as_chosen());
  ours.remember({.text = "We open at nine"});
  shop.commit();
  shop.git({"checkout", "-q", "-b", "other"});
  // Both branches add an entry to the same MEMORY.md. For neighbouring lines git would ordinarily
  // report a conflict. Here the merge has to go through and give three entries: the common one and
  // one from each side.
  ours.remember({.text = "Eva has the keys"});
  shop.commit();
  shop.git({"checkout", "-q", "main"});
  ours.remember({.text = "The gate is green"});
  shop.commit();
  shop.git({"merge", "-q", "other"});
  EXPECT_EQ(ours.list({}, false).entries.size(), 3U);
}

// A file in two encodings would be lost to every program.
TEST_F(MemoryTest, AFileInAnotherEncodingIsToldOfAndLeftAlone) {
  const std::string id = memory.remember({.text = "Größe 42", .topic = "shoes"}).id;
  const auto path = workspace / ".brask/memory/topics/shoes.md";
  const std::string good = file("topics/shoes.md");
  // Turns the file into Latin-1 for these letters. Each takes two bytes in UTF-8, hence the 2, and
  // a single one in Latin-1, which is no valid UTF-8 at that place. The loops go on until no such
  // letter is left, wherever in the line it occurs.
  std::string latin = good;
  for (std::size_t at; (at = latin.find("ö")) != latin.npos;) latin.replace(at, 2, "\xF6");
  for (std::size_t at; (at = latin.find("ß")) != latin.npos;) latin.replace(at, 2, "\xDF");
  replace_file(path, latin);

  const std::string note = "are in another encoding than UTF-8";
  const auto listed = memory.list({}, false).entries;
  // The file's own entries can't be read, so a single one stands in for them and says why. It is
  // found by the topic, so whoever asks for shoes learns what is wrong.
  ASSERT_EQ(listed.size(), 1u);
  EXPECT_THAT(listed[0].text, HasSubstr(note));
  EXPECT_THAT(find("shoes"), ElementsAre(HasSubstr(note)));
  // Adding a line would mix two encodings in one file, so the change is refused and the bytes stay
  // as they were.
  EXPECT_THAT(failure_of([&] { memory.remember({.text = "Blue", .topic = "shoes"}); }),
              HasSubstr("save it as UTF-8 first"));
  EXPECT_EQ(file("topics/shoes.md"), latin);
  // All else goes on.
  const std::string other = memory.remember({.text = "Open at nine"}).id;
  EXPECT_TRUE(memory.forget(other));
  // Runs over all topics of the project, so it too has to pass this file by without writing it.
  memory.consolidate(MemoryScope::project);
  EXPECT_EQ(file("topics/shoes.md"), latin);

  replace_file(path, good);
  EXPECT_THAT(find("shoes"), ElementsAre("Größe 42"));
}

TEST_F(MemoryTest, WhatAnEditorSavesMeanwhileStays) {
  memory.remember({.text = "Ships leave at noon"});
  const auto path = workspace / ".brask/memory/MEMORY.md";
  // It saves what it has read once, in both ways that editors have.
  std::string text = file("MEMORY.md");
  // The editor never reads the file again after the start. Entries remembered between two saves
  // may therefore be lost to the next save, and only the editor's own text is promised to survive.
  auto editor = spawn([&] {
    for (int note = 0; note < 40; ++note) {
      text += "note " + std::to_string(note) + ".\n";
      // Even notes swap in a new file under the old name, odd ones empty the file and write into
      // it. A writer of memories has to notice either, also when it happens between its reading
      // and its writing.
      if (note % 2 == 0) {
        replace_file(path, text);
      } else {
        std::ofstream(path) << text;
      }
      // Stretches the 40 saves over at least 200 milliseconds, so that they fall among the 40
      // calls of remember() in the other thread. None of these may throw because the editor has
      // the file open for a moment.
      sleep_for(std::chrono::milliseconds(5));
    }
  });
  for (int at = 0; at < 40; ++at) memory.remember({.text = "Boat " + std::to_string(at)});
  // `text` belongs to the editor's thread until here, so it may be compared only after the join.
  // What is remembered comes behind it, hence only the beginning of the file is compared.
  editor.join();
  EXPECT_EQ(file("MEMORY.md").substr(0, text.size()), text);
}

TEST_F(MemoryTest, AnEditorMayTakeItsTimeToSave) {
  memory.remember({.text = "Ships leave at noon"});
  // Keeps the file open for writing across the next call. What the editor writes later would go to
  // a file that was replaced in the meantime, so remember() has to fail and not swap it.
  std::ofstream editor(workspace / ".brask/memory/MEMORY.md", std::ios::app);
  EXPECT_THAT(failure_of([&] { memory.remember({.text = "Boats leave at one"}); }),
              HasSubstr("is open in another program"));
  editor << "My note\n" << std::flush;
  editor.close();
  memory.remember({.text = "Boats leave at one"});
  EXPECT_THAT(file("MEMORY.md"), AllOf(HasSubstr("My note"), HasSubstr("Boats leave")));
  // The refused attempt must not leave its half-made copy beside the file.
  EXPECT_FALSE(std::filesystem::exists(workspace / ".brask/memory/MEMORY.md.tmp"));
}

TEST_F(MemoryTest, TheIndexComesBackWhenItIsGoneOrBroken) {
  memory.remember({.text = "Tests run with ctest."});
  EXPECT_THAT(find("ctest"), ElementsAre("Tests run with ctest."));
  const auto index = roots.product_home_dir / "memory/.index/memory2.sqlite3";
  // An empty file counts as a new database for SQLite, the other one as none at all. Both have to
  // end in an index made anew from the Markdown files.
  for (const std::string rubbish : {"", "not a database, and longer than a header would be"}) {
    // The log and the shared memory file have to go with the database. Left in place, they could
    // bring the old pages back, and the test would prove nothing.
    for (const char* part : {"", "-wal", "-shm"}) std::filesystem::remove(index.string() + part);
    std::ofstream(index) << rubbish;
    MemoryEngine later(roots);
    const auto view = later.view(later.roots_for({.workspace = workspace}), Hearers::as_chosen());
    EXPECT_THAT(texts(view.search({.query = "ctest"})), ElementsAre("Tests run with ctest."));
  }
}

TEST_F(MemoryTest, WhatAgentsHaveFoundIsCounted) {
  memory.remember({.text = "Ships leave at noon"});
  // Two searches that count as access. The later search for the harbour doesn't set this, so the
  // number must stay at 2.
  for (int i = 0; i < 2; ++i) memory.search({.query = "noon", .track_access = true});
  memory.remember({.text = "The harbour is closed"});
  find("harbour");  // writes it down
  // A connection of its own, past the engine: it sees what was written to the file, not what the
  // engine still holds in memory.
  Database index(roots.product_home_dir / "memory/.index/memory2.sqlite3");
  Query counts(index, "SELECT access_count FROM entry_access");
  ASSERT_TRUE(counts.next());
  EXPECT_EQ(counts.integer(0), 2);
}

TEST_F(MemoryTest, ARunningEngineGetsAlongWithoutItsIndex) {
  // Each text has over 3000 characters, with a letter from 'a' to 't' that makes it differ from
  // the others. That spreads the index over many pages, so that half of it can be damaged later.
  // All 20 match "ships" and 8 come back, as many as a search gives by default.
  for (int shelf = 0; shelf < 20; ++shelf) {
    memory.remember({.text = std::string(3000, 'a' + shelf) + " holds books about ships"});
  }
  EXPECT_EQ(find("ships").size(), 8U);
  const auto folder = roots.product_home_dir / "memory/.index";
  const auto index = folder / "memory2.sqlite3";
  // Takes the index away under a running engine. The next search has to make it again from the
  // Markdown files, and the file must be back on the disk.
  std::filesystem::remove_all(folder);
  EXPECT_EQ(find("ships").size(), 8U);
  EXPECT_TRUE(std::filesystem::exists(index));

  // The first pages are whole, so it can be opened.
  { Database(index).run_script("PRAGMA wal_checkpoint(TRUNCATE)"); }
  const auto size = std::filesystem::file_size(index);
  // Cutting the file in half and stretching it again leaves zeros in the rear half at the old
  // length. So neither the size nor the beginning shows the damage, and it comes out only while
  // reading.
  std::filesystem::resize_file(index, size / 2);
  std::filesystem::resize_file(index, size);
  MemoryEngine later(roots);
  const auto view = later.view(later.roots_for({.workspace = workspace}), Hearers::as_chosen());
  EXPECT_EQ(texts(view.search({.query = "ships"})).size(), 8U);

  std::filesystem::remove_all(folder);
  // A file where the folder should be means that no index can be made there at all. Searching
  // still has to work.
  std::ofstream(folder) << "in the way";
  EXPECT_EQ(texts(view.search({.query = "ships"})).size(), 8U);
}

TEST_F(MemoryTest, FindsQuicklyWhatALongPromptIsAbout) {
  // The long runs of one letter are there for the second search, whose word consists of the same
  // letter and so resembles them all.
  for (int at = 0; at < 50; ++at) {
    memory.remember({.text = "Ship " + std::to_string(at) + " " + std::string(400, 'x')});
  }
  std::string words = "Ship 7 ";
  // Makes a query of some 50,000 different words, of which only the first two help. Work that
  // grows with words times entries would show here.
  for (int at = 0; at < 50'000; ++at) words += "word" + std::to_string(at) + " ";
  const auto begin = std::clock();  // of the processor, which others may keep from us
  EXPECT_FALSE(find(words).empty());
  // One word of 100,000 characters. What it finds doesn't matter, only that its time counts
  // towards the limit below.
  find(std::string(100'000, 'x'));
  EXPECT_LT(std::clock() - begin, 10 * CLOCKS_PER_SEC);
}

// Hardly any has all the words of its question, and the others have many of them.
TEST_F(MemoryTest, APlainQuestionFindsItsFact) {
  // The facts share few words with their questions, and not always in the same form: "deploy" has
  // to lead to "Deploys".
  const std::pair<const char*, const char*> facts[] = {
      {"When do we deploy?", "Deploys leave at noon on Fridays"},
      {"What is the name of the staging server?", "The staging machine is called Juno"},
      {"Who reviews changes to the billing code?", "Alice looks after billing"},
      {"How do I run the tests?", "`make check` runs all tests of the shop"},
  };
  for (const auto& [question, fact] : facts) memory.remember({.text = fact});
  // A hundred entries full of the small words of the questions. For "When do we deploy?" each has
  // "when", "do" and "we", while the right fact has only "Deploys". Counting shared words would
  // put the wrong ones first, so rare words have to weigh more.
  for (int at = 0; at < 100; ++at) {
    const std::string number = std::to_string(at);
    memory.remember({.text = "The document " + number + " describes how we do what module " +
                             number + " is for, and when"});
  }
  for (const auto& [question, fact] : facts) {
    EXPECT_EQ(memory.search({.query = question}).hits.at(0).entry.text, fact) << question;
  }
}

TEST_F(MemoryTest, ANewEntryReplacesAnOlderOneThatStaysAsHistory) {
  // The topic gives the file its name: "Server Places" becomes "server-places.md". The entry that
  // replaces this one names no topic and still lands in the same file.
  const auto old = memory.remember({.text = "The server is in Rome.", .topic = "Server Places"});
  const auto now = memory.remember({.text = "The server is in Oslo.", .supersedes = old.id});
  EXPECT_THAT(file("topics/server-places.md"), HasSubstr("Oslo"));
  EXPECT_THAT(find("server"), ElementsAre("The server is in Oslo."));
  // With the history included, the old entry comes first, as it matches both words of the query
  // and the new one only "server".
  EXPECT_THAT(texts(memory.search({.query = "server Rome", .include_superseded = true})),
              ElementsAre("The server is in Rome.", "The server is in Oslo."));
  EXPECT_EQ(failure_of([&] { memory.update(old.id, {.text = "x"}); }),
            "Memory entry " + old.id + " was superseded by " + now.id +
                "; edit the current entry instead");

  // Also when only the new one says so, as after a crash in between.
  std::string text = file("topics/server-places.md");
  // Sets both fields of the old entry to null by hand. The first value ends at a comma and the
  // second at the closing brace, so this relies on superseded_at being the last field in the
  // comment. After that, only the new entry knows which one it replaces, and the old one must stay
  // hidden all the same.
  const auto mark = text.find("\"superseded_by\":\"");
  text.replace(mark, text.find(',', mark) - mark, "\"superseded_by\":null");
  const auto moment = text.find("\"superseded_at\":\"");
  text.replace(moment, text.find('}', moment) - moment, "\"superseded_at\":null");
  std::ofstream(workspace / ".brask/memory/topics/server-places.md") << text;
  EXPECT_THAT(find("server"), ElementsAre("The server is in Oslo."));
}

// People copy lines, and git keeps both versions of one.
TEST_F(MemoryTest, TwoLinesWithOneIdAreTwoEntries) {
  memory.remember({.text = "The staging server is called Juno"});
  // Takes the entry from its list mark to the end of the file, with its line end, so it can be
  // written elsewhere as a whole line.
  const std::string line = [&] {
    const std::string text = file("MEMORY.md");
    return text.substr(text.find("- 20"));
  }();
  std::string other = line;
  other.replace(other.find("staging"), 7, "production");
  // Replaces the name wherever it occurs in the line, not just once. The id stays, and that is the
  // point: another fact under the same id.
  for (std::size_t at; (at = other.find("Juno")) != other.npos;) other.replace(at, 4, "Mars");
  std::filesystem::create_directories(workspace / ".brask/memory/topics");
  // Now three lines carry one id: the original, an exact copy in another file, and one that says
  // something else. The exact copy counts as the same entry, so Juno is found once; the different
  // text is an entry of its own.
  std::ofstream(workspace / ".brask/memory/topics/servers.md") << line << other;

  EXPECT_FALSE(memory.consolidate(MemoryScope::project).changed);
  EXPECT_THAT(find("Juno"), ElementsAre("The staging server is called Juno"));
  EXPECT_THAT(find("Mars"), ElementsAre("The production server is called Mars"));
  const auto mars = memory.search({.query = "Mars"}).hits.at(0).entry;
  // The update has to touch the line about Mars alone, though others carry its id in the files.
  // Later steps use the id that comes back, not the one that was searched for.
  const auto pinned = memory.update(mars.id, {.pinned = true});
  EXPECT_THAT(find("Juno"), ElementsAre("The staging server is called Juno"));
  // Takes out both lines about Juno. If the copy stayed, the next search would bring the forgotten
  // fact back.
  EXPECT_TRUE(memory.forget(memory.search({.query = "Juno"}).hits.at(0).entry.id));
  EXPECT_THAT(find("Juno"), IsEmpty());
  EXPECT_THAT(find("Mars"), ElementsAre("The production server is called Mars"));
  EXPECT_TRUE(memory.forget(pinned.id));
}

TEST_F(MemoryTest, WithAnEntryGoesWhatItHidesUnlessThatSaysSomethingElse) {
  // The same text twice, so the consolidation hides one behind the other. The hidden one still
  // stands in the file.
  memory.remember({.text = "The code of the front door is 4711 since May"});
  memory.remember({.text = "The code of the front door is 4711 since May", .pinned = true});
  ASSERT_TRUE(memory.consolidate(MemoryScope::project).changed);
  // Here the hidden entry says something else than the one that replaced it. So forgetting Oslo
  // brings Bern back, while forgetting the door code takes its hidden twin along.
  const auto bern = memory.remember({.text = "The head office is in Bern"});
  const auto oslo = memory.remember({.text = "The head office is in Oslo", .supersedes = bern.id});

  EXPECT_TRUE(memory.forget(memory.search({.query = "door"}).hits.at(0).entry.id));
  EXPECT_THAT(file("MEMORY.md"), Not(HasSubstr("is 4711")));
  EXPECT_TRUE(memory.forget(oslo.id));
  EXPECT_THAT(find("office"), ElementsAre("The head office is in Bern"));
}

TEST_F(MemoryTest, RulesOfTheProjectAreTakenOverOnce) {
  std::filesystem::create_directories(workspace);
  // Only plain list items outside of code blocks are rules, with either list mark. The heading,
  // the task and the fenced line don't count, which leaves the 2 imported below.
  std::ofstream(workspace / "AGENTS.md")
      << "# Rules\n- Never push to main\n- [ ] a task to do\n"
         "```\n- not a rule at all\n```\n* Use tabs in Makefiles\n";
  EXPECT_EQ(memory.consolidate(MemoryScope::project).summary,
            "project: 0 merged, 0 pruned, 2 imported, 0 already known");
  EXPECT_THAT(file(".gitignore"), HasSubstr(".index/"));
  const auto all = memory.list(std::nullopt, false).entries;
  ASSERT_EQ(all.size(), 2U);
  EXPECT_THAT(failure_of([&] { memory.update(all[0].id, {.pinned = true}); }),
              HasSubstr("read-only because it comes from AGENTS.md"));
  // AGENTS.md still has the rule, so the engine has to remember that the user didn't want it.
  // Otherwise the next consolidation would import it again.
  EXPECT_TRUE(memory.forget(all[0].id));
  EXPECT_FALSE(memory.consolidate(MemoryScope::project).changed);
  EXPECT_EQ(memory.list(std::nullopt, false).entries.size(), 1U);

  // One that somebody has improved is his from then on.
  const auto rules = workspace / ".brask/memory/topics/repo-rules.md";
  const std::string left = memory.list(std::nullopt, false).entries[0].text;
  std::string text = *read_file(rules);
  // Inserts behind the rule's text. The dash takes three bytes in UTF-8 and the blank one, hence
  // the 4 before the length of the text; a length of 0 replaces nothing. The line keeps its
  // comment.
  replace_file(rules, text.replace(text.find("— " + left) + 4 + left.size(), 0, ", always"));
  memory.consolidate(MemoryScope::project);
  const auto improved = memory.list(std::nullopt, false).entries;
  // Still one entry: the changed line no longer counts as taken from AGENTS.md, and the original
  // wording isn't imported beside it.
  ASSERT_EQ(improved.size(), 1U);
  EXPECT_EQ(improved[0].text, left + ", always");
  EXPECT_FALSE(improved[0].is_project_rule());
  memory.forget(improved[0].id);

  // What doesn't stand there any more is no rule.
  std::ofstream(workspace / "AGENTS.md") << "- Test with gcc\n";
  memory.consolidate(MemoryScope::project);
  const auto now = memory.list(std::nullopt, false).entries;
  ASSERT_EQ(now.size(), 1U);
  EXPECT_EQ(now[0].text, "Test with gcc");
  // Without the file there are no rules to follow, so what was imported from it goes too.
  std::filesystem::remove(workspace / "AGENTS.md");
  memory.consolidate(MemoryScope::project);
  EXPECT_TRUE(memory.list(std::nullopt, false).entries.empty());
}

TEST_F(MemoryTest, AConsolidationCanBeLookedAtAndTakenBack) {
  // A workspace of the user's own, with changes of all kinds in it.
  const auto root = workspace / ".brask/memory";
  std::filesystem::create_directories(root);
  // A file that isn't the engine's. It is changed between consolidation and roll-back, and neither
  // may touch it.
  std::ofstream(root / "notes.txt") << "mine";
  std::ofstream(workspace / "AGENTS.md") << "- Never push to main\n";
  // Four texts that are nearly alike. The second says nothing that the first doesn't, so it is
  // merged. The third adds yarn and the fourth says the opposite, so both stay. With the imported
  // rule that makes the 4 entries below.
  memory.remember({.text = "The build of the shop needs Node 20 and npm 10", .pinned = true});
  memory.remember({.text = "The build of the shop needs Node 20 and npm"});
  memory.remember({.text = "The build of the shop needs Node 20 and npm 10 and yarn too"});
  memory.remember({.text = "The build of the shop never needs Node"});
  const std::string before = file("MEMORY.md");

  const auto done = memory.consolidate(MemoryScope::project);
  EXPECT_EQ(done.summary, "project: 1 merged, 0 pruned, 1 imported, 0 already known");
  EXPECT_EQ(memory.list(std::nullopt, false).entries.size(), 4U);
  const auto diff = memory.consolidation_diff(std::nullopt);
  ASSERT_TRUE(diff);
  // MEMORY.md for the merge and topics/repo-rules.md for the imported rule.
  ASSERT_EQ(diff->files.size(), 2U);
  EXPECT_THAT(diff->files[0].diff, HasSubstr("+- "));
  // Throws away the index and the notes beside it. The last consolidation must then be found from
  // its history alone.
  std::filesystem::remove_all(roots.product_home_dir / "memory/.index");
  EXPECT_EQ(memory.consolidation_diff(std::nullopt)->commit_id, diff->commit_id);

  std::ofstream(root / "notes.txt") << "mine, changed";
  // The first ten characters of the id are enough to name the consolidation.
  EXPECT_EQ(memory.roll_back_consolidation(diff->commit_id.substr(0, 10)).restored_files, 2U);
  EXPECT_EQ(file("MEMORY.md"), before);
  EXPECT_EQ(file("notes.txt"), "mine, changed");
  // This file came with the consolidation, so taking that back means removing it, not leaving it
  // empty.
  EXPECT_FALSE(std::filesystem::exists(root / "topics/repo-rules.md"));
  // Once taken back, it isn't offered a second time.
  EXPECT_FALSE(memory.consolidation_diff(std::nullopt));

  // It isn't done again by itself.
  EXPECT_FALSE(memory.consolidate(MemoryScope::project).changed);
  EXPECT_EQ(file("MEMORY.md"), before);

  // The user may throw away a whole topic as well.
  std::ofstream(workspace / "AGENTS.md") << "- Use tabs in Makefiles\n";
  memory.consolidate(MemoryScope::project);
  // Opens the same database directly, so that the test can read a note and later put the older one
  // back.
  MemoryIndex index(roots.product_home_dir / "memory/.index/memory2.sqlite3");
  const auto note = index.note("last_consolidation");
  std::filesystem::remove(root / "topics/repo-rules.md");
  memory.remember({.text = "The build of the shop needs Node 20", .pinned = true});
  memory.consolidate(MemoryScope::project);
  const auto last = memory.consolidation_diff(std::nullopt)->commit_id;
  // A daemon may die before it has written that down.
  index.set_note("last_consolidation", note);
  EXPECT_EQ(memory.consolidation_diff(std::nullopt)->commit_id, last);
  // Passes when it doesn't throw, though the user has removed one of the topic files in the
  // meantime.
  memory.roll_back_consolidation(last);
}

// As with other files that people have under version control.
TEST_F(MemoryTest, PeopleKeepTheirOwnFileElsewhere) {
  const auto kept = directory.path() / "dotfiles/memory.md",
             link = roots.product_home_dir / "memory/MEMORY.md";
  std::filesystem::create_directories(kept.parent_path());
  std::filesystem::create_directories(link.parent_path());
  std::ofstream(kept) << "# Mine\n";
  // The engine's file is a link to one that the user keeps elsewhere. Writing has to go through to
  // that file; swapping a new one in under the link's name would cut the two apart.
  std::filesystem::create_symlink(kept, link);
  const std::string id = memory.remember({.text = "We like tea", .scope = MemoryScope::global}).id;
  EXPECT_THAT(read_file(kept).value(), AllOf(HasSubstr("# Mine"), HasSubstr("We like tea")));
  EXPECT_TRUE(memory.forget(id));
  EXPECT_THAT(read_file(kept).value(), Not(HasSubstr("We like tea")));
  memory.remember({.text = "We like tea", .scope = MemoryScope::global});
  memory.remember({.text = "We like tea", .scope = MemoryScope::global});
  EXPECT_TRUE(memory.consolidate(MemoryScope::global).changed);
  const auto before = read_file(kept);
  // The change is a temporary that ends with this statement without being completed, so it takes
  // back what it wrote. That must restore the file behind the link and leave the link itself in
  // place.
  JointChange(MemoryScope::global, link.parent_path()).write({{"MEMORY.md", {before, "half"}}});
  EXPECT_EQ(read_file(kept), before);
  EXPECT_TRUE(std::filesystem::is_symlink(link));
}

// What a project brings along is anybody's work.
TEST_F(MemoryTest, AProjectNamesNoOtherFilesAndNoPrograms) {
  const auto root = workspace / ".brask/memory", other = directory.path() / "other";
  std::filesystem::create_directory(other);
  memory.remember({.text = "The till opens at noon"});
  std::filesystem::rename(workspace / ".brask", other / ".brask");
  // The target is read from the folder of the link, so it leads to the moved folder with the real
  // entry in it. A search must not find that entry, and remember() must not write there.
  std::filesystem::create_directory_symlink("../other/.brask", workspace / ".brask");
  EXPECT_THAT(find("till"), IsEmpty());
  EXPECT_THAT(failure_of([&] { memory.remember({.text = "We like tea"}); }),
              HasSubstr("is a link to another place"));
  // Removes the link alone; the folder behind it goes in the next line.
  std::filesystem::remove(workspace / ".brask");
  std::filesystem::remove_all(other / ".brask");

  std::filesystem::create_directories(root / "topics");
  std::ofstream(directory.path() / "keys") << "secret";
  // Three steps up from the memory folder lead out of the project to the file with the secret;
  // from the topics folder it takes four.
  std::filesystem::create_symlink("../../../keys", root / "MEMORY.md");
  std::filesystem::create_symlink("../../../../keys", root / "topics/tea.md");
  // The empty topic stands for MEMORY.md, the other for topics/tea.md, so both links are tried.
  for (const char* topic : {"", "tea"}) {
    EXPECT_THAT(failure_of([&] { memory.remember({.text = "We like tea", .topic = topic}); }),
                HasSubstr("it is a link to another file"));
  }
  const auto assistant = directory.path() / "assistant";
  std::filesystem::create_directory(assistant);
  // The memories of an assistant lie in its directory itself, so its topics folder is directly
  // below.
  std::filesystem::create_directory_symlink("../other", assistant / "topics");
  EXPECT_THAT(
      failure_of([&] {
        engine.view(engine.roots_for({.assistant = assistant}), Hearers::as_chosen())
            .remember({.text = "We like tea", .scope = MemoryScope::assistant, .topic = "tea"});
      }),
      HasSubstr("is a link to another place"));
  std::filesystem::remove_all(root / "topics");
  std::filesystem::create_directory_symlink("../../../other", root / "topics");
  EXPECT_THAT(failure_of([&] { memory.remember({.text = "We like tea", .topic = "tea"}); }),
              HasSubstr("is a link to another place"));
  // None of the refused attempts may have left a file, a lock or a folder behind the links.
  EXPECT_TRUE(std::filesystem::is_empty(other));

  // Nor does it get a copy of what they hold, for all to read who work on it.
  std::filesystem::remove_all(root);
  std::ofstream(directory.path() / "diary") << "- The doctor comes on Monday\n";
  std::ofstream(workspace / "CLAUDE.md") << "- Use tabs in Makefiles\n";
  // Two links in the place of AGENTS.md: one leads out of the project and must not be imported,
  // the other stays inside and may be.
  for (const char* rules : {"../diary", "CLAUDE.md"}) {
    std::filesystem::remove(workspace / "AGENTS.md");
    std::filesystem::create_symlink(rules, workspace / "AGENTS.md");
    memory.consolidate(MemoryScope::project);
    EXPECT_THAT(file("topics/repo-rules.md"), Not(HasSubstr("doctor")));
  }
  EXPECT_THAT(file("topics/repo-rules.md"), HasSubstr("tabs"));

  std::filesystem::remove_all(root);
  std::filesystem::create_directory(root);
  ASSERT_EQ(::mkfifo((root / "MEMORY.md").c_str(), 0600), 0);  // nobody waits for a writer
  // Two equal entries make sure that the consolidation has something to change, so reading and
  // writing both pass the place where the pipe was put.
  const auto repeat = [&] {
    memory.remember({.text = "We like tea"});
    memory.remember({.text = "We like tea"});
    return memory.consolidate(MemoryScope::project).changed;
  };
  EXPECT_TRUE(repeat());
  memory.roll_back_consolidation(memory.consolidation_diff(std::nullopt)->commit_id);
}

// Nobody's memories are that long, but whoever packs a project may name one file a thousand times.
TEST_F(MemoryTest, AProjectFillsNoMachineWithItsMemories) {
  const auto topics = workspace / ".brask/memory/topics";
  memory.remember({.text = "We like tea", .scope = MemoryScope::project, .topic = "a"});
  // Stretches the file to 6 MiB with zeros. One file of that size is still read.
  std::filesystem::resize_file(topics / "a.md", 6 << 20);
  EXPECT_THAT(find("tea"), Not(IsEmpty()));
  // Two links beside the file lead to the same content, but it has to be read once for each name:
  // three times 6 MiB are 18. So the limit must count what is read in all, not just the size of
  // one file.
  for (const char* name : {"b.md", "c.md"}) std::filesystem::create_symlink("a.md", topics / name);
  EXPECT_THAT(failure_of([&] { find("tea"); }), HasSubstr("File too large"));
}

// What lies where earlier versions had the history may be anybody's.
TEST_F(MemoryTest, NoGitWorksInAProject) {
  const auto root = workspace / ".brask/memory";
  const TestRepository theirs;
  theirs.git({"commit", "-q", "--allow-empty", "-m", "Memory workspace baseline"});
  // All commits of the other repository and its settings. Anything the engine did to it through
  // the link below would change one of them.
  const auto state = [&] {
    return theirs.git({"log", "--all"}) + read_file(theirs / ".git/config").value();
  };
  const std::string before = state();
  std::filesystem::create_directories(root / ".index");
  // Puts somebody's repository where an earlier history would lie. Its commit message even looks
  // like one of the engine's, so the message alone must not make it count as such.
  std::filesystem::create_directory_symlink(theirs / ".git", root / ".index/history");
  ASSERT_EQ(::mkfifo((root / ".gitignore").c_str(), 0600), 0);  // git would wait for a writer

  memory.remember({.text = "We like tea"});
  memory.remember({.text = "We like tea"});
  // The commit in the linked repository must not pass for a consolidation.
  EXPECT_FALSE(memory.consolidation_diff(std::nullopt));
  EXPECT_TRUE(memory.consolidate(MemoryScope::project).changed);
  memory.roll_back_consolidation(memory.consolidation_diff(std::nullopt)->commit_id);
  EXPECT_TRUE(memory.forget(memory.list(std::nullopt, false).entries[0].id));
  EXPECT_EQ(state(), before);

  std::filesystem::remove(root / ".index/markdown.lock");
  // Four steps up from the .index folder lead to the temporary directory, where "new" doesn't
  // exist. Opening the lock through this link would create it, and the last check would see that.
  std::filesystem::create_symlink("../../../../new", root / ".index/markdown.lock");
  EXPECT_THAT(failure_of([&] { memory.remember({.text = "We like tea"}); }),
              HasSubstr("is a link to another place"));
  EXPECT_FALSE(std::filesystem::exists(directory / "new"));
}

// Git would take the folder for somebody's repository.
TEST_F(MemoryTest, AnEarlierHistoryKeepsNoMemoriesOutOfCommits) {
  memory.remember({.text = "We like tea"});
  // With a further commit the repository is the user's and has to stay. With nothing but the
  // baseline commit it is an earlier history and goes.
  for (const bool is_users : {true, false}) {
    const TestRepository earlier;
    earlier.git({"commit", "-q", "--allow-empty", "-m", "Memory workspace baseline"});
    if (is_users) earlier.commit();
    const auto place = workspace / ".brask/memory/.git";
    // Clears what the round before left, as the copy needs a free place.
    std::filesystem::remove_all(place);
    std::filesystem::copy(earlier / ".git", place, std::filesystem::copy_options::recursive);
    memory.consolidate(MemoryScope::project);
    EXPECT_EQ(std::filesystem::exists(place), is_users);
  }
}

TEST_F(MemoryTest, WhatWasLeftHalfDoneIsTakenBack) {
  memory.remember({.text = "Ships leave at noon", .topic = "ships"});
  const auto root = workspace / ".brask/memory", dead = directory.path() / "dead/.brask/memory";
  const std::string before = file("topics/ships.md");
  {
    // Lives until the end of the block and is never completed, so leaving the block has to undo
    // all three files.
    JointChange change(MemoryScope::project, root);
    // Each file comes with what it held before and what it shall hold. No value before means that
    // the file isn't there yet, and undoing removes it again.
    change.write({{"topics/ships.md", {before, "changed"}},
                  {"topics/new.md", {std::nullopt, "new"}},
                  {"MEMORY.md", {std::nullopt, "new"}}});
    // All that a crash would leave. Then somebody writes into one of the files.
    std::filesystem::create_directories(dead.parent_path());
    // Copies the folder while the change is still open, with whatever notes it keeps for undoing.
    // In the copy no destructor ever runs, as after a crash.
    std::filesystem::copy(root, dead, std::filesystem::copy_options::recursive);
    std::ofstream(dead / "MEMORY.md") << "by hand";
  }
  EXPECT_EQ(file("topics/ships.md"), before);
  EXPECT_FALSE(std::filesystem::exists(root / "topics/new.md"));

  // The first use of the copied project finds the open change and takes it back before it reads
  // the entries.
  const auto view =
      engine.view(engine.roots_for({.workspace = directory.path() / "dead"}), Hearers::as_chosen());
  EXPECT_THAT(texts(view.search({.query = "noon"})), ElementsAre("Ships leave at noon"));
  EXPECT_EQ(read_file(dead / "topics/ships.md"), before);
  EXPECT_FALSE(std::filesystem::exists(dead / "topics/new.md"));
  // Holds neither the text from before the change nor the one the change wrote. So somebody else
  // has written it since, and undoing leaves it alone.
  EXPECT_EQ(read_file(dead / "MEMORY.md"), "by hand");

  // A git that was killed, too, keeps nobody out.
  view.remember({.text = "Ships leave at noon"});
  EXPECT_TRUE(view.consolidate(MemoryScope::project).changed);
  // Git refuses to work while this lock exists, so a second consolidation would fail if the
  // leftover stayed in the way.
  std::ofstream(view.roots().history_of(MemoryScope::project, dead) / "index.lock") << "";
  view.remember({.text = "Ships leave at noon"});
  EXPECT_TRUE(view.consolidate(MemoryScope::project).changed);
}

TEST_F(MemoryTest, MeaningIsFoundWhereWordsDiffer) {
  // Texts about animals lie in one direction, all others in another.
  const auto embed = [](TestServer::Connection& client) {
    for (std::string request; !(request = client.request()).empty();) {
      // Starts at the blank line that ends the headers; the JSON parser skips it as white space.
      const Json body = parse_json(request.substr(request.find("\r\n\r\n")));
      JsonArray data;
      for (const Json& text : *body["input"].array()) {
        // Looks only at the first letter: "cats" and "dogs" give (1, 0), "the shop" gives (0, 1).
        // The two directions stand at a right angle, so their similarity is 0.
        const bool animal = text.text()->find_first_of("cd") == 0;
        data.push_back({{"embedding", animal ? JsonArray{1, 0} : JsonArray{0, 1}}});
      }
      client.answer(write_json({{"data", data}}));
    }
  };
  // Optional, so that the test can end the service before the engine and the view go.
  std::optional<TestServer> server(embed);
  memory.remember({.text = "cats sleep all day long"});
  engine.embeddings.change(
      {.enabled = true, .endpoint = server->url(""), .model = "small", .api_key = "k"});
  memory.remember({.text = "the shop opens at nine"});
  Watched<bool> done;
  // The embedding runs in the background. Without waiting for its end, the search could come
  // before the vectors are there.
  memory.catch_up([&] { done.update([](bool& is_done) { is_done = true; }); });
  wait_for(done.until([](bool is_done) { return is_done; }));
  // The word "dogs" stands in no entry, so a hit can only come from the meaning. The shop lies in
  // the other direction and must not appear.
  const auto found = memory.search({.query = "dogs"});
  ASSERT_EQ(found.hits.size(), 1U);
  EXPECT_EQ(found.hits[0].entry.text, "cats sleep all day long");
  EXPECT_EQ(found.hits[0].matched_by, MemoryMatchKind::semantic);

  // Without the service the query can't be embedded. The search by words still answers, and the
  // response says what was missing.
  server.reset();
  const auto without = memory.search({.query = "cats"});
  EXPECT_EQ(without.hits.size(), 1U);
  EXPECT_THAT(without.degraded.value_or(""), HasSubstr("semantic retrieval degraded"));
}

TEST_F(MemoryTest, WhatAServiceRefusesIsSentToItOnce) {
  // Counted by the server while the test reads it, hence atomic.
  std::atomic<int> refused = 0;
  TestServer server([&](TestServer::Connection& client) {
    for (std::string request; !(request = client.request()).empty();) {
      const Json body = parse_json(request.substr(request.find("\r\n\r\n")));
      // Refuses a request as a whole when the long text is among its inputs. So the engine has to
      // send the others without it to get their vectors.
      if (request.find("a very long text") != request.npos) {
        ++refused;
        client.send("HTTP/1.1 400 Bad Request\r\nContent-Length: 2\r\n\r\n{}");
        continue;
      }
      // One vector for each text of the request.
      const JsonArray data(body["input"].array()->size(), {{"embedding", JsonArray{0, 1}}});
      client.answer(write_json({{"data", data}}));
    }
  });
  engine.embeddings.change(
      {.enabled = true, .endpoint = server.url(""), .model = "small", .api_key = "k"});
  // Calls embed_all() directly, so the requests are done when it returns and the count can be
  // compared.
  const auto remember = [&](const char* text) {
    memory.remember({.text = text});
    engine.embed_all();
  };
  // Refused while nothing else was accepted. That may be trouble with the service, so embed_all()
  // notes nothing and asks for this text again the next time.
  remember("a very long text");
  remember("the shop opens at nine");  // so that was no trouble with the service
  // Taken after the round in which one text was accepted and the long one refused. From then on
  // the long one is noted without a vector, and the third text must not cause another refusal.
  const int before = refused;
  EXPECT_GT(before, 0);
  remember("the shop closes at six");
  EXPECT_EQ(refused, before);
}

TEST_F(MemoryTest, SettingsMayNameTheServiceTwice) {
  const auto file = roots.product_home_dir / "memory" / "config.json";
  std::filesystem::create_directories(file.parent_path());
  // Holds the address under two names, of which "endpoint" counts, and a setting that the engine
  // doesn't know.
  std::ofstream(file) << R"({"theme": "dark", "cloud_embedding": {"enabled": true, "model": "m",
      "base_url": "https://old.example", "endpoint": "https://one.example"}})";
  EXPECT_EQ(engine.embeddings.view().endpoint, "https://one.example");
  engine.embeddings.change({.enabled = false, .endpoint = "https://two.example", .model = "m"});
  EXPECT_EQ(engine.embeddings.view().endpoint, "https://two.example");
  // A change keeps the unknown setting but drops the second name. If that stayed, the file would
  // still name the service that was given up.
  EXPECT_THAT(read_file(file).value(), AllOf(HasSubstr("dark"), Not(HasSubstr("old.example"))));
}

TEST_F(MemoryTest, TheKeyOfAServiceStaysWithItsHost) {
  // Compares keys only in their masked form, as the settings show no other. An empty text means
  // that there is none for the present service.
  const auto key_after = [&](const CloudEmbeddingConfigWrite& change) {
    engine.embeddings.change(change);
    return engine.embeddings.view().api_key_masked.value_or("");
  };
  const auto at = [](const char* endpoint, std::optional<std::string> key = {}) {
    return CloudEmbeddingConfigWrite{
        .enabled = true, .endpoint = endpoint, .model = "m", .api_key = std::move(key)};
  };
  const std::string key = key_after(at("https://one.example/v1", "0123456789"));
  EXPECT_NE(key, "");
  // A change of host without a new key must not hand the old key to the new host.
  EXPECT_EQ(key_after(at("https://two.example/v1")), "");
  EXPECT_EQ(engine.embeddings.key_for("https://two.example/v1"), "");
  EXPECT_EQ(key_after({}), key) << "it was only switched off";
  EXPECT_EQ(key_after(at("https://two.example/v1")), "");
  // The path differs but the host is the same, so the key is back without being entered again,
  // although another host was in use in between.
  EXPECT_EQ(key_after(at("https://one.example/v2")), key);

  // As after a backup that has no such file.
  std::filesystem::remove(memory_vault(roots) / "memory-credentials.key");
  EXPECT_FALSE(engine.embeddings.view().has_api_key);
  EXPECT_EQ(key_after({}), "");
  EXPECT_EQ(key_after(at("https://one.example/v1", "0123456789")), key);
}

TEST_F(MemoryTest, ASearchKnowsLanguagesWithoutBlanksAndSigns) {
  memory.remember({.text = "数据库使用SQLite存储", .topic = "storage"});
  memory.remember({.text = "Paths hold 100%_done \"marks\""});
  // Two characters from the middle of a text without blanks, so splitting at blanks would find no
  // such word.
  EXPECT_THAT(find("数据"), ElementsAre("数据库使用SQLite存储"));
  // Written as a "u" followed by a combining mark, and found under the single character. The entry
  // comes back in the composed form too, so the text is brought into that form when it is
  // remembered.
  memory.remember({.text = "Mu\u0308ller pays cash"});  // as on a Mac
  EXPECT_THAT(find("M\u00FCller"), ElementsAre("M\u00FCller pays cash"));
  // In an SQL pattern "%" and "_" stand for other characters; here they have to mean themselves.
  EXPECT_THAT(find("100%_done"), ElementsAre("Paths hold 100%_done \"marks\""));
  // Quotes and OR are operators in SQLite's full-text queries. As part of what a user types they
  // must neither cause an error nor steer the search.
  EXPECT_THAT(find("\"marks\" OR x"), ElementsAre("Paths hold 100%_done \"marks\""));
  EXPECT_THAT(find("what about storage"), ElementsAre("数据库使用SQLite存储"));  // by its topic
  EXPECT_THAT(failure_of([&] { find("  "); }), HasSubstr("requires a non-empty query"));
}

}  // namespace
}  // namespace brask
