/* To be loaded in front of other libraries (LD_PRELOAD): tells in which order a process's data reach the disk. The file
 * that FLUSH_LOG names gets a line "flush NAME" or "rename OLD NEW" for each. The flush whose number is FLUSH_FAILS
 * fails as on a full disk. */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

enum { kPathSize = 4096 };

static const char* NameOf(const char* path) {
    const char* slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

static void Log(const char* what, const char* first, const char* second) {
    const char* path = getenv("FLUSH_LOG");
    const int log = path ? open(path, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644) : -1;
    if (log < 0) return;
    dprintf(log, "%s %s%s%s\n", what, NameOf(first), *second ? " " : "", NameOf(second));
    close(log);
}

int fdatasync(int file) {
    static int (*next)(int);
    if (!next) *(void**)&next = dlsym(RTLD_NEXT, "fdatasync");
    char link[64], path[kPathSize];
    snprintf(link, sizeof link, "/proc/self/fd/%d", file);
    const ssize_t length = readlink(link, path, sizeof path - 1);
    path[length > 0 ? length : 0] = '\0';
    Log("flush", path, "");
    static int count;
    const char* fails = getenv("FLUSH_FAILS");
    if (fails && ++count == atoi(fails)) {
        errno = ENOSPC;
        return -1;
    }
    return next(file);
}

int rename(const char* from, const char* to) {
    static int (*next)(const char*, const char*);
    if (!next) *(void**)&next = dlsym(RTLD_NEXT, "rename");
    Log("rename", from, to);
    return next(from, to);
}
