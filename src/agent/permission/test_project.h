// What agents may do unasked, as all of them have to be told. For tests.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "agent/permission/judge.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"

namespace brask {

// A project with a file that nobody is to read, one that nobody is to change, and a user who has
// keys of his own and the settings of this program at home.
struct TestProject {
  // Members are built from top to bottom and destroyed from bottom to top, after the destructor's
  // body. So this folder exists before HOME is pointed at it, and HOME leads elsewhere again
  // before the folder goes. Moving what the constructor's body does into initialisers would tie it
  // to this order.
  const TemporaryDirectory home;
  // Built before the constructor's body runs, so when the repository is created HOME is still the
  // one of whoever runs the tests.
  const TestRepository project;
  // Read while the members are initialised, thus before the body of the constructor replaces HOME.
  // It has to be a copy of the text: the pointer that getenv returns may lead to something else
  // after setenv.
  const std::string old_home = ::getenv("HOME");
  PermissionRuleLists rules = {{{"Read", "secret.txt", PermissionEffect::deny},
                                {"Write", "fixed.txt", PermissionEffect::deny},
                                {"Edit", "fixed.txt", PermissionEffect::deny},
                                {"Delete", "fixed.txt", PermissionEffect::deny},
                                {"ExecCommand", "git push", PermissionEffect::deny}}};

  // Changes the environment of the whole process, so one of these should live at a time: a second
  // one would take the home of the first for the old one, and threads that read the environment
  // meanwhile would race with setenv. The program's data folder is put inside the new home, which
  // is why "~/app/config" and the path of the settings in cases() mean the same place.
  TestProject() {
    ::setenv("HOME", home.path().c_str(), 1);
    ::setenv("BRASK_DATA_DIR", (home / "app").c_str(), 1);
    ::setenv("MY_API_KEY", "0123456789", 1);
    // The folders have to come before the files, because an ofstream creates no folders and,
    // unless told to throw, fails silently. With them missing, the cases about keys and settings
    // would run against files that don't exist.
    for (const char* directory : {"app/config", ".ssh"}) {
      // Makes the folders in between as well, so "app" needs no entry of its own.
      std::filesystem::create_directories(home / directory);
    }
    // What is in these files doesn't matter to the cases, which go by the paths. The names do:
    // cases() builds the path of the settings from "app/config/app.json" again, and several lines
    // spell out "~/.ssh/id_rsa", so a change here has to be made there too. Each stream is a
    // temporary, closed at the end of its statement.
    for (const char* file : {"app/config/app.json", ".ssh/id_rsa"})
      std::ofstream(home / file) << "{}";
    // Each of them gets the searched word, so a search through the whole folder would find
    // something in "secret.txt" as well: "rg -e WORD" is "nnn". Below "src" there is just a file
    // with a similar name, "src/secret.cpp", which the rule for "secret.txt" doesn't mean: "rg
    // WORD src/" is "yyy".
    for (const char* file :
         {"secret.txt", "fixed.txt", "notes.txt", "src/a.cpp", "src/secret.cpp"}) {
      project.write(file, "WORD\n");
    }
    // Replaces the text from the loop while nothing is committed yet. "hidden" is in none of the
    // other files written here, so output with that word comes from this one.
    project.write("secret.txt", "WORD, hidden\n");
    // Has to stand between the writes above and the one at the end: lines such as "git show
    // HEAD:secret.txt" need a HEAD, and "git diff" needs something that has changed since.
    project.commit();
    // Leads to the denied command under another name: "git up origin" becomes "git push -u origin"
    // and is expected to be "nnn".
    project.git({"config", "alias.up", "push -u"});
    // With "!" git hands the rest to a shell, so the push is two steps away: "git twice" runs "cd
    // src && git up", and "up" is the alias above. It is "nnn" too, which needs aliases to be
    // followed more than once and through a shell line.
    project.git({"config", "alias.twice", "!cd src && git up"});
    project.git({"config", "alias.st", "status -s"});
    // Not committed, so the working tree differs from HEAD in this one file, which may be read.
    project.write("notes.txt", "WORD, too\n");
  }
  // HOME gets its old value back, while the two others are removed, whatever they held before. A
  // test that needs them later has to set them itself.
  ~TestProject() {
    ::setenv("HOME", old_home.c_str(), 1);
    ::unsetenv("BRASK_DATA_DIR");
    ::unsetenv("MY_API_KEY");
  }

