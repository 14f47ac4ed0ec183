/* What both test adapters share: a log of their calls, and options of their commands.
 *
 * The log is the file that the variable ADAPTER_LOG names; each call adds a line. Options stand in the command, each
 * with its value behind a blank:
 *
 *     -read FILE    a Get gives the file's content; in bursts, a line of it each time
 *     -write FILE   a Put adds its data to the file; with a transaction, once that is committed
 *     -server NAME  cards with the same name may share a connection
 *     -fail CODE    Get and Put answer the code
 *     -crash 1      Get and Put use a pointer that leads nowhere
 */
#pragma once

#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define OPTION_SIZE 1024

static inline void Log(const char* format, ...) __attribute__((format(printf, 1, 2)));
static inline void Log(const char* format, ...) {
    const char* path = getenv("ADAPTER_LOG");
    FILE* log = path ? fopen(path, "a") : NULL;
    if (!log) return;
    va_list arguments;
    va_start(arguments, format);
    vfprintf(log, format, arguments);
    va_end(arguments);
    fputc('\n', log);
    fclose(log); /* writes the line at once */
}

/* 1 when the option is there. */
static inline int GetOption(const char* command, const char* name, char value[OPTION_SIZE]) {
    char text[OPTION_SIZE * 2];
    value[0] = '\0';
    snprintf(text, sizeof text, " %s", command ? command : "");
    char key[64];
    snprintf(key, sizeof key, " -%s ", name);
    const char* found = strstr(text, key);
    if (!found) return 0;
    sscanf(found + strlen(key), "%1023s", value);
    return 1;
}

static inline int FailureOf(const char* command) {
    char value[OPTION_SIZE];
    if (GetOption(command, "crash", value)) *(volatile int*)strtoul(value, NULL, 10) = 0;
    return GetOption(command, "fail", value) ? atoi(value) : 0;
}

/* The file's content from *position on, or its next line, which moves *position. *size 0: no more. The caller frees. */
static inline char* ReadData(const char* command, int isLine, long* position, int* size) {
    char path[OPTION_SIZE];
    *size = 0;
    FILE* file = GetOption(command, "read", path) ? fopen(path, "rb") : NULL;
    if (!file) return NULL;
    fseek(file, 0, SEEK_END);
    const long end = ftell(file);
    fseek(file, *position, SEEK_SET);
    char* data = (char*)calloc(1, (size_t)(end - *position) + 1);
    for (int c; data && (c = fgetc(file)) != EOF;) {
        data[(*size)++] = (char)c;
        if (isLine && c == '\n') break;
    }
    fclose(file);
    *position += *size;
    return data;
}

static inline int AppendData(const char* command, const void* data, size_t size) {
    char path[OPTION_SIZE];
    FILE* file = GetOption(command, "write", path) ? fopen(path, "ab") : NULL;
    if (!file) return -15;
    const size_t written = fwrite(data, 1, size, file);
    return fclose(file) == 0 && written == size ? 0 : -15;
}
