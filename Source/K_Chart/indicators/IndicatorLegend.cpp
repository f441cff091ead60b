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

const juce::Font& getLegendFont()
{
    static const juce::Font font = makeYaHeiFont (15.0f);
    return font;
}
}

LegendText makeLegendText (const juce::String& text, juce::Colour colour)
{
    const TextRun run (text, getLegendFont(), std::numeric_limits<float>::max());
    return { text, colour, (int) std::ceil (run.getWidth()) + gap, run };
}

// "DIFF:0.12": the values of an indicator's lines in their colours; "DIFF:--" if the indicator isn't applicable to the chart.
std::vector<LegendText> makeLegendValues (const CFormula_Data& data, bool applicable)
{
    std::vector<LegendText> texts;
    for (const auto& [name, value, colour, decimals] : data.getLegend())
    {
        const double shownValue = applicable ? value : invalidValue;
        texts.push_back (makeLegendText (formatIndicatorValue (*data.getFormula(), name, shownValue, decimals), colour));
    }
    return texts;
}

// Draws texts side by side, as many as fit as a whole. Returns the x at which the next text could stand.
int drawLegendTexts (juce::Graphics& g, const std::vector<LegendText>& texts, juce::Rectangle<int> area)
{
    for (const auto& text : texts)
    {
        const bool fits = text.width - gap <= area.getWidth();
        if (! fits)                                      // half a number would read as another number
            return area.getRight();
        g.setColour (text.colour);
        text.run.draw (g, area.removeFromLeft (text.width).toFloat(), juce::Justification::centredLeft);
    }
    return area.getX();
}

CLegend::CLegend (const CFormula_Data& shown) : data (shown) { setInterceptsMouseClicks (false, false); }

// Makes the title line of an indicator's pane: "MACD(12,26,9)  DIFF:0.12 ...". Trading systems and selections have only a name.
void CLegend::update()
{
    repaint();
    texts.clear();
    const auto formula = data.getFormula();
    if (formula == nullptr)
        return;

    const auto name = juce::String (formula->getName());
    if (formula->formulaType == formula_types::trading)
        texts.push_back (makeLegendText (name, juce::Colours::yellow));
    else if (formula->formulaType == formula_types::selection)
        texts.push_back (makeLegendText (name, juce::Colours::yellowgreen));
    else
    {
        constexpr int decimalsOfParameters = 2;
        const auto title = formatIndicatorTitle (*formula, decimalsOfParameters);
        const bool hasFigures = getIndicatorNotice (data).isEmpty();             // else the pane says why there are none
        texts = makeLegendValues (data, hasFigures);
        texts.insert (texts.begin(), makeLegendText (title, getSkinColour (skin::kline::legendCaption)));
    }
}

void CLegend::paint (juce::Graphics& g) { drawLegendTexts (g, texts, getLocalBounds()); }
