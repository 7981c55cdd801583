/*
 * Asks the agent for the quotas of an account and remembers the answers. of() answers from memory
 * while that is recent; otherwise it lets one question at a time through to ask(), which rules out
 * accounts without quotas and has run_agent() start the agent. The output becomes a snapshot in
 * read_agy_usage(), or a status with a message in read_agy_usage_failure(). Answers live in fresh_
 * with a time limit, and those worth keeping also in kept_, from which known() can still tell them
 * after a restart. Where both are needed, asking_ is locked before fresh_.
 */
#include "external_agents/accounts/agy_usage.h"

#include <algorithm>
#include <cmath>
#include <system_error>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/json/elements.h"
#include "base/json/json_or_null.h"
#include "base/json/only_filled.h"
#include "base/json/record_code.h"
#include "base/json/text_of.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/process/run.h"
#include "base/text/contains_any.h"
#include "base/text/lines.h"
#include "base/text/lower_case.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "external_agents/agents/agent_requirements.h"
#include "external_agents/agents/antigravity.h"
#include "settings/config/language.h"

namespace brask {

template struct RecordCode<AntigravityUsageSnapshot>;

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

// The windows that have a length, in the order in which they are shown.
struct Window {
  // Compared with the agent's window in lower case, so the keys have to be written that way.
  std::string_view key;
  std::string_view name;
  std::uint64_t minutes;
};
// Five hours are 300 minutes, and seven days are 7 * 24 * 60 = 10080. The order of the entries is
// also the order of the sorted buckets.
constexpr Window kWindows[] = {{"5h", "5-hour", 300}, {"weekly", "Weekly", 10080}};
// Gives the end of the array for an unknown key, not null, so it has to be compared with std::end
// before it's used. As a position, the end also sorts unknown windows behind the known ones.
const Window* find_window(std::string_view key) {
  return std::ranges::find(kWindows, key, &Window::key);
}

// Gives a percentage with one decimal: 0.3333 becomes 33.3, 1.2 becomes 100 and -0.1 becomes 0.
// Infinity and NaN give 0.
double percent(double fraction) {
  const double value = fraction * 100;
  return std::isfinite(value) ? std::round(std::clamp(value, 0.0, 100.0) * 10) / 10 : 0;
}

// The bucket must have a number as its remaining_fraction. The caller checks that, as it's
// dereferenced here without another look.
Json read_bucket(const Json& told, const Json& group) {
  const double left = *told["remaining_fraction"].number();
  const std::string key = lower_case(trimmed_text(told["window"]).value_or("other"));
  const Window* window = find_window(key);
  const bool is_known = window != std::end(kWindows);
  const auto reset = from_rfc3339(trimmed_text(told["reset_time"]).value_or(""));
  // A time at or before 1970 is treated as if there were none.
  const bool has_reset = reset && reset->time_since_epoch().count() > 0;
  // Without an id of its own the bucket gets one from its group and window, such as "Gemini-5h",
  // or "agy-other" if both are missing. Remaining and used are clamped separately, so a fraction
  // of 1.2 gives 100 and 0, not 100 and -20.
  return only_filled(
      {{"id", trimmed_text(told["id"]).value_or(text_or(group["name"], "agy") + "-" + key)},
       {"name",
        trimmed_text(told["name"]).value_or(std::string(is_known ? window->name : "Quota"))},
       {"window", key},
       {"remainingPercent", percent(left)},
       {"usedPercent", percent(1 - left)},
       {"resetsAt", has_reset ? Json(to_rfc3339(*reset, "+00:00")) : Json()},
       {"windowDurationMins", is_known ? Json(window->minutes) : Json()}});
}

AntigravityUsageSnapshot without(const char* status, const Wording& why) {
  // The language is chosen here, so a snapshot that is kept stays in the language of the moment
  // when it was made.
  return {.status = status, .message = why.in()};
}

}  // namespace

