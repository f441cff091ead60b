#include "widgets/LookAndFeelManager.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "platform/paths/Paths.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeels.h"
#include "widgets/ToolkitWords.h"

JUCE_IMPLEMENT_SINGLETON (CLookAndFeelMgr)

namespace
{
juce::File getStyleFile() { return platform::fileInRunFolder ("UserCustom/systemStyle.json"); }

constexpr const char* styleNames[] = { "black", "white" };
constexpr uint32_t opaque = 0xff000000;
}

// Prepares the two skins of the program, which are its dark and its light look.
// The program starts with the skin that the user has chosen last, or with the dark one.
CLookAndFeelMgr::CLookAndFeelMgr()
{
    const int lastStyle = readInt (readJsonFile (getStyleFile()), "style");
    style = lastStyle == (int) Skin::white ? Skin::white : Skin::black;
    skins[(int) Skin::black] = std::make_unique<LookAndFeel_S1>();
    skins[(int) Skin::white] = std::make_unique<LookAndFeel_S2>();

    // The formulas that draw lines on charts name the colours of these lines. Each skin may replace some by others.
    loadFormulaColours();

    // The toolkit's own words, such as those in the menus of text fields, become Chinese.
    translateToolkit();

    // The skins choose other fonts than the toolkit has done so far, so it must forget its own choice.
    juce::Typeface::clearTypefaceCache();
    juce::LookAndFeel::setDefaultLookAndFeel (skins[(int) style].get());
}

CLookAndFeelMgr::~CLookAndFeelMgr()
{
    juce::LookAndFeel::setDefaultLookAndFeel (nullptr);
    clearSingletonInstance();
}

// The program has a black and a white skin, which are sets of colours and pictures. This changes the skin of all
// windows, and stores it for the next start.
void CLookAndFeelMgr::setStyle (Skin skin)
{
    if (skin == style || (skin != Skin::black && skin != Skin::white))
        return;

    style = skin;

    // If the file can't be written, a message tells the user that it is about the skin (皮肤).
    writeJsonFile (getStyleFile(), makeObject ({ { "style", (int) style } }), { .nameForUser = "皮肤"_s });

    // The pictures of the former skin are forgotten first: when the toolkit tells the windows of the new one, they load
    // theirs again.
    if (auto* images = Image_Mgr::getInstance())
        images->reload();
    juce::LookAndFeel::setDefaultLookAndFeel (skins[(int) style].get());
}

juce::String CLookAndFeelMgr::getStyleName() const { return styleNames[(int) style]; }

juce::String CLookAndFeelMgr::getSkinPath() const
{
    return platform::fileInRunFolder (style == Skin::black ? "res" : "res/white").getFullPathName();
}

// Lines on charts, which formulas and users draw, have their colour as a number, such as 0xFFFF00 for yellow. The skin
// (the dark or light look of the program) may replace it by a colour that is easier to see on its background.
juce::Colour CLookAndFeelMgr::getFormulaColour (int number) const
{
    const auto& replacements = formulaColours[(int) style];

    // The highest byte of the number may hold an opacity, which doesn't count here.
    const auto rgb = (uint32_t) number & 0xffffff;

    // The replacements are listed by names such as "FFFF00".
    const auto name = juce::String::toHexString ((int) rgb).paddedLeft ('0', 6).toUpperCase();
    const auto replacement = replacements.find (name);
    return replacement != replacements.end() ? replacement->second : juce::Colour (opaque | rgb);
}

// Formulas draw lines in charts, and choose their colours. Some of these are hard to see on a black or a white
// background. So a file lists for each skin which colours it replaces: { "white": { "FFFF00": "C58A00" } }.
void CLookAndFeelMgr::loadFormulaColours()
{
    const auto file = parseJson (platform::fileInRunFolder ("system/FormulaColorSet.json").loadFileAsString());
    for (size_t skin = 0; skin < std::size (styleNames); ++skin)
    {
        auto* replacements = file[styleNames[skin]].getDynamicObject();
        if (replacements == nullptr)
            continue;
        for (const auto& [formerColour, newColour] : replacements->getProperties())
        {
            const auto rgb = (uint32_t) newColour.toString().getHexValue32();
            formulaColours[skin][formerColour.toString().toUpperCase()] = juce::Colour (opaque | rgb);
        }
    }
}
