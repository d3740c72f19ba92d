/*
 * Splits addresses into parts, combines them and turns them back into text or into local paths.
 * InternetCombineUrlA trims its inputs and passes them to Combine, which parses both, fills the
 * relative address's gaps from the base and simplifies the path. Plain paths become file addresses
 * on the way, with drives written "C|". GetLocalPath goes the other way, from a file address to a
 * path.
 */
#include "platform/url.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>

#include "platform/address.h"
#include "platform/files.h"
#include "platform/text.h"

namespace {

constexpr std::string_view kFileScheme = "file";

// An address in its parts. File addresses have no query and no fragment: "?" and "#" are
// characters of file names.
struct Address {
    std::string scheme;
    std::optional<std::string> authority;
    std::string path;
    std::optional<std::string> query;
    std::optional<std::string> fragment;

    static Address Parse(std::string_view text, bool isFile);
    std::string ToText() const;
};

// isFile counts only for a text without a scheme, which can't tell by itself whether "?" and "#"
// are marks or part of a name.
Address Address::Parse(std::string_view text, bool isFile) {
    Address address;
    address.scheme = GetScheme(text);
    if (!address.scheme.empty()) {
        text.remove_prefix(address.scheme.size() + 1);
        isFile = address.scheme == kFileScheme;
    }

    auto cut = [&text](char mark, std::optional<std::string>& part) {
        size_t at = text.find(mark);
        if (at == text.npos) return;
        part = text.substr(at + 1);
        text = text.substr(0, at);
    };
    if (!isFile) {
        // The fragment must go first, since it may contain a "?": "a?b#c?d" has the query "b" and
        // the fragment "c?d".
        cut('#', address.fragment);
        cut('?', address.query);
    }

    // Scenes may contain addresses written as paths, with backslashes.
    address.path = text;
    std::replace(address.path.begin(), address.path.end(), '\\', '/');

    if (address.path.starts_with("//")) {
        // Without a further slash, find returns npos, and the authority extends to the end of the
        // text.
        size_t end = std::min(address.path.find('/', 2), address.path.size());
        address.authority = address.path.substr(2, end - 2);
        address.path.erase(0, end);
        if (isFile && *address.authority == "localhost") address.authority = "";
        // "file://C|/x" has its drive where the host belongs.
        if (isFile && HasDrive(*address.authority)) {
            // The authority "C|" and the path "/x" become an empty authority and "/C|/x".
            address.path = "/" + *address.authority + address.path;
            address.authority = "";
        }
    }
    return address;
}

std::string Address::ToText() const {
    std::string text = scheme + ":";
    if (authority) text += "//" + *authority;
    text += path;
    if (query) text += "?" + *query;
    if (fragment) text += "#" + *fragment;
    return text;
}

// The drive at the start of a file address's path, with the slash before it.
std::string_view GetDrivePrefix(std::string_view path) {
    // For "/C|/x" this is "/C|". The result points into the argument, which must outlive it.
    return path.starts_with('/') && HasDrive(path.substr(1)) ? path.substr(0, 3) : std::string_view();
}

// Resolves "." and ".." in a path; ".." stops at the root and at a drive.
std::string RemoveDots(std::string_view path) {
    // The drive is copied first and its length becomes the root, below which nothing is erased: in
    // "/C|/a/../../b", the first ".." removes "/a", the second finds no slash from the root on,
    // and the result is "/C|/b".
    std::string out(GetDrivePrefix(path));
    path.remove_prefix(out.size());
    const size_t root = out.size();

    while (!path.empty()) {
        // Searching from 1 skips the part's own slash, so parts look like "/a" or "/..".
        size_t end = path.find('/', 1);
        std::string_view part = path.substr(0, end);
        path = end == path.npos ? std::string_view() : path.substr(end);
        if (part == "/." || part == "/..") {
            size_t last = out.rfind('/');
            if (part == "/.." && last != out.npos && last >= root) out.erase(last);
            // A dot part at the end names a folder, so the slash stays: "/a/b/.." gives "/a/".
            if (path.empty()) out += '/';
        } else {
            out += part;
        }
    }
    return out;
}

// A plain path as a file address; a relative one starts in the current directory.
std::string PathToAddress(std::string path) {
    std::replace(path.begin(), path.end(), '\\', '/');
    if (path.starts_with("//")) return "file:" + path;
    if (HasDrive(path)) {
        path[1] = '|';
        return "file:///" + path;
    }
    if (!path.starts_with('/')) {
        char folder[4096] = "";
        // A result that doesn't fit counts as no folder, and the path then starts at the root.
        if (GetCurrentDirectoryA(sizeof folder, folder) >= sizeof folder) folder[0] = 0;
        path = std::string(folder) + "/" + path;
    }
    return "file://" + path;
}

std::string Combine(const std::string& baseText, const std::string& relativeText) {
    if (baseText.empty()) return relativeText;

    // Paths with a drive or a network share are absolute.
    std::string target = relativeText;
    // This must come before parsing, which would otherwise take "C:\x" for a relative path.
    if (HasDrive(target) || target.starts_with("\\\\")) target = PathToAddress(target);
    Address base = Address::Parse(GetScheme(baseText).empty() ? PathToAddress(baseText) : baseText, false);
    // A relative address is read by the base's rules, so "a#1.png" against a file base is one file
    // name.
    Address relative = Address::Parse(target, base.scheme == kFileScheme);

    if (relative.scheme.empty()) {
        relative.scheme = base.scheme;
        if (!relative.authority) {
            relative.authority = base.authority;
            if (relative.path.empty()) {
                relative.path = base.path;
                if (!relative.query) relative.query = base.query;
            } else if (relative.path.starts_with('/')) {
                // From the root, which is that of the base's drive.
                if (base.scheme == kFileScheme && GetDrivePrefix(relative.path).empty()) {
                    relative.path.insert(0, GetDrivePrefix(base.path));
                }
            } else {
                size_t folder = base.path.rfind('/');
                relative.path.insert(0, folder == base.path.npos ? "/" : base.path.substr(0, folder + 1));
            }
        }
    } else if (!relative.authority && !relative.path.starts_with('/')) {
        // "mailto:" and similar addresses have no path to simplify.
        return relative.ToText();
    }
    relative.path = RemoveDots(relative.path);
    return relative.ToText();
}

// Makes a single pass, so decoded text isn't decoded again: "%2541" gives "%41". A "%" without two
// hex digits after it stays as it is.
std::string Unescape(const std::string& text) {
    std::string out;
    for (size_t i = 0; i < text.size(); i++) {
        bool isEscape = text[i] == '%' && i + 2 < text.size() && isxdigit((unsigned char)text[i + 1]) &&
                        isxdigit((unsigned char)text[i + 2]);
        if (isEscape) {
            out += char(strtol(text.substr(i + 1, 2).c_str(), nullptr, 16));
            i += 2;
        } else {
            out += text[i];
        }
    }
    return out;
}

}  // namespace

