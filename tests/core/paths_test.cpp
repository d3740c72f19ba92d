/*
 * Checks the handling of paths, file addresses and small files, and the rules that decide which
 * media addresses and script calls are accepted. The pure text functions are run over tables or
 * lists of inputs, while the tests that touch the disk use a fixture with a fresh folder for each
 * test. Several of them build on the file that the fixture creates, so its name and its five bytes
 * are part of what they expect.
 */
#include "core/paths.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

#include "core/aligned_block.h"
#include "core/engine_string.h"
#include "core/script_call.h"
#include "core/status.h"
#include "entity/media_url.h"

namespace {

using TextFunction = int (*)(const char*, CZString*);

// Returns the status and the output of a function that converts a text.
std::string Apply(TextFunction function, const char* text) {
    CZString out;
    const int status = function(text, &out);
    // On failure with no output, the text ends in the blank, as in "-81 ".
    return std::to_string(status) + " " + out.c_str();
}

// Each test has its own folder, which contains one file.
class FilesTest : public testing::Test {
protected:
    FilesTest() {
        std::string pattern = testing::TempDir() + "paths_XXXXXX";
        // mkdtemp writes the final name over the X's, so it needs a buffer that can be changed.
        m_folder = mkdtemp(pattern.data());
        // The stream is a temporary, so the file is closed and complete at the end of this
        // statement.
        std::ofstream(m_folder + "/a file.txt") << "hello";
    }
    ~FilesTest() override { std::filesystem::remove_all(m_folder); }

    std::string m_folder;
};

}  // namespace

TEST(Paths, ComeApart) {
    // GetExtension starts at the last dot of the whole path, even when that dot is in a folder's
    // name, as in "dir.x/file".
    const struct {
        const char *path, *name, *directory, *extension;
    } kCases[] = {
        {"a/b//c.txt", "c.txt", "a/b", ".txt"},
        {"C:file", "file", "C:", ""},
        {"/file", "file", "", ""},
        {"C:\\x\\y.tar.gz", "y.tar.gz", "C:\\x", ".gz"},
        {"dir.x/file", "file", "dir.x", ".x/file"},
        {"", "", "", ""},
    };
    for (const auto& c : kCases) {
        const CZString path(c.path);
        CZString directory, copy;
        ZGetDirectory(c.path, &directory);
        EXPECT_STREQ(path.GetFileName(), c.name);
        EXPECT_STREQ(path.GetExtension(), c.extension);
        EXPECT_STREQ(directory.c_str(), c.directory);
    }
    int name, extension;
    // The offsets look at the name only. Without a dot in it, the extension starts at the end of
    // the path, here 10.
    ZSplitPathOffsets("dir.x/file", &name, &extension);
    EXPECT_EQ(extension, 10);
    ZSplitPathOffsets("x/a.tar.gz", &name, &extension);
    EXPECT_EQ(name, 2);
    // The offset is that of the first dot in the name, while GetExtension takes the last one and
    // would return ".gz".
    EXPECT_EQ(extension, 3);
    CZString path;
    path.SetPathTrimmed("C:\\temp\\", false);
    EXPECT_STREQ(path.c_str(), "C:\\temp");
    // The path is both an input and the output, so joining must not clear it before reading it.
    path.JoinPath(path, "a", ".txt");
    EXPECT_STREQ(path.c_str(), "C:\\temp\\a.txt");
}

TEST(Paths, AreRelativeWithoutARootOrScheme) {
    // A single leading slash still counts as relative, and so does a scheme that isn't among the
    // known ones, such as mailto.
    for (const char* path : {"a.tks", "x/a.tks", "/a.tks", "mailto:a"})
        EXPECT_TRUE(ZIsRelativePath(path)) << path;
    for (const char* path : {"", "//host/a", "\\a", "c:a", "HTTP://x", "file:a", "https:x"})
        EXPECT_FALSE(ZIsRelativePath(path)) << path;
    EXPECT_FALSE(ZIsRelativePath(nullptr));
}