AntigravityUsageSnapshot read_agy_usage(std::string_view output) {
  constexpr const char* kNone = "unavailable";
  const Json told = json_or_null(trim(output));
  // This may be taken before told is known to be an object, since looking up a missing key gives
  // null and doesn't fail. The chains of keys below rely on that too.
  const Json& command = told["command"];
  if (!told.object()) {
    return without(
        kNone, {"The answer of agy usage can't be read. Try again.",
                "无法解析 agy usage 返回结果，请重试。", "無法解析 agy usage 回傳結果，請重試。"});
  }
  if (command.is_null())
    return without(kNone, {"Antigravity has told no quotas.", "Antigravity 未返回配额数据。",
                           "Antigravity 未回傳配額資料。"});
  if (told["status"] != "SUCCESS" || command["name"] != "usage") {
    return without(kNone, {"Antigravity couldn't tell the quotas.", "Antigravity 配额查询未成功。",
                           "Antigravity 配額查詢未成功。"});
  }
  AntigravityUsageSnapshot usage{.status = "ok"};
  for (const Json& group : elements(command["data"]["groups"])) {
    JsonArray buckets;
    for (const Json& bucket : elements(group["buckets"])) {
      // A bucket without a number for what is left is skipped. A group that has no other buckets
      // disappears altogether.
      if (bucket["remaining_fraction"].number()) buckets.push_back(read_bucket(bucket, group));
    }
    if (buckets.empty()) continue;
    // Sorts by position in kWindows: 5h, weekly, then all others, which share one position and
    // keep the agent's order. Every bucket has a window as text, because read_bucket() always
    // writes one.
    std::ranges::stable_sort(buckets, {},
                             [](const Json& it) { return find_window(*it["window"].text()); });
    usage.groups.push_back(
        only_filled({{"name", trimmed_text(group["name"]).value_or("Antigravity")},
                     {"description", trimmed_text(group["description"])},
                     {"buckets", std::move(buckets)}}));
  }
  // A successful answer without a single usable bucket counts as unavailable, so "ok" means that
  // there is something to show.
  if (usage.groups.empty())
    return without(kNone, {"Antigravity has told no quotas for 5 hours or 7 days.",
                           "Antigravity 未返回可用的 5h / 7d 配额项。",
                           "Antigravity 未回傳可用的 5h / 7d 配額項。"});
  return usage;
}

AntigravityUsageSnapshot read_agy_usage_failure(std::string_view errors) {
  // Only the search is done in lower case. The detail below is taken from the original text, so
  // that the user sees it as the agent wrote it.
  const std::string text = lower_case(errors);
  // The first group of words that fits decides, so the order counts: a text that speaks of signing
  // in and of eligibility is told as signed out.
  if (contains_any(text, {"please sign in", "not signed in", "invalid_grant", "token expired",
                          "unauthorized"}))
    return without("signed_out", {"The account is signed out. Sign in again.",
                                  "当前账号登录凭据已失效，请重新登录。",
                                  "目前帳號登入憑證已失效，請重新登入。"});
  if (contains_any(text, {"eligibility check failed", "not eligible",
                          "not currently available in your location", "verify your account",
                          "validation_required", "accounts.google.com/v3/signin/continue"})) {
    return without(
        "unsupported",
        {"Quotas can't be told for this account or region. Chats still work with some models.",
         "该账号当前所在地区或资格暂不支持查询 5h / 7d 配额（受限模型仍可对话）。",
         "該帳號目前所在地區或資格暫不支援查詢 5h / 7d 配額（受限模型仍可對話）。"});
  }
  if (contains_any(text, {"unexpected argument", "unknown command", "unrecognized"})) {
    return without("update_required", {"Quotas need agy 1.5.22 or newer.",
                                       "请将 agy 升级至 1.5.22 或更高版本以查看 5h / 7d 配额。",
                                       "請將 agy 升級至 1.5.22 或更高版本以檢視 5h / 7d 配額。"});
  }
  // The last line that isn't blank wins, as the cause tends to stand at the end. "a\nError: the
  // network is down\n\n" gives "the network is down".
  std::string_view detail;
  for (const std::string_view line : split_lines(errors)) {
    if (!is_blank(line)) detail = trim(line);
  }
  if (detail.starts_with("Error:")) detail = trim(detail.substr(6));
  if (detail.empty())
    return without("unavailable", {"The quotas of Antigravity can't be read. Refresh to try again.",
                                   "读取 Antigravity 配额失败，点击刷新重试。",
                                   "讀取 Antigravity 配額失敗，點擊重新整理重試。"});
  constexpr Wording kFailed = {"The quotas of Antigravity can't be read: ",
                               "读取 Antigravity 配额失败：", "讀取 Antigravity 配額失敗："};
  return {.status = "unavailable", .message = kFailed.in() + shortened(detail, 120)};
}

