// What stands in a cell of the table, and in a row.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

class TextRun;

struct CCellBase
{
    enum Decoration { none, dot, tag, tick };            // tag: a filled area behind the text; tick: instead of the text

    virtual ~CCellBase() = default;
    virtual void paint (juce::Graphics&, juce::Rectangle<int> area, const juce::Font&, juce::Justification) const;

    bool fits (const juce::Font& font, int width) const; // the whole text
    void reuseMeasuredText (const CCellBase& former);    // if both have the same text

    juce::String text;
    int value = 0;
    juce::Colour textColour, backgroundColour, borderColour, tagColour;       // transparent: not drawn
    Decoration decoration = none;

protected:
    int getPreferredWidth (const juce::Font&) const;
    juce::Colour getDecorationColour() const { return tagColour.isTransparent() ? textColour : tagColour; }
    void paintText (juce::Graphics&, juce::Rectangle<int> area, const juce::Font&, juce::Justification) const;
    void paintDecoratedText (juce::Graphics&, juce::Rectangle<float> area, const TextRun& shownText) const;

    friend struct CCellMultiText;
    const TextRun& getMeasuredText (const juce::Font&, int maxWidth) const;
    mutable std::shared_ptr<const TextRun> measuredText; // as it was drawn last
};

// Several texts side by side, as many as fit.
struct CCellMultiText : CCellBase
{
    void paint (juce::Graphics&, juce::Rectangle<int> area, const juce::Font&, juce::Justification) const override;

    std::vector<CCellBase> cells;

private:
    std::pair<std::span<const CCellBase>, int> getCellsThatFit (const juce::Font&, int available) const;
};

struct TableRow
{
    int row = -1;
    juce::String code {};                                // the security, so that its changed prices are found again
    std::vector<std::shared_ptr<CCellBase>> cells {};    // in the order of the columns' ids

    const CCellBase* findCell (int columnId) const;      // null: nothing stands there
};
