/*
 * Turns the argument list into the settings that the program and its page run with.
 * ReadHostOptions passes each option that getopt finds to ReadOption, then takes what is left as
 * the scene, which FindScene turns into a checked address. Rules that span several options, such
 * as whether a scene is needed or a window opens, wait until the loop is over, because they depend
 * on the full set. Errors go through Refuse, whose false travels straight up, so the settings may
 * be partly filled after a failure.
 */
#include "host/options.h"

#include <cctype>
#include <cstdio>
#include <filesystem>
#include <unistd.h>

#include "entity/media_url.h"
#include "platform/url.h"

// The size and the waiting time named here repeat the defaults of CZPageSettings and
// CZHostOptions, and the statuses repeat EZExitStatus, so they have to be changed together.
const char kZHostUsage[] =
    "host [OPTION]... [SCENE]\n"
    "Shows a scene as a page would. SCENE is a path, or a file, http or https address, and ends in .tks.\n"
    "\n"
    "  -o FILE        wait for the scene, save what the control paints as PNG, end\n"
    "  -c FILE        run the commands of FILE (\"-\": standard input), end\n"
    "  -p NAME=VALUE  a param element of the page; may repeat\n"
    "  -s WxH         size in pixels, 640x480\n"
    "  -w             a window on the screen; the default without -o and -c\n"
    "  -n             a page without an HTML window: scripts arrive as events\n"
    "  -t SECONDS     longest wait, 30\n"
    "\n"
    "Ends with 0 when all went well, 1 when something failed, 2 for a wrong call,\n"
    "and 3 when there was too little time for a picture.\n";

namespace {

std::string ToFileAddress(const std::string& path) {
    // Characters that have a meaning in addresses are escaped.
    std::string address = "file://";
    for (const char c : std::filesystem::absolute(path).lexically_normal().string()) {
        if (isalnum(uint8_t(c)) || std::string_view("/-._~").find(c) != std::string_view::npos) {
            address += c;
        } else {
            char escaped[4];
            // Without the cast, a negative char would be widened and print as eight digits, too
            // many for the buffer of a percent sign, two digits and the end mark.
            snprintf(escaped, sizeof escaped, "%%%02X", uint8_t(c));
            address += escaped;
        }
    }
    return address;
}

bool Refuse(const std::string& message) {
    fprintf(stderr, "host: %s; --help tells more\n", message.c_str());
    return false;
}

bool ReadOption(int option, const std::string& value, CZHostOptions* options) {
    CZPageSettings& page = options->page;
    char rest = 0;
    switch (option) {
        case 'o':
            options->pictureFile = value;
            return true;
        case 'c':
            options->commandFile = value;
            return true;
        case 'p': {
            // The first equals sign splits, so "A=B=C" gives A the value "B=C". "A=" sets an empty
            // value, and "=B" is refused.
            const size_t equals = value.find('=');
            if (equals == value.npos || equals == 0) return Refuse("-p takes NAME=VALUE");
            page.values[value.substr(0, equals)] = value.substr(equals + 1);
            return true;
        }
        case 's':
            // The extra %c catches trailing text: "640x480" reads two items, "640x480p" three and
            // "640" one.
            if (sscanf(value.c_str(), "%dx%d%c", &page.width, &page.height, &rest) != 2 || page.width < 1 ||
                page.height < 1 || page.width > 8192 || page.height > 8192) {
                return Refuse("-s takes a width and a height from 1 to 8192, like 640x480");
            }
            return true;
        case 'w':
            options->onScreen = true;
            return true;
        case 'n':
            page.browser.hasHtmlWindow = false;
            return true;
        case 't':
            // The negated comparison also refuses "nan", which sscanf reads as a number but which
            // is not >= 0.
            if (sscanf(value.c_str(), "%lf%c", &options->longestWait, &rest) != 1 ||
                !(options->longestWait >= 0)) {
                return Refuse("-t takes a number of seconds");
            }
            return true;
        // The colon at the start of the option string makes getopt return ':' for a missing value
        // instead of '?'.
        case ':':
            return Refuse(std::string("-") + char(optopt) + " lacks its value");
    }
    return Refuse(std::string("there is no option -") + char(optopt));
}

// Finds the scene's address.
bool FindScene(const std::string& scene, std::string* address) {
    if (scene.empty()) return Refuse("the scene has no name");
    const bool isAddress = UrlIsA(scene.c_str());
    if (!isAddress && !std::filesystem::exists(scene)) return Refuse("there is no file " + scene);
    *address = isAddress ? EscapeAddress(scene) : ToFileAddress(scene);
    if (ZIsValidMediaUrl(address->c_str(), kZMediaSceneStream)) return true;
    return Refuse(scene + " is no scene: " +
                  (isAddress ? "an address begins with file, http or https and ends in .tks"
                             : "its name has to end in .tks"));
}

}  // namespace

bool ReadHostOptions(int count, char** arguments, CZHostOptions* options) {
    CZPageParams& values = options->page.values;
    // Silences getopt's own messages, so that Refuse writes the only one. Resetting optind starts
    // the scan at the first argument again.
    opterr = 0;
    optind = 1;
    for (int option; (option = getopt(count, arguments, ":o:c:p:s:wnt:")) != -1;) {
        // Name an unknown long option in full, though only its second dash has been read.
        if (option == '?' && optopt == '-' && optind < count &&
            std::string_view(arguments[optind]).starts_with("--"))
            return Refuse(std::string("there is no option ") + arguments[optind]);
        if (!ReadOption(option, optarg ? optarg : "", options)) return false;
    }
    if (count - optind > 1) return Refuse("one scene at a time");
    const bool namesScene = optind < count || values.contains("UniverseURL") || values.contains("Src");
    if (!namesScene && options->commandFile.empty()) return Refuse("no scene is given");
    if (options->pictureFile.empty() && options->commandFile.empty()) options->onScreen = true;

    // Place the page in the scene's folder, so that the scene's pictures are found.
    std::string address = ToFileAddress("./");
    if (optind < count) {
        if (!FindScene(arguments[optind], &address)) return false;
        // A UniverseURL given with -p stays, since emplace doesn't replace an entry. The page's
        // folder still comes from the scene argument.
        values.emplace("UniverseURL", address);
    }
    options->page.browser.pageAddress = address.substr(0, address.rfind('/') + 1);

    // The default renderer has no extensions.
    values.emplace("HardwareAccel", "1");
    return true;
}
