#include "base/process/cage.h"

#include <fcntl.h>
#include <linux/audit.h>
#include <linux/capability.h>
#include <linux/filter.h>
#include <linux/fs.h>
#include <linux/seccomp.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <exception>
#include <system_error>
#include <vector>

#include "base/async/cancel.h"
#include "base/process/run.h"

namespace brask {

namespace {

using std::filesystem::path;

[[noreturn]] void give_up(const char* what) {
  throw std::system_error(errno, std::generic_category(), what);
}

// Landlock, as systems have it that may be newer than the headers.
constexpr long kCreateRules = 444, kAddRule = 445, kRestrict = 446;
constexpr std::uint64_t kExecute = 1 << 0, kWrite = 1 << 1, kRead = 1 << 2, kList = 1 << 3;
struct Rules {
  std::uint64_t files = 0, net = 0, scopes = 0;
};
struct [[gnu::packed]] Rule {
  std::uint64_t rights;
  std::int32_t place;
};

// Nothing below 1 without it.
long version() {
  constexpr long kAskVersion = 1;
  static const long known = ::syscall(kCreateRules, nullptr, 0, kAskVersion);
  return known;
}
bool keeps_signals_inside() { return version() >= 6; }

// All that there are for files.
std::uint64_t all_rights() {
  const int count = version() < 2 ? 13 : version() < 3 ? 14 : version() < 5 ? 15 : 16;
  return (std::uint64_t{1} << count) - 1;
}

// What looking around needs of the system. All else doesn't exist in the cage: connections, rights,
// owners, times and attributes of files, other processes, the clock, keys, namespaces, and whatever
// later systems may bring. Nor can anybody leave the group of the program: what ends that ends all.
constexpr std::uint32_t kCalls[] = {
#ifdef __x86_64__
    SYS_access, SYS_alarm, SYS_arch_prctl, SYS_creat, SYS_dup2, SYS_epoll_create, SYS_epoll_wait,
    SYS_eventfd, SYS_fork, SYS_getdents, SYS_getpgrp, SYS_getrlimit, SYS_inotify_init, SYS_link,
    SYS_lstat, SYS_mkdir, SYS_pause, SYS_pipe, SYS_poll, SYS_readlink, SYS_rename, SYS_rmdir,
    SYS_select, SYS_signalfd, SYS_stat, SYS_symlink, SYS_time, SYS_unlink, SYS_vfork,
#endif
    // Files
    SYS_chdir, SYS_close, SYS_close_range, SYS_copy_file_range, SYS_dup, SYS_dup3, SYS_faccessat,
    SYS_faccessat2, SYS_fadvise64, SYS_fallocate, SYS_fchdir, SYS_fdatasync, SYS_fgetxattr,
    SYS_flistxattr, SYS_fstat, SYS_fstatfs, SYS_fsync, SYS_ftruncate, SYS_getcwd, SYS_getdents64,
    SYS_getxattr, SYS_inotify_add_watch, SYS_inotify_init1, SYS_inotify_rm_watch, SYS_lgetxattr,
    SYS_linkat, SYS_listxattr, SYS_llistxattr, SYS_lseek, SYS_memfd_create, SYS_mkdirat,
    SYS_newfstatat, SYS_pipe2, SYS_pread64, SYS_preadv, SYS_preadv2, SYS_pwrite64, SYS_pwritev,
    SYS_pwritev2, SYS_read, SYS_readahead, SYS_readlinkat, SYS_readv, SYS_renameat, SYS_renameat2,
    SYS_sendfile, SYS_splice, SYS_statfs, SYS_statx, SYS_symlinkat, SYS_tee, SYS_umask,
    SYS_unlinkat, SYS_write, SYS_writev,
    // Memory
    SYS_brk, SYS_madvise, SYS_membarrier, SYS_mincore, SYS_mmap, SYS_mprotect, SYS_mremap,
    SYS_msync, SYS_munmap,
    // Programs and threads
    SYS_capget, SYS_execve, SYS_execveat, SYS_exit, SYS_exit_group, SYS_futex, SYS_get_robust_list,
    SYS_getcpu, SYS_getegid, SYS_geteuid, SYS_getgid, SYS_getgroups, SYS_getpgid, SYS_getpid,
    SYS_getppid, SYS_getpriority, SYS_getresgid, SYS_getresuid, SYS_getrusage, SYS_getsid,
    SYS_gettid, SYS_getuid, SYS_prctl, SYS_rseq, SYS_sched_getaffinity, SYS_sched_getparam,
    SYS_sched_getscheduler, SYS_sched_yield, SYS_set_robust_list, SYS_set_tid_address,
    SYS_setrlimit, SYS_sysinfo, SYS_times, SYS_uname, SYS_wait4, SYS_waitid,
    // Signals, time and waiting
    SYS_clock_getres, SYS_clock_gettime, SYS_clock_nanosleep, SYS_epoll_create1, SYS_epoll_ctl,
    SYS_epoll_pwait, SYS_epoll_pwait2, SYS_eventfd2, SYS_getitimer, SYS_getrandom, SYS_gettimeofday,
    SYS_nanosleep, SYS_ppoll, SYS_pselect6, SYS_restart_syscall, SYS_rt_sigaction,
    SYS_rt_sigpending, SYS_rt_sigprocmask, SYS_rt_sigreturn, SYS_rt_sigsuspend, SYS_rt_sigtimedwait,
    SYS_setitimer, SYS_sigaltstack, SYS_signalfd4, SYS_timerfd_create, SYS_timerfd_gettime,
    SYS_timerfd_settime,
    // A shell asks whether its input is a connection, and takes itself for a remote login if so.
    SYS_getpeername, SYS_getsockname, SYS_socketpair};

// They change nothing, and don't fail: whoever sets rights on what it has just made there, as Git
// LFS does, or locks what it reads, can go on. A real lock would hold up others, us as well.
constexpr std::uint32_t kIgnoredCalls[] = {
#ifdef __x86_64__
    SYS_chmod,
#endif
    SYS_flock, SYS_fchmod, SYS_fchmodat, 452 /* fchmodat2 */};

constexpr std::uint32_t refused(int error) {
  return SECCOMP_RET_ERRNO | static_cast<std::uint32_t>(error);
}
constexpr std::uint32_t kAllowed = SECCOMP_RET_ALLOW;

// Calls of which an argument says whether they only look.
struct CheckedCall {
  std::uint32_t call;
  std::uint32_t argument;  // its number
  std::uint32_t mask;      // of what counts in it
  std::vector<std::uint32_t> values;
  std::uint32_t then, otherwise;  // when it is one of these, and else
};

std::vector<CheckedCall> checked_calls() {
  constexpr std::uint32_t kAll = ~0U, kNamespaces = 0x7E020000;
  constexpr std::uint32_t kForOurParent = 0x8000;  // who would have to collect it
  // Before version 3 whoever may read a file can empty it.
  const auto open_call = [](std::uint32_t call, std::uint32_t flags) {
    return CheckedCall{
        call,
        flags,
        O_TRUNC | O_ACCMODE,
        {O_TRUNC | O_RDONLY, O_TRUNC | O_ACCMODE},  // for neither reading nor writing
        refused(EACCES),
        kAllowed};
  };
  std::vector<CheckedCall> calls = {
      open_call(SYS_openat, 2),
      {SYS_clone, 0, kNamespaces | kForOurParent, {0}, kAllowed, refused(EPERM)},
      {SYS_ioctl,
       1,
       kAll,
       {TCGETS, TIOCGWINSZ, TIOCGPGRP, FIONREAD, FIOCLEX, FIONCLEX, FIONBIO, FS_IOC_GETFLAGS},
       kAllowed,
       refused(ENOTTY)},
      // Locks, leases and signals to others are ignored as well.
      {SYS_fcntl,
       1,
       kAll,
       {F_SETLK, F_SETLKW, F_OFD_SETLK, F_OFD_SETLKW, F_SETLEASE, F_SETOWN, F_SETOWN_EX, F_SETSIG,
        F_NOTIFY},
       refused(0),
       kAllowed},
      {SYS_prlimit64, 0, kAll, {0}, kAllowed, refused(EPERM)}};  // its own
#ifdef __x86_64__
  calls.push_back(open_call(SYS_open, 1));
#endif
  return calls;
}

// The filter that the system runs before each call.
std::vector<sock_filter> make_filter() {
  std::vector<sock_filter> code;
  const auto add = [&](std::uint32_t operation, std::uint32_t value, std::uint8_t yes = 0,
                       std::uint8_t no = 0) {
    code.push_back({static_cast<std::uint16_t>(operation), yes, no, value});
  };
  const auto load = [&](std::size_t offset) {
    add(BPF_LD | BPF_W | BPF_ABS, static_cast<std::uint32_t>(offset));
  };
  const auto give = [&](std::uint32_t action) { add(BPF_RET | BPF_K, action); };
  const auto when_equal = [&](std::uint32_t value, std::uint32_t action) {
    add(BPF_JMP | BPF_JEQ | BPF_K, value, 0, 1);
    give(action);
  };
#ifdef __x86_64__
  constexpr std::uint32_t kMachine = AUDIT_ARCH_X86_64;
#else
  constexpr std::uint32_t kMachine = AUDIT_ARCH_AARCH64;
#endif
  load(offsetof(seccomp_data, arch));
  add(BPF_JMP | BPF_JEQ | BPF_K, kMachine, 1, 0);
  give(SECCOMP_RET_KILL_PROCESS);  // calls by other numbers
  load(offsetof(seccomp_data, nr));
  for (const std::uint32_t call : kCalls) when_equal(call, kAllowed);
  for (const std::uint32_t call : {SYS_kill, SYS_tkill, SYS_tgkill}) {
    when_equal(call, keeps_signals_inside() ? kAllowed : refused(EPERM));
  }
  for (const std::uint32_t call : kIgnoredCalls) when_equal(call, refused(0));
  // Whoever knows these falls back on the older ones, whose arguments can be looked at.
  constexpr std::uint32_t kClone3 = 435, kOpenat2 = 437;
  for (const std::uint32_t call : {kClone3, kOpenat2}) when_equal(call, refused(ENOSYS));
  for (const CheckedCall& it : checked_calls()) {
    const auto length = 3 + 2 * it.values.size();
    add(BPF_JMP | BPF_JEQ | BPF_K, it.call, 0, static_cast<std::uint8_t>(length));
    load(offsetof(seccomp_data, args) + sizeof(std::uint64_t) * it.argument);
    add(BPF_ALU | BPF_AND | BPF_K, it.mask);
    for (const std::uint32_t value : it.values) when_equal(value, it.then);
    give(it.otherwise);
  }
  give(refused(EPERM));
  return code;
}

const std::vector<sock_filter>& filter() {
  static const std::vector<sock_filter> code = make_filter();
  return code;
}

// Of root's rights only those to read files: others would show the memory of all processes.
bool drop_rights() {
  __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3] = {};
  if (::syscall(SYS_capget, &header, rights) != 0) return false;
  constexpr std::uint32_t kReading = 1U << CAP_DAC_OVERRIDE | 1U << CAP_DAC_READ_SEARCH;
  rights[0].effective = rights[0].permitted = rights[0].permitted & kReading;
  rights[0].inheritable = 0;
  rights[1] = {};
  return ::syscall(SYS_capset, &header, rights) == 0;
}

}  // namespace

