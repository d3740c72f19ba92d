// While it exists, no thread can be started: its stack would be larger than the address space.
#pragma once

#include <pthread.h>

class CZNoMoreThreads {
public:
    CZNoMoreThreads() {
        pthread_getattr_default_np(&m_before);
        pthread_attr_t attributes = m_before;
        pthread_attr_setstacksize(&attributes, size_t(1) << 47);
        pthread_setattr_default_np(&attributes);
    }
    ~CZNoMoreThreads() { pthread_setattr_default_np(&m_before); }
    CZNoMoreThreads(const CZNoMoreThreads&) = delete;
    CZNoMoreThreads& operator=(const CZNoMoreThreads&) = delete;

private:
    pthread_attr_t m_before;
};
