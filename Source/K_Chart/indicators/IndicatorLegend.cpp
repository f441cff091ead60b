#include "K_Chart/indicators/IndicatorLegend.h"

#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/indicators/IndicatorTexts.h"
#include "constants/Formulas.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int gap = 10;
}

LegendText makeLegendText (const juce::String& text, juce::Colour colour)
{
    static const juce::Font font = makeYaHeiFont (15.0f);
    const TextRun run (text, font, std::numeric_limits<float>::max());
    return { text, colour, (int) std::ceil (run.getWidth()) + gap, run };
}

// The values of an indicator's lines, each in the colour of its line: "DIFF:0.12". If the indicator has no figures for the chart: "DIFF:--".
std::vector<LegendText> makeLegendValues (const CFormula_Data& data, bool hasFigures)
{
    std::vector<LegendText> texts;
    for (const auto& [name, value, colour, decimals] : data.getLegend())
    {
        const double shownValue = hasFigures ? value : invalidValue;
        texts.push_back (makeLegendText (formatIndicatorValue (*data.getFormula(), name, shownValue, decimals), colour));
    }
    return texts;
}

// Draws texts side by side, and returns the x at which further texts may begin.
// It stops at the first text that doesn't fit as a whole, because half a number would read as another number.
int drawLegendTexts (juce::Graphics& g, const std::vector<LegendText>& texts, juce::Rectangle<int> area)
{
    for (const auto& text : texts)
    {
        const int widthWithoutGap = text.widthWithGap - gap;
        const bool fits = widthWithoutGap <= area.getWidth();

        // The right edge as the result leaves no room for further texts.
        if (! fits)
            return area.getRight();

        g.setColour (text.colour);
        const auto placeOfText = area.removeFromLeft (text.widthWithGap);
        text.run.draw (g, placeOfText.toFloat(), juce::Justification::centredLeft);
    }
    return area.getX();
}

CLegend::CLegend (const CFormula_Data& shown) : data (shown) { setInterceptsMouseClicks (false, false); }

// Makes the title of an indicator's pane: "MACD(12.00,26.00,9.00)  DIFF:0.12 ...". Trading systems and selections have only their name there.
void CLegend::update()
{
    repaint();
    texts.clear();
    const auto formula = data.getFormula();
    if (formula == nullptr)
        return;

    const juce::String name (formula->getName());
    if (formula->formulaType == formula_types::trading)
        texts = { makeLegendText (name, juce::Colours::yellow) };
    else if (formula->formulaType == formula_types::selection)
        texts = { makeLegendText (name, juce::Colours::yellowgreen) };
    else
    {
        constexpr int decimalsOfParameters = 2;
        const auto nameWithParameters = formatIndicatorTitle (*formula, decimalsOfParameters);
        const bool hasFigures = getIndicatorNotice (data).isEmpty();             // else a notice in the pane says why there are none
        texts = makeLegendValues (data, hasFigures);
        texts.insert (texts.begin(), makeLegendText (nameWithParameters, getSkinColour (skin::kline::legendCaption)));
    }
}

void CLegend::paint (juce::Graphics& g) { drawLegendTexts (g, texts, getLocalBounds()); }
