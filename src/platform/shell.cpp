#include "platform/shell.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/address.h"
#include "platform/fetch.h"
#include "platform/files.h"

BOOL SHGetSpecialFolderPathA(char* path, int folder) {
    if (folder != CSIDL_INTERNET_CACHE) return false;

    // The user's cache folder, and a folder in it for this program.
    const char* cache = getenv("XDG_CACHE_HOME");
    const char* home = getenv("HOME");
    std::string text;
    if (cache && *cache == '/') {
        text = cache;
    } else if (home && *home == '/') {
        text = std::string(home) + "/.cache";
    } else {
        return false;
    }
    text += "/viewer3d";
    if (text.size() >= MAX_PATH) return false;

    std::error_code error;
    std::filesystem::create_directories(text, error);
    if (error) return false;
    memcpy(path, text.c_str(), text.size() + 1);
    return true;
}

bool ShellExecuteA(const char* verb, const char* address) {
    if (!verb || strcmp(verb, "open") != 0 || !address) return false;
    if (!IsNetworkAddress(address) && GetScheme(address) != "mailto") return false;

    // Start it without a shell, and let it neither write into this program's output nor read
    // its input.
    std::string escaped = EscapeAddress(address);
    char program[] = "xdg-open";
    char* arguments[] = {program, escaped.data(), nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        posix_spawn_file_actions_addopen(&actions, stream, "/dev/null", O_RDWR, 0);
    }
    pid_t process = 0;
    int error = posix_spawnp(&process, program, &actions, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error) return false;

    // Wait for its end elsewhere, so that it doesn't stay behind as a dead process.
    std::thread([process] { waitpid(process, nullptr, 0); }).detach();
    return true;
}