std::optional<AntigravityUsageSnapshot> AgyUsage::fresh(const std::string& account) const {
  const auto all = fresh_.lock();
  const auto found = all->find(account);
  // expire() sets the limit to the clock's beginning, so an expired answer fails here like one
  // that has grown old.
  if (found == all->end() || found->second.until <= Clock::now()) return std::nullopt;
  // The mark is set on a copy, and the stored answer stays as the agent gave it.
  AntigravityUsageSnapshot usage = found->second.usage;
  usage.cached = true;
  return usage;
}

std::map<std::string, AntigravityUsageSnapshot> AgyUsage::known() const {
  std::map<std::string, AntigravityUsageSnapshot> known;
  // What is on the disk comes first, so that the answers from memory can replace it below.
  attempt<Failure>("acp", "", [&] {
    const auto kept = kept_.get();
    for (const auto& [account, usage] : *kept) {
      known.emplace(account, from_json<AntigravityUsageSnapshot>(usage));
    }
  });
  // Takes expired answers too: they are too old to spare a question, but still the latest that is
  // known.
  for (const auto all = fresh_.lock(); const auto& [account, answer] : *all) {
    known.insert_or_assign(account, answer.usage);
  }
  for (auto& [account, usage] : known) usage.cached = true;
  return known;
}

// Keeps the answer and only ends its time, so of() asks again while known() still has the old
// quotas. An account without an answer needs nothing.
void AgyUsage::expire(const std::string& account) {
  const auto all = fresh_.lock();
  if (const auto found = all->find(account); found != all->end()) found->second.until = {};
}

void AgyUsage::forget(const std::string& account) {
  const auto alone = asking_.lock();  // or a question under way would bring it back
  fresh_.lock()->erase(account);
  std::error_code error;
  // The home made for questions holds a copy of the login, so it has to go along with the quotas.
  fs::remove_all(own_home(account), error);
  if (error) log_warning("acp", "A removed account's login is left: " + error.message());
  attempt<Failure>("acp", "", [&] { kept_.change([&](JsonObject& all) { all.erase(account); }); });
}

