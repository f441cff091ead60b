// Another security laid over the price line, by its change from its own previous close.
#pragma once

#include "minute/PaneAxes.h"

class MinAddBlock final : private MinuteData::Listener
{
public:
    // onChanged: its minutes have changed
    MinAddBlock (const juce::String& code, int days, int colourId, std::function<void()> onChanged);

    void setDays (int days) { data.setDays (days); }
    void reload() { data.reload(); }
    void setActive (bool isActive) { data.setActive (isActive); }
    juce::String getCode() const { return data.getCode(); }
    juce::String getName() const { return data.getName(); }
    int getColourId() const { return colourId; }
    double getPreviousClose() const { return data.getPreviousClose(); }

    ValueRange getRange (const XCoordinate& timeAxis) const;                     // of what is drawn: none for a suspended share
    void layoutPoints (const XCoordinate& timeAxis, const MainPercentY& percentAxis);
    const ScreenPoints& getPoints() const { return points; }
    std::vector<LegendEntry> legendEntries (int64_t time) const;                 // -1: the latest

private:
    void minDataChanged() override { onChanged(); }

    const int colourId;
    std::function<void()> onChanged;
    ScreenPoints points;
    MinuteData data;
};
