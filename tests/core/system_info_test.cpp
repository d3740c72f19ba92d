#include "core/system_info.h"

#include <cstdlib>
#include <gtest/gtest.h>

#include "core/engine_string.h"
#include "platform/registry.h"
#include "platform/system_info.h"
#include "platform/window.h"

TEST(SystemInfo, TheAdapterDecidesBetweenThePipelines) {
    struct {
        const char* id;
        bool found;
        int adapterClass, device;
        bool fixed;
    } cases[] = {
        {"PCI\\VEN_10DE&DEV_0DE1&SUBSYS_00000000", true, kZAdapterNvidia, 0x0DE1, false},
        {"PCI\\VEN_1002&DEV_67DF", true, kZAdapterAmd, 0x67DF, false},
        {"PCI\\VEN_8086&DEV_0166&SUBSYS_1", true, kZAdapterOther, 0x0166, true},
        {"", false, -5, -5, true},
    };
    for (auto& c : cases) {
        SetDisplayAdapter(c.id);
        int adapterClass = -5, device = -5;
        EXPECT_EQ(ZGetDisplayAdapterIds(&adapterClass, &device), c.found) << c.id;
        EXPECT_EQ(adapterClass, c.adapterClass) << c.id;
        EXPECT_EQ(device, c.device) << c.id;
        EXPECT_EQ(ZGpuNeedsFixedPipeline(), c.fixed) << c.id;
    }
    SetDisplayAdapter(nullptr);
}

TEST(SystemInfo, HiddenWindowsStayHidden) {
    HWND window = ZCreateHiddenWindow();
    ASSERT_NE(window, nullptr);
    EXPECT_FALSE(IsWindowVisible(window));
    EXPECT_TRUE(DestroyWindow(window));
}

TEST(SystemInfo, ProcessorsAndVersion) {
    CZProcessorCounts counts;
    ASSERT_TRUE(ZGetProcessorCounts(&counts));
    EXPECT_GE(counts.packages, 1u);
    EXPECT_GE(counts.cores, counts.packages);
    EXPECT_GE(counts.logicalProcessors, counts.cores);

    OSVERSIONINFOEXA running = {};
    ASSERT_TRUE(GetVersionExA(&running));
    const unsigned major = running.dwMajorVersion, minor = running.dwMinorVersion;
    EXPECT_TRUE(ZIsWindowsVersionAtLeast(major, minor));
    EXPECT_TRUE(ZIsWindowsVersionAtLeast(major - 1, minor + 5, 9));
    EXPECT_FALSE(ZIsWindowsVersionAtLeast(major, minor + 1));
    EXPECT_TRUE(ZIsWindowsVersionAtLeast(major, minor, running.wServicePackMajor));
    EXPECT_FALSE(ZIsWindowsVersionAtLeast(major, minor, running.wServicePackMajor + 1));
    EXPECT_FALSE(ZIsWindowsVersionAtLeast(3, 51));
}

TEST(SystemInfo, RemoteSessionsAreKnownByTheirName) {
    const char* old = std::getenv("SESSIONNAME");
    const std::string saved = old ? old : "";
    setenv("SESSIONNAME", "Console", 1);
    EXPECT_FALSE(ZIsVirtualOrRemoteSession());
    setenv("SESSIONNAME", "RDP-Tcp#5", 1);
    EXPECT_TRUE(ZIsVirtualOrRemoteSession());
    if (old) {
        setenv("SESSIONNAME", saved.c_str(), 1);
    } else {
        unsetenv("SESSIONNAME");
    }
}

TEST(SystemInfo, InstalledProgramsAreFoundInTheRegistry) {
    CZString path("old");
    ZGetAppPath("NoSuchProgram", &path);
    EXPECT_STREQ(path.c_str(), "");

    HKEY key;
    RegCreateKeyExA(HKEY_LOCAL_MACHINE,
                    "Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\IExplore.exe", &key);
    RegSetValueExA(key, nullptr, "C:\\Programs\\Browser\\");
    RegCloseKey(key);
    ZGetBrowserAppPath(&path);
    EXPECT_STREQ(path.c_str(), "C:\\Programs\\Browser");
    RegDeleteTreeA(HKEY_LOCAL_MACHINE, "Software\\Microsoft");
}