AntigravityUsageSnapshot AgyUsage::of(const AcpClientConfig& client,
                                      std::optional<std::string> account, bool anew) {
  if (!account) {
    try {
      // If the list can't be read, the account stays empty and the answer is the same as when
      // nobody is signed in.
      account = accounts_.active(accounts_.load(), client);
    } catch (const AgyFailure&) {
    }
  }
  // Taken before the agent is asked, so checked_at never claims to be newer than the quotas.
  const std::string now = rfc3339_now();
  if (!account) {
    auto usage = without("signed_out", {"Sign in to an Antigravity account in Brask first.",
                                        "请先在 Brask 内登录独立的 Antigravity 账号。",
                                        "請先在 Brask 內登入獨立的 Antigravity 帳號。"});
    usage.checked_at = now;
    return usage;
  }
  // Asked once without the lock, so that a recent answer is there even while another question is
  // under way.
  if (auto usage = anew ? std::nullopt : fresh(*account)) return *std::move(usage);
  const auto alone = asking_.lock();
  // And once more with it: whoever has waited here may find that the one before him has just got
  // the answer. Who asks anew skips both and always reaches ask().
  if (auto usage = anew ? std::nullopt : fresh(*account)) return *std::move(usage);
  AntigravityUsageSnapshot usage = ask(client, *account);
  usage.checked_at = now;
  if (*account != "native") usage.account_id = *account;
  // Isn't stored at all, so an agent that is installed meanwhile is found with the next question,
  // and the last quotas remain known.
  if (usage.status == "cli_missing") return usage;

  const bool is_worth_keeping = usage.status == "ok" || usage.status == "signed_out";
  // known() locks fresh_ itself, so that lock can't be held here yet.
  const auto before = known();
  const auto last = before.find(*account);
  // The last quotas say more than that there are none just now.
  if (!is_worth_keeping && last != before.end() && last->second.status == "ok") return usage;
  // Good quotas hold for five minutes. Anything else holds for half a minute, so that a failure
  // passes soon but doesn't start the agent with every call.
  fresh_.lock()->insert_or_assign(
      *account, Answer{usage, after(usage.status == "ok" ? Duration(300s) : Duration(30s))});
  if (is_worth_keeping) {
    // Being signed out is kept as well and replaces older quotas on the disk. Other failures stay
    // in memory and are gone after a restart.
    attempt<Failure>("acp", "", [&] {
      AntigravityUsageSnapshot kept = usage;
      kept.cached = true;
      kept_.change([&](JsonObject& all) { all.set(*account, to_json(kept)); });
    });
  }
  return usage;
}

AntigravityUsageSnapshot AgyUsage::ask(const AcpClientConfig& client,
                                       const std::string& account) const {
  // The causes that need no agent are ruled out first, from here down to the missing login, so a
  // process is started only for an account that can have quotas.
  if (!find_agent_program(agent_program(client.command, {}, client.env))) {
    return without("cli_missing",
                   {"The Antigravity CLI (agy) isn't installed.", "未找到 Antigravity CLI (agy)。",
                    "找不到 Antigravity CLI (agy)。"});
  }
  // This name and "native" stand for no entry in the list, so they have to be dealt with before
  // it's searched.
  if (account == kMachineAccount) {
    return without("unsupported", {"Vertex and ADC accounts have no quotas for 5 hours or 7 days.",
                                   "Vertex / ADC 账号无 5h / 7d 订阅配额。",
                                   "Vertex / ADC 帳號無 5h / 7d 訂閱配額。"});
  }
  if (account == "native") {
    return without(
        "signed_out",
        {"Brask keeps apart from the Antigravity on this machine. Add an account in Brask.",
         "Brask 已与本机 Antigravity 客户端隔离，请在 Brask 内添加独立账号。",
         "Brask 已與本機 Antigravity 用戶端隔離，請在 Brask 內新增獨立帳號。"});
  }
  AccountRegistry registry;
  try {
    registry = accounts_.load();
  } catch (const AgyFailure&) {
    return without("unavailable",
                   {"The list of Antigravity accounts can't be read.",
                    "无法读取 Antigravity 账号注册表。", "無法讀取 Antigravity 帳號登錄檔。"});
  }
  const SavedAccount* found = registry.find(account);
  if (!found)
    return without("signed_out", {"The Antigravity account is gone. Sign in again.",
                                  "当前 Antigravity 账号未找到，请重新登录。",
                                  "找不到目前的 Antigravity 帳號，請重新登入。"});
  AntigravityUsageSnapshot usage;
  auto email = found->identity.email;
  if (found->kind == AgyAuthKind::api_key) {
    usage = without("unsupported",
                    {"Accounts with an API key have no quotas for 5 hours or 7 days.",
                     "API Key 账号无 5h / 7d 订阅配额。", "API Key 帳號無 5h / 7d 訂閱配額。"});
  } else {
    try {
      // Throws if the home may no longer be used for this account, and the quotas are then
      // unavailable instead of being read from somebody else's directory.
      const fs::path home = accounts_.isolated(client, found->gemini_dir);
      // Accounts saved without an address get it from their login, for this answer only; the list
      // isn't changed.
      if (!email) email = AgyAccounts::stored_identity(home).email;
      usage = AgyAccounts::credential(*found) == Presence::present
                  ? run_agent(client, found->id, home)
                  : without("signed_out", {"The account is signed out. Sign in again.",
                                           "该账号尚未登录或凭据已失效，请重新登录。",
                                           "該帳號尚未登入或憑證已失效，請重新登入。"});
    } catch (const AgyFailure&) {
      usage = without("unavailable",
                      {"The directory of the Antigravity account isn't sound.",
                       "Antigravity 账号目录校验失败。", "Antigravity 帳號目錄校驗失敗。"});
    }
  }
  // Set for failures too, so that the user can see which account the message is about.
  usage.account_email = email;
  return usage;
}

