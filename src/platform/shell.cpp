#include "platform/shell.h"

#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <spawn.h>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <system_error>
#include <thread>
#include <unistd.h>

#include "platform/files.h"
#include "platform/url.h"

// This program's folder in the user's cache folder. Empty when none can be written to.
static std::string MakeUserCacheFolder() {
    const char* cache = getenv("XDG_CACHE_HOME");
    const char* home = getenv("HOME");
    std::string path;
    if (cache && *cache == '/') {
        path = cache;
    } else if (home && *home == '/') {
        path = std::string(home) + "/.cache";
    } else {
        return {};
    }
    path += "/viewer3d";
    std::error_code error;
    std::filesystem::create_directories(path, error);
    const bool isUsable = !error && path.size() < MAX_PATH && access(path.c_str(), W_OK | X_OK) == 0;
    return isUsable ? path : std::string();
}

// A folder in the system's temporary folder. Everybody may write there, so it must belong to the user and be
// closed to all others.
static std::string MakePrivateFolder() {
    std::error_code error;
    std::string path = std::filesystem::temp_directory_path(error).string();
    if (error) return {};
    path += "/viewer3d-" + std::to_string(geteuid());
    mkdir(path.c_str(), S_IRWXU);
    struct stat status;
    const bool isPrivate = lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
                           status.st_uid == geteuid() && (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
    return isPrivate && path.size() < MAX_PATH ? path : std::string();
}

BOOL SHGetSpecialFolderPathA(char* path, int folder) {
    if (folder != CSIDL_INTERNET_CACHE) return false;
    std::string text = MakeUserCacheFolder();
    if (text.empty()) text = MakePrivateFolder();  // services have no home
    if (text.empty()) return false;
    memcpy(path, text.c_str(), text.size() + 1);
    return true;
}

bool ShellExecuteA(const char* verb, const char* address) {
    if (!verb || strcmp(verb, "open") != 0 || !address) return false;
    if (!IsNetworkAddress(address) && GetScheme(address) != "mailto") return false;

    // Start it without a shell, and without access to this program's input and output.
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

    // Wait for its end in another thread, so that it doesn't remain as a zombie.
    try {
        std::thread([process] { waitpid(process, nullptr, 0); }).detach();
    } catch (const std::system_error&) {
        // There are too many threads, so it remains until this program ends.
    }
    return true;
}
