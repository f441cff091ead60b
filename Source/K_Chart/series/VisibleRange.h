// How the range of bars on show changes when the user zooms in and out.
#pragma once

#include <set>
#include <vector>

struct BarWindow
{
    int first = 0, last = -1;                            // indices of the bars on show
    int barCapacity = 0;                                 // how many bars fit into the chart
    int crossHairSlot = -1;                              // where the cross-hair is, counted from the first bar on show; below 0: nowhere

    int size() const { return last - first + 1; }
    int getBarUnderCrossHair() const { return first + crossHairSlot; }
    BarWindow movedBy (int count) const { return { first + count, last + count, barCapacity, crossHairSlot }; }
    void show (int newFirst, int newLast);
    void fillWith (int newFirst, int newLast) { show (newFirst, newLast); barCapacity = size(); }        // the whole width of the chart
};

class CalcKRang
{
public:
    void addStep (int count) { steps.insert (count); }   // zooming then stops at this number of bars, too
    int nextStep (int count) const;
    void clearWindows() { formerWindows.clear(); }       // zooming out then shows the next larger number of bars
    void earlierBarsAdded (int count);
    // How many more bars must be loaded before the user can zoom out.
    int countMissingBars (int barCapacity, int barsHeld) const { return formerWindows.empty() ? nextStep (barCapacity) - barsHeld : 0; }

    // Each changes the window. False: the window stays as it is.
    bool zoomIn (BarWindow& window, int barsHeld);
    bool zoomOut (BarWindow& window, int barsHeld, int usualBarCount);
    bool zoomToSlots (BarWindow& window, int firstSlot, int lastSlot);

private:
    void showMoreBars (BarWindow& window, int barsHeld) const;
    void returnToFormerBars (BarWindow& window);
    int previousStep (int count) const { return *std::prev (steps.lower_bound (count)); }
    std::set<int> steps { 10, 20, 30, 50, 80, 130, 210, 340, 550, 890, 1440, 2330, 3770, 6100, 9870, 15970, 25840, 41810 };
    std::vector<BarWindow> formerWindows;                // from before the user zoomed to bars that he had marked
};
