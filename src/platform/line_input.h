// Lines that somebody types or another program writes, taken as they come.
#pragma once

#include <string>

enum EZLineState { kZLineRead, kZLineAwaited, kZLineEnd };

class CZLineInput {
public:
    // Reads an open file, such as the process's standard input, and leaves it open.
    explicit CZLineInput(int file) : m_file(file) {}

    // Takes the next line, without its end, when it is there. Never waits.
    EZLineState Read(std::string* line);

private:
    const int m_file;
    std::string m_arrived;
    bool m_ended = false;
};

constexpr int kStandardInput = 0;
