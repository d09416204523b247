#pragma once

#include <csignal>
#include <cstddef>

#include <sys/resource.h>

/// While it lives, no file grows beyond that size.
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
