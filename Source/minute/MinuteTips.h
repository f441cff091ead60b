// The figures of the minute at the cross-hair, in a narrow box that can be moved within the chart.
#pragma once

#include "minute/MinuteData.h"

class MinuteTips final : public juce::Component
{
public:
    struct Row { juce::String text {}; int colourId = 0; };

    explicit MinuteTips (const MinuteData& data);

    void update (int64_t time);                          // -1: the latest
    std::vector<Row> getRows() const;                    // a caption and its figure by turns, below the time
    void place (juce::Rectangle<int> chart);             // in a corner, or where the user put it

    void paint (juce::Graphics&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;

private:
    juce::String formatMoney (double amount) const;

    const MinuteData& data;
    const juce::Font font;
    v1::HisQuote minute;
    juce::ComponentBoundsConstrainer constrainer;
    juce::ComponentDragger dragger;
    bool wasMoved = false;
};