TEST_F(FilesTest, BecomeAddressesAndBack) {
    EXPECT_EQ(Apply(ZPathToFileUrl, "C:\\Data\\scene.tks"), "7 file:///C|/Data/scene.tks");
    EXPECT_EQ(Apply(ZPathToFileUrl, "\\\\server\\share\\a.jpg"), "7 file://server/share/a.jpg");
    // A text that is already an address is passed on unchanged, but with a status of its own.
    EXPECT_EQ(Apply(ZPathToFileUrl, "file://x"), "5555 file://x");
    EXPECT_EQ(Apply(ZPathToFileUrl, nullptr), "-81 ");
    // An existing folder gets a slash at its end.
    EXPECT_EQ(Apply(ZPathToFileUrl, m_folder.c_str()), "7 file:///" + m_folder + "/");

    // The way back turns the bar after the drive letter into a colon and decodes %20. The scheme
    // must be in lower case here, although ZIsRelativePath also knows it in capitals.
    EXPECT_EQ(Apply(ZFileUrlToPath, "file:///C|/My%20Files/a.jpg"), "7 C:/My Files/a.jpg");
    EXPECT_EQ(Apply(ZFileUrlToPath, "file:///home/a.gif"), "7 /home/a.gif");
    EXPECT_EQ(Apply(ZFileUrlToPath, "file://server/share/"), "7 server/share");
    EXPECT_EQ(Apply(ZFileUrlToPath, "http://x/a.jpg"), "-81 ");
    EXPECT_EQ(Apply(ZFileUrlToPath, "File:///C|/a"), "-81 ");

    // A relative address is resolved against that of the scene, and leads to the file in the scene's folder.
    CZString url, path;
    // The backslash before the scene's name must count as a separator, or the address wouldn't
    // lead into the folder. The file's size of 5 then proves that the right file was found.
    const std::string scene = m_folder + "\\scene.tks";
    EXPECT_EQ(ZCombineUrlWithPath("./x/../a file.txt", scene.c_str(), &url, true), kZDone);
    EXPECT_EQ(ZFileUrlToPath(url.c_str(), &path), kZDone);
    EXPECT_TRUE(path.FileExists()) << url.c_str();
    EXPECT_EQ(ZFileSize(path.c_str()), 5);
    EXPECT_EQ(ZCombineUrl("../b.jpg", "http://host/x/y/a.tks", &url, true), kZDone);
    EXPECT_STREQ(url.c_str(), "http://host/x/b.jpg");
    EXPECT_EQ(ZCombineUrl("a.jpg", "file:///C|/x/s.tks", &url, true), kZDone);
    EXPECT_STREQ(url.c_str(), "file:///C|/x/a.jpg");
}

TEST_F(FilesTest, AreReadWholeOrNotAtAll) {
    int size = 1;
    CZBufferPtr bytes;
    ASSERT_EQ(ZReadWholeFile((m_folder + "/a file.txt").c_str(), &size, &bytes), kZDone);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(bytes.get()), size_t(size)), "hello");
    std::ofstream(m_folder + "/empty");
    // The empty name leaves the folder itself, which can't be read as a file. The size and buffer
    // still hold the earlier success on the first pass, so a failure has to reset both.
    for (const char* name : {"/empty", "/none", ""}) {
        EXPECT_EQ(ZReadWholeFile((m_folder + name).c_str(), &size, &bytes), kZFailed) << name;
        EXPECT_EQ(bytes, nullptr);
        EXPECT_EQ(size, 0);
    }
}

TEST_F(FilesTest, AreTheSameByEveryPath) {
    const std::string file = m_folder + "/a file.txt", linked = m_folder + "/link/a file.txt";
    ASSERT_EQ(ZCreateDirectory((m_folder + "/copy").c_str()), kZDone);
    // The link leads back to the folder that contains it. Cleaning up still ends, because
    // remove_all deletes a link without following it.
    ASSERT_EQ(symlink(m_folder.c_str(), (m_folder + "/link").c_str()), 0);
    const std::string copy = m_folder + "/copy/a file.txt";
    EXPECT_EQ(ZCopyFile(file.c_str(), copy.c_str(), false), kZDone);
    EXPECT_EQ(ZCopyFile(file.c_str(), copy.c_str(), false), kZFailed);
    EXPECT_EQ(ZCopyFile(file.c_str(), copy.c_str(), true), kZDone);
    EXPECT_TRUE(ZIsSameFile(file.c_str(), linked.c_str()));
    // Equal contents don't make two files the same.
    EXPECT_FALSE(ZIsSameFile(file.c_str(), copy.c_str()));
    EXPECT_FALSE(ZIsSameFile("", ""));

    const CZString path(copy.c_str());
    EXPECT_TRUE(path.IsWritableFile());
    EXPECT_TRUE(path.RemoveFile());
    EXPECT_FALSE(path.FileExists());
}

