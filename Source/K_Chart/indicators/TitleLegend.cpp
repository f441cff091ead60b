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

// Returns the title of a formula that is drawn over the prices: "BOLL(20,2)" for an indicator with its parameters.
// Formulas that only mark prices (selections and trading systems) have just their name as the title.
juce::String makeFormulaTitle (const CFormula& formula)
{
    if (getTypeOfTitle (formula) != indicator)
        return juce::String (formula.getName());

    // MA draws averages. Unless the user has edited it, it needs no title, as its values have names such as "MA5".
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

// Formulas draw lines over the prices of a chart, for instance, or mark days on which to buy. This
// writes the name of such a formula above the chart.
void Title_Legend::showFormulaTitle (CFormula_Data& shown)
{
    const auto formula = shown.getFormula();
    if (formula == nullptr)
        return;

    // There is one title for each type of formula. A new formula takes the place of the former one of its type.
    auto& title = titles[getTypeOfTitle (*formula)];
    title.data = &shown;

    // The label has a cross, with which the user removes the formula. The listener is told of it.
    title.label.listener = this;
    addAndMakeVisible (title.label);

    // Writes the name, and the values of the lines behind it.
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

// The line above a chart has a title for each formula that draws over the prices. The user has clicked on the cross of
// a title, to take its formula off the chart.
void Title_Legend::iconClicked (QZLabel& clicked)
{
    // The listener may delete the title, so nothing may use it after this call.
    for (const auto& [type, title] : titles)
        if (&title.label == &clicked)
            return listener->titleClicked (type);
}

// Prepares the names in the line above a chart, each in its colour: the security, how long a bar is (the period: a day,
// for instance), and other securities that the user compares with it.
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

// Lays out the line of text above the prices. From left to right, it has the name of the security (a share, for
// instance), the period of the chart, the titles of formulas, the values of the indicator, and a button.
void Title_Legend::resized()
{
    // Fills securityAndPeriod.
    writeNames();
    auto area = getLocalBounds().withTrimmedLeft (leftMargin);
    const int buttonWidth = learnButton.isVisible() ? learnButton.getPreferredWidth() : 0;
    learnButton.setBounds (area.removeFromRight (buttonWidth).withTrimmedTop (topOfButton));

    // Only leaves room for the names, which paint() draws.
    for (const auto& name : securityAndPeriod)
        area.removeFromLeft (name.widthWithGap);

    for (auto& [type, title] : titles)
    {
        // The user can hide the indicator, and its title with it.
        const auto text = title.label.getText();
        const bool isHidden = type == indicator && ! isIndicatorVisible;
        title.label.setVisible (text.isNotEmpty() && ! isHidden);
        if (title.label.isVisible())
            title.label.setBounds (area.removeFromLeft (getTextWidth (title.label.getFont(), text) + titleGap));
    }

    // The values follow the titles. paint() draws them from here on.
    startOfValues = area.getX();
    repaint();
}

// Paints the line above a chart: the name of the security, the values of an indicator, and the names of other
// securities in the chart.
void Title_Legend::paint (juce::Graphics& g)
{
    const int right = learnButton.isVisible() ? learnButton.getX() : getWidth();
    const auto area = getLocalBounds().withTrimmedLeft (leftMargin).withRight (right);
    g.reduceClipRegion (area);
    drawLegendTexts (g, securityAndPeriod, area);

    // Between the name and the values stand the titles of indicators. These are labels, which paint themselves.
    const int endOfValues = drawLegendTexts (g, valueTexts, area.withLeft (startOfValues));
    drawLegendTexts (g, otherSecurityTexts, area.withLeft (endOfValues));
}

void Title_Legend::lookAndFeelChanged() { updateLegend(); }
