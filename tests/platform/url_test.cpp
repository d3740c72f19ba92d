/*
 * Checks how a relative address is joined to a base, how blanks are escaped and which texts count
 * as addresses. The joining tests go through one helper, which also checks the handling of buffer
 * sizes for each pair of texts. The results are compared as whole strings.
 */
#include "platform/url.h"

#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

static std::string Combine(const char* base, const char* relative, DWORD flags = ICU_NO_ENCODE) {
    DWORD size = 0;
    EXPECT_EQ(InternetCombineUrlA(base, relative, nullptr, &size, flags), ERROR_INSUFFICIENT_BUFFER);
    std::string text(size, 'x');
    DWORD tooSmall = size - 1;
    EXPECT_EQ(InternetCombineUrlA(base, relative, text.data(), &tooSmall, flags), ERROR_INSUFFICIENT_BUFFER);
    EXPECT_EQ(InternetCombineUrlA(base, relative, text.data(), &size, flags), ERROR_SUCCESS);
    EXPECT_EQ(size, text.size() - 1);
    text.resize(size);
    return text;
}

TEST(Url, CombinesAddresses) {
    const char* http = "http://a/b/c/d;p?q";
    const char* drive = "file:///C|/data/scene.tks";
    // A relative address replaces the last part of the base path and drops the query, unless it's
    // empty or starts with "?". Surplus ".." steps stop at the root or the drive. Backslashes
    // become slashes, though not behind "?" in an http address. In file addresses, "#" and "?"
    // belong to the name.
    const struct {
        const char *base, *relative, *expected;
    } cases[] = {
        {http, "g", "http://a/b/c/g"},
        {http, "./g", "http://a/b/c/g"},
        {http, "g/", "http://a/b/c/g/"},
        {http, "/g", "http://a/g"},
        {http, "//g", "http://g"},
        {http, "?y", "http://a/b/c/d;p?y"},
        {http, "g?y#s", "http://a/b/c/g?y#s"},
        {http, "", "http://a/b/c/d;p?q"},
        {http, ".", "http://a/b/c/"},
        {http, "..", "http://a/b/"},
        {http, "../g", "http://a/b/g"},
        {http, "../../../../g", "http://a/g"},
        {http, "/./g/../h", "http://a/h"},
        {http, "g..", "http://a/b/c/g.."},
        {http, "https://x/y/../z", "https://x/z"},
        {http, "mailto:someone@x", "mailto:someone@x"},
        {"http://a", "g", "http://a/g"},
        {"HTTP://a/b", "img\\c.jpg?p=1\\2", "http://a/img/c.jpg?p=1\\2"},
        {drive, "maps/a#1?.jpg", "file:///C|/data/maps/a#1?.jpg"},
        {http, "file://localhost/data/a.tks", "file:///data/a.tks"},
        {drive, "../../../a.jpg", "file:///C|/a.jpg"},
        {drive, "/a.jpg", "file:///C|/a.jpg"},
        {drive, "D:\\x\\a.jpg", "file:///D|/x/a.jpg"},
        {drive, "\\\\server\\share\\a.jpg", "file://server/share/a.jpg"},
        {"file://C|/x/y", "a.jpg", "file:///C|/x/a.jpg"},
        {"/home/me/", "a.tks", "file:///home/me/a.tks"},
        {"C:\\data\\", "a.tks", "file:///C|/data/a.tks"},
        {"", "img/a b.jpg", "img/a b.jpg"},
        {" http://a/b\n", "\t c d ", "http://a/c d"},
        {"", " http://a/b ", "http://a/b"},
        {http, "  ", http},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Combine(c.base, c.relative), c.expected) << c.base << " + " << c.relative;
    }
}

TEST(Url, EscapesBlanksUnlessToldNotTo) {
    EXPECT_EQ(Combine("http://a/b c/", "d e"), "http://a/b c/d e");
    // Escaping makes the text longer, 20 characters instead of 16, and the size asked for first
    // must already include that.
    EXPECT_EQ(Combine("http://a/b c/", "d e", 0), "http://a/b%20c/d%20e");
}

TEST(Url, TellsAddressesFromPaths) {
    for (const char* text : {"http://a", "HTTPS://a", "file:///a", "ftp://a"})
        EXPECT_TRUE(UrlIsA(text)) << text;
    // A colon alone isn't enough, as a drive letter, a path and a script show.
    for (const char* text : {"", "a.jpg", "C:\\a.jpg", "/a:b", "javascript:x()"})
        EXPECT_FALSE(UrlIsA(text)) << text;
}
