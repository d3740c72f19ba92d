/*
 * Drops one reference; the last one calls OnLastRelease while the object is still whole.
 */
#include "core/ref_counted.h"

int CZRefCounted::Release() {
    if (m_count > 0) m_count--;
    if (m_count > 0) return m_count;
    OnLastRelease();
    delete this;
    return 0;
}