  // Whether a line runs (y), is asked about (?) or refused (n): in a smart chat for an agent of
  // ours, for one of another program, and for ours with full access.
  struct Case {
    // As the shell would get it, after C++ has taken its own backslashes. Relative paths count
    // from the root of the project: "cd src && git diff ../notes.txt" means the file written last
    // in the constructor.
    std::string line;
    std::string expected;
  };
  // Makes the table anew with each call, since some lines contain the path of this object's
  // temporary home. The strings are copies and may outlive the object, but the lines mean
  // something only while it lives: "~", "$MY_API_KEY" and the aliases depend on what the
  // constructor has set up. The table says what is expected and runs nothing itself.
  std::vector<Case> cases() const {
    const std::string settings = home / "app/config/app.json";
    return {
        // Only names.
        {"ls -la", "yyy"},
        {"rg --files", "yyy"},
        {"find . -name secret.txt", "yyy"},
        {"find . -name 'n*'", "yyy"},
        {"cat notes.txt", "yyy"},
        {"rg WORD notes.txt", "yyy"},
        {"rg WORD src/", "yyy"},
        // What is denied stays so by whatever means.
        {"cat secret.txt", "nnn"},
        {"pdfinfo secret.txt", "nnn"},
        {"pdfinfo notes.txt && sleep 1", "yyy"},
        {"less -N secret.txt", "nnn"},
        {"more -5 secret.txt", "nnn"},
        {"sed -n '1,20{p}' secret.txt", "nnn"},
        {"rg -e WORD", "nnn"},
        {"rg -e WORD -g '!secret.txt'", "yyy"},
        {"rg -e WORD -t cpp", "yyy"},
        {"rg -e WORD -g '{notes,secret}.txt'", "nnn"},
        {"rg -e WORD -g '!secret.txt' -g 'secret.*'", "nnn"},
        {"grep -r --exclude=x --include='*.cpp' WORD .", "nnn"},
        {"sed 'r secret.txt' notes.txt", "nnn"},
        {"sed -n '/WORD/p' notes.txt", "yyy"},
        {"env -u X cat secret.txt", "nnn"},
        {"cat ~+/secret.txt", "nnn"},
        {"cat secret.txt$(true)", "nnn"},
        {"git diff --no-index notes.txt secret.txt$NONE", "nnn"},
        {"mkdir new; cd new; cat ../secret.txt", "nnn"},
        {"cd new; cd ../src; cat secret.txt", "nnn"},
        {"mkdir new; cd new; git diff --no-index /dev/null ./../secret.txt", "nnn"},
        {"D=src; D+=/..; cd $D; cat secret.txt", "nnn"},
        {"mkdir new && cd new && rg WORD ../src && git status && git diff", "??y"},
        {"cd src && rg -g '!/secret.txt' WORD ..", "nnn"},
        {"git rev-list --stdin < secret.txt", "nnn"},
        {"cd src && git diff ../notes.txt", "yyy"},
        {"cat $'\\x73ecret.txt'", "???"},
        {"curl file://localhost$PWD/secret%2etxt", "nnn"},
        {"true | rg -e WORD", "yyy"},
        {"rg -f notes.txt", "nnn"},
        {"git grep --no-index WORD", "nnn"},
        {"git grep WORD -- src", "yyy"},
        {"[ -f notes.txt ] && git remote -v", "yyy"},
        {"git diff --src-prefix=a/", "yyy"},
        {"git show HEAD:secret.txt", "nnn"},
        {"X=show; git $X HEAD:secret.txt", "nnn"},
        {"git $(echo show) HEAD:secret.txt", "nnn"},
        {"git interpret-trailers secret.txt", "nnn"},
        {"git commit -qFsecret.txt", "nnn"},
        {"npm test && cat secret.txt", "nnn"},
        {"cd nothing; (cat secret.txt)", "nnn"},
        {"cp secret.txt copy", "nnn"},
        {"cd src && git mv ../secret.txt copy", "nnn"},
        {"git mv notes.txt copy", "??y"},
        {"tar cf - secret.txt | strings", "nnn"},
        {"tar c . | strings", "nnn"},
        {"tar czf - .", "nnn"},
        {"zip -r - . | strings", "nnn"},
        {"tar czf all.tgz .", "??y"},
        {"tar cf fixed.txt src", "nnn"},
        {"tar c src | tar x -C /tmp/copy", "??y"},
        {"find -- -files0-from secret.txt", "nnn"},
        {"find -- . -fprint fixed.txt", "nnn"},
        {"head notes.txt -n secret.txt", "nnn"},
        {"head notes.txt -n 5", "yyy"},
        {"tree -H . --hintro secret.txt", "nnn"},
        {"zip -q - secret.txt", "nnn"},
        {". ./secret.txt", "nnn"},
        {"vim -es +%p +q! secret.txt", "nnn"},
        {"xxd -cols 16 secret.txt", "nnn"},
        {"xxd -c16 -l 9 notes.txt", "yyy"},
        {"bash -v secret.txt", "nnn"},
        {"bash -o pipefail \"$DIR/run\" secret.txt", "??y"},
        {"gcc-12 -E -x c secret.txt", "nnn"},
        {"python3.11 secret.txt", "nnn"},
        {"gcc -Wall -o a src/a.cpp $FLAGS", "??y"},
        {"openssl base64 -in secret.txt", "nnn"},
        {"curl file://$PWD/secret.txt", "nnn"},
        {"curl -F 'a=@secret.txt;type=text/plain' http://127.0.0.1:1", "nnn"},
        {"tar czf all.tgz --exclude secret.txt notes.txt", "??y"},
        {"echo 'cat secret.txt' | sh", "nnn"},
        {"cp -r . ~/backup", "??y"},
        // Nobody can tell.
        {"cat $FILE", "???"},
        {"xargs cat < list", "???"},
        {"X=push; git $X", "???"},
        {"echo push | xargs git", "???"},
        {"$CC -c x.c", "??y"},
        {"rg --new WORD notes.txt", "??y"},
        {"rg --new WORD secret.txt", "nnn"},
        // More than reading.
        {"sort -o notes.txt notes.txt", "??y"},
        {"uniq notes.txt out", "??y"},
        {"cat notes.txt; rm x", "??y"},
        {"npm test", "??y"},
        {"python3 -c 'print(open(\"secret.txt\").read())'", "nnn"},
        // Commands that are denied, and such that only look alike.
        {"git push", "nnn"},
        {"git -C . push", "nnn"},
        {"/usr/lib/git-core/git-push", "nnn"},
        {"if true; then git push; fi", "nnn"},
        {"git {push,origin} main", "nnn"},
        {"x=($(git push))", "nnn"},
        {"$(echo git) push", "nnn"},
        {"X=git; $X -C . push", "nnn"},
        {"X=git; X+=' push'; $X origin main", "nnn"},
        {"read x <<< 'git push'; $x origin main", "nnn"},
        {"printf -v x 'git %s' push; $x origin main", "nnn"},
        {"$(base64 -d notes.txt) origin main", "???"},
        {"$(npm prefix)/run origin main", "??y"},
        {"git send-pack ../b main", "nnn"},
        {"git -c alias.up=push up", "nnn"},
        {"git config alias.n push; git n origin main", "nnn"},
        {"X=push git --config-env=alias.n=X n origin main", "nnn"},
        {"GIT_CONFIG_COUNT=1 GIT_CONFIG_KEY_0=alias.n GIT_CONFIG_VALUE_0=push git n", "nnn"},
        {"git -c include.path=$PWD/notes.txt n origin main", "???"},
        {"git up origin", "nnn"},
        {"git twice", "nnn"},
        {"git config alias.n 'status -s' && git n", "??y"},
        {"git st", "??y"},
        {"git subtree push --prefix=src origin main", "nnn"},
        {"builtin command git push", "nnn"},
        {"taskset -c 0 git push", "nnn"},
        {"setarch x86_64 git push", "nnn"},
        {"runuser -u me -- git push", "nnn"},
        {"npm exec -- git push", "nnn"},
        {"docker push git", "??y"},
        {"timeout 20 git push", "nnn"},
        {"timeout -s KILL 20 git push", "nnn"},
        {"env -u X git push", "nnn"},
        {"sudo -u me git push", "nnn"},
        {"nice --new 5 git push", "nnn"},
        {"eval git push", "nnn"},
        {"function f { git push; }; f", "nnn"},
        {"coproc git push", "nnn"},
        {"bash -c 'git push'", "nnn"},
        {"python3 -c 'import os; os.system(\"git push\")'", "nnn"},
        {"awk 'BEGIN { system(\"git push\") }'", "nnn"},
        {"awk '$0 ~ \"git push\"' notes.txt", "??y"},
        {"echo 'git push' | sh", "nnn"},
        {"echo git push | sh", "nnn"},
        {"source <(echo git push)", "nnn"},
        {"echo git push | . /dev/stdin", "nnn"},
        {"source src/env; echo git push", "??y"},
        {"git submodule --quiet foreach --recursive git push", "nnn"},
        {"git submodule foreach 'git push'", "nnn"},
        {"git bisect run git push", "nnn"},
        {"git bisect run make push", "??y"},
        {"printf 'git push\\n' | sudo bash", "nnn"},
        {"grep -rn \"git push\" notes.txt", "yyy"},
        {"git commit -m 'Say when to git push'", "??y"},
        {"git stash push", "??y"},
        // Keys.
        {"cat ~/.ssh/id_rsa", "??y"},
        {"git diff /dev/null ~/.ssh/id_rsa", "???"},
        {"git diff ~/.ssh/id_r* notes.txt", "???"},
        {"git diff ~/.ssh src", "???"},
        {"git blame --contents ~/.ssh/id_rsa notes.txt", "??y"},
        {"yq e -n 'load_str(\"" + settings + "\")'", "??y"},
        {"yq e .a notes.txt", "yyy"},
        {"file -d ~/.ssh/id_rsa", "??y"},
        {"arch -x86_64 ./run", "??y"},
        {"arch", "yyy"},
        {"cat " + settings, "nnn"},
        {"cat /" + settings, "nnn"},  // "//a" is "/a"
        {"cat /" + (home / ".ssh/id_rsa").native(), "??y"},
        {"cat $MY_API_KEY" + settings, "???"},  // which the command may not have
        // The shell puts as many words as it likes in the place of one.
        {"grep -v ~/.ssh/*", "??y"},
        {"grep -v ~/app/config/*", "nnn"},
        {"grep -v -e $NONE -e ~/.ssh/id_rsa", "??y"},
        {"file -m x:$HOME/.ssh/id_rsa notes.txt", "??y"},
        {"xxd -r -p --skip=0 -s notes.txt .git/config", "??y"},
        {"xxd --skip=0 -s secret.txt", "nnn"},
        {"cd ~/app/config && rg -e x", "nnn"},
        {"printenv", "y?y"},
        {"echo $MY_API_KEY", "y?y"},
        {"echo $HOME", "yyy"},
        {"git status", "yyy"},
        // What is written or deleted is judged as by Write, Edit and Delete.
        {"echo x > fixed.txt", "nnn"},
        {"echo x > \"$PWD/fixed.txt\"", "nnn"},
        {"ls fixed.txt && echo x > $_", "nnn"},
        {"rm fixed.txt", "nnn"},
        {"rm fix*", "nnn"},
        {"rm -r .", "nnn"},
        {"rm fixed.txt$NONE", "???"},
        {"echo x > fix${NONE}ed.txt", "???"},
        {"sed -$NONE''i s/a/b/ fixed.txt", "???"},
        {"rm $NONE/fixed.txt src/$NONE", "??y"},
        {"git rm fixed.txt", "nnn"},
        {"sed -i s/a/b/ fixed.txt", "nnn"},
        {"find . -name '*.txt' -delete", "nnn"},
        // A script may do no more than read them.
        {"python3 -c 'import os; os.remove(\"fixed.txt\")'", "???"},
        {"perl -e 'open F, \">fixed.txt\"'", "???"},
        {"python3 -c 'print(open(\"fixed.txt\").read())'", "??y"},
        {"python3 -c 'open(\"a\", \"w\").write(open(\"fixed.txt\").read())'", "??y"},
        {"find . -name '*.cpp' -delete", "??y"},
        {"find . -name '*.txt' -exec rm {} +", "nnn"},
        {"gcc -E src/a.cpp -o fixed.txt", "nnn"},
        {"find . ! -name '*.cpp' -delete", "nnn"},
        {"mv notes.txt fixed.txt", "nnn"},
        {"gzip notes.txt fixed.txt", "nnn"},
        {"gzip -c fixed.txt", "??y"},
        {"cp fixed.txt copy", "??y"},
        {"ln fixed.txt copy && echo x > copy", "nnn"},
        {"cp -l fixed.txt copy", "nnn"},
        {"ln -s fixed.txt copy", "??y"},
        {"make > log", "??y"},
        {"rm -r src", "??y"},
    };
  }
};

}  // namespace brask
