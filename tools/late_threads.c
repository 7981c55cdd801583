// Makes the threads of a program, and of all that it starts, late at random, so that races between
// them come out. tools/late_threads builds and preloads it. LATE is how bad the day is: 0 is a
// quiet machine, 1 a busy one, 10 absurd.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

static __thread uint64_t random_state __attribute__((tls_model("initial-exec")));
static __thread unsigned luck __attribute__((tls_model("initial-exec")));  // late calls in 10,000

static uint64_t number_below(uint64_t limit) {
  random_state ^= random_state << 13;
  random_state ^= random_state >> 7;
  random_state ^= random_state << 17;
  return random_state % limit;
}

// By the system's own calls, since those of libraries may be ours.
static void sleep_microseconds(long time) {
  const int error = errno;
  const struct timespec wait = {time / 1000000, time % 1000000 * 1000};
  syscall(SYS_clock_nanosleep, CLOCK_MONOTONIC, 0, &wait, NULL);
  errno = error;
}

// Most threads are late now and then, and some nearly always: that changes who comes first.
static void begin_thread(void) {
  const char *text = getenv("LATE");
  const unsigned late = text ? atoi(text) : 1;
  struct timespec now;
  syscall(SYS_clock_gettime, CLOCK_MONOTONIC, &now);
  random_state = now.tv_nsec ^ (uint64_t)syscall(SYS_gettid) << 32 ^ 0x9e3779b97f4a7c15;
  for (int i = 0; i < 5; ++i) number_below(2);
  const uint64_t fate = number_below(100);
  luck = late * (fate < 60 ? 20 : fate < 90 ? 100 : 600);
}

// `weight` is how much may depend on the order at this place, 10 being usual.
static void be_late(unsigned weight) {
  if (!random_state) begin_thread();
  if (number_below(10000) >= luck * weight / 10) return;
  const uint64_t fate = number_below(100);
  sleep_microseconds(fate < 70   ? 200 + number_below(3000)
                     : fate < 97 ? 3000 + number_below(30000)
                                 : 30000 + number_below(250000));
}

struct Start {
  void *(*function)(void *);
  void *argument;
};

static void *start_late(void *given) {
  const struct Start start = *(struct Start *)given;
  free(given);
  begin_thread();
  if (luck && number_below(10) < 3) sleep_microseconds(number_below(number_below(8) ? 5000 : 100000));
  return start.function(start.argument);
}

// A program may be ended before it has begun to do anything.
__attribute__((constructor)) static void start_program_late(void) {
  begin_thread();
  if (number_below(1000) < luck) sleep_microseconds(number_below(300000));
}

#define REAL(name)                                                      \
  ({                                                                    \
    static __typeof__(name) *real;                                      \
    if (!real) real = (__typeof__(name) *)dlsym(RTLD_NEXT, #name);      \
    real;                                                               \
  })

int pthread_create(pthread_t *thread, const pthread_attr_t *attributes, void *(*function)(void *),
                   void *argument) {
  struct Start *start = malloc(sizeof *start);
  if (!start) return EAGAIN;
  *start = (struct Start){function, argument};
  const int error = REAL(pthread_create)(thread, attributes, start_late, start);
  if (error) free(start);
  be_late(30);
  return error;
}

// RESULT NAME(PARAMETERS) calls the real one with ARGUMENTS, and is late before and after it.
#define LATE(result, name, before, after, parameters, arguments) \
  result name parameters {                                       \
    be_late(before);                                             \
    const result answer = REAL(name) arguments;                  \
    be_late(after);                                              \
    return answer;                                               \
  }

LATE(int, pthread_mutex_unlock, 0, 1, (pthread_mutex_t * mutex), (mutex))
LATE(ssize_t, read, 0, 10, (int file, void *into, size_t size), (file, into, size))
LATE(ssize_t, write, 10, 10, (int file, const void *from, size_t size), (file, from, size))
LATE(ssize_t, writev, 10, 10, (int file, const struct iovec *from, int count), (file, from, count))
LATE(ssize_t, recv, 0, 10, (int file, void *into, size_t size, int flags), (file, into, size, flags))
LATE(ssize_t, send, 10, 10, (int file, const void *from, size_t size, int flags),
     (file, from, size, flags))
LATE(ssize_t, recvmsg, 0, 10, (int file, struct msghdr *message, int flags), (file, message, flags))
LATE(ssize_t, sendmsg, 10, 10, (int file, const struct msghdr *message, int flags),
     (file, message, flags))
LATE(int, poll, 0, 10, (struct pollfd * files, nfds_t count, int time), (files, count, time))
LATE(int, close, 0, 3, (int file), (file))
LATE(int, rename, 10, 10, (const char *from, const char *to), (from, to))
LATE(int, unlink, 5, 5, (const char *path), (path))
LATE(pid_t, waitpid, 0, 10, (pid_t process, int *status, int options), (process, status, options))
LATE(int, kill, 20, 20, (pid_t process, int signal), (process, signal))
