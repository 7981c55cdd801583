/*
 * Builds one HTML document from the HTML, CSS and scripts of a Spark, with the application's own
 * styles and scripts added. compile_page chooses the content policy, has head_of write what goes
 * into the head, and lets assemble place that and the module script in the Spark's HTML. Then it
 * looks at what comes before the inserted head, since a policy in a meta element governs only what
 * follows it, and puts the policy at the front when needed. compile_spark_page does all this for a
 * stored record.
 */
#include "sparks/page/compile_page.h"

#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sparks/page/appearance.css.h"
#include "sparks/page/bridge.js.h"
#include "sparks/page/content_policy.h"
#include "sparks/page/script_escape.h"
#include "sparks/page/ui_helper.js.h"
#include "sparks/page/ui_kit.css.h"
#include "sparks/page/wheel.js.h"

namespace brask {

namespace {

constexpr std::string_view kDoctype = "<!DOCTYPE html>";
constexpr std::string_view kAppearance = " data-marivex-appearance-mode=\"dark\"";

std::string without_white_space(std::string_view text) {
  std::string words = one_line(text);
  std::erase(words, ' ');
  return words;
}

// Worker code counts as empty when only comment lines and an empty export are there: a comment
// line followed by "export {};" shrinks to "export{}" and passes. Only lines that begin with "//"
// are dropped, so a block comment is refused as code. A missing node entry is refused like an
// enabled one.
void check_reviewed(const SparkSource& source, const SparkPermissions& permissions) {
  if (!permissions.node || permissions.node->enabled) {
    throw Failure("marketplace MiniApps must explicitly disable Node");
  }
  if (!source.esm_dependencies.empty() || !source.npm_dependencies.empty()) {
    throw Failure("marketplace MiniApps cannot declare ESM or npm dependencies");
  }
  std::string code;
  for (const std::string_view line : split_lines(source.worker_js)) {
    if (!trim_start(line).starts_with("//")) code += line;
  }
  code = without_white_space(code);
  if (code.ends_with(';')) code.pop_back();
  if (!code.empty() && code != "export{}" && code != "module.exports={}") {
    throw Failure("marketplace MiniApps cannot run worker code");
  }
}

std::string build_import_map(const std::vector<Json>& dependencies) {
  JsonObject imports;
  for (const Json& entry : dependencies) {
    const EsmDep module = from_json<EsmDep>(entry);
    const std::string at_version = module.version ? "@" + *module.version : "";
    imports.set(module.name,
                module.url.value_or(fill_in("{}/{}{}", kModuleOrigin, module.name, at_version)));
  }
  return "<script type=\"importmap\">" +
         escape_json(write_json({{"imports", std::move(imports)}})) + "</script>";
}

std::string bridge_of(const PageSettings& settings) {
  return fill_in(
      "(() => {\nconst host = {appId: {}, appDataDir: {}, workspaceDir: {}, "
      "appearanceMode: \"dark\", platform: \"darwin\"};\n{}})();",
      script_literal(settings.app_id), script_literal(settings.app_data_dir),
      script_literal(settings.workspace_dir), bridge_js);
}

std::string policy_element(std::string_view policy) {
  return fill_in("<meta http-equiv=\"Content-Security-Policy\" content=\"{}\">", policy);
}

std::string head_of(const SparkSource& source, const PageSettings& settings,
                    const std::string& policy) {
  const std::string css =
      source.css.empty() ? "" : fill_in("<style>\n{}\n</style>", escape_style_body(source.css));
  // The order matters: the policy comes before the first script, the import map before the module
  // that assemble adds, and the Spark's own CSS last, so that at equal specificity it wins over
  // the built-in styles.
  return fill_in(
      "\n<style id=\"marivex-appearance-default\">\n{}</style>"
      "\n<style id=\"brask-spark-ui\">\n{}</style>"
      "\n{}"
      "\n<script>\n{}</script>"
      "\n{}"
      "\n<script id=\"brask-spark-ui-helper\">\n{}</script>"
      "\n<script>\n{}\n</script>"
      "\n{}\n",
      appearance_css, ui_kit_css, policy, wheel_js, build_import_map(source.esm_dependencies),
      ui_helper_js, bridge_of(settings), css);
}

// Where the tag that begins there has ended.
std::size_t end_of_tag(const std::string& page, std::size_t begin, std::string_view tag) {
  const std::size_t end = page.find('>', begin);
  if (end == page.npos) throw Failure(fill_in("Invalid HTML: <{}> not properly opened", tag));
  return end;
}

std::size_t find_head(const std::string& page) {
  for (std::size_t at = 0; (at = page.find("<head", at)) != page.npos; ++at) {
    // The character behind the name keeps a header tag from being taken for the head. A "<head" at
    // the very end of the text counts as found, and end_of_tag then fails on it.
    const char next = at + 5 < page.size() ? page[at + 5] : ' ';
    if (next == '>' || std::string_view(" \t\r\n\f").find(next) != std::string_view::npos) {
      return at;
    }
  }
  return page.npos;
}

// Takes the tag from the beginning of the text, if it is there. False when its attributes are
// written in a way that a browser may read otherwise than we do.
bool take_tag(std::string_view& text, std::string_view name) {
  // A tag that isn't there is no objection: the text stays, apart from leading white space, for
  // the next call to look at.
  text = trim_start(text);
  if (!equal_ignoring_case(text.substr(0, name.size()), name)) return true;
  text.remove_prefix(name.size());
  while (!text.starts_with('>')) {
    const std::string_view attribute = trim_start(text);
    const std::size_t end = attribute.find_first_not_of("abcdefghijklmnopqrstuvwxyz-");
    // Equal sizes mean that no white space came before the attribute. This also stops lang='en':
    // behind the name the rest begins with an equals sign, no blank precedes it, and the answer is
    // false. With lang="en" the closing quote is at 4 in the rest, so 5 characters go and the loop
    // continues behind it.
    if (attribute.size() == text.size() || end == attribute.npos) return false;
    if (end == 0 && !attribute.starts_with('>')) return false;
    text = attribute.substr(end);
    if (!text.starts_with("=\"")) continue;
    const std::size_t quote = text.find('"', 2);
    if (quote == text.npos) return false;
    text.remove_prefix(quote + 1);
  }
  text.remove_prefix(1);
  return true;
}

// Whether a page that begins like this has run no script yet, and is in its head.
bool is_plain_beginning(std::string_view text) {
  return take_tag(text, "<!doctype") && take_tag(text, "<html") && take_tag(text, "<head") &&
         is_blank(text);
}

std::string assemble(const std::string& html, const std::string& head, const std::string& module) {
  if (is_blank(html)) {
    return fill_in("{}\n<html{}>\n<head>{}</head>\n<body>\n{}\n</body>\n</html>", kDoctype,
                   kAppearance, head, module);
  }
  std::string page = html;
  const std::size_t html_tag = page.find("<html");
  if (html_tag != page.npos) {
    const std::size_t end = end_of_tag(page, html_tag, "html");
    const std::string_view tag = std::string_view(page).substr(html_tag, end - html_tag);
    if (tag.find("data-marivex-appearance-mode=") == tag.npos) page.insert(end, kAppearance);
  }
  // Searched only now, because the attribute inserted above moves what is behind it; html_tag
  // still holds, as it lies before the insertion.
  if (const std::size_t head_tag = find_head(page); head_tag != page.npos) {
    page.insert(end_of_tag(page, head_tag, "head") + 1, head);
  } else if (html_tag != page.npos) {
    page.insert(end_of_tag(page, html_tag, "html") + 1, "\n<head>" + head + "</head>");
  } else {
    page =
        fill_in("{}\n<html>\n<head>{}</head>\n<body>\n{}\n</body>\n</html>", kDoctype, head, page);
  }
  if (module.empty()) return page;
  // Takes the last one, since a script earlier in the page may have the same text in a string.
  std::size_t end = page.rfind("</body>");
  if (end == page.npos) end = page.rfind("</html>");
  if (end == page.npos) return page + "\n" + module;
  return page.insert(end, "\n" + module + "\n");
}

}  // namespace

std::string compile_page(const SparkSource& source, const SparkPermissions& permissions,
                         const PageSettings& settings, bool is_reviewed) {
  if (is_reviewed) check_reviewed(source, permissions);
  const std::string policy =
      policy_element(is_reviewed ? std::string(kClosedPolicy) : build_csp_content(permissions));
  const std::string module =
      source.ui_js.empty()
          ? ""
          : fill_in("<script type=\"module\">\n{}\n</script>", escape_script_body(source.ui_js));
  const std::string head = head_of(source, settings, is_reviewed ? "" : policy);
  const std::string page = assemble(source.html, head, module);
  // Nothing that the Spark brings along may stand before the policy.
  const bool is_closed =
      !is_reviewed && is_plain_beginning(std::string_view(page).substr(0, page.find(head)));
  if (is_closed) return page;
  // The doctype has to come first for the browser to use standards mode, so the page's own is
  // removed and written anew before the policy. Both spellings are 15 characters long, which is
  // why one size serves.
  std::string_view rest = trim_start(page);
  if (rest.starts_with(kDoctype) || rest.starts_with("<!doctype html>")) {
    rest.remove_prefix(kDoctype.size());
  }
  // A meta element before the html tag makes the browser open the head there, so the policy holds
  // from then on; the later html tag still adds its attributes.
  return fill_in("{}\n{}\n{}", kDoctype, policy, rest);
}

std::string compile_spark_page(const SparkRecord& spark, const std::filesystem::path& directory) {
  SparkPermissions permissions;
  try {
    if (!spark.permissions.is_null()) permissions = from_json<SparkPermissions>(spark.permissions);
  } catch (const JsonError& error) {
    // Permissions that can't be read stop an isolated Spark; another goes on with the default
    // ones, since the assignment above didn't happen.
    if (spark.is_isolated()) {
      throw Failure("Invalid reviewed permissions: " + std::string(error.what()));
    }
  }
  const PageSettings settings = {.app_id = spark.id,
                                 .app_data_dir = to_utf8(directory.string()),
                                 .workspace_dir = spark.workspace_dir.value_or("")};
  try {
    return compile_page(spark.source, permissions, settings, spark.is_isolated());
  } catch (const JsonError& error) {
    throw Failure("Invalid Spark source: " + std::string(error.what()));
  }
}

}  // namespace brask