bool Cage::exists() {
  const std::uint32_t action = SECCOMP_RET_ERRNO;
  static const bool has_filters = ::syscall(SYS_seccomp, SECCOMP_GET_ACTION_AVAIL, 0, &action) == 0;
  return has_filters && version() >= 1;
}

Cage::Cage(const std::function<Shown(const path&)>& shows, bool processes,
           const std::vector<path>& changes) {
  constexpr std::uint64_t kSignals = 1 << 1;
  const Rules rules{.files = all_rights(), .scopes = keeps_signals_inside() ? kSignals : 0};
  const std::size_t size = keeps_signals_inside() ? sizeof(Rules) : sizeof(rules.files);
  rules_ = Descriptor(static_cast<int>(::syscall(kCreateRules, &rules, size, 0)));
  if (!rules_) give_up("landlock");
  allow("/", kList);
  allow_reading("/", shows);
  allow("/dev/null", kRead | kWrite);
  // Others in /dev would tell what is on disks and in memory, and those in /proc what other
  // programs were started with.
  for (const char* file : {"/dev/zero", "/dev/full", "/dev/random", "/dev/urandom", "/proc/cpuinfo",
                           "/proc/filesystems", "/proc/loadavg", "/proc/meminfo", "/proc/stat",
                           "/proc/sys", "/proc/uptime", "/proc/version"}) {
    allow(file, kRead);
  }
  if (processes) allow("/proc", kRead);
  allow(scratch(), all_rights());
  for (const path& place : changes) allow(place, all_rights());
  filter();  // there is no memory to be had for it when somebody enters
}

