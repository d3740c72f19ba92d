/*
 * Checks how paths in the Windows style reach the native file system, and how the file functions
 * answer there. The first test only translates texts. The fixture makes a folder for each process
 * and passes names through Path, which adds a drive and backslashes, so its calls depend on that
 * translation too.
 */
#include "platform/files.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

// A drive letter is dropped with its colon or bar, and backslashes become slashes. A drive alone
// means the root, but a name right after the colon stays relative. Null counts as an empty text.
TEST(Files, PathTextsBecomeNativePaths) {
    const struct {
        const char *text, *expected;
    } cases[] = {
        {"C:\\data\\a b.jpg", "/data/a b.jpg"},
        {"c|/data/a.jpg", "/data/a.jpg"},
        {"C:", "/"},
        {"C:a.jpg", "a.jpg"},
        {"\\", "/"},
        {"/home/a.jpg", "/home/a.jpg"},
        {"maps\\a.jpg", "maps/a.jpg"},
        {"", ""},
        {nullptr, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(NativePath(c.text), c.expected) << (c.text ? c.text : "null");
}

class FilesInFolder : public testing::Test {
protected:
    void SetUp() override {
        folder = std::filesystem::temp_directory_path() / ("files_test." + std::to_string(getpid()));
        std::filesystem::create_directory(folder);
        Write("a.txt", "first");
    }
    void TearDown() override { std::filesystem::remove_all(folder); }

    // Returns a path in the form that the engine uses.
    std::string Path(const std::string& name) const {
        std::string path = "C:" + (folder / name).string();
        std::replace(path.begin(), path.end(), '/', '\\');
        return path;
    }
    // Replaces the whole file. A failed check leaves only this helper, and the test goes on.
    void Write(const std::string& name, const char* text) {
        FILE* file = OpenFileStream(Path(name).c_str(), "wb");
        ASSERT_TRUE(file);
        fputs(text, file);
        fclose(file);
    }
    // Returns at most 100 bytes, and a text that no test writes if the file can't be opened.
    std::string Read(const std::string& name) {
        char text[100] = "";
        FILE* file = OpenFileStream(Path(name).c_str(), "rb");
        if (!file) return "(none)";
        size_t size = fread(text, 1, sizeof text, file);
        fclose(file);
        return std::string(text, size);
    }

    std::filesystem::path folder;
};

TEST_F(FilesInFolder, AreFoundCopiedAndDeleted) {
    EXPECT_TRUE(PathExists(Path("a.txt").c_str()));
    EXPECT_TRUE(IsPathReadableAndWritable(Path("a.txt").c_str()));
    EXPECT_FALSE(PathExists(Path("b.txt").c_str()));
    // The empty name gives the folder's path with a separator at its end. On Linux, fopen can open
    // a folder for reading, so the refusal has to come from an explicit check.
    EXPECT_FALSE(OpenFileStream(Path("").c_str(), "rb")) << "a folder has no bytes to read";

    // The other end of the pipe is open. Otherwise a test that opens the pipe by mistake would wait forever.
    const std::string pipe = folder / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // Opening a pipe for both reading and writing doesn't wait for a partner on Linux.
    const int end = open(pipe.c_str(), O_RDWR);
    EXPECT_FALSE(OpenFileStream(pipe.c_str(), "rb")) << "a pipe may never end";
    close(end);

    Write("b.txt", "second");
    // With true as the last argument, a target that exists makes the copy fail and keeps its
    // contents.
    EXPECT_FALSE(CopyFileA(Path("a.txt").c_str(), Path("b.txt").c_str(), true));
    EXPECT_EQ(Read("b.txt"), "second");
    EXPECT_TRUE(CopyFileA(Path("a.txt").c_str(), Path("b.txt").c_str(), false));
    EXPECT_EQ(Read("b.txt"), "first");

    EXPECT_TRUE(DeletePath(Path("b.txt").c_str()));
    EXPECT_FALSE(PathExists(Path("b.txt").c_str()));
}

TEST_F(FilesInFolder, FoldersAreToldFromFiles) {
    EXPECT_TRUE(CreateDirectoryA(Path("sub").c_str()));
    EXPECT_FALSE(CreateDirectoryA(Path("sub").c_str()));
    EXPECT_TRUE(CanEnterFolder(Path("sub").c_str()));
    EXPECT_FALSE(CanEnterFolder(Path("a.txt").c_str()));

    WIN32_FIND_DATAA found = {};
    for (auto [name, attributes] :
         {std::pair("sub", FILE_ATTRIBUTE_DIRECTORY), std::pair("a.txt", DWORD(0))}) {
        // The attributes must match exactly, so a plain file reports none at all.
        HANDLE search = FindFirstFileA(Path(name).c_str(), &found);
        ASSERT_NE(search, INVALID_HANDLE_VALUE) << name;
        EXPECT_EQ(found.dwFileAttributes, attributes) << name;
        EXPECT_TRUE(FindClose(search));
    }
    EXPECT_EQ(FindFirstFileA(Path("none").c_str(), &found), INVALID_HANDLE_VALUE);
}

TEST_F(FilesInFolder, TwoPathsCanNameOneFile) {
    // The link shares the file's identity, while the other file has only the same contents.
    // Comparing sizes or bytes would therefore not pass.
    std::filesystem::create_hard_link(folder / "a.txt", folder / "link.txt");
    Write("other.txt", "first");
    auto identify = [this](const char* name) {
        BY_HANDLE_FILE_INFORMATION information = {};
        HANDLE file = CreateFileA(Path(name).c_str());
        EXPECT_NE(file, INVALID_HANDLE_VALUE);
        EXPECT_TRUE(GetFileInformationByHandle(file, &information));
        EXPECT_TRUE(CloseHandle(file));
        return information;
    };
    EXPECT_EQ(identify("a.txt"), identify("link.txt"));
    EXPECT_FALSE(identify("a.txt") == identify("other.txt"));
    EXPECT_EQ(CreateFileA(Path("none").c_str()), INVALID_HANDLE_VALUE);
}

// If the buffer is too small, the answer counts the terminator and the text stays as it was.
// Otherwise the answer leaves the terminator out: for "/tmp" that is 5, then 4.
TEST(Files, CurrentDirectoryTellsTheSizeItNeeds) {
    std::string expected = std::filesystem::current_path();
    char text[4096] = "x";
    EXPECT_EQ(GetCurrentDirectoryA(2, text), expected.size() + 1);
    EXPECT_STREQ(text, "x");
    EXPECT_EQ(GetCurrentDirectoryA(sizeof text, text), expected.size());
    EXPECT_EQ(text, expected);
}
