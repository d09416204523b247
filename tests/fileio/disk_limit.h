#pragma once

#include <csignal>
#include <cstddef>

#include <sys/resource.h>

/// Simulates a full disk: while this object exists, the process can only write files of up to `size` bytes.
class DiskLimit {
public:
    explicit DiskLimit(size_t size) : mSignal(std::signal(SIGXFSZ, SIG_IGN))
    {
        getrlimit(RLIMIT_FSIZE, &mOld);
        const rlimit limit = {size, mOld.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~DiskLimit()
    {
        setrlimit(RLIMIT_FSIZE, &mOld);
        std::signal(SIGXFSZ, mSignal);
    }

private:
    rlimit mOld;
    void (*mSignal)(int);
};
