// Pictures: what the tool lists is there in both skins and in its size, and the registry gives it out.
#include <sys/stat.h>

#include <gtest/gtest.h>

#include "QZ_Common/Log.h"
#include "tools/pictures/PictureList.h"
#include "widgets/Images.h"
#include "widgets/LargePictures.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
struct Cleanup : testing::Environment // the singletons can't be made again: they go after the last test
{
    void TearDown () override
    {
        Image_Mgr::deleteInstance();
        CLookAndFeelMgr::deleteInstance();
    }
};
const auto* const cleanup = testing::AddGlobalTestEnvironment (new Cleanup);

struct Pictures : testing::Test
{
    static void SetUpTestSuite ()
    {
        const auto here = juce::File::getCurrentWorkingDirectory();
        ASSERT_TRUE (juce::File (DATA_FOLDER "/res").copyDirectoryTo (here.getChildFile ("res")));
    }

    void SetUp () override { useSkin (Skin::black); }
    void TearDown () override { useSkin (Skin::black); }

    static void useSkin (Skin skin)
    {
        CLookAndFeelMgr::getInstance()->setStyle (skin);
        Image_Mgr::getInstance()->reload();
    }

    static std::vector<juce::Image> get (int id) { return Image_Mgr::getInstance()->getImages (id); }

    static bool showsSomething (const juce::Image& image)
    {
        for (int y = 0; y < image.getHeight(); ++y)
            for (int x = 0; x < image.getWidth(); ++x)
                if (image.getPixelAt (x, y).getAlpha() > 100)
                    return true;
        return false;
    }

    static void check (const juce::Image& image, const PictureSize& listed, int scale = 1)
    {
        EXPECT_EQ (image.getWidth(), listed.width * scale) << listed.file;
        EXPECT_EQ (image.getHeight(), listed.height * scale) << listed.file;
        EXPECT_TRUE (showsSomething (image)) << listed.file;
    }
};
}

TEST_F (Pictures, AreThereInBothSkinsInTheirSizes)
{
    const juce::File res (DATA_FOLDER "/res");
    for (const auto& listed : namedPictures)
        for (const auto* folder : { ".", "white" })
            check (juce::ImageFileFormat::loadFrom (res.getChildFile (folder).getChildFile (juce::String (listed.file) + ".png")),
                   listed);

    for (const auto skin : { Skin::black, Skin::white })
    {
        useSkin (skin);
        for (const auto& listed : numberedPictures)
            check (getEmbeddedImage (juce::String (listed.file).getIntValue()), listed);
    }
    EXPECT_FALSE (getEmbeddedImage (29).isValid());
}

TEST_F (Pictures, AreThereForLargeScreens)
{
    for (const auto skin : { Skin::black, Skin::white })
    {
        useSkin (skin);
        for (const auto& listed : namedPictures)
            check (getDoubleSizeCopy (loadImageFile (listed.file)), listed, 2);
        for (const auto& listed : numberedPictures)
            check (getDoubleSizeCopy (getEmbeddedImage (juce::String (listed.file).getIntValue())), listed, 2);
    }
}

TEST_F (Pictures, AreGivenOutByIdWithTheirStates)
{
    const std::set<int> unused{ 5, 6, 7, 8, 11, 12, 13, 14, 15, 16, 45, 46, 52, 68, 74, 77, 81, 82, 88, 114, 115, 116, 117, 118 };
    for (int id = 0; id <= 130; ++id)
    {
        const bool known = id == 4 || id == 9 || id == 10 || (id >= 17 && id <= 25) || (id >= 38 && id <= 124);
        EXPECT_EQ (get (id).size(), known && ! unused.contains (id) ? 3u : 0u) << id;
    }

    const struct
    {
        int id;
        const char* states[3];
    } cases[]{
        { 9, { "main_logo_system_menu", "main_logo_system_menu", "main_logo_system_menu" } },
        { 19, { "system_menu_maximize_reduce_normal", "system_menu_maximize_reduce", "system_menu_maximize_reduce" } },
        { 49, { "check_off", "check_hover", "check_on" } },
        { 60, { "switch_on", "switch_off", "switch_over" } },
        { 63, { "always_on_top_normal", "always_on_top", "always_on_top_on" } },
        { 102, { "ninecang", "ninecang", "ninecang" } },
    };
    for (const auto& expected : cases)
        for (size_t state = 0; state < 3; ++state)
            EXPECT_EQ (get (expected.id)[state], loadImageFile (expected.states[state]))
                << expected.id; // decoded once: the same pixels
}

TEST_F (Pictures, FollowTheSkin)
{
    const auto here = juce::File::getCurrentWorkingDirectory();
    const auto darkPicture = get (57)[0];
    CLookAndFeelMgr::getInstance()->setStyle (Skin::white);
    EXPECT_NE (get (57)[0].getPixelAt (2, 10), darkPicture.getPixelAt (2, 10));

    // What the light skin lacks is taken from the dark one.
    ASSERT_TRUE (here.getChildFile ("res/date.png").copyFileTo (here.getChildFile ("res/only_dark.png")));
    EXPECT_EQ (loadImageFile ("only_dark").getPixelAt (2, 10), darkPicture.getPixelAt (2, 10));
}

TEST_F (Pictures, NamesThatLeadElsewhereGiveNothing)
{
    ASSERT_TRUE (loadImageFile ("date").isValid());
    for (const auto* name : { "", ".", "white/date", "../res/date", "white\\date", "./date", "no_such_picture" })
        EXPECT_FALSE (loadImageFile (name).isValid()) << name;
}

TEST_F (Pictures, WhatIsNoneGivesNothing)
{
    const auto folder = juce::File::getCurrentWorkingDirectory().getChildFile ("res");
    const auto pipe = folder.getChildFile ("pipe.png");
    ASSERT_EQ (::mkfifo (pipe.getFullPathName().toRawUTF8(), 0600), 0);
    EXPECT_FALSE (loadImageFile ("pipe").isValid()) << "nobody waits until something is written there";
    pipe.deleteFile();

    juce::MemoryBlock content;
    ASSERT_TRUE (folder.getChildFile ("date.png").loadFileAsData (content));
    content[content.getSize() / 2] ^= 1;
    ASSERT_TRUE (folder.getChildFile ("damaged.png").replaceWithData (content.getData(), content.getSize()));
    EXPECT_FALSE (loadImageFile ("damaged").isValid());
}

TEST_F (Pictures, AMissingOneIsLoggedOnceWithItsName)
{
    const auto logs = juce::File::getCurrentWorkingDirectory().getChildFile ("picture_logs");
    createLogger ("pictures", logs.getChildFile ("log.txt"), spdlog::level::warn);
    EXPECT_FALSE (loadImageFile ("never_drawn").isValid());
    useSkin (Skin::white);
    EXPECT_FALSE (loadImageFile ("never_drawn").isValid());

    juce::String text;
    for (const auto& log : logs.findChildFiles (juce::File::findFiles, false))
        text += log.loadFileAsString();
    EXPECT_TRUE (text.contains ("never_drawn.png"));
    EXPECT_EQ (text.indexOf ("never_drawn.png"), text.lastIndexOf ("never_drawn.png"));
}
