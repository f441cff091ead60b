// Figures over a run of bars, and the dialog that shows them. Its arrows ask the owner to move either end by one bar.
#pragma once

#include <vector>

#include <dvex/records.h>
#include <juce_gui_basics/juce_gui_basics.h>

struct RangeFigures
{
    static constexpr double unknown = -DBL_MAX;
    double start = unknown, end = unknown, highest = unknown, lowest = unknown, average = unknown, previousClose = unknown;
    double amount = 0, lots = 0;
    int flat = 0, falling = 0, rising = 0;               // bars
    int barsWithFlows = 0, inflowBars = 0;               // barsWithFlows: whose money flows are known
    double inflow = 0, outflow = 0;
};

RangeFigures computeRange (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& security);

enum class RangeMove { startEarlier, startLater, endEarlier, endLater };

class QZ_KStatistics final : public juce::Component
{
public:
    struct Entry { juce::String title, text; juce::Colour colour; };

    QZ_KStatistics();

    void show (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& security);        // without bars nothing changes
    const std::vector<Entry>& getEntries() const { return entries; }
    std::function<void (RangeMove move)> onMove;

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    void drawBarCount (juce::Graphics& g, juce::Rectangle<int> row) const;
    void drawEntries (juce::Graphics& g, juce::Rectangle<int> area) const;

    juce::String startDate, endDate, barCount;
    std::vector<Entry> entries;                          // two per row
    std::vector<std::unique_ptr<juce::Button>> arrows;   // in the order of RangeMove
    juce::Font font;
};
