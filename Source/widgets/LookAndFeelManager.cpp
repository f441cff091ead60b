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

// The program starts with the skin that the user has chosen last, or with the dark one.
CLookAndFeelMgr::CLookAndFeelMgr()
{
    const int lastStyle = readInt (readJsonFile (getStyleFile()), "style");
    style = lastStyle == (int) Skin::white ? Skin::white : Skin::black;
    skins[(int) Skin::black] = std::make_unique<LookAndFeel_S1>();
    skins[(int) Skin::white] = std::make_unique<LookAndFeel_S2>();
    loadFormulaColours();
    translateToolkit();

    juce::Typeface::clearTypefaceCache();                // The skins choose other fonts than the toolkit has done so far.
    juce::LookAndFeel::setDefaultLookAndFeel (skins[(int) style].get());
}

CLookAndFeelMgr::~CLookAndFeelMgr()
{
    juce::LookAndFeel::setDefaultLookAndFeel (nullptr);
    clearSingletonInstance();
}

// Changes the skin of all windows, and stores it for the next start.
void CLookAndFeelMgr::setStyle (Skin skin)
{
    if (skin == style || (skin != Skin::black && skin != Skin::white))
        return;

    style = skin;
    writeJsonFile (getStyleFile(), makeObject ({ { "style", (int) style } }), { .nameForUser = "皮肤"_s });
    if (auto* images = Image_Mgr::getInstance())
        images->reload();
    juce::LookAndFeel::setDefaultLookAndFeel (skins[(int) style].get());
}

juce::String CLookAndFeelMgr::getStyleName() const { return styleNames[(int) style]; }

juce::String CLookAndFeelMgr::getSkinPath() const
{
    return platform::fileInRunFolder (style == Skin::black ? "res" : "res/white").getFullPathName();
}

// Formulas and drawn lines name their colours as RGB values. A skin may replace a colour by another one, which is easier to see on its background.
juce::Colour CLookAndFeelMgr::getFormulaColour (int number) const
{
    const auto& replacements = formulaColours[(int) style];
    const auto rgb = (uint32_t) number & 0xffffff;
    const auto replacement = replacements.find (juce::String::toHexString ((int) rgb).paddedLeft ('0', 6).toUpperCase());
    return replacement != replacements.end() ? replacement->second : juce::Colour (opaque | rgb);
}

// The file lists for each skin the colours that it replaces: { "white": { "FFFF00": "C58A00" } }.
void CLookAndFeelMgr::loadFormulaColours()
{
    const auto file = parseJson (platform::fileInRunFolder ("system/FormulaColorSet.json").loadFileAsString());
    for (size_t skin = 0; skin < std::size (styleNames); ++skin)
    {
        auto* colours = file[styleNames[skin]].getDynamicObject();
        if (colours == nullptr)
            continue;
        for (const auto& [name, value] : colours->getProperties())
            formulaColours[skin][name.toString().toUpperCase()] = juce::Colour (opaque | (uint32_t) value.toString().getHexValue32());
    }
}
