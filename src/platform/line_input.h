// Reads lines as they are typed, or written by another program.
#pragma once

#include <string>

enum EZLineState { kZLineRead, kZLineAwaited, kZLineEnd };

class CZLineInput {
public:
    // Reads an open file, such as standard input, without closing it.
    explicit CZLineInput(int file) : m_file(file) {}

    // Reads the next line, without its end, if it is complete. Never waits.
    EZLineState Read(std::string* line);

private:
    const int m_file;
    std::string m_arrived;
    bool m_ended = false;
};

constexpr int kZStandardInput = 0;
