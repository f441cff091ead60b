#include "K_Chart/indicators/TitleLegend.h"

#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/indicators/IndicatorTexts.h"
#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "shell/framework/FeatureWindows.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
using formula_types::indicator, formula_types::selection, formula_types::trading;
constexpr int titleGap = 15, leftMargin = 10, topOfButton = 1;

// There is room for three titles: of a trading system, a selection, and an indicator. All other formulas count as indicators.
int getTypeOfTitle (const CFormula& formula)
{
    return formula.formulaType == trading || formula.formulaType == selection ? formula.formulaType : indicator;
}

// The title of a formula above the candles: "BOLL(20,2)", or only the name of a selection or trading system.
juce::String makeFormulaTitle (const CFormula& formula)
{
    if (getTypeOfTitle (formula) != indicator)
        return juce::String (formula.getName());

    // The program's own averages need no title: their values have names such as "MA5".
    const bool isShippedAverage = formula.getName() == "MA" && CFormulaMgr::getInstance()->hasShippedText (formula);
    if (isShippedAverage)
        return {};
    constexpr int asManyDecimalsAsNeeded = 0;
    return formatIndicatorTitle (formula, asManyDecimalsAsNeeded);
}
}

// The button opens videos about indicators.
Title_Legend::Title_Legend()
{
    setInterceptsMouseClicks (false, true);
    learnButton.onClick = [this] { if (listener != nullptr) listener->learnButtonClicked(); };
    addChildComponent (learnButton);
}

Title_Legend::~Title_Legend() = default;

void Title_Legend::setCaption (const juce::String& name)                   { securityName = name; resized(); }
void Title_Legend::setSubCaption (const juce::String& period)              { periodName = period; resized(); }
void Title_Legend::setItems (const std::vector<OverlayLegend>& newItems)   { otherSecurities = newItems; resized(); }

Title_Legend::Title::Title()
{
    label.setFont (makeYaHeiFont (15.0f));
    label.setJustificationType (juce::Justification::centredLeft);
    label.setBorderSize ({});
}

// Shows the title of a formula over the candles, in place of the former formula of its type.
void Title_Legend::showFormulaTitle (CFormula_Data& shown)
{
    const auto formula = shown.getFormula();
    if (formula == nullptr)
        return;

    auto& title = titles[getTypeOfTitle (*formula)];
    title.data = &shown;
    title.label.listener = this;
    addAndMakeVisible (title.label);
    updateLegend();
}

void Title_Legend::removeTitle (int formulaType) { titles.erase (formulaType); updateLegend(); }

// Updates the line of text above the prices. It has the titles of the formulas that are drawn over the prices,
// at most one of each type, and the values of the indicator among them.
void Title_Legend::updateLegend()
{
    valueTexts.clear();
    for (auto& [type, title] : titles)
    {
        // The formula was just taken off the chart. Its title stays as it is until removeTitle() deletes it.
        if (title.data == nullptr)
            continue;

        // A formula that doesn't suit the chart has a notice about that. It isn't drawn, and gets no title.
        const bool isSuitable = getMisfitNotice (*title.data).isEmpty();
        const auto text = isSuitable ? makeFormulaTitle (*title.data->getFormula()) : juce::String();
        title.label.setText (text, juce::dontSendNotification);
        if (type == indicator && isSuitable && isIndicatorVisible)
            valueTexts = makeLegendValues (*title.data);
    }

    // Places the titles anew, as their widths may have changed.
    resized();
}

// Shows or hides the title and the values of the indicator over the candles. The user has shown or hidden the indicator itself.
void Title_Legend::setValuesVisible (bool visible) { isIndicatorVisible = visible; updateLegend(); }

// The button 学指标 shows videos about indicators. It stays hidden in a program without videos.
void Title_Legend::setButtonVisible (bool visible)
{
    const bool hasVideos = getFeatureWindows().showVideosAboutIndicators != nullptr;
    learnButton.setVisible (visible && hasVideos);
}

// The user clicked on the close mark of a formula's title.
void Title_Legend::iconClicked (QZLabel& clicked)
{
    for (const auto& [type, title] : titles)
        if (&title.label == &clicked)
            return listener->titleClicked (type);        // which may delete the title
}

// Writes the names of the security, of its period, and of the other securities in the chart, each in its colour.
void Title_Legend::writeNames()
{
    securityAndPeriod.clear();
    if (securityName.isNotEmpty())
        securityAndPeriod.push_back (makeLegendText (securityName, getSkinColour (skin::kline::legendCaption)));
    if (periodName.isNotEmpty())
        securityAndPeriod.push_back (makeLegendText (periodName, getSkinColour (skin::kline::legendSubCaption)));
    otherSecurityTexts.clear();
    for (const auto& [text, colourId] : otherSecurities)
        otherSecurityTexts.push_back (makeLegendText (text, findColour (colourId)));
}

// Places the titles of formulas to the right of the names of the security and its period, and a button at the right edge.
void Title_Legend::resized()
{
    writeNames();                                        // updates securityAndPeriod
    auto area = getLocalBounds().withTrimmedLeft (leftMargin);
    const int buttonWidth = learnButton.isVisible() ? learnButton.getPreferredWidth() : 0;
    learnButton.setBounds (area.removeFromRight (buttonWidth).withTrimmedTop (topOfButton));
    for (const auto& name : securityAndPeriod)
        area.removeFromLeft (name.widthWithGap);
    for (auto& [type, title] : titles)
    {
        const auto text = title.label.getText();
        const bool isHidden = type == indicator && ! isIndicatorVisible;         // the user can hide the indicator
        title.label.setVisible (text.isNotEmpty() && ! isHidden);
        if (title.label.isVisible())
            title.label.setBounds (area.removeFromLeft (getTextWidth (title.label.getFont(), text) + titleGap));
    }
    startOfValues = area.getX();                         // the indicator's values will be drawn to the right of the titles
    repaint();
}

// Draws the name of the security, the indicator's values, and other securities. The titles of formulas are labels, which draw themselves.
void Title_Legend::paint (juce::Graphics& g)
{
    const int right = learnButton.isVisible() ? learnButton.getX() : getWidth();
    const auto area = getLocalBounds().withTrimmedLeft (leftMargin).withRight (right);
    g.reduceClipRegion (area);
    drawLegendTexts (g, securityAndPeriod, area);
    const int endOfValues = drawLegendTexts (g, valueTexts, area.withLeft (startOfValues));
    drawLegendTexts (g, otherSecurityTexts, area.withLeft (endOfValues));
}

void Title_Legend::lookAndFeelChanged() { updateLegend(); }
