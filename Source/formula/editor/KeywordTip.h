// Explains a word of the formula language, below the line in which it stands, or above it where there is no room.
#pragma once

#include "formula/editor/CodeTokeniser.h"
#include "formula/editor/FormulaWidgets.h"

class CKeyWordTip final : public juce::Component
{
public:
    explicit CKeyWordTip (const FormulaWord& word);

    void placeAt (juce::Rectangle<int> line, juce::Rectangle<int> editor, juce::Rectangle<int> window);

    void paint (juce::Graphics&) override;

private:
    const juce::String title;
    const juce::StringArray lines;
};

struct FoundWord { const FormulaWord* word = nullptr; int start = 0; };          // null: there is none
FoundWord findWordAt (const juce::String& line, int index);