bool HasDrive(std::string_view text) {
    return text.size() >= 2 && isalpha((unsigned char)text[0]) && (text[1] == ':' || text[1] == '|');
}

// A colon alone doesn't make a scheme: in "a/b:c" the slash rules it out. The lower case lets
// callers compare the result directly.
std::string GetScheme(std::string_view address) {
    size_t colon = address.find(':');
    if (colon == address.npos || colon < 2 || !isalpha((unsigned char)address[0])) return {};
    std::string scheme(address.substr(0, colon));
    for (char& c : scheme) {
        if (!isalnum((unsigned char)c) && c != '+' && c != '-' && c != '.') return {};
        c = ToSmallLetter(c);
    }
    return scheme;
}

std::string GetLocalPath(const std::string& address) {
    std::string path = address;
    if (GetScheme(address) == kFileScheme) {
        Address parts = Address::Parse(address, true);
        bool isShare = parts.authority && !parts.authority->empty();
        path = (isShare ? "//" + *parts.authority : "") + parts.path;
        if (!GetDrivePrefix(path).empty()) path.erase(0, 1);
    }

    // If a file has this very name, the escapes are part of it.
    return PathExists(path.c_str()) ? path : Unescape(path);
}

// Pages and scenes are written by hand, so ignore blanks around an address.
static std::string TrimBlanks(std::string_view text) {
    constexpr char kBlanks[] = " \t\r\n\f\v";
    // For a text of blanks only, start becomes the size, which substr accepts; npos would make it
    // throw.
    const size_t start = std::min(text.find_first_not_of(kBlanks), text.size());
    return std::string(text.substr(start, text.find_last_not_of(kBlanks) + 1 - start));
}

DWORD InternetCombineUrlA(const char* base, const char* relative, char* out, DWORD* size, DWORD flags) {
    if (!relative || !size) return ERROR_INVALID_PARAMETER;
    std::string text = Combine(TrimBlanks(base ? base : ""), TrimBlanks(relative));

    if (base && *base && !(flags & ICU_NO_ENCODE)) {
        // The search goes on from the inserted "%20", which has no blank in it, so the loop ends.
        for (size_t at = 0; (at = text.find(' ', at)) != text.npos;) text.replace(at, 1, "%20");
    }

    DWORD room = *size;
    // Equal isn't enough, because of the terminator: 10 characters need room for 11.
    if (!out || room <= text.size()) {
        *size = DWORD(text.size() + 1);
        return ERROR_INSUFFICIENT_BUFFER;
    }
    memcpy(out, text.c_str(), text.size() + 1);
    *size = DWORD(text.size());
    return ERROR_SUCCESS;
}

std::string EscapeAddress(const std::string& address) {
    std::string out;
    // Unsigned, so that bytes from 0x80 on are escaped with valid indices: 0xC3 gives "%C3". "%"
    // itself passes through, which keeps existing escapes.
    for (unsigned char c : address) {
        if (c > ' ' && c < 0x7F) {
            out += char(c);
        } else {
            const char* digits = "0123456789ABCDEF";
            out += {'%', digits[c >> 4], digits[c & 15]};
        }
    }
    return out;
}

bool IsNetworkAddress(const std::string& address) {
    std::string scheme = GetScheme(address);
    return scheme == "http" || scheme == "https" || scheme == "ftp";
}

BOOL UrlIsA(const char* text) {
    // Null counts as an empty text, which has no scheme and gives false.
    const std::string address = text ? text : "";
    return IsNetworkAddress(address) || GetScheme(address) == kFileScheme;
}
