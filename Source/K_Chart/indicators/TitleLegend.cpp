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
constexpr int titleOrder[] { trading, selection, indicator };
constexpr int titleGap = 15, left = 10;                  // left: like the titles of the panes below

// What stands above the candles for a formula: "BOLL(20,2)", or only the name of a selection or trading system.
juce::String makeFormulaTitle (const CFormula& formula)
{
    if (formula.formulaType == selection || formula.formulaType == trading)
        return juce::String (formula.getName());

    // The averages that come with the program need no title: each of their values tells its days, as in "MA5:10.32".
    const bool isShippedAverage = formula.getName() == "MA" && CFormulaMgr::getInstance()->hasShippedText (formula);
    constexpr int asManyDecimalsAsNeeded = 0;
    return isShippedAverage ? juce::String() : formatIndicatorTitle (formula, asManyDecimalsAsNeeded);
}
}

Title_Legend::Title_Legend()
{
    setInterceptsMouseClicks (false, true);
    learnButton.onClick = [this]
    {
        if (listener != nullptr)
            listener->learnButtonClicked();
    };
    addChildComponent (learnButton);
}

Title_Legend::~Title_Legend() = default;

void Title_Legend::setCaption (const juce::String& name)
{
    caption = name;
    resized();
}

void Title_Legend::setSubCaption (const juce::String& period)
{
    subCaption = period;
    resized();
}

void Title_Legend::setItems (const std::vector<Item>& newItems)
{
    items = newItems;
    resized();
}

//======================================================================================================================
// Shows the title of a formula over the candles, in place of the former formula of its type.
void Title_Legend::showFormulaTitle (CFormula_Data& shown)
{
    const auto formula = shown.getFormula();
    if (formula == nullptr)
        return;

    const int type = formula->formulaType == trading || formula->formulaType == selection ? formula->formulaType : indicator;
    auto& title = titles[(size_t) type];
    if (title.label == nullptr)
    {
        title.label = std::make_unique<QZLabel>();
        title.label->listener = this;
        title.label->setFont (makeYaHeiFont (15.0f));
        title.label->setJustificationType (juce::Justification::centredLeft);
        title.label->setBorderSize ({});
        addAndMakeVisible (*title.label);
    }
    title.data = &shown;
    updateLegend();
}

void Title_Legend::removeTitle (int formulaType)
{
    if (! juce::isPositiveAndBelow (formulaType, (int) titles.size()))
        return;
    titles[(size_t) formulaType] = {};
    updateLegend();
}

// An indicator that isn't made for the present security or period has no title until they suit it again.
void Title_Legend::updateLegend()
{
    for (const auto& [label, data] : titles)
        if (data != nullptr)
            label->setText (getMisfitNotice (*data).isEmpty() ? makeFormulaTitle (*data->getFormula()) : juce::String(), juce::dontSendNotification);

    valueTexts.clear();
    if (const auto& data = titles[indicator].data; data != nullptr && isIndicatorVisible && getMisfitNotice (*data).isEmpty())
        valueTexts = makeLegendValues (*data);
    resized();
}

// The user hides the indicator over the candles, or shows it again: so do its title and values.
void Title_Legend::setValuesVisible (bool visible)
{
    isIndicatorVisible = visible;
    updateLegend();
}

// The button 学指标 shows films about indicators. It stays hidden in a program without films.
void Title_Legend::setButtonVisible (bool visible)
{
    const bool hasFilms = isOffered (getFeatureWindows().showUsageFilms);
    learnButton.setVisible (visible && hasFilms);
}

// The user clicked on the close mark of a formula's title.
void Title_Legend::iconClicked (QZLabel& label)
{
    for (size_t type = 0; type < titles.size(); ++type)
        if (titles[type].label.get() == &label && listener != nullptr)
            return listener->titleClicked ((int) type);  // may delete the label
}

//======================================================================================================================
// From left to right: the security, the titles of the formulas, the values of the indicator, and other securities in the chart.
void Title_Legend::resized()
{
    captionTexts.clear();
    for (const auto& [text, colour] : { std::pair (caption, skin::kline::legendCaption), std::pair (subCaption, skin::kline::legendSubCaption) })
        if (text.isNotEmpty())
            captionTexts.push_back (makeLegendText (text, getSkinColour (colour)));
    itemTexts.clear();
    for (const auto& [text, colourId] : items)
        itemTexts.push_back (makeLegendText (text, findColour (colourId)));

    auto area = getLocalBounds().withTrimmedLeft (left);
    learnButton.setBounds (area.removeFromRight (learnButton.isVisible() ? learnButton.getPreferredWidth() : 0).withTrimmedTop (1));
    for (const auto& text : captionTexts)
        area.removeFromLeft (text.widthWithGap);
    for (const int type : titleOrder)
        if (auto* title = titles[(size_t) type].label.get())
        {
            const auto text = title->getText();
            const bool isHidden = type == indicator && ! isIndicatorVisible;     // only indicators can be hidden, no signals
            title->setVisible (text.isNotEmpty() && ! isHidden);
            if (title->isVisible())
                title->setBounds (area.removeFromLeft (getTextWidth (title->getFont(), text) + titleGap));
        }
    valuesLeft = area.getX();
    repaint();
}

void Title_Legend::paint (juce::Graphics& g)
{
    const auto area = getLocalBounds().withTrimmedLeft (left).withRight (learnButton.isVisible() ? learnButton.getX() : getWidth());
    g.reduceClipRegion (area);
    drawLegendTexts (g, captionTexts, area);
    const int endOfValues = drawLegendTexts (g, valueTexts, area.withLeft (valuesLeft));
    drawLegendTexts (g, itemTexts, area.withLeft (endOfValues));
}

void Title_Legend::lookAndFeelChanged() { updateLegend(); }
