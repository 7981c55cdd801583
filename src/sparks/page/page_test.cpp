/*
 * Checks the text of compiled pages and of what goes into them: escaped scripts and styles, the
 * policy, and the place of each part. Most tests compile a small source and look for pieces of the
 * result. One fixes where the policy stands, another what a reviewed Spark has to give up before
 * it compiles.
 */
#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "sparks/page/compile_page.h"
#include "sparks/page/content_policy.h"
#include "sparks/page/script_escape.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The false asks for an ordinary page; the last test passes true for a reviewed Spark.
std::string page_of(const SparkSource& source) { return compile_page(source, {}, {"app"}, false); }

TEST(SparkPage, KeepsScriptsFromEndingTheirElement) {
  // Inside a string or comment the slash gets a backslash. In code a space goes between, since a
  // backslash would be a syntax error there. "</scripts>" stays, as the name goes on.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"a = '</script>'", "a = '<\\/script>'"},
      {"// </SCRIPT >", "// <\\/SCRIPT >"},
      {"x </script/", "x < /script/"},
      {"a = '</scripts>'; b = `<!--`", "a = '</scripts>'; b = `\\x3c!--`"},
      {"a <!-- b", "a < !-- b"},
      {"a = '\\<!--'; b </script>", "a = '\\x3c!--'; b < /script>"},
      {"a = 'it\\'s </script>'", "a = 'it\\'s <\\/script>'"},
      {"/* ' */ '</script>'", "/* ' */ '<\\/script>'"},
  };
  for (const auto& [script, escaped] : cases) EXPECT_EQ(escape_script_body(script), escaped);
  EXPECT_EQ(escape_style_body("a{content:'</STYLE>'} </styles>"),
            "a{content:'<\\/STYLE>'} </styles>");
  const std::string page = compile_page({}, {}, {"</script><script>evil()"}, false);
  EXPECT_THAT(page, Not(HasSubstr("<script>evil()")));
}

TEST(SparkPage, ReachesOnlyWhatIsAllowed) {
  // In the first case "a b" has a space and the address has a query, so both are dropped and the
  // others keep their order. In the last case nothing is left, and the module origin goes too.
  const std::pair<std::vector<std::string>, std::string_view> cases[] = {
      {{"example.com", "a b", "https://x.com/?q", "*.api.com:443"},
       "connect-src 'self' https://esm.sh example.com *.api.com:443;"},
      {{"*", "example.com"}, "connect-src 'self' *;"},
      {{"https:", "x; script-src *", "user@host", "https://u@x.com"}, "connect-src 'self';"},
  };
  for (const auto& [allow, policy] : cases) {
    EXPECT_THAT(build_csp_content({.net = NetPermissions{allow}}), HasSubstr(policy));
  }
}

TEST(SparkPage, PutsItsPartsWhereTheyBelong) {
  const std::string whole =
      page_of({.html = "<html lang=\"en\"><body><p>hi</p></body></html>", .ui_js = "go()"});
  EXPECT_THAT(whole,
              StartsWith("<html lang=\"en\" data-marivex-appearance-mode=\"dark\">\n<head>"));
  EXPECT_THAT(whole, HasSubstr("<script type=\"module\">\ngo()\n</script>\n</body></html>"));
  const std::string fragment = page_of({.html = "<header>hi</header>"});
  EXPECT_THAT(fragment, StartsWith("<!DOCTYPE html>\n<html>\n<head>\n<style"));
  EXPECT_THAT(fragment, HasSubstr("<body>\n<header>hi</header>\n</body>"));
  // A start tag that never closes is an error and isn't mended.
  EXPECT_EQ(failure_of([] { page_of({.html = "<html"}); }),
            "Invalid HTML: <html> not properly opened");
}

TEST(SparkPage, HasItsPolicyBeforeAnyScript) {
  const auto starts_with_policy = [](const char* html) {
    return page_of({.html = html}).starts_with("<!DOCTYPE html>\n<meta http-equiv=\"Content-Sec");
  };
  for (const auto html : {"<p>", "<!doctype html>\n<html lang=\"en\"><head><title>", "<html><body>",
                          "<HTML><HEAD>"}) {
    EXPECT_FALSE(starts_with_policy(html)) << html;
  }
  // Here a script comes first, or "<head>" stands only in a comment, in an attribute or after a
  // tag that isn't html. The policy must then follow the doctype directly, as one in a meta
  // element doesn't bind the scripts before it.
  for (const auto html :
       {"<html><script>run()</script><head></head>", "<!-- <head> --><script>run()</script>",
        "<html a='\"' b=\"><head>\"><script>run()</script>",
        "<p a=\"<head>\"><script>run()</script>", "<htmls><head>",
        "<script>run()</script><html>"}) {
    EXPECT_TRUE(starts_with_policy(html)) << html;
  }
}

TEST(SparkPage, OfAReviewedSparkIsClosedBeforeAnythingOfItsOwn) {
  const SparkPermissions no_node = {.node = NodePermissions{.enabled = false}};
  const auto compile = [&](const SparkSource& source, const SparkPermissions& permissions) {
    return compile_page(source, permissions, {"app"}, true);
  };
  const std::string page = compile(
      {.html = "  <!doctype html><html></html>", .worker_js = "// none\nexport {};"}, no_node);
  EXPECT_THAT(page, StartsWith("<!DOCTYPE html>\n<meta http-equiv=\"Content-Security-Policy\" "
                               "content=\"default-src 'none';"));
  EXPECT_THAT(page, Not(HasSubstr("<!doctype")));
  EXPECT_THAT(failure_of([&] { compile({}, {}); }), HasSubstr("disable Node"));
  // Worker code may consist of a comment and an empty export, as above, but a call after a comment
  // is refused.
  EXPECT_THAT(failure_of([&] { compile({.worker_js = "/* */ run()"}, no_node); }),
              HasSubstr("cannot run worker code"));
}

}  // namespace
}  // namespace brask
