#include "platform/shell.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>

// A program that stands for the browser and writes down what it was asked to open into a pipe,
// which the test can wait for.
TEST(Shell, OpensAddressesWithTheBrowser) {
    auto folder = std::filesystem::temp_directory_path() / ("shell_test." + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::string pipe = (folder / "opened").string();
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    std::ofstream(folder / "xdg-open") << "#!/bin/sh\nprintf '%s' \"$#:$1\" > '" << pipe << "'\n";
    chmod((folder / "xdg-open").c_str(), 0700);
    const std::string oldPath = getenv("PATH");
    setenv("PATH", (folder.string() + ":" + oldPath).c_str(), true);

    for (auto [address, expected] :
         {std::pair("http://a/b c;$(touch x)", "1:http://a/b%20c;$(touch%20x)"),
          std::pair("mailto:me@a?subject=a b&body=`x`", "1:mailto:me@a?subject=a%20b&body=`x`")}) {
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
