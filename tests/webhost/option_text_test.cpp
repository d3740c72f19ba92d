/*
 * Checks how an option text is split at its ampersands, how a value is found behind its prefix,
 * and how a text of numbers becomes a list of macro objects.
 */
#include "webhost/option_text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "scene/composite_object.h"
#include "scene/world.h"
#include "support/test_framework.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST(OptionText, FindsOptions) {
    EXPECT_THAT(ZSplitOptions(""), IsEmpty());
    EXPECT_THAT(ZSplitOptions("Size=1 2&&x"), ElementsAre("Size=1 2", "", "x"));
    // Case is ignored, and the result starts right behind the prefix. A text shorter than the
    // prefix gives null.
    EXPECT_STREQ(ZFindOptionValue("sIZE=1 2", "Size="), "1 2");
    EXPECT_EQ(ZFindOptionValue("Siz", "Size="), nullptr);
}

TEST(OptionText, FindsMacroObjects) {
    TestFramework framework;
    CZWorld* world = framework->CreateWorld();
    CZObject* object = framework->CreateObject(kZClassCompositeObject);
    object->SetMacroObject(true);
    framework->AddObjectToCurrentWorld(object);

    // The only macro object has number 0. Repeated numbers are listed repeatedly, while bad ones
    // just set hasInvalid, so "-1 x 0" still yields one object.
    const struct {
        const char* text;
        size_t count;
        bool hasInvalid;
    } cases[] = {{"", 0, false},   {"  ", 0, false},    {" 0  0 ", 2, false},
                 {"0 1", 1, true}, {"-1 x 0", 1, true}, {"99999999999", 0, true}};
    for (const auto& test : cases) {
        const CZMacroObjectList list = ZReadMacroObjects(test.text, world);
        EXPECT_EQ(list.objects.size(), test.count) << test.text;
        EXPECT_EQ(list.hasInvalid, test.hasInvalid) << test.text;
    }
    EXPECT_TRUE(ZReadMacroObjects("0", nullptr).hasInvalid);
}
