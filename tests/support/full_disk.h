// Limits the size of files while it exists, also for programs that are started meanwhile.
#pragma once

#include <csignal>
#include <sys/resource.h>

class CZFullDisk {
public:
    explicit CZFullDisk(rlim_t room) : m_signal(signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit limit = {room, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~CZFullDisk() {
        setrlimit(RLIMIT_FSIZE, &m_before);
        signal(SIGXFSZ, m_signal);
    }
    CZFullDisk(const CZFullDisk&) = delete;
    CZFullDisk& operator=(const CZFullDisk&) = delete;

private:
    rlimit m_before = {};
    void (*m_signal)(int);
};
