#include "look_support.h"

#include <regex>

#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"
#include "widgets/SkinColours.h"

namespace
{
using LookSkins = LookTest;
}

TEST (LookColours, EveryNameHasOneValueInEachSkin)
{
    std::set<int> known;
    for (auto& colour : getSkinColours())
        EXPECT_TRUE (known.insert (colour.id).second) << std::hex << colour.id << " is there twice";

    const auto names = juce::File (DATA_FOLDER).getSiblingFile ("Source/widgets/SkinColourIds.h").loadFileAsString().toStdString();
    static const std::regex pattern ("constexpr int (\\w+) += \\(int\\) 0x([0-9a-f]{8})");
    int named = 0;
    for (std::sregex_iterator match (names.begin(), names.end(), pattern), end; match != end; ++match, ++named)
        EXPECT_TRUE (known.contains ((int) std::stoul ((*match)[2], nullptr, 16))) << (*match)[1];
    EXPECT_GT (named, 200);
}

TEST_F (LookSkins, ChangeReachesOpenWindowsAndIsKept)
{
    struct Window : juce::Component
    {
        void lookAndFeelChanged() override { seen = findColour (skin::window::background); }
        juce::Colour seen;
    } window;
    juce::Component child;
    window.addAndMakeVisible (child);
    window.addToDesktop (0);

    auto* manager = CLookAndFeelMgr::getInstance();
    EXPECT_EQ (manager->getStyle(), Skin::black);
    manager->setStyle (Skin::white);
    EXPECT_EQ (window.seen, juce::Colours::white);
    EXPECT_EQ (child.findColour (skin::window::fall), juce::Colour (0xff379637));
    EXPECT_EQ (getSkinColour (skin::window::fall), juce::Colour (0xff379637));
    EXPECT_EQ (manager->getStyleName(), "white");
    EXPECT_TRUE (manager->getSkinPath().endsWith ("/res/white"));
    manager->setStyle ((Skin) 7);
    EXPECT_EQ (manager->getStyle(), Skin::white);

    EXPECT_EQ ((int) juce::JSON::parse (juce::File::getCurrentWorkingDirectory().getChildFile ("UserCustom/systemStyle.json"))["style"], 1);
}

TEST_F (LookSkins, FormulaColoursAreReplacedOnlyWhenTheSkinSaysSo)
{
    auto* manager = CLookAndFeelMgr::getInstance();
    const struct { int number; uint32_t dark, light; } cases[] = {
        { 0xff0000, 0xffff2d4b, 0xffff2242 }, { 0x0000ff, 0xff65adff, 0xff0078ff }, { 0x123456, 0xff123456, 0xff123456 }
    };
    for (auto& test : cases)
    {
        manager->setStyle (Skin::black);
        EXPECT_EQ (manager->getFormulaColour (test.number), juce::Colour (test.dark));
        manager->setStyle (Skin::white);
        EXPECT_EQ (manager->getFormulaColour (test.number), juce::Colour (test.light));
    }
}
