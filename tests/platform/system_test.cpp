// Texts, the registry and information about the machine.
#include <bit>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

#include "platform/registry.h"
#include "platform/system_info.h"
#include "platform/text.h"
#include "platform/url.h"

TEST(Text, EveryByteSurvivesTheWayToUtf16AndBack) {
    std::string bytes;
    // The bytes include 0, which is why the calls below pass a length instead of relying on a
    // terminator.
    for (int i = 0; i < 256; i++) bytes += char(i);
    std::u16string wide(256, u'x');
    ASSERT_EQ(MultiByteToWideChar(CP_THREAD_ACP, bytes.data(), 256, wide.data(), 256), 256);
    // In Latin-1 the byte 0x80 would be a control character. The euro sign shows that the code
    // page is Windows-1252, where 0xE9 has the same meaning as in Latin-1.
    EXPECT_EQ(wide[0x80], u'€');
    EXPECT_EQ(wide[0xE9], u'é');

    std::string back(256, 'x');
    ASSERT_EQ(WideCharToMultiByte(CP_THREAD_ACP, wide.data(), 256, back.data(), 256), 256);
    EXPECT_EQ(back, bytes);
}

TEST(Text, UnknownCharactersBecomeQuestionMarksAndLengthsCount) {
    char out[4] = "...";
    // Without a buffer the call only returns the number of bytes needed.
    EXPECT_EQ(WideCharToMultiByte(CP_ACP, u"aЖ", 2, nullptr, 0), 2);
    // Three characters don't fit into two bytes, and the result is 0 rather than a shortened
    // count.
    EXPECT_EQ(WideCharToMultiByte(CP_ACP, u"aЖb", 3, out, 2), 0);
    EXPECT_EQ(WideCharToMultiByte(CP_ACP, u"aЖ", 2, out, 3), 2);
    EXPECT_STREQ(out, "a?.") << "no end is written";
}

TEST(Registry, KeepsTextsUnderKeys) {
    HKEY key = nullptr, same = nullptr;
    // The keys are shared by the whole process, so the test first makes sure that nothing is left
    // from elsewhere, and deletes its own key at the end.
    ASSERT_EQ(RegOpenKeyExA(HKEY_CLASSES_ROOT, "RegistryTest", &key), ERROR_FILE_NOT_FOUND);
    // One call creates all the levels of the path.
    ASSERT_EQ(RegCreateKeyExA(HKEY_CLASSES_ROOT, "RegistryTest\\A\\B", &key), LONG(ERROR_SUCCESS));
    // A null name and an empty one both mean the default value, which is read back below with "".
    EXPECT_EQ(RegSetValueExA(key, nullptr, "default"), LONG(ERROR_SUCCESS));
    EXPECT_EQ(RegSetValueExA(key, "Name", "named"), LONG(ERROR_SUCCESS));

    ASSERT_EQ(RegOpenKeyExA(HKEY_CLASSES_ROOT, "registrytest\\a\\B", &same), LONG(ERROR_SUCCESS));
    char text[10];
    // "named" needs 6 bytes with its terminator. The failed call writes that number into size, so
    // the second call succeeds with the same variable.
    DWORD size = 3;
    EXPECT_EQ(RegQueryValueExA(same, "name", text, &size), ERROR_MORE_DATA);
    EXPECT_EQ(size, 6u);
    EXPECT_EQ(RegQueryValueExA(same, "name", text, &size), LONG(ERROR_SUCCESS));
    EXPECT_STREQ(text, "named");
    // The size was last used for "named", and "default" needs 8 bytes, so the full room is given
    // again.
    size = sizeof text;
    EXPECT_EQ(RegQueryValueExA(same, "", text, &size), LONG(ERROR_SUCCESS));
    EXPECT_STREQ(text, "default");
    EXPECT_EQ(RegQueryValueExA(same, "other", text, &size), ERROR_FILE_NOT_FOUND);

    // Deleting a key doesn't close the handles to it. Both can still be closed, but each only
    // once.
    EXPECT_EQ(RegDeleteTreeA(HKEY_CLASSES_ROOT, "RegistryTest\\A"), LONG(ERROR_SUCCESS));
    EXPECT_EQ(RegCloseKey(key), LONG(ERROR_SUCCESS));
    EXPECT_EQ(RegCloseKey(key), ERROR_INVALID_HANDLE);
    EXPECT_EQ(RegCloseKey(same), LONG(ERROR_SUCCESS));
    EXPECT_EQ(RegOpenKeyExA(HKEY_CLASSES_ROOT, "RegistryTest\\A\\B", &key), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(RegDeleteTreeA(HKEY_CLASSES_ROOT, "RegistryTest"), LONG(ERROR_SUCCESS));
}

TEST(SystemInfo, TheDisplayAdapterCanBeReplaced) {
    DISPLAY_DEVICEA device = {};
    setenv("DISPLAY_ADAPTER", "PCI\\VEN_8086&DEV_0046", true);
    ASSERT_TRUE(EnumDisplayDevicesA(0, &device));
    EXPECT_STREQ(device.DeviceID, "PCI\\VEN_8086&DEV_0046");
    EXPECT_EQ(device.StateFlags, DISPLAY_DEVICE_PRIMARY_DEVICE);
    EXPECT_FALSE(EnumDisplayDevicesA(1, &device));

    // The variable DISPLAY_ADAPTER is still set here, so this shows that the call takes precedence
    // over it.
    SetDisplayAdapter("PCI\\VEN_10DE&DEV_0DE1");
    ASSERT_TRUE(EnumDisplayDevicesA(0, &device));
    EXPECT_STREQ(device.DeviceID, "PCI\\VEN_10DE&DEV_0DE1");
    // An empty text means that there is no adapter at all, not that the variable applies again.
    SetDisplayAdapter("");
    EXPECT_FALSE(EnumDisplayDevicesA(0, &device));
    SetDisplayAdapter(nullptr);
    unsetenv("DISPLAY_ADAPTER");
}

TEST(SystemInfo, VersionsCompareByTheirFirstDifference) {
    // The question is whether the system is at least this version, and the system counts as 6.1.
    // For {5, 2, 3} the 5 decides, although 2 is more than 1. For {6, 2, 0} the first numbers are
    // equal and 2 is too high.
    EXPECT_TRUE(VerifyVersionInfoA({5, 2, 3}));
    EXPECT_TRUE(VerifyVersionInfoA({6, 1, 0}));
    EXPECT_FALSE(VerifyVersionInfoA({6, 2, 0}));
}

TEST(SystemInfo, ProcessorRecordsHoldEveryProcessorOnce) {
    DWORD size = 0;
    // The first call is meant to fail. It writes the number of bytes needed, from which the number
    // of records follows.
    ASSERT_FALSE(GetLogicalProcessorInformation(nullptr, &size));
    std::vector<SYSTEM_LOGICAL_PROCESSOR_INFORMATION> records(size / sizeof(records[0]));
    ASSERT_TRUE(GetLogicalProcessorInformation(records.data(), &size));

    int packages = 0;
    unsigned processors = 0;
    for (const auto& record : records) {
        packages += record.Relationship == RelationProcessorPackage;
        // Only the records of cores are added up, since those of packages and caches name the same
        // processors again.
        if (record.Relationship == RelationProcessorCore) processors += std::popcount(record.ProcessorMask);
    }
    EXPECT_GE(packages, 1);
    // The standard library may report 0 or fewer processors than the machine has, so only a lower
    // limit is checked.
    EXPECT_GE(processors, std::thread::hardware_concurrency());
}
