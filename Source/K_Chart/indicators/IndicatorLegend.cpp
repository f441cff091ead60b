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

std::vector<LegendText> makeLegendValues (const CFormula_Data& data, bool applicable)
{
    std::vector<LegendText> texts;
    for (const auto& [name, value, colour, decimals] : data.getLegend())
        texts.push_back (makeLegendText (formatIndicatorValue (*data.getFormula(), name, applicable ? value : invalidValue, decimals), colour));
    return texts;
}

int drawLegendTexts (juce::Graphics& g, const std::vector<LegendText>& texts, juce::Rectangle<int> area)
{
    for (const auto& text : texts)
    {
        if (text.width - gap > area.getWidth())          // half a number would read as another one
            return area.getRight();
        g.setColour (text.colour);
        text.run.draw (g, area.removeFromLeft (text.width).toFloat(), juce::Justification::centredLeft);
    }
    return area.getX();
}

CLegend::CLegend (const CFormula_Data& shown) : data (shown) { setInterceptsMouseClicks (false, false); }

void CLegend::update()
{
    texts.clear();
    if (const auto formula = data.getFormula())
    {
        const auto name = juce::String (formula->getName());
        if (formula->formulaType == formula_types::trading)
            texts.push_back (makeLegendText (name, juce::Colours::yellow));
        else if (formula->formulaType == formula_types::selection)
            texts.push_back (makeLegendText (name, juce::Colours::yellowgreen));
        else
        {
            texts = makeLegendValues (data, getIndicatorNotice (data).isEmpty());
            texts.insert (texts.begin(), makeLegendText (formatIndicatorTitle (*formula, 2), getSkinColour (skin::kline::legendCaption)));
        }
    }
    repaint();
}

void CLegend::paint (juce::Graphics& g) { drawLegendTexts (g, texts, getLocalBounds()); }
