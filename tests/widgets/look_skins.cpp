#include "look_support.h"

#include <regex>

#include "widgets/LookAndFeels.h"
#include "widgets/SkinColours.h"

namespace
{
// The colour ids in a source text: 0xa0000002, 0xa1010c04 ..., and the seven- or eight-digit ones of buttons, 0x0a000010.
std::set<uint32_t> findColourIds (const std::string& text)
{
    static const std::regex pattern ("0x(0?a0000[0-9a-f]{2}|a[0-5]0[01][0-9a-f]{4})\\b", std::regex::icase);
    std::set<uint32_t> ids;
    for (std::sregex_iterator match (text.begin(), text.end(), pattern), end; match != end; ++match)
        ids.insert ((uint32_t) std::stoul ((*match)[1], nullptr, 16));
    return ids;
}

using LookSkins = LookTest;
}

TEST (LookColours, EveryIdOfTheSourcesHasAValueInBothSkins)
{
    std::set<uint32_t> known;
    for (auto& colour : getSkinColours())
        EXPECT_TRUE (known.insert (colour.id).second) << std::hex << colour.id << " is there twice";

    const juce::File sources (juce::File (DATA_FOLDER).getSiblingFile ("Source"));
    int used = 0;
    for (auto& file : sources.findChildFiles (juce::File::findFiles, true, "*.cpp;*.h"))
    {
        if (file.getFileNameWithoutExtension() == "SkinColours")
            continue;
        for (auto id : findColourIds (file.loadFileAsString().toStdString()))
        {
            EXPECT_TRUE (known.contains (id)) << file.getRelativePathFrom (sources) << " uses " << std::hex << id;
            ++used;
        }
    }
    EXPECT_GT (used, 50);
}

TEST_F (LookSkins, ChangeReachesOpenWindowsAndIsKept)
{
    struct Window : juce::Component
    {
        void lookAndFeelChanged() override { seen = findColour ((int) 0xa0000002); }
        juce::Colour seen;
    } window;
    juce::Component child;
    window.addAndMakeVisible (child);
    window.addToDesktop (0);

    auto* manager = CLookAndFeelMgr::getInstance();
    EXPECT_EQ (manager->getStyle(), Skin::black);
    manager->setStyle (Skin::white);
    EXPECT_EQ (window.seen, juce::Colours::white);
    EXPECT_EQ (child.findColour ((int) 0xa0000010), juce::Colour (0xff379637));
    EXPECT_EQ (getSkinColour (0xa0000010), juce::Colour (0xff379637));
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
