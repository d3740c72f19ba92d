/*
 * Gathers bytes from a file without blocking and hands them out one line per call, keeping
 * whatever follows for later calls.
 */
#include "platform/line_input.h"

#include <poll.h>
#include <unistd.h>

EZLineState CZLineInput::Read(std::string* line) {
    size_t end = m_arrived.find('\n');
    while (end == m_arrived.npos && !m_ended) {
        pollfd file = {m_file, POLLIN, 0};
        if (poll(&file, 1, 0) <= 0) return kZLineAwaited;
        char bytes[4096];
        const ssize_t count = read(m_file, bytes, sizeof bytes);
        m_ended = count <= 0;
        if (m_ended) break;
        const size_t start = m_arrived.size();
        m_arrived.append(bytes, size_t(count));
        // The earlier bytes held no newline, so only the new ones are searched.
        end = m_arrived.find('\n', start);
    }

    // The last line may lack its end.
    if (m_arrived.empty()) return kZLineEnd;
    *line = m_arrived.substr(0, end);
    m_arrived.erase(0, end == m_arrived.npos ? end : end + 1);
    return kZLineRead;
}