// Directories in there may be deeper than we can open files. For "rm" that makes no difference.
Cage::~Cage() {
  std::error_code error;
  const std::filesystem::directory_iterator files(scratch(), error);
  if (std::ranges::none_of(files, [&](const auto& file) { return file.is_directory(error); })) {
    return;
  }
  try {
    const CancelShield shield;
    run({.program = "rm", .arguments = {"-rf", scratch()}});
  } catch (const std::exception&) {
    // What can't be removed is left to the system.
  }
}

void Cage::allow(const path& place, std::uint64_t rights) const {
  constexpr long kBelowPlace = 1;
  const Descriptor there(::open(place.c_str(), O_PATH | O_CLOEXEC | O_NOFOLLOW));
  if (!there) return;  // it has just gone
  const Rule rule{rights, there.get()};
  // Sockets and the like are in no need of one.
  if (::syscall(kAddRule, rules_.get(), kBelowPlace, &rule, 0) != 0 && errno != EBADFD) {
    give_up("landlock");
  }
}

void Cage::allow_reading(const path& directory,
                         const std::function<Shown(const path&)>& shows) const {
  std::error_code error;
  for (std::filesystem::directory_iterator at(directory, error), end; !error && at != end;
       at.increment(error)) {
    if (at->is_symlink(error) || at->path() == "/proc" || at->path() == "/dev") continue;
    const Shown shown = shows(at->path());
    if (shown == Shown::all) allow(at->path(), kRead | kExecute);
    if (shown == Shown::some) allow_reading(at->path(), shows);
  }
}

int Cage::enter() const {
  const std::vector<sock_filter>& code = filter();
  const sock_fprog program = {static_cast<unsigned short>(code.size()),
                              const_cast<sock_filter*>(code.data())};
  const bool is_in = drop_rights() && ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
                     ::syscall(kRestrict, rules_.get(), 0) == 0 &&
                     ::syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, 0, &program) == 0;
  return is_in ? 0 : errno;
}

}  // namespace brask
