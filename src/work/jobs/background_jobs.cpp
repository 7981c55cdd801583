/*
 * Starts commands for sessions, follows each to its end in a task of its own and lets the session
 * know. start() opens the log and the child, puts the job into live_ and hands it to run(), which
 * has follow() read the output and then writes down the end, tells it and takes the job out. A job
 * in live_ is read and changed in memory through its state; any other is looked up in store_,
 * where a held lock means that a process still runs it. Whoever stops a job waits for done, and
 * mustn't hold live_ or its state meanwhile, as run() needs both.
 */
#include "work/jobs/background_jobs.h"

#include <fcntl.h>

#include <algorithm>
#include <array>

#include "agent/workspace/only_looking.h"
#include "base/async/ticker.h"
#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/log/attempt.h"
#include "base/process/process_group.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"

namespace brask {

namespace {

using Status = BackgroundJobStatus;

constexpr auto kBetweenUpdates = std::chrono::milliseconds(500);
constexpr std::size_t kToldLines = 25;

}  // namespace

BackgroundJobs::BackgroundJobs(const std::filesystem::path& directory, SessionStore& sessions,
                               Errands& errands, const EventBus& events)
    : store_(directory), errands_(errands), wake_ups_(sessions, errands), events_(events) {
  errands_.connect(
      {.expected = [this](const std::string& errand) { return wake_ups_.expected_for(errand); },
       .stop = [this](const std::string& errand,
                      bool is_unwanted) { stop_all_of(errand, is_unwanted); },
       .let_go = [this](const std::string& session) { let_go(session); }});
}

DaemonBackgroundJobView BackgroundJobs::start(const NewJob& wanted) {
  const Environment environment = wanted.prepared.login
                                      ? wanted.program.after_profile(wanted.prepared.environment)
                                      : wanted.prepared.environment;
  State state;
  DaemonBackgroundJobView& view = state.view;
  view.id = "job_" + new_hex_id().substr(0, 12);
  view.session_id = wanted.session_id;
  view.workspace_path = wanted.workspace_path;
  view.title = wanted.title;
  view.command = wanted.command;
  view.cwd = to_utf8(wanted.directory.native());
  view.started_at = view.updated_at = job_time();
  const auto log_path = store_.log_of(view.id);
  view.log_path = to_utf8(log_path.native());
  view.on_complete_prompt = wanted.on_complete_prompt;
  view.wake_on_complete = view.wakes_late = wanted.wake_on_complete;
  view.shell = wanted.shell;
  view.stays_here = wanted.stays_here;
  // A job that is to wake another session is that one's, with the rights that it has.
  if (wanted.caller == wanted.session_id) {
    view.turn = errands_.active_turn(wanted.caller).value_or("");
    if (const auto errand = errands_.active_in(wanted.caller)) view.errand = errand->id;
  }

  std::error_code error;
  std::filesystem::create_directories(store_.directory(), error);
  if (error) throw Failure("create bg_jobs dir: " + os_error(error));
  if (closed_) throw Failure("Background job supervisor is shutting down");
  // O_EXCL makes a repeated id fail instead of mixing two logs. O_CLOEXEC keeps the child from
  // inheriting the log: its output comes through the pipes, where follow() can count it.
  Descriptor file(
      ::open(log_path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_APPEND | O_CLOEXEC, 0600));
  if (!file) throw Failure("create job log: " + os_error(errno));

  // A copy, since `state` is moved into the job below and `view` refers into it. The caller gets
  // this picture of the start, even if the command is over by then.
  const DaemonBackgroundJobView made = view;
  LiveJob job;
  try {
    // The command outlives the request that wants it.
    const CancelShield shield;
    Command command{.program = wanted.program.program,
                    .arguments = wanted.program.arguments(wanted.prepared.line, wanted.directory,
                                                          !wanted.prepared.login),
                    .directory = wanted.directory,
                    .environment = environment,
                    .inherit_environment = false,
                    .never_outlives_us = true,
                    .pipe_output = true,
                    .pipe_errors = true};
    if (!wanted.prepared.login) only_let_look(command, wanted.workspace_path);
    Child child(command);
    job = std::make_shared<Live>(std::move(state), FileLock::acquire(log_path));
    // Has to come before the task starts: run() takes the job out at its end, so one put in later
    // than that would stay for ever.
    live_.lock()->emplace(made.id, job);
    if (made.wake_on_complete) wake_ups_.expect(made);
    // close() sets closed_ before it collects the jobs. Either it finds this one in live_, or the
    // job was put in later and is stopped here; the check further up alone would leave a gap
    // between the two.
    if (closed_) job->stop.set(true);
    runs_.start([this, job, child = std::move(child), log = JobLog(std::move(file))]() mutable {
      run(job, std::move(child), std::move(log));
    });
  } catch (const std::system_error& failure) {
    // Undoes whichever of the steps above were taken; erasing an id that isn't in the map does
    // nothing.
    live_.lock()->erase(made.id);
    wake_ups_.forget(made.id);
    std::filesystem::remove(log_path, error);
    throw Failure("spawn managed background job: " + os_error(failure.code()));
  }
  // The task may already have written the end. save() writes the state of the moment, not that of
  // the start, so this can't bring back "running".
  save(*job);
  return made;
}

BackgroundJobs::LiveJob BackgroundJobs::find_live(const std::string& id) const {
  const auto live = live_.lock();
  const auto found = live->find(id);
  return found == live->end() ? nullptr : found->second;
}

// Writes down and tells how the job is.
DaemonBackgroundJobView BackgroundJobs::save(Live& job, bool may_be_lost) const {
  // Taken before the view is copied, so that of two tasks that save at once the later copy is also
  // written later. The state is locked only for the copy, not while the record is written.
  const auto turn = job.saving.lock();
  DaemonBackgroundJobView view = job.state.lock()->view;
  store_.save(view, may_be_lost);
  events_.emit("brask://bg-job-updated", to_json(view));
  return view;
}

// Reads both pipes until the command ends or is stopped, then ends what it has started and reads
// the rest. Progress is saved at most every half second. Because last_update begins half a second
// back, output at 10 ms is told at once, and more at 20 ms only at about 510 ms.
std::optional<ExitStatus> BackgroundJobs::follow(Live& job, Child& child, JobLog& log) const {
  std::vector<char> buffer(64 * 1024);
  Deadline last_update = Clock::now() - kBetweenUpdates, next_update = kNever;
  const std::array<Descriptor*, 2> pipes = {&child.output, &child.errors};
  // Whoever writes more doesn't keep back the other.
  std::size_t first = JobLines::output;
  const auto pipe = [&](std::size_t turn) {
    return ready::to_read(pipes[(first + turn) % 2]->get());
  };

  // Reads once from the pipe `turn` places after the first, and puts the other one first for the
  // next time. With first = 0, take(0) reads the output and puts the errors first, while take(1)
  // reads the errors and leaves the output first. Reading 0 bytes means the end of that pipe.
  const auto take = [&](std::size_t turn) {
    const std::size_t stream = (first + turn) % 2;
    first = 1 - stream;
    const std::size_t size = read_some(pipes[stream]->get(), buffer);
    const std::string_view bytes(buffer.data(), size);
    log.add(bytes);
    {
      const auto state = job.state.lock();
      const auto which = static_cast<JobLines::Stream>(stream);
      DaemonBackgroundJobView& view = state->view;
      if (size > 0) {
        state->lines.add(which, bytes);
        view.updated_at = *(view.last_output_at = job_time());
      } else {
        state->lines.end(which);
      }
      view.log_truncated = !log.is_whole();
      view.line_count = state->lines.count();
      view.output_bytes = state->lines.bytes();
    }
    if (size == 0) pipes[stream]->close();
    next_update = std::min(next_update, last_update + kBetweenUpdates);
  };
  const auto update = [&] {
    {
      const auto state = job.state.lock();
      if (auto line = state->lines.last_filled()) state->view.last_output_line = std::move(line);
    }
    save(job, true);
    last_update = Clock::now();
    next_update = kNever;
  };

  // Only set in this loop, so a stop that comes after the command has ended by itself doesn't make
  // the job cancelled.
  bool stopped = false;
  for (bool runs = true; runs;) {
    switch (
        wait_any(job.stop.until(true), child.end(), at(next_update), pipe(0), pipe(1)).index()) {
      case 0:
        stopped = true;
        [[fallthrough]];
      case 1:
        runs = false;
        break;
      case 2:
        update();
        break;
      case 3:
        take(0);
        break;
      default:
        take(1);
    }
  }
  const auto listen_until = [&](const auto& enough) {
    while (child.output || child.errors) {
      const auto next = wait_any(pipe(0), pipe(1), enough).index();
      if (next == 2) return;
      take(next);
    }
  };
  // Also what it has left behind. That may have something to say.
  auto ending = spawn([&] { return child.terminate(); });
  // Reads while terminate() works in a task of its own, since a process that is blocked on a full
  // pipe couldn't get its last words out.
  listen_until(ending.end());
  bool has_left_some = ending.join() != Child::Ending::already_exited;
  // Something may have got away, such as a server that is to stay, and still write.
  constexpr auto kLastWords = std::chrono::milliseconds(100);
  listen_until(at(after(kLastWords)));
  // A pipe ends only when its last writer has closed it, so one that is still open has a process
  // behind it. SIGKILL, which can't be ignored, comes last. If SIGTERM closes both pipes, the
  // other rounds find nothing to do and don't wait.
  for (const int signal : {SIGTERM, SIGINT, SIGKILL}) {
    for (const Descriptor* each : pipes) {
      if (!*each) continue;
      has_left_some = true;
      kill_writers_to(each->get(), signal);
    }
    listen_until(at(after(kTidyUp / 2)));
  }
  for (Descriptor* each : pipes) each->close();
  if (has_left_some && !stopped) {
    const std::string_view note = "[What the command had left running was ended with it]\n";
    log.add(note);
    job.state.lock()->lines.add(JobLines::output, note);
  }
  {
    const auto state = job.state.lock();
    state->lines.end(JobLines::output);
    state->lines.end(JobLines::errors);
  }
  return stopped ? std::nullopt : std::optional(child.wait());
}

// Sees a job through in its own task. The status starts as failed, so when follow() throws, the
// job ends as failed without an exit code and still goes through all the steps below. A command
// that ends with `exit 3` is failed as well, but with code 3.
void BackgroundJobs::run(const LiveJob& job, Child child, JobLog log) {
  EndedJob ended;
  Status status = Status::failed;
  std::optional<std::int32_t> exit_code;
  const std::string id = job->state.lock()->view.id;
  attempt("jobs", fill_in("Background job {} supervision failed", id), [&] {
    if (const auto exit = follow(*job, child, log)) {
      if (exit->success()) status = Status::completed;
      if (exit->code >= 0) exit_code = exit->code;
    } else {
      status = Status::cancelled;
    }
  });
  const auto last_lines = job->state.lock()->lines.last_complete(kMostJobLines);
  log.finish(last_lines);  // which waits, so nothing may be locked
  {
    const auto state = job->state.lock();
    DaemonBackgroundJobView& view = state->view;
    view.status = status;
    view.exit_code = exit_code;
    view.finished_at = view.updated_at = job_time();
    view.line_count = state->lines.count();
    if (auto line = state->lines.last_filled()) view.last_output_line = std::move(line);
    ended.last_lines = state->lines.last_complete(kToldLines);
    ended.stopped_by_user = state->stopped_by_user;
    view.is_untold = view.waits_for_user;
    // The reason may have been set just as the command ended by itself. Then the status isn't
    // cancelled, and a job that completed while close() ran stays completed, without a reason.
    if (status == Status::cancelled && !state->stopped_by_user && state->cut_off) {
      view.cut_off = state->cut_off;
      view.is_untold = true;
    }
  }
  ended.length = std::chrono::floor<std::chrono::seconds>(Clock::now() - job->started);
  ended.view = job->state.lock()->view;
  // First, or a crash would leave a job that is over, and a session that waits for it.
  const bool told = wake_ups_.tell(ended);
  save(*job);
  // Not before the save: a record that says running, but whose lock is free, is taken for a job
  // whose process is gone.
  job->log_lock.reset();
  live_.lock()->erase(ended.view.id);
  job->done.set(true);
  if (told) errands_.queue().drain(ended.view.session_id);
}

// Several callers may stop the same job, as all of them wait for the same done. One that is
// already over keeps the way it ended, whatever `by_user` says.
DaemonBackgroundJobView BackgroundJobs::stop(const LiveJob& job, bool by_user) const {
  {
    const auto state = job->state.lock();
    if (state->view.is_running() && by_user) state->stopped_by_user = true;
  }
  job->stop.set(true);
  wait_for(job->done.until(true));
  return job->state.lock()->view;
}

void BackgroundJobs::follow(const ProjectMove& move) const {
  const auto live = *live_.lock();
  for (const auto& [id, job] : live) {
    bool has_moved = false;
    {
      const auto state = job->state.lock();
      for (std::string* const path : {&state->view.workspace_path, &state->view.cwd}) {
        auto now = move.follow(*path);
        if (!now) continue;
        *path = *std::move(now);
        has_moved = true;
      }
    }
    if (has_moved) save(*job, true);
  }
  store_.follow(move);  // also those that have just ended
}

std::vector<JobStore::Record> BackgroundJobs::all() const {
  auto ours = *live_.lock();
  const auto view_of = [](const LiveJob& job) {
    return std::make_shared<const DaemonBackgroundJobView>(job->state.lock()->view);
  };
  auto jobs = store_.all();
  // extract() takes each job that has a record out of `ours`, which leaves those without one for
  // the last loop. With records A and B and live jobs B and C, A comes from the store, B from
  // memory, and C is added.
  for (JobStore::Record& record : jobs) {
    // What is written down of ours is a little behind.
    if (const auto job = ours.extract(record->id)) {
      record = view_of(job.mapped());
    } else if (record->is_running()) {
      if (auto now = store_.find(record->id)) record = std::move(now);  // it may just have ended
    }
  }
  for (const auto& [id, job] : ours) jobs.push_back(view_of(job));  // the disk may be full
  return jobs;
}

std::optional<DaemonBackgroundJobDetail> BackgroundJobs::read(const std::string& id,
                                                              std::size_t lines) const {
  if (const auto job = find_live(id)) {
    DaemonBackgroundJobView view;
    std::vector<std::string> last;
    {
      const auto state = job->state.lock();
      view = state->view;
      last = state->lines.last(lines);
    }
    return job_detail(std::move(view), last, lines);
  }
  const auto stored = store_.find(id);
  return stored ? std::optional(job_detail(*stored, std::nullopt, lines)) : std::nullopt;
}

std::optional<DaemonBackgroundJobView> BackgroundJobs::cancel(const std::string& id,
                                                              const std::string& by_agent_of) {
  if (const auto job = find_live(id)) {
    // Without `by_agent_of` the user is taken to have asked. An agent counts as the job itself
    // only in the job's own session; stopped_by_user then stays false.
    const bool by_itself =
        !by_agent_of.empty() && job->state.lock()->view.session_id == by_agent_of;
    return stop(job, !by_itself);
  }
  const auto stored = store_.find(id);
  if (!stored) return std::nullopt;
  if (stored->is_running()) throw Failure("Another window of Brask runs the job: " + id);
  events_.emit("brask://bg-job-updated", to_json(*stored));  // who asks doesn't know that it's over
  return *stored;
}

std::optional<DaemonBackgroundJobView> BackgroundJobs::dismiss(const std::string& id) {
  wake_ups_.forget(id);
  const auto mark = [](DaemonBackgroundJobView& view) {
    view.dismissed = true;
    view.updated_at = job_time();
  };
  if (const auto job = find_live(id)) {
    mark(job->state.lock()->view);
    return save(*job);
  }
  // Looks the id up before locking, so that an unknown one gets neither a lock nor a log. The
  // second look is needed because the record may have changed before the lock was held.
  if (!store_.find(id)) return std::nullopt;
  const auto lock = store_.try_lock(id);
  const auto stored = store_.find(id);
  if (!lock || !stored) throw Failure("Another window of Brask runs the job: " + id);
  DaemonBackgroundJobView view = *stored;
  mark(view);
  store_.save(view);
  events_.emit("brask://bg-job-updated", to_json(view));
  return view;
}

// The reason is set before the stop, or run() could end the job without it. All are stopped before
// any is waited for: ten jobs that need a second each then take about one second, not ten.
void BackgroundJobs::cut_off(const std::vector<LiveJob>& jobs, const char* why) {
  for (const LiveJob& job : jobs) {
    job->state.lock()->cut_off = why;
    job->stop.set(true);
  }
  for (const LiveJob& job : jobs) wait_for(job->done.until(true));
}

void BackgroundJobs::stop_all_of(const std::string& errand, bool is_unwanted) const {
  std::vector<LiveJob> jobs;
  // live_ is locked for this loop alone. cut_off() waits for run(), which needs live_ to take the
  // job out.
  for (const auto live = live_.lock(); const auto& [id, job] : *live) jobs.push_back(job);
  std::erase_if(jobs, [&](const LiveJob& job) { return job->state.lock()->view.errand != errand; });
  // Marked before they are stopped, since run() derives is_untold from waits_for_user when the job
  // ends.
  if (is_unwanted) {
    for (const LiveJob& job : jobs) job->state.lock()->view.waits_for_user = true;
  }
  cut_off(jobs, "The work that it belonged to was stopped");
}

std::vector<BackgroundJobs::LiveJob> BackgroundJobs::jobs_of(const std::string& session,
                                                             const Turns& turns) const {
  const auto live = *live_.lock();
  std::vector<LiveJob> jobs;
  for (const auto& [id, job] : live) {
    const auto state = job->state.lock();
    const DaemonBackgroundJobView& view = state->view;
    if (view.session_id == session && (turns.empty() || turns.contains(view.turn))) {
      jobs.push_back(job);
    }
  }
  return jobs;
}

// Sets neither stopped_by_user nor a reason, unlike a cancel() by the user or cut_off(), so the
// jobs end as plainly cancelled.
void BackgroundJobs::end_turns_here(const std::string& session, const Turns& turns) const {
  const auto jobs = jobs_of(session, turns);
  for (const LiveJob& job : jobs) job->stop.set(true);
  for (const LiveJob& job : jobs) wait_for(job->done.until(true));
}

void BackgroundJobs::end_turns(const std::string& session, const Turns& turns) const {
  end_turns_here(session, turns);
  end_elsewhere_(session, turns);
}

// The jobs have to be over before their files go, or run() would write a record again after its
// removal.
void BackgroundJobs::forget(const std::string& session) const {
  end_turns(session);
  for (const JobStore::Record& job : store_.all()) {
    if (job->session_id == session) store_.remove(job->id);
  }
}

// Tells of a job that was cut off, if nobody has done so yet. Whoever holds its lock is the only
// one.
bool BackgroundJobs::note_told(const std::string& id,
                               const std::function<bool(const EndedJob&)>& tell) {
  // The record is read under the lock, so two processes that come at once can't both find it
  // untold.
  const auto alone = store_.try_lock(id);
  const auto stored = alone ? store_.find(id) : nullptr;
  if (!stored || !stored->is_untold) return false;
  const auto began = from_rfc3339(stored->started_at),
             ended = from_rfc3339(stored->finished_at.value_or(""));
  const auto length = began && ended ? *ended - *began : std::chrono::seconds(0);
  if (!tell({.view = *stored, .length = std::chrono::floor<std::chrono::seconds>(length)})) {
    return false;
  }
  // Marked only once tell() has succeeded. If it gives false the job stays untold for the next
  // try, and a crash in between has it told again rather than lost.
  DaemonBackgroundJobView view = *stored;
  view.is_untold = false;
  store_.save(view);
  return true;
}

void BackgroundJobs::catch_up() {
  for (const JobStore::Record& job : store_.all()) {
    // Workers hear of theirs when somebody has them go on.
    const bool is_theirs = !job->errand.empty() && !job->errand.starts_with("brask-");
    // Leaves out what is told, dismissed, left to the user or without an instruction to carry out.
    // The list may be old by now, so note_told() asks for is_untold again under the lock.
    if (!job->is_untold || job->dismissed || !job->wake_on_complete || is_theirs ||
        job->waits_for_user || is_blank(job->on_complete_prompt.value_or(""))) {
      continue;
    }
    if (note_told(job->id, [&](const EndedJob& it) { return wake_ups_.tell_late(it); })) {
      errands_.queue().drain(job->session_id);
    }
  }
}

void BackgroundJobs::look_after_the_cut_off() {
  for (Ticker often(std::chrono::seconds(5));;) {
    wait_for(often);
    attempt("jobs", "Can't look after jobs that were cut off", [&] { catch_up(); });
  }
}

void BackgroundJobs::let_go(const std::string& session) {
  let_go_here(session);
  let_go_elsewhere_(session);
}

// Gives up each wait of the session, takes a message that is already queued out again, and marks
// the job for tell_news(). A live job becomes untold once more at its end, through waits_for_user.
// One whose lock another process holds is passed over here.
void BackgroundJobs::let_go_here(const std::string& session) {
  const auto note = [](DaemonBackgroundJobView& view) {
    view.waits_for_user = view.is_untold = true;
  };
  for (const std::string& id : wake_ups_.expected_by(session)) {
    wake_ups_.forget(id);
    errands_.queue().cancel_job(session, id);
    if (const auto job = find_live(id)) {
      note(job->state.lock()->view);
      save(*job);
    } else if (const auto alone = store_.try_lock(id)) {
      const auto stored = store_.find(id);
      if (!stored) continue;
      DaemonBackgroundJobView view = *stored;
      note(view);
      store_.save(view);
    }
  }
}

std::string BackgroundJobs::tell_news(const std::string& session) {
  std::string cut_off, others;
  for (const JobStore::Record& job : all()) {
    if (job->session_id != session) continue;
    if (!job->is_untold) continue;
    const std::string name = fill_in("- {} ({}): ", job->title, job->id);
    if (job->is_running()) {
      others += name + "still runs\n";
      if (const auto live = find_live(job->id)) {
        const auto state = live->state.lock();
        // Asked again under the lock: if the job has ended since all() looked, the mark has to
        // stay, or its end would go unreported.
        if (state->view.is_running()) state->view.is_untold = false;  // until its end
      }
      continue;
    }
    // Returning true marks the job as told once its line is made, for instance "- Build (job_x):
    // failed (exit code: 3)". If somebody else has told it first, no line appears.
    note_told(job->id, [&](const EndedJob& it) {
      const DaemonBackgroundJobView& view = it.view;
      if (view.cut_off) {
        cut_off += name + *view.cut_off + "\n";
      } else {
        const auto code = view.exit_code ? std::to_string(*view.exit_code) : "unknown";
        others += name + fill_in("{} (exit code: {})\n", to_word(view.status), code);
      }
      return true;
    });
  }
  if (!cut_off.empty()) {
    cut_off =
        "These background jobs were cut off before they had finished. Nothing may assume that they "
        "completed; start them again where they are needed.\n" +
        cut_off;
  }
  if (!others.empty()) {
    others =
        "The user has stopped this conversation while it waited for these background jobs. They "
        "don't wake it, and what was planned for their end is only done if he still wants it.\n" +
        others;
  }
  return cut_off + others;
}

// Also called by the destructor; a second call finds no live jobs. The shield lets it finish when
// the calling task is cancelled. Jobs that are cut off here are saved as untold with their reason,
// so a later process can still tell of them.
void BackgroundJobs::close() {
  const CancelShield shield;
  closed_ = true;
  wake_ups_.close();
  std::vector<LiveJob> jobs;
  for (const auto live = live_.lock(); const auto& [id, job] : *live) jobs.push_back(job);
  cut_off(jobs, "Brask was closed");
}

}  // namespace brask
