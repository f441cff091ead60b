#include "formula/editor/KeywordTip.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int titleHeight = 20, lineHeight = 20, margin = 4, frame = 1;

bool isDigit (juce::juce_wchar c) { return c >= '0' && c <= '9'; }
bool isLetter (juce::juce_wchar c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= 128 && ! isChinesePunctuation (c)); }
bool isPartOfName (juce::juce_wchar c) { return isLetter (c) || isDigit (c) || c == '_'; }
bool hasExplanation (const FormulaWord& word) { return word.brief.isNotEmpty() || word.help.isNotEmpty(); }

// Finds the name in a line to which the letter at this place belongs. Digits in front of a name are a number: in 2MA, the name is MA.
juce::Range<int> findName (const juce::String& line, int placeOfLetter)
{
    int start = placeOfLetter, end = placeOfLetter;
    while (start > 0 && isPartOfName (line[start - 1]))
        --start;
    while (isDigit (line[start]))
        ++start;
    while (end < line.length() && isPartOfName (line[end]))
        ++end;
    return { start, end };
}
}

// Finds the word of the formula language that stands at this place in a line.
FoundWord findWordAt (const juce::String& line, int index)
{
    if (index < 0 || index >= line.length())
        return {};
    if (line[index] == '[' || line[index] == ']')
        return { findFormulaWord ("[]"), index };
    if (! isLetter (line[index]))
        return {};
    const auto name = findName (line, index);
    const auto* word = findFormulaWord (line.substring (name.getStart(), name.getEnd()));
    return word != nullptr && hasExplanation (*word) ? FoundWord { word, name.getStart() } : FoundWord {};
}

CKeyWordTip::CKeyWordTip (const FormulaWord& word)
    : title (word.name + " " + word.brief), lines (juce::StringArray::fromLines (word.help))
{
    setInterceptsMouseClicks (false, false);
    const auto font = makeYaHeiFont (16.0f);
    int width = getTextWidth (font, title);
    for (const auto& line : lines)
        width = std::max (width, getTextWidth (font, line));
    setSize (width + 2 * (margin + frame), titleHeight + lineHeight * lines.size() + margin);
}

// The tip explains a word in `line`. It stands below a line in the upper half of the editor, and above one in the lower half, if there is room.
void CKeyWordTip::placeAt (juce::Rectangle<int> line, juce::Rectangle<int> editor, juce::Rectangle<int> window)
{
    const int x = std::max (0, std::min (line.getX(), window.getRight() - getWidth() - margin));
    const int yBelow = line.getBottom() + 1;
    const int yAbove = line.getY() - getHeight();
    const bool fitsBelow = yBelow + getHeight() <= window.getBottom();
    const bool fitsAbove = yAbove >= window.getY();
    const bool isLineInLowerHalf = line.getBottom() > editor.getCentreY();
    const bool standsAbove = fitsAbove && (isLineInLowerHalf || ! fitsBelow);
    setTopLeftPosition (x, standsAbove ? yAbove : yBelow);
}

void CKeyWordTip::paint (juce::Graphics& g)
{
    auto area = getLocalBounds();
    g.fillAll (findColour (skin::formula::tipBody));
    g.setColour (findColour (skin::window::titleBar));
    g.fillRect (area.removeFromTop (titleHeight));
    g.setColour (findColour (skin::formula::tipFrame));
    g.drawRect (getLocalBounds());
    g.setFont (makeYaHeiFont (16.0f));
    g.setColour (findColour (skin::formula::tipTitle));
    drawText (g, title, 0, 0, getWidth(), titleHeight, juce::Justification::centred);
    g.setColour (juce::Colour (formulaColours::text));
    for (const auto& line : lines)
        drawText (g, line, area.removeFromTop (lineHeight).reduced (margin, 0), juce::Justification::centredLeft);
}