TEST(MediaUrl, NeedsTheExtensionOfItsKind) {
    // Blanks around the text and capitals in the extension are accepted, but the scheme must be in
    // lower case. A second scheme, a tab or a character outside ASCII makes the address invalid.
    const struct {
        int kind;
        const char* text;
        bool valid;
    } kCases[] = {
        {kZMediaImage, " http://host/dir/pic.JPG ", true},
        {kZMediaImage, "file:///C|/a.png", true},
        {kZMediaImage, "HTTP://host/pic.jpg", false},
        {kZMediaImage, "pic.tif", true},
        {kZMediaImage, "pic.jp", false},
        {kZMediaImage, "pic.", false},
        {kZMediaImage, "ftp://host/pic.jpg", false},
        {kZMediaImage, "http://a/http://b/pic.jpg", false},
        {kZMediaImage, "a.b/c", false},
        {kZMediaImage, "a\tb.jpg", false},
        {kZMediaImage, "caf\xE9.jpg", false},
        {kZMediaImage, "", false},
        {kZMediaSceneStream, "a.tks", true},
        {kZMediaMovie, "a.gif", true},
        {kZMediaSound, "a.gif", false},
        {2, "a.gif", false},
    };
    for (const auto& c : kCases) EXPECT_EQ(ZIsValidMediaUrl(c.text, c.kind), c.valid) << c.text;
    // With the extension, this is 8194 characters, which is too long.
    EXPECT_FALSE(ZIsValidMediaUrl((std::string(8190, 'a') + ".jpg").c_str(), kZMediaImage));
    EXPECT_FALSE(ZIsValidMediaUrl(nullptr, kZMediaImage));
}

TEST(ScriptCall, IsOneCallWithPlainArguments) {
    // The name starts with a capital or an underscore. Arguments may be literals, dotted names,
    // sums of these, or arrays and objects of literals.
    for (const char* script : {
             "ShowPart(3);",
             " _init ( 'a' ) ",
             "Foo(\")\")",
             "Foo('it\\'s', -1.5e3, .5, window.name, true)",
             "Foo('a' + b.c + 1)",
             "Foo([1, \"x\", {\"a\": [null]}], {})",
             "Foo();",
         })
        EXPECT_TRUE(ZIsScriptCall(script)) << script;

    // An argument that could run code of its own is refused, such as a call, an assignment, an
    // index or a template. So is a second statement, even an empty one.
    for (const char* script : {
             "",           "showPart(3)",      "Show Part(3)", "ShowPart(3);;",
             "ShowPart",   "Go(1);anything()", "Go(1)(2)",     "Go(Function('x')())",
             "Go(a())",    "Go(new Foo)",      "Go(a = 1)",    "Go(a[b])",
             "Go(`${x}`)", "Go(/x/)",          "Go('a\n')",    "Go('a",
             "Go('a\\",    "Go(a++)",          "Go(1,)",       "Go(a,b",
             "Go([a])",    "Go({a(){}})",      "Go(a.)",       "Go('a')//",
         })
        EXPECT_FALSE(ZIsScriptCall(script)) << script;
    EXPECT_FALSE(ZIsScriptCall(nullptr));
    // Reading nested brackets by recursion without a limit would exhaust the stack here.
    EXPECT_FALSE(ZIsScriptCall(("Go(" + std::string(1000000, '[')).c_str()));
}

TEST(ScriptCall, HasAnyArgumentsWhenThePageHasSetIt) {
    // The arguments may be anything here, even calls, but the text must still be one call of a
    // capitalized name.
    EXPECT_TRUE(ZIsPageCallback(" Loaded ( {a: 1}, b[0], f('x') ) ; "));
    for (const char* script : {"", "Go", "Go(", "go(1)", "a.Go(1)", "Go(1) + 1", "Go(1);;"})
        EXPECT_FALSE(ZIsPageCallback(script)) << script;
}
