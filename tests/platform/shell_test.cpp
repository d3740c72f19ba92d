/*
 * Checks how addresses are handed to a browser and where the cache folder goes, using real files,
 * processes and environment variables. Both tests work in a temporary folder named after the
 * process id. They change variables such as PATH and HOME for the whole process, so they save the
 * old values first and put them back at the end.
 */
#include "platform/shell.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

#include "platform/files.h"

// A script takes the place of the browser. It writes the address that it gets into a pipe, from which the
// test reads.
TEST(Shell, OpensAddressesWithTheBrowser) {
    auto folder = std::filesystem::temp_directory_path() / ("shell_test." + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::string pipe = (folder / "opened").string();
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // The script prints the number of its arguments before the first one, so "1:" shows that the
    // address arrived whole and wasn't split at a blank. The temporary stream closes the file at
    // the end of the statement, before the script is run.
    std::ofstream(folder / "xdg-open") << "#!/bin/sh\nprintf '%s' \"$#:$1\" > '" << pipe << "'\n";
    chmod((folder / "xdg-open").c_str(), 0700);
    const std::string oldPath = getenv("PATH");
    setenv("PATH", (folder.string() + ":" + oldPath).c_str(), true);

    for (auto [address, expected] :
         {std::pair("http://a/b c;$(touch x)", "1:http://a/b%20c;$(touch%20x)"),
          std::pair("mailto:me@a?subject=a b&body=`x`", "1:mailto:me@a?subject=a%20b&body=`x`")}) {
        // Stops the test on failure, because opening the pipe for reading below blocks until a
        // script opens it for writing.
        ASSERT_TRUE(ShellExecuteA("open", address)) << address;
        std::string opened;
        std::getline(std::ifstream(pipe), opened);
        EXPECT_EQ(opened, expected);
    }

    for (const char* address : {"", "file:///etc/passwd", "/bin/sh", "javascript:x()"}) {
        EXPECT_FALSE(ShellExecuteA("open", address)) << address;
    }
    setenv("PATH", folder.c_str(), true);
    std::filesystem::remove(folder / "xdg-open");
    EXPECT_FALSE(ShellExecuteA("open", "http://a/")) << "no browser is installed";

    setenv("PATH", oldPath.c_str(), true);
    std::filesystem::remove_all(folder);
}

// Services may have no home folder, or one that they can't write to.
TEST(Shell, FindsAPlaceForItsCache) {
    const auto folder = std::filesystem::temp_directory_path() / ("cache_test." + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::string own = folder / ("viewer3d-" + std::to_string(geteuid())), file = folder / "file";
    std::ofstream(file) << "no folder";
    std::string old[3];
    const char* const names[] = {"HOME", "XDG_CACHE_HOME", "TMPDIR"};
    // An unset variable is saved as an empty text, and the loop at the end unsets it again.
    for (int i = 0; i < 3; i++) old[i] = getenv(names[i]) ? getenv(names[i]) : "";
    setenv("TMPDIR", folder.c_str(), true);

    char path[MAX_PATH] = "";
    // The three homes are a usable folder, none at all, and a plain file below which no folder can
    // be created. The last two lead to the folder in TMPDIR that carries the user's id.
    for (const std::string& home : {folder.string(), std::string(), file}) {
        setenv("XDG_CACHE_HOME", "", true);
        setenv("HOME", home.c_str(), true);
        ASSERT_TRUE(SHGetSpecialFolderPathA(path, CSIDL_INTERNET_CACHE)) << home;
        EXPECT_EQ(path, home == folder ? home + "/.cache/viewer3d" : own);
        EXPECT_TRUE(std::filesystem::is_directory(path));
    }

    // A folder that other users can access isn't used.
    chmod(own.c_str(), 0777);
    // HOME still names the plain file from the last round, so the folder in TMPDIR is the one
    // tried here.
    EXPECT_FALSE(SHGetSpecialFolderPathA(path, CSIDL_INTERNET_CACHE));
    for (int i = 0; i < 3; i++) old[i].empty() ? unsetenv(names[i]) : setenv(names[i], old[i].c_str(), true);
    std::filesystem::remove_all(folder);
}
