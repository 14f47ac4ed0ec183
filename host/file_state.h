/* A plain file as it was at one time, whatever its name: what gets that name later is another file. */
#pragma once

#include <stdint.h>

typedef struct FileState {
    uint64_t device, number; /* together they name a file as long as it exists; another may get them then */
    uint64_t size;
    int64_t created, modified; /* nanoseconds since 1970; created 0 where the file system does not know */
#ifdef __cplusplus
    bool operator==(const FileState&) const = default;
    bool IsSameFile(const FileState& other) const {
        return device == other.device && number == other.number && created == other.created;
    }
#endif
} FileState;
