// Explains a word of the formula language, below the line in which it stands, or above it where there is no room.
#pragma once

#include "formula/editor/CodeTokeniser.h"
#include "formula/editor/FormulaWidgets.h"

class CKeyWordTip final : public juce::Component
{
public:
    explicit CKeyWordTip (const FormulaWord& word);

    // line: left end and height of the word's line. In the lower half of the editor the tip stands above the line.
    void placeAt (juce::Rectangle<int> line, juce::Rectangle<int> editor, juce::Rectangle<int> window);

    void paint (juce::Graphics&) override;

private:
    const juce::String title;
    const juce::StringArray lines;
};

// The word of the language at this place of a line, and where it stands. MA isn't one in XMA.
const FormulaWord* findWordAt (const juce::String& line, int index, juce::Range<int>& place);