// In a home of its own, so that it can't disturb the agents that work with the account.
AntigravityUsageSnapshot AgyUsage::run_agent(const AcpClientConfig& client,
                                             const std::string& account,
                                             const fs::path& home) const {
  const fs::path own = own_home(account);
  // The agent looks for its login below HOME, which is set to own further down, so the copy has to
  // lie in .gemini there.
  const fs::path copy = AgyAccounts::token_file(own / ".gemini");
  std::error_code error;
  fs::create_directories(copy.parent_path(), error);
  if (error)
    return without("unavailable",
                   {"The directory for reading Antigravity quotas can't be made.",
                    "无法准备 Antigravity 配额隔离目录。", "無法準備 Antigravity 配額隔離目錄。"});
  try {
    const auto login = read_file(AgyAccounts::token_file(home));
    // Copied again for every question, so a login that was renewed meanwhile is used the next
    // time. Only the owner may read it.
    replace_file(copy, login.value_or(""), {.mode = kOwnerOnly});
  } catch (const std::system_error&) {
    return without("unavailable",
                   {"The sign-in of the account can't be read.",
                    "无法读取当前账号的 OAuth 凭据文件。", "無法讀取目前帳號的 OAuth 憑證檔案。"});
  }
  Command command = agent_program(client.command, {"usage", "--json"}, client.env);
  run_beside_chats(command);
  command.directory = own;
  // Unix programs look at HOME and Windows programs at USERPROFILE.
  for (const char* name : {"HOME", "USERPROFILE"}) command.environment[name] = own;
  // The login is there as a file only, so the agent is told to use its file storage.
  for (const char* name : {"AGY_ACP_FORCE_FILE_STORAGE", "AGY_CLI_FORCE_FILE_TOKEN_STORAGE"}) {
    command.environment[name] = "1";
  }
  // Two homes would contradict each other, and only the one with the copy is meant.
  command.environment.erase("GEMINI_HOME");
  try {
    // asking_ is held all the while, so this limit also bounds how long others wait for their
    // turn.
    const Output output = run(std::move(command), {.time = 30s});
    // The exit status decides which output counts: on success the errors are ignored, and on
    // failure the normal output is.
    return output.status.success() ? read_agy_usage(to_utf8(output.text))
                                   : read_agy_usage_failure(to_utf8(output.errors));
  } catch (const TimedOut&) {
    return without("unavailable",
                   {"Antigravity took too long to tell its quotas. Refresh to try again.",
                    "读取 Antigravity 配额超时，点击刷新重试。",
                    "讀取 Antigravity 配額逾時，點擊重新整理重試。"});
  } catch (const std::system_error&) {
    return without("unavailable", {"agy usage can't be started. Check the Antigravity CLI.",
                                   "启动 agy usage 失败，请检查 Antigravity CLI。",
                                   "啟動 agy usage 失敗，請檢查 Antigravity CLI。"});
  }
}

}  // namespace brask
